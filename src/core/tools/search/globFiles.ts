import { createRequire } from 'node:module';
import { resolve } from 'node:path';
import { Worker } from 'node:worker_threads';
import { DEFAULT_IGNORE_PATTERNS } from './ignore.ts';
import { globSpellings } from '../toolPaths.ts';

const TIME_LIMIT_MS = 100_000;

/**
 * The absolute paths of the files below a folder that match, with the time of their last change. Names may begin with a dot,
 * links are not followed, folders that can't be read or are always ignored are left out.
 */
export async function globFiles(pattern: string, folder: string): Promise<Map<string, number>> {
  // Big projects take seconds, and a bad pattern can take for ever: neither may stop the main thread.
  const worker = new Worker(listingProgram, {
    eval: true,
    execArgv: [],
    // Braces multiply, and a pattern with many of them would take all memory.
    resourceLimits: { maxOldGenerationSizeMb: 1024 },
    workerData: {
      fastGlob: createRequire(import.meta.url).resolve('fast-glob'),
      patterns: globSpellings(withoutNeedlessBraces(pattern)).map(withoutOtherSyntax),
      options: {
        cwd: folder,
        absolute: true,
        dot: true,
        onlyFiles: true,
        followSymbolicLinks: false,
        suppressErrors: true,
        ignore: DEFAULT_IGNORE_PATTERNS.filter(ignored => /^[^*]+\/$/.test(ignored)).map(
          // A file of the same name, such as ".eslintcache", stays: only what lies in the folder is left out.
          ignored => `**/${ignored}**/*`,
        ),
      },
    },
  });
  const seconds = TIME_LIMIT_MS / 1000;
  let timer: NodeJS.Timeout | undefined;
  try {
    const files = await new Promise<[string, number][]>((resolve, reject) => {
      worker.once('message', resolve);
      worker.once('error', reject);
      worker.once('exit', () => reject(new Error('The file listing ended early')));
      timer = setTimeout(
        () =>
          reject(new Error(`Listing ${pattern} took more than ${seconds} seconds. Try a simpler pattern.`)),
        TIME_LIMIT_MS,
      );
    });
    return new Map(files.map(([path, changedAt]) => [resolve(path), changedAt]));
  } finally {
    clearTimeout(timer);
    void worker.terminate();
  }
}

/** The matcher takes braces around a single choice for part of the name. */
function withoutNeedlessBraces(pattern: string): string {
  const needless = new Set<number>();
  const open: { start: number; hasChoice: boolean }[] = [];
  for (const { 0: sign, index } of pattern.matchAll(/\\.|\[[^\]]*\]|\.\.|[{},]/g)) {
    if (sign === '{') open.push({ start: index, hasChoice: false });
    else if (sign === '}') {
      const group = open.pop();
      if (group && !group.hasChoice && index > group.start + 1) needless.add(group.start).add(index);
    } else if (open.length > 0 && (sign === ',' || sign === '..')) open.at(-1)!.hasChoice = true;
  }
  return pattern
    .split('')
    .filter((_, index) => !needless.has(index))
    .join('');
}

/** The matcher has more signs than "*", "?", "[…]" and "{…}"; in a name such as "(auth)" they stand for themselves. */
function withoutOtherSyntax(pattern: string): string {
  return pattern.replace(/\\.|\[[!^]?\]?[^\]]*\]|[()|+@!"'`$^]/gs, part =>
    part.length > 1 ? part : `\\${part}`,
  );
}

/** Runs in the thread. As a text it needs no file of its own, neither in the built application nor in tests. */
const listingProgram = `
const { statSync } = require('node:fs');
const { parentPort, workerData } = require('node:worker_threads');
const { fastGlob, patterns, options } = workerData;
const changedAt = path => {
  try {
    return statSync(path).mtimeMs;
  } catch {
    return 0;
  }
};
// A failure reaches the other side as the thread's error.
require(fastGlob)(patterns, options).then(paths =>
  parentPort.postMessage(paths.map(path => [path, changedAt(path)])),
);
`;
