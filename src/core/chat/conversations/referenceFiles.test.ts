/*
 * Checks which files a conversation may open or change through readReferenceFile and
 * writeReferenceFile. filesForTest puts real files and a symlink under a home folder, replaces the
 * host's lists of skills and commands, and hands back read and write bound to one stored session.
 * The tests compare the answer or the refusal, and for some writes also the text that is then on
 * disk.
 */
import { mkdir, readFile, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { chatHostForTest } from '../../../../testing/chatHost.ts';
import { readReferenceFile, writeReferenceFile } from './referenceFiles.ts';

/**
 * The content of each file is the path it was made with, so the text that comes back tells which
 * file was read.
 */
async function filesForTest() {
  const { host, home, workspaceRoot, storedSession } = await chatHostForTest();
  const file = async (path: string) => {
    await writeFile(join(home, path), path);
    return join(home, path);
  };
  const own = await file('own.md');
  const foreign = await file('foreign.md');
  const secret = await file('secret.txt');
  const command = await file('command.md');
  await symlink(command, join(home, 'command-link.md'));
  await mkdir(join(workspaceRoot, 'docs'));
  const linked = await file('project/docs/notes.txt');
  // The cast lets a skill do with path and source, the two fields that the authorization looks at.
  const skill = (path: string, source: string) => ({ path, source }) as never;
  Object.assign(host, {
    libraries: {
      ...host.libraries,
      listManualSkills: async () => [skill(own, 'orvanteel'), skill(foreign, 'claude')],
      // Nothing creates gone.md, so it has no real path. The search must pass over it to reach the
      // second command.
      listScopedItems: async () => [{ path: join(home, 'gone.md') }, { path: join(home, 'command-link.md') }],
    },
    workspace: {
      ...host.workspace,
      readFilePreview: async (path: string) => ({ path, content: await readFile(path, 'utf8') }),
    },
  });
  const { id: sessionId } = await storedSession();
  return {
    ...{ home, own, foreign, secret, command, linked },
    read: (path: unknown, clicked?: string) => readReferenceFile(host, { sessionId, path }, clicked),
    write: (path: string, content: unknown, replaces?: string) =>
      writeReferenceFile(host, { sessionId, path, content, replaces }),
  };
}

test('own skills and commands can be changed, those of other tools only be read', async () => {
  const { home, own, foreign, command, read, write } = await filesForTest();
  expect(await read(own)).toEqual({ path: own, content: 'own.md' });
  expect(await write('~/own.md', 'Changed')).toEqual({ path: own, content: 'Changed' });
  // The request and the listed command both resolve to command.md, so they match, and the text
  // lands in the link's target.
  await write(join(home, 'command-link.md'), 'Changed');
  expect(await readFile(command, 'utf8')).toBe('Changed');

  expect(await read(foreign)).toMatchObject({ readOnly: true });
  await expect(write(foreign, 'Changed')).rejects.toThrow('This file is open read-only.');
  expect(await readFile(foreign, 'utf8')).toBe('foreign.md');
  await expect(write(own, 5)).rejects.toThrow('File content must be text.');
});

test('a command that was deleted while its text was being changed can be saved anew, and nothing else', async () => {
  const { home, write } = await filesForTest();
  const gone = join(home, '.orvanteel/commands/gone.md');
  expect(await write(gone, 'Changed', 'Begun')).toEqual({ path: gone, content: 'Changed' });
  // Without replaces nothing is made anew. The file exists again by now, but neither list names
  // it.
  await expect(write(gone, 'Again')).rejects.toThrow('Open this file from its conversation link.');
  // The first path is in neither folder, join turns the second into .orvanteel/settings.md, and
  // the third is no Markdown file.
  for (const path of ['gone.md', '.orvanteel/commands/../settings.md', '.orvanteel/skills/run.sh'])
    await expect(write(join(home, path), 'Changed', 'Begun')).rejects.toThrow();
});

test('any other file is read only by a click on a link to that very file', async () => {
  const { home, own, secret, linked, read, write } = await filesForTest();
  const refusal = 'Open this file from its conversation link.';
  // The backslash becomes a slash, and the link is resolved against the workspace root before the
  // real paths are compared.
  expect(await read(linked, 'docs\\notes.txt')).toMatchObject({ path: linked, readOnly: true });
  expect(await read(secret, '~/secret.txt')).toMatchObject({ readOnly: true });
  // A click is looked at before the lists of skills, so even an own skill opens read-only this
  // way.
  expect(await read(own, own)).toMatchObject({ readOnly: true });
  await expect(read(home, '~')).rejects.toThrow('This folder is outside the workspace.');
  await expect(read(secret)).rejects.toThrow(refusal);
  await expect(read(secret, 'docs/notes.txt')).rejects.toThrow(refusal);
  await expect(write(linked, 'Changed')).rejects.toThrow(refusal);

  // A link in place of a file leads to what it stands for, not to what it is called.
  await symlink(secret, join(home, 'skill.md'));
  await expect(read(join(home, 'skill.md'))).rejects.toThrow(refusal);
  await expect(read('own.md')).rejects.toThrow('Invalid file request.');
  await expect(read(5)).rejects.toThrow('Invalid file request.');
  // The two messages depend on the folder two levels up: here it exists, while for
  // drive/skills/a.md it would be "drive", which does not.
  await expect(read(join(home, 'gone.md'))).rejects.toThrow('This file is no longer available.');
  await expect(read(join(home, 'drive', 'skills', 'a.md'))).rejects.toThrow(
    "The folder of this file can't be found.",
  );
});
