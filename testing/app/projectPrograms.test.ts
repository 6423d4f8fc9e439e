/*
 * Starts the application on real folders and watches from outside which programs it runs. In one
 * test a repository and its worktree hold logging wrappers named after common programs, and their
 * log tells whether one was started; in the other a search hangs on a pipe, and /proc tells which
 * processes still work in the project. A scripted service plays the agent, key presses and clicks
 * play the user.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, readlinkSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { rgPath } from '@vscode/ripgrep';
import { expect, test } from 'vitest';
import { appForTest } from '../appForTest.ts';
import { folderForTest } from '../folderForTest.ts';
import { openFolder, projectFolder, sendMessage } from '../openProject.ts';
import { serviceForTest } from '../service/forTests.ts';

test.runIf(process.platform === 'linux')(
  'a project whose repository and worktree lead the PATH starts none of their programs before somebody agrees',
  async () => {
    const home = await folderForTest();
    const service = await serviceForTest();
    const notes = join(home, 'started');
    const path = `${process.env.PATH}:${dirname(rgPath)}`;
    // A wrapper notes its name and arguments, then execs the real program, whose full path
    // `command -v` finds while PATH doesn't lead to the wrappers yet. So work goes on as usual,
    // and the log is the only trace. The wrappers are committed, so the worktree in ../side gets
    // them too.
    const script = `
      git config --global user.name Ada; git config --global user.email ada@example.com
      git init -qb main harbour; mkdir harbour/bin harbour/docs; echo One >harbour/docs/a.txt
      for name in git ls rg head find sed cat sort uname dirname basename expr grep tr id; do
        printf '#!/bin/sh\\necho "%s $*" >>"%s"\\nexec %s "$@"\\n' $name '${notes}' $(command -v $name) >harbour/bin/$name
      done
      chmod +x harbour/bin/*; cd harbour; git add .; git commit -qm Start; git worktree add -q ../side
      echo New >>docs/a.txt`;
    execFileSync('/bin/sh', ['-ec', script], { cwd: home, env: { ...process.env, HOME: home, PATH: path } });
    const started = () => (existsSync(notes) ? readFileSync(notes, 'utf8') : '');
    const activated = [join(home, 'side/bin'), join(home, 'harbour/bin'), path].join(':');
    const start = () =>
      appForTest({ home, backendUrl: service.url, env: { PATH: activated, SHELL: '/bin/sh' } });
    let app = await start();
    // Until a project is opened, nobody knows that these folders belong to one.
    rmSync(notes, { force: true });
    // The wrappers lie beside the opened docs and in the other worktree, so leaving out what is
    // below the opened folder wouldn't be enough.
    await openFolder(app, join(home, 'harbour/docs'));
    await app.close();

    app = await start();
    service.turn(async turn => {
      await turn.tool('list_dir', { path: '.' });
      await turn.tool('glob_file_search', { glob_pattern: '*.txt' });
      await turn.tool('grep', { pattern: 'New' });
      await turn.tool('write_file', { file_path: 'new.txt', content: 'New\n' });
      for (const command of ['git status', 'ls', 'head new.txt', 'rg New'])
        await turn.tool('run_terminal_cmd', { command });
      turn.reply('Looked');
    });
    await sendMessage(app, 'Look around');
    await expect.poll(() => app.text('log', 'Conversation')).toContain('Looked');
    await app.press('Control+p');
    await app.waitFor('option', 'new.txt');
    await app.press('Escape');
    await app.click('button', 'Show right panel');
    await app.click('button', 'New tab');
    await app.click('menuitem', 'Changes');
    await app.waitFor('region', 'new.txt');
    await app.press('Control+Shift+f');
    await app.fill('textbox', 'Search inside files', 'New');
    await expect.poll(() => app.within('region', 'Files').text('status')).toContain('matching');
    // The log was last removed before the project was opened, so this covers both runs of the
    // application.
    expect(started()).toBe('');

    service.turn(async turn => {
      await turn.tool('run_terminal_cmd', { command: 'ls; true' });
      turn.reply('Listed');
    });
    await sendMessage(app, 'List it');
    await app.click('button', 'Run');
    // Without arguments `$*` is empty, which leaves the space behind ls.
    await expect.poll(started).toBe('ls \n');
  },
);

test.runIf(process.platform === 'linux')(
  'a pipe by the name of a list of rules holds no search of the agent beyond its stop, and nothing beyond the application',
  async () => {
    const service = await serviceForTest();
    const app = await appForTest({ backendUrl: service.url });
    const project = await projectFolder(app, 'harbour', { 'a.txt': 'One\n' });
    // Opening a pipe for reading blocks until somebody opens it for writing, and nobody does, so a
    // ripgrep that wants the rules in docs/.ignore hangs until it is killed.
    execFileSync('/bin/sh', ['-ec', 'mkdir docs; mkfifo docs/.ignore'], { cwd: project });
    await openFolder(app, project);
    await app.press('Control+p');
    const listing = [expect.stringContaining('--files')];
    await expect.poll(() => commandsIn(project)).toEqual(listing);
    await app.press('Escape');
    service.turn(async turn => void (await turn.tool('grep', { pattern: 'One' })));
    await sendMessage(app, 'Look around');
    await expect.poll(() => commandsIn(project)).toContainEqual(expect.stringContaining('-e One'));
    await app.click('button', 'Stop response');
    // Stopping the reply ends the agent's search alone; the listing begun for quick open still
    // hangs.
    await expect.poll(() => commandsIn(project)).toEqual(listing);
    await app.close();
    expect(commandsIn(project)).toEqual([]);
  },
);

/** What runs in a folder. */
function commandsIn(folder: string): string[] {
  return readdirSync('/proc').flatMap(id => {
    try {
      // A NUL ends each argument in cmdline; as spaces they let the tests look for `-e One`. The
      // working directory must be the folder itself, not one below it.
      const command = readFileSync(`/proc/${id}/cmdline`, 'utf8').replaceAll('\0', ' ');
      return readlinkSync(`/proc/${id}/cwd`) === folder ? [command] : [];
    } catch {
      // It is no process, or has ended.
      return [];
    }
  });
}
