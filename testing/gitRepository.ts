import { execFileSync } from 'node:child_process';
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { scratchHome } from './scratchHome.ts';

/** A repository in a home folder of the running test's own, with these files committed on the branch "main". */
export async function repositoryWith(files: Record<string, string>) {
  const home = await scratchHome();
  await writeFile(
    join(home, '.gitconfig'),
    '[user]\nname = Ada\nemail = ada@example.com\n[init]\ndefaultBranch = main\n',
  );
  const root = join(home, 'project');
  await mkdir(root);
  /** Runs a script of the shell in the repository. */
  const sh = (script: string) => execFileSync('/bin/sh', ['-ec', script], { cwd: root, encoding: 'utf8' });
  sh('git init -q');
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(root, path)), { recursive: true });
    await writeFile(join(root, path), text);
  }
  if (Object.keys(files).length > 0) sh('git add . && git commit -qm Start');
  return { home, root, sh };
}
