/*
 * Covers how the configuration is loaded, merged with the defaults and saved, on real files in a
 * scratch home. The cases go from no file and a partial one to a damaged one, and end with loads
 * and changes that overlap.
 */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { scratchHome } from '../../../../testing/scratchHome.ts';
import { DEFAULT_BACKEND_URL, loadConfig, mergeConfig, updateConfig } from './config.ts';

async function homeWithConfig(text?: string) {
  const home = join(await scratchHome(), '.orvanteel');
  await mkdir(home);
  if (text !== undefined) await writeFile(join(home, 'config.json'), text);
  return home;
}

test('without a configuration file the defaults hold, and loading writes none', async () => {
  const home = await homeWithConfig();
  const config = await loadConfig();
  expect(config).toMatchObject({
    defaultModel: 'auto',
    approvalPolicy: { confirmCommands: true },
    autoApprove: false,
  });
  // Loading makes the folders, but no `config.json` among them.
  expect(await readdir(home)).toEqual(['cli', 'sessions']);
  // Altering a loaded configuration must not reach the shared defaults, or the next load would
  // show `changed`.
  config.mcp.serverEnabled.changed = true;
  expect((await loadConfig()).mcp.serverEnabled).toEqual({});
});

test('fills up what a file leaves open, and keeps what it does not know', () => {
  // A null counts as left open, so `confirmDeletes` is true again, while an explicit false stays.
  // Blank or non-text model selections are dropped and the rest trimmed, which leaves only `c`.
  const config = mergeConfig({
    backendUrl: 'https://elsewhere.example',
    approvalPolicy: { confirmMcp: false, confirmDeletes: null },
    rulesSkillsCommands: { thirdPartyDiscovery: { claude: false } },
    modelSelections: { a: ' ', b: 1, ' c ': ' d ' },
    fromAnotherProgram: [1],
  });
  expect(config.backendUrl).toBe(DEFAULT_BACKEND_URL);
  expect(config.approvalPolicy).toEqual({ confirmDeletes: true, confirmCommands: true, confirmMcp: false });
  expect(config.rulesSkillsCommands.thirdPartyDiscovery).toMatchObject({
    claude: false,
    codexPath: '~/.codex/skills',
  });
  expect(config.modelSelections).toEqual({ c: 'd' });
  expect(config.fromAnotherProgram).toEqual([1]);
});

test('a damaged file gives the defaults with a warning and stays until the next save', async () => {
  const home = await homeWithConfig('{"theme":');
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const config = await loadConfig();
  expect(warn).toHaveBeenCalledWith('[CLI] Failed to read config, using defaults:', expect.any(SyntaxError));
  expect(await readFile(join(home, 'config.json'), 'utf8')).toBe('{"theme":');
  // Handing back the defaults unaltered still writes them, because a file without usable content
  // is saved even when nothing differs.
  await updateConfig(() => config);
  expect(await readFile(join(home, 'config.json'), 'utf8')).toBe(JSON.stringify(config, null, 2));
});

test('no load and no change meets a save half way', async () => {
  await homeWithConfig();
  const config = await loadConfig();
  // Large enough that writing it takes a while.
  const padding = 'x'.repeat(5_000_000);
  // Nothing is awaited until all four calls are queued. Each change has to start from the result
  // of the one before: if `b` were added to a configuration read too early, `padding` or `a` would
  // be lost.
  const saving = updateConfig(() => ({ ...config, padding }));
  const adding = ['a', 'b'].map(key => updateConfig(current => ({ ...current, [key]: true })));
  const loaded = loadConfig();
  await Promise.all([saving, ...adding]);
  expect(await loaded).toMatchObject({ padding, a: true, b: true });
});
