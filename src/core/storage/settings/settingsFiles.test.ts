/*
 * Runs the settings functions on real files in a scratch home and compares what they return with
 * what then lies on the disk. Tests bring about a state by writing settings.json, config.json or a
 * project's file by hand, or through `updateConfig`, and then read or save as the program would.
 * Much of it concerns the two user files together: which one holds when they disagree, and what
 * becomes of both when one is damaged, unreadable or can't be written. The listeners for damaged
 * files are shared by the whole module, so a test that adds one removes it at its end.
 */
import {
  chmod,
  chown,
  link,
  lstat,
  mkdir,
  open,
  readdir,
  readFile,
  rm,
  stat,
  symlink,
  truncate,
  utimes,
  writeFile,
} from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { scratchHome } from '../../../../testing/scratchHome.ts';
import { loadConfig, updateConfig } from './config.ts';
import { onDamagedSettings } from './damagedSettings.ts';
import { inFileOrder } from '../files/fileOrder.ts';
import {
  getEffectiveSettings,
  getGlobalSettings,
  readProjectSettings,
  saveGlobalSettings,
  saveProjectSettings,
} from './settingsFiles.ts';

/**
 * Makes the settings folder of the project but not the one of the home, so a test that writes the
 * user's files by hand has to create that folder first.
 */
async function scratchProject() {
  const home = await scratchHome();
  const project = join(home, 'project');
  await mkdir(join(project, '.orvanteel'), { recursive: true });
  return { settingsPath: join(home, '.orvanteel/settings.json'), project };
}

test('saved settings come back, and the configuration follows them', async () => {
  const { settingsPath } = await scratchProject();
  await updateConfig(config => ({ ...config, theme: 'mine', mcp: { serverEnabled: { a: true } } }));
  // Started together on purpose: the second save has to read what the first one stored, or one of
  // the two changes to `general` would be lost.
  await Promise.all([
    saveGlobalSettings({ general: { terminalPermissionMode: 'always', textSize: 'large' } }),
    saveGlobalSettings({ mcp: { serverEnabled: { b: false } }, general: { defaultModel: 'm' } }),
  ]);
  const settings = await getGlobalSettings();
  expect(settings.general).toMatchObject({
    terminalPermissionMode: 'always',
    textSize: 'large',
    defaultModel: 'm',
  });
  // `a` stood in the configuration only and `b` came with a save, so this holds just when both
  // files are merged.
  expect(settings.mcp.serverEnabled).toEqual({ a: true, b: false });
  expect(await readFile(settingsPath, 'utf8')).toBe(`${JSON.stringify(settings, null, 2)}\n`);
  // The flags are the modes turned round: 'always' becomes confirmCommands false, while the two
  // modes left at 'ask' become true. The theme, which the settings don't have, must survive the
  // rewriting.
  expect(await loadConfig()).toMatchObject({
    theme: 'mine',
    defaultModel: 'm',
    approvalPolicy: { confirmCommands: false, confirmMcp: true, confirmDeletes: true },
    mcp: settings.mcp,
  });
});

test('whoever reads the settings while they are saved finds all of the change', async () => {
  await scratchProject();
  const general = { textSize: 'large', terminalPermissionMode: 'always' };
  const saved = saveGlobalSettings({ general });
  // The save isn't awaited yet. The read queues behind it for both files; reading them out of
  // order could find the new text size with the old permission, as a grant counts only when both
  // files agree.
  expect((await getGlobalSettings()).general).toMatchObject(general);
  await saved;
});

test('settings are read and saved beside a git command for the folder that they lie in', async () => {
  const { settingsPath } = await scratchProject();
  const home = dirname(dirname(settingsPath));
  // The work is empty because only the claim on the folder matters, which has to get along with
  // claims on files inside it.
  const changeFolder = () => inFileOrder(home, async () => {});
  const general = { textSize: 'large' };
  await Promise.all([getGlobalSettings(), changeFolder(), saveGlobalSettings({ general }), changeFolder()]);
  expect((await getGlobalSettings()).general).toMatchObject(general);
  // Otherwise both would wait for ever.
}, 60_000);

test('the last model that was switched can be switched back', async () => {
  await scratchProject();
  const models = { enabledModelIds: [], modelOverrides: { a: { enabled: false } } };
  await saveGlobalSettings({ models });
  // A patch that doesn't mention the models must leave the switched one alone, unlike the empty
  // `modelOverrides` further down, which is a request to drop them all.
  await saveGlobalSettings({ general: { textSize: 'small' } });
  expect((await getGlobalSettings()).models).toEqual(models);
  await saveGlobalSettings({ models: { enabledModelIds: [], modelOverrides: {} } });
  expect((await getGlobalSettings()).models.modelOverrides).toEqual({});
});

test('a project changes the settings for itself, but never whether the agent asks or which servers start', async () => {
  const { project } = await scratchProject();
  await saveGlobalSettings({
    general: { mcpPermissionMode: 'always' },
    mcp: { serverEnabled: { notes: false } },
  });
  await writeFile(
    join(project, '.orvanteel/settings.json'),
    JSON.stringify({
      general: {
        chatTheme: 'slate',
        terminalPermissionMode: 'always',
        fileDeletePermissionMode: 'always',
        mcpPermissionMode: 'ask',
      },
      mcp: { serverEnabled: { notes: true, mail: false } },
    }),
  );
  // The project's servers are left out altogether: `notes` isn't switched on, and `mail` doesn't
  // even appear.
  expect((await getEffectiveSettings(project)).mcp.serverEnabled).toEqual({ notes: false });
  // The theme comes from the project, but its three permission modes are dropped in both
  // directions: its 'always' doesn't grant, and its 'ask' doesn't take back what the user granted
  // for MCP.
  expect((await getEffectiveSettings(project)).general).toMatchObject({
    chatTheme: 'slate',
    terminalPermissionMode: 'ask',
    fileDeletePermissionMode: 'ask',
    mcpPermissionMode: 'always',
  });
});

test('a project file holds only what was set', async () => {
  const { project } = await scratchProject();
  const path = join(project, '.orvanteel/settings.json');
  expect(await readProjectSettings(project)).toBeNull();
  await saveProjectSettings(project, { general: { textSize: 'small' } });
  await saveProjectSettings(project, { mcp: { serverEnabled: { a: true } } });
  // `toEqual` refuses additional fields, so a default written along would fail here. It would
  // matter, since what a project file sets wins over the user's own choice in
  // `getEffectiveSettings`.
  expect(JSON.parse(await readFile(path, 'utf8'))).toEqual({
    version: 1,
    general: { textSize: 'small' },
    mcp: { serverEnabled: { a: true } },
    rulesSkillsCommands: { thirdPartyDiscovery: {}, externalSkillEnabled: {} },
  });
});

test('nothing is saved over settings that cannot be read at the moment', async () => {
  const { settingsPath, project } = await scratchProject();
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const config = await loadConfig();
  // A folder in the place of the file can't be read as one, whoever runs the test. Loading then
  // falls back to the defaults, while a change has to fail, because it would be merged with
  // settings that nobody knows.
  await mkdir(settingsPath);
  expect((await getGlobalSettings()).general.textSize).toBe('medium');
  await expect(saveGlobalSettings({ general: { defaultModel: 'm' } })).rejects.toMatchObject({
    code: 'EISDIR',
  });
  // The failed save must not have reached the configuration either.
  expect(await loadConfig()).toEqual(config);

  const projectPath = join(project, '.orvanteel/settings.json');
  await mkdir(projectPath);
  await expect(saveProjectSettings(project, {})).rejects.toMatchObject({ code: 'EISDIR' });

  await rm(settingsPath, { recursive: true });
});

test('damaged settings are copied and told at once, but only once', async () => {
  const { settingsPath } = await scratchProject();
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const told = vi.fn();
  // `onDamagedSettings` returns the function that removes the listener again.
  onTestFinished(onDamagedSettings(told));
  await loadConfig();
  // The comma before the closing brace makes it invalid JSON.
  await writeFile(settingsPath, '{"general": {"textSize": "large",}}');
  for (let time = 0; time < 3; time++) expect((await getGlobalSettings()).general.textSize).toBe('medium');
  // Three reads, but one call with one message: the path is remembered as told until a read yields
  // content again.
  expect(told.mock.calls).toEqual([[expect.stringContaining(`kept as ${settingsPath}.damaged`)]]);
  expect(await readFile(`${settingsPath}.damaged`, 'utf8')).toContain('"large"');
});

test('what another machine is still writing is waited for, and nothing is saved over the half of it', async () => {
  const { settingsPath } = await scratchProject();
  await mkdir(dirname(settingsPath));
  const text = JSON.stringify({ general: { textSize: 'large' } });
  // Its clock is behind.
  const write = async (part: string) => {
    await writeFile(settingsPath, part);
    // A time of last change in 1970 makes the half-written file look long finished, so its age
    // can't be what decides whether to wait.
    await utimes(settingsPath, 0, 0);
  };
  // The first 20 characters are `{"general":{"textSiz`, which no parser accepts.
  await write(text.slice(0, 20));
  const saved = saveGlobalSettings({ general: { defaultModel: 'm' } });
  await delay(300);
  await write(text);
  expect((await saved).general).toMatchObject({ textSize: 'large', defaultModel: 'm' });
  // A copy would mean that the half had been taken for damage.
  expect(await readdir(dirname(settingsPath))).not.toContain('settings.json.damaged');
});

test('settings are replaced in one step, and their links, group and rights stay', async () => {
  const { settingsPath, project } = await scratchProject();
  const target = join(project, 'dotfiles.json');
  await mkdir(dirname(settingsPath));
  await writeFile(target, '{}', { mode: 0o640 });
  // Others than root can only give it to a group that they are in.
  const group = process.getuid?.() === 0 ? 1234 : (await stat(target)).gid;
  // The -1 leaves the owner as it is.
  await chown(target, -1, group);
  await symlink(target, settingsPath);
  // Opened before the save, this handle stays with the old file. If the new text were written into
  // that file instead of replacing it, the handle would read the new text or a part of it.
  const reader = await open(target);
  onTestFinished(() => reader.close());
  await saveGlobalSettings({ general: { textSize: 'large' } });
  expect(await reader.readFile('utf8')).toBe('{}');
  expect(await readFile(target, 'utf8')).toContain('"large"');
  expect((await lstat(settingsPath)).isSymbolicLink()).toBe(true);
  const { mode, gid } = await stat(target);
  // The mask removes the bits for the type of file. The save asks for 0o600, but the 0o640 of the
  // existing file has to win.
  expect([mode & 0o777, gid]).toEqual([0o640, group]);

  // Another name of the same file, which would else keep the old text.
  await link(target, join(project, 'second'));
  // With a second hard link, putting a new file in place would leave `second` with the old text,
  // so this save must change the file itself.
  await saveGlobalSettings({ general: { textSize: 'small' } });
  expect(await readFile(join(project, 'second'), 'utf8')).toContain('"small"');
});

test('settings that the user has made read-only are not replaced', async () => {
  const { settingsPath } = await scratchProject();
  await saveGlobalSettings({ general: { textSize: 'large' } });
  await chmod(settingsPath, 0o400);
  // Putting a new file in place needs rights to the folder only and would get past the 0o400. The
  // inode number gives that away, as a new file has another one.
  const { ino } = await stat(settingsPath);
  // The system refuses it to everybody but root.
  await saveGlobalSettings({ general: { textSize: 'small' } }).catch(error =>
    expect(error.code).toBe('EACCES'),
  );
  expect((await stat(settingsPath)).ino).toBe(ino);
});

test('a damaged file is copied before anything is saved over it', async () => {
  const { settingsPath, project } = await scratchProject();
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const projectPath = join(project, '.orvanteel/settings.json');
  const paths = [settingsPath, join(dirname(settingsPath), 'config.json'), projectPath];
  const damaged = '{"general": {"textSize": "large",}}';
  await mkdir(dirname(settingsPath), { recursive: true });
  // One save has to deal with both of the user's files at once, as each is read before it is
  // rewritten.
  await Promise.all(paths.map(path => writeFile(path, damaged)));
  await saveGlobalSettings({ general: { defaultModel: 'm' } });
  await saveProjectSettings(project, { general: { defaultModel: 'm' } });
  for (const path of paths) {
    expect(await readFile(`${path}.damaged`, 'utf8')).toBe(damaged);
    // Unlike an unreadable file, a damaged one doesn't stop the save, once its text is kept in the
    // copy.
    expect(await readFile(path, 'utf8')).toContain('"defaultModel": "m"');
  }
});

/** What both of the user's files may say about a permission, a server and where skills are looked for. */
const always = { general: { terminalPermissionMode: 'always' } };
/**
 * `confirming` has confirmCommands true, which counts as 'ask', and `unasked` has false, which
 * counts as 'always'.
 */
const [confirming, unasked] = [true, false].map(confirmCommands => ({ approvalPolicy: { confirmCommands } }));
const server = (a: boolean) => ({ mcp: { serverEnabled: { a } } });
const discovery = (codex: boolean) => ({ rulesSkillsCommands: { thirdPartyDiscovery: { codex } } });

// Each row gives the content of settings.json, that of config.json and the choice that holds. In
// the second row the modes are 'ask' and 'always', so not every one grants and the result is
// 'ask'; in the fourth only the configuration speaks, and its grant is enough. A file that can't
// be understood makes it 'ask', whatever the other says.
test.each([
  [always, {}, 'always'],
  [always, confirming, 'ask'],
  [{ general: { terminalPermissionMode: 'ask' } }, unasked, 'ask'],
  [{}, unasked, 'always'],
  // Written by hand, or by a newer version.
  [{ general: { terminalPermissionMode: 'Ask' } }, unasked, 'ask'],
  ['{"general": {,}}', unasked, 'ask'],
  [always, '{"approvalPolicy": ', 'ask'],
  // As a full disk or a power failure leaves it.
  ['', unasked, 'ask'],
  [always, '', 'ask'],
  ['{"general": {,}}', { autoApprove: true }, 'ask'],
  // JSON, but no settings.
  ['null', unasked, 'ask'],
  ['[]', { autoApprove: true }, 'ask'],
  [always, '1', 'ask'],
  [always, '"{}"', 'ask'],
  [server(false), server(true), false],
  [server(true), server(false), false],
  [server(false), {}, false],
  [discovery(false), discovery(true), false],
  [discovery(true), discovery(false), false],
])(
  'of the settings %j and the configuration %j, the more careful choice holds until the user makes another',
  async (own, config, expected) => {
    const { settingsPath } = await scratchProject();
    vi.spyOn(console, 'warn').mockImplementation(() => undefined);
    await mkdir(dirname(settingsPath));
    // Strings go to the disk as they are, which allows for broken JSON; anything else is
    // serialized.
    const write = (name: string, content: unknown) =>
      writeFile(
        join(dirname(settingsPath), name),
        typeof content === 'string' ? content : JSON.stringify(content),
      );
    await Promise.all([write('settings.json', own), write('config.json', config)]);
    const choice = async () => {
      const { general, mcp, rulesSkillsCommands } = await getGlobalSettings();
      if (typeof expected === 'string') return general.terminalPermissionMode;
      // Rows about discovery set no server, so `a` is undefined there and the second value is
      // taken.
      return mcp.serverEnabled.a ?? rulesSkillsCommands.thirdPartyDiscovery.codex;
    };
    expect(await choice()).toBe(expected);
    // This save makes a damaged file readable again, which must not revive a grant. With
    // `autoApprove` true beside damaged settings, the save has to switch it off, or the next read
    // would find a usable file and answer 'always'.
    await saveGlobalSettings({ general: { textSize: 'small' } });
    expect(await choice()).toBe(expected);
    // An explicit choice goes into both files, so they agree and the careful rule no longer holds
    // it back.
    await saveGlobalSettings({ ...always, ...server(true), ...discovery(true) });
    expect(await choice()).toBe(typeof expected === 'string' ? 'always' : true);
  },
);

test('where everything is granted at once, one permission can be taken back alone', async () => {
  await scratchProject();
  await updateConfig(config => ({ ...config, autoApprove: true }));
  const modes = async () => {
    const { general } = await getGlobalSettings();
    return [general.terminalPermissionMode, general.mcpPermissionMode, general.fileDeletePermissionMode];
  };
  // Another setting doesn't make the grant one of its own, which would outlive it.
  await saveGlobalSettings({ general: { textSize: 'small' } });
  expect(await modes()).toEqual(['always', 'always', 'always']);
  // Had the save above stored the modes as they were shown, they would still be 'always' in
  // settings.json after the grant has ended.
  await updateConfig(config => ({ ...config, autoApprove: false }));
  expect(await modes()).toEqual(['ask', 'ask', 'ask']);
  await updateConfig(config => ({ ...config, autoApprove: true }));
  // Taking one back ends `autoApprove` and writes the other two as grants of their own; otherwise
  // they would fall back to 'ask' too.
  await saveGlobalSettings({ general: { terminalPermissionMode: 'ask' } });
  expect(await modes()).toEqual(['ask', 'always', 'always']);
});

test('a save keeps what only a newer version or another program knows, and what that has changed meanwhile', async () => {
  const { settingsPath, project } = await scratchProject();
  const configPath = join(dirname(settingsPath), 'config.json');
  const projectPath = join(project, '.orvanteel/settings.json');
  // Unknown fields at three depths, because each level is merged separately and could lose its
  // own.
  const future = {
    added: [1],
    general: { added: 2 },
    models: { modelOverrides: { a: { enabled: false } } },
    rulesSkillsCommands: { added: 3, thirdPartyDiscovery: { added: 4 } },
  };
  await mkdir(dirname(settingsPath), { recursive: true });
  // The mark at the start is some editors' own.
  for (const path of [settingsPath, projectPath]) await writeFile(path, `\uFEFF${JSON.stringify(future)}`);
  // JSON leaves out a field that is undefined, so config.json has no `general`.
  await writeFile(configPath, JSON.stringify({ ...future, defaultModel: 'new', general: undefined }));
  const change = {
    general: { textSize: 'large' },
    models: { modelOverrides: {} },
    rulesSkillsCommands: { thirdPartyDiscovery: { codex: false } },
  };
  await saveGlobalSettings({ general: { defaultModel: 'old' } });
  // settings.json still says 'old' from here on. The next save doesn't mention the model, so it
  // must not carry that older value over the 'newer' of the configuration.
  await updateConfig(config => ({ ...config, defaultModel: 'newer' }));
  await saveGlobalSettings(change);
  await saveProjectSettings(project, change);

  const stored = async (path: string) => JSON.parse(await readFile(path, 'utf8'));
  const rulesSkillsCommands = { added: 3, thirdPartyDiscovery: { added: 4, codex: false } };
  const general = { added: 2, textSize: 'large' };
  expect(await stored(settingsPath)).toMatchObject({ added: [1], general, rulesSkillsCommands });
  // Checked apart, as `toMatchObject` would let a leftover override pass.
  expect((await stored(settingsPath)).models.modelOverrides).toEqual({});
  expect(await stored(projectPath)).toMatchObject({ added: [1], general, rulesSkillsCommands });
  expect(await stored(configPath)).toMatchObject({ added: [1], rulesSkillsCommands, defaultModel: 'newer' });
});

test('settings hold also where no folder can be created, and a change that the configuration lacks is stored', async () => {
  const { settingsPath } = await scratchProject();
  const home = dirname(settingsPath);
  await mkdir(home);
  // A plain file called `cli` makes it impossible to create a folder of that name.
  await writeFile(join(home, 'cli'), 'in the way');
  await writeFile(join(home, 'config.json'), '{"approvalPolicy":{"confirmMcp":false}}');
  // The configuration has no text size, so this save gets by without changing it.
  await saveGlobalSettings({ general: { textSize: 'large' } });
  expect((await getGlobalSettings()).general).toMatchObject({
    textSize: 'large',
    mcpPermissionMode: 'always',
  });
  await expect(saveGlobalSettings({ general: { mcpPermissionMode: 'ask' } })).rejects.toThrow('EEXIST');
  // The first save had written 'always' into settings.json. If the failed one had left its 'ask'
  // there, the more careful value would show now, so this proves that the file was put back.
  expect((await getGlobalSettings()).general.mcpPermissionMode).toBe('always');
});

test('where a link to the settings leads nowhere, what the configuration allows is not taken for a decision', async () => {
  const { settingsPath } = await scratchProject();
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  // Creates the folder that the next line writes into.
  await loadConfig();
  await writeFile(join(dirname(settingsPath), 'config.json'), JSON.stringify(unasked));
  const permission = async () => (await getGlobalSettings()).general.terminalPermissionMode;
  expect(await permission()).toBe('always');
  await symlink(join(dirname(settingsPath), 'elsewhere.json'), settingsPath);
  // A link without a target isn't the same as having no file: the user may have decided something
  // there, so the configuration's grant alone no longer counts.
  expect(await permission()).toBe('ask');
  await saveGlobalSettings({ general: { terminalPermissionMode: 'always' } });
  expect(await permission()).toBe('always');
});

test('the user hears of settings that cannot be read, such as a folder or a file without end', async () => {
  const { settingsPath } = await scratchProject();
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const told = vi.fn();
  onTestFinished(onDamagedSettings(told));
  const configPath = join(dirname(settingsPath), 'config.json');
  await mkdir(settingsPath, { recursive: true });
  await writeFile(configPath, '');
  // Lengthens the empty file to 200 MB, well over the limit of 64 MB named in the error below.
  await truncate(configPath, 200 * 1024 ** 2);
  for (let time = 0; time < 2; time++) expect((await getGlobalSettings()).general.textSize).toBe('medium');
  // Two paths and two reads give two messages, not four. They are sorted because nothing here
  // fixes which file is reported first.
  expect(told.mock.calls.flat().sort()).toEqual(
    [configPath, settingsPath].map(path => expect.stringContaining(`The file ${path} can't be read`)),
  );
  // The configuration is read before settings.json, so its size is what the error names and not
  // the folder. Even an empty patch is refused, since a save rewrites the files.
  await expect(saveGlobalSettings({})).rejects.toThrow('larger than 64 MB');
});
