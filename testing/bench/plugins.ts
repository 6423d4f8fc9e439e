/*
 * Compares listing the plugins of a large marketplace with merely reading and parsing the file
 * that holds them. Both sides run with the same content saved in a temporary home folder, and each
 * result is the mean of many repeats.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { listPlugins } from '../../src/core/plugins/pluginListing.ts';
import { parseMarketplace } from '../../src/core/plugins/marketplaces/marketplaceLists.ts';
import { compare } from '../bench.ts';

const REPEATS = 200;
const PLUGINS = 286;

compare({
  name: 'the plugins of a large marketplace are listed',
  yardstickName: 'reading and parsing its file',
  aim: 1.5,
  ours: () =>
    withMarketplace(async () => {
      // Gets no path: the listing has to find the file by way of the home folder.
      const { rows } = await listPlugins();
      // Ensures that the whole marketplace was listed, since an empty list would be fast.
      if (rows.length !== PLUGINS) throw new Error(`Only ${rows.length} plugins were listed.`);
    }),
  yardstick: () => withMarketplace(async file => JSON.parse(await readFile(file, 'utf8'))),
});

/** Answers how long the work takes with the marketplace saved. */
async function withMarketplace(work: (file: string) => Promise<unknown>): Promise<number> {
  const { HOME } = process.env;
  const home = await mkdtemp(join(tmpdir(), 'bench-plugins-'));
  // Set before the work begins and put back in the finally block, so a failure doesn't leave the
  // process with a removed home.
  process.env.HOME = home;
  try {
    const file = join(home, '.orvanteel/desktop/marketplaces/acme__tools.json');
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, JSON.stringify(largeMarketplace()));
    // The first run isn't counted, so what is loaded or cached only once stays out of the mean.
    await work(file);
    const start = performance.now();
    for (let count = 0; count < REPEATS; count++) await work(file);
    return (performance.now() - start) / REPEATS;
  } finally {
    process.env.HOME = HOME;
    await rm(home, { recursive: true, force: true });
  }
}

function largeMarketplace() {
  const plugins = Array.from({ length: PLUGINS }, (_, index) => ({
    name: `plugin-${index}`,
    description: 'What it does, in as many words as people use who’d like to be found — '.repeat(2),
    author: { name: 'Acme Inc.' },
    homepage: `https://acme.example/plugins/${index}`,
    source: { source: 'url', url: `https://github.com/acme/plugin-${index}.git`, sha: 'a'.repeat(40) },
  }));
  // The file gets what the parser returns, not the raw list that is passed to it.
  return parseMarketplace(undefined, { name: 'tools', plugins }, 'acme/tools', 'b'.repeat(40));
}
