/*
 * Checks how input of unknown shape is cut down to valid settings, and how merging into a whole
 * document differs from merging into a partial one. The table covers the first; the last test lays
 * one change over both kinds.
 */
import { expect, test } from 'vitest';
import { getDefaultSettings, mergePartial, mergeSettings, normalizePartial } from './settingsDocument.ts';

// An earlier theme name is translated, so "settings" gives "ocean". A blank model becomes null, a
// blank key is dropped, and switches turn into booleans. Among model ids, 7 becomes "7" while 0 is
// dropped as falsy.
test.each([
  [
    {
      general: { defaultModel: ' ', chatTheme: 'settings' },
      models: { modelOverrides: {} },
      mcp: { serverEnabled: { a: 0, b: 'x', ' ': 1 } },
    },
    { general: { defaultModel: null, chatTheme: 'ocean' }, mcp: { serverEnabled: { a: false, b: true } } },
  ],
  [
    {
      general: { textSize: 'huge', terminalPermissionMode: 'never', chatTheme: 'system' },
      models: {
        enabledModelIds: [' a ', null, 0, 7, {}],
        modelOverrides: { ' m ': { enabled: false }, n: true },
      },
      rulesSkillsCommands: {
        thirdPartyDiscovery: { codex: 'yes', claude: false, codexPath: 1, claudePath: '/x' },
      },
      unknown: true,
    },
    {
      general: { chatTheme: 'auto' },
      models: { enabledModelIds: ['a', '7'], modelOverrides: { m: { enabled: false } } },
      rulesSkillsCommands: { thirdPartyDiscovery: { claude: false, claudePath: '/x' } },
    },
  ],
  [
    { general: [], models: { enabledModelIds: 'a' }, mcp: { serverEnabled: null }, rulesSkillsCommands: 1 },
    {},
  ],
  ['text', {}],
])('keeps only what is valid of %j', (value, partial) => {
  expect(normalizePartial(value)).toEqual(partial);
});

test('a change to one server keeps the others in a whole document, but not in a partial one', () => {
  const before = { mcp: { serverEnabled: { a: true } }, models: { enabledModelIds: ['m'] } };
  const change = { mcp: { serverEnabled: { b: false } }, models: { enabledModelIds: [] } };
  const whole = mergeSettings(mergeSettings(getDefaultSettings(), before), change);
  expect(whole).toEqual({
    ...getDefaultSettings(),
    mcp: { serverEnabled: { a: true, b: false } },
    models: { enabledModelIds: [], modelOverrides: {} },
  });
  // Server `a` is gone because the switches are replaced together here. The two empty records
  // appear because fields merged by entry everywhere are spread even when neither side has them.
  expect(mergePartial(before, change)).toEqual({
    ...change,
    rulesSkillsCommands: { thirdPartyDiscovery: {}, externalSkillEnabled: {} },
  });
});
