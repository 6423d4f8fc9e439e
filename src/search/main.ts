import { resolve } from 'node:path';
import { text } from 'node:stream/consumers';
import { notReady, type Answer } from './answer.ts';
import { askServer } from './client.ts';
import { findIndexFolder } from './indexFolder.ts';

const PATH_COMMANDS = ['filter-paths', 'snapshot-changed-paths', 'snapshot-dirty-paths'];

const [command, rootOption, givenRoot, ...options] = process.argv.slice(2);

// Node would end with code 1, and that says that nothing was found.
process.on('uncaughtException', error => {
  process.stderr.write(`OVSEARCH_FALLBACK: ${error.message}\n`);
  process.exit(2);
});

// What it has started ends with it. To index files starts nothing, and would hear of the signal only when all are read.
if (command !== 'index') process.on('SIGTERM', () => process.exit(2));

// The other parts are loaded only where they are needed: most runs are short, and many.
void run().catch(error => print(notReady(error.message)));

async function run() {
  if (rootOption !== '--root' || !givenRoot) throw new Error('Usage: ovsearch <command> --root <folder> ...');
  const root = resolve(givenRoot);
  if (command === 'serve') return (await import('./server.ts')).startServer(root, Number(options[0]));
  if (command === 'index')
    return (await import('./indexFiles.ts')).indexFiles(root, options[0], Number(options[1]));
  const isPathCommand = PATH_COMMANDS.includes(command);
  if (command !== 'search' && !isPathCommand) throw new Error(`There is no command ${command}.`);

  const request = {
    command,
    options,
    input: isPathCommand ? await text(process.stdin) : '',
    caller: process.ppid,
  };
  const { indexFolder, realRoot } = await findIndexFolder(root);
  print(
    (await askServerIn(indexFolder)) ??
      (await (await import('./withoutServer.ts')).answerWithoutServer(request, realRoot, indexFolder)),
  );

  async function askServerIn(folder: string): Promise<Answer | null> {
    try {
      process.chdir(folder);
    } catch {
      return null;
    }
    return askServer(request);
  }
}

function print({ code, output, reason }: Answer) {
  process.exitCode = code;
  process.stdout.write(output);
  if (reason) process.stderr.write(`OVSEARCH_FALLBACK: ${reason}\n`);
}
