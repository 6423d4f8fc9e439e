/*
 * Runs the profile functions and the model value helpers, mainly on one sample model, `cedar`,
 * whose first choice of each option is the default. The tests share this object without changing
 * it: variants are spread copies. Labels in capitals come from `choices`, so an option in small
 * letters shows that a raw value got through.
 */
import { describe, expect, test } from 'vitest';
import {
  formatModelValue,
  isAutoModel,
  parseModelOptions,
  prettyModelName,
} from '../../state/data/modelValues.ts';
import type { ModelProfile } from '../../rows/types.ts';
import {
  describeActiveModel,
  describeModelRow,
  effortHint,
  normalizeModelProfiles,
  withModelOption,
} from './modelProfiles.ts';

const choices = (...values: string[]) =>
  // The first is the default.
  values.map((value, index) => ({ value, label: value.toUpperCase(), default: index === 0 }));
const cedar: ModelProfile = {
  id: 'cedar',
  label: 'Cedar',
  value: 'cedar',
  defaultModel: 'cedar',
  models: [{ value: 'cedar', label: 'Cedar' }],
  options: [
    { key: 'thinking', label: 'Thinking', values: choices('off', 'on') },
    { key: 'effort', label: 'Effort', values: choices('medium', 'low', 'high') },
    { key: 'context', label: 'Context', values: choices('200k', '1m') },
  ],
};

describe('model values', () => {
  // A choice that equals its default is left out of the value, so switching thinking back to `off`
  // leaves plain `cedar`.
  test.each([
    ['cedar', 'thinking', 'on', 'cedar?thinking=on'],
    ['cedar?thinking=on', 'thinking', 'off', 'cedar'],
    ['cedar?context=1m', 'effort', 'high', 'cedar?effort=high&context=1m'],
    // Another model's options say nothing about this one.
    ['birch?effort=low', 'context', '1m', 'cedar?context=1m'],
  ] as const)('%s with %s %s is %s', (value, key, option, expected) => {
    expect(withModelOption(cedar, value, key, option)).toBe(expected);
  });

  test('reads the options by their older names too', () => {
    expect(formatModelValue('x', parseModelOptions('x?reasoning=true&reasoningEffort=low&ctx=128k'))).toBe(
      'x?thinking=on&effort=low&context=128k',
    );
  });

  // Case, outer spaces and a prefix such as `codex:` don't matter, but what remains has to be the
  // whole word.
  test.each([
    ['auto', true],
    [' Auto ', true],
    ['codex:auto', true],
    ['autopilot', false],
  ])('whether %j is automatic: %s', (value, expected) => {
    expect(isAutoModel(value)).toBe(expected);
  });

  // The provider before the slash and the options after the question mark drop out of the name; an
  // empty value is called Auto.
  test.each([
    ['anthropic/claude-3.5-sonnet', 'Claude 3.5 Sonnet'],
    ['openai/gpt-4o?effort=high', 'GPT 4o'],
    ['moonshotai/kimi-k2-fp8', 'Kimi K2 FP8'],
    ['someone/oak_v1.2-mini', 'Oak V1.2 Mini'],
    ['', 'Auto'],
  ])('%j is called %s', (value, name) => {
    expect(prettyModelName(value)).toBe(name);
  });
});

test("choosing another model's row brings back what was last chosen for it", () => {
  // The key is the base value, without options. As `birch` is current, cedar's row offers what is
  // remembered here.
  const last = { cedar: 'cedar?effort=high' };
  expect(describeModelRow(cedar, [], 'birch', last)).toMatchObject({
    isCurrent: false,
    choice: 'cedar?effort=high',
    summary: 'HIGH',
  });
  // Now the row is current, so its own value wins over `last`. Effort is named even at its
  // default, context only when it differs.
  expect(describeModelRow(cedar, [], 'cedar?context=1m', last)).toMatchObject({
    isCurrent: true,
    choice: 'cedar?context=1m',
    summary: 'MEDIUM · 1M',
  });
});

test('the effort waits for thinking, except where it is about length', () => {
  const wordy = { ...cedar, models: [{ value: 'cedar', label: 'Cedar', effortControl: 'verbosity' }] };
  expect(effortHint(cedar, [], 'cedar')).toBe('Turn on Thinking to use reasoning effort');
  expect(effortHint(cedar, [], 'cedar?thinking=on')).toBe('');
  expect(effortHint(wordy, [], 'cedar')).toBe('');
});

test('an option that the service has withdrawn shows for as long as it is sent', () => {
  const summary = (value: string) =>
    describeActiveModel({ value, models: cedar.models, profiles: [cedar] }).summary;
  // `huge` matches no choice, so the raw value stands where a label would.
  expect([summary('cedar'), summary('cedar?effort=high'), summary('cedar?effort=huge')]).toEqual([
    'MEDIUM',
    'HIGH',
    'huge',
  ]);
});

test('options and choices of a profile that are none are left out', () => {
  const garbled = (options: unknown) => ({ ...cedar, options }) as ModelProfile;
  const [first, ...others] = cedar.options;
  // A null option and one without a list of choices go altogether; a null choice goes alone, which
  // leaves exactly cedar's options.
  const holes = [null, { ...first, values: [null, ...first!.values] }, { ...first, values: null }, ...others];
  expect(normalizeModelProfiles([garbled({}), garbled(holes)], [])).toEqual([garbled([]), cedar]);
});

test('a model that is no longer offered keeps its name', () => {
  const models = [{ value: 'birch', label: 'Birch' }];
  const profiles = normalizeModelProfiles([], models);
  const shown = (value: string, known: Partial<Parameters<typeof describeActiveModel>[0]> = {}) =>
    describeActiveModel({ value, models, profiles, ...known }).label;
  expect(shown('birch?effort=low')).toBe('Birch');
  expect(shown('cedar', { knownProfile: cedar })).toBe('Cedar');
  expect(shown('z-ai/glm-5')).toBe('GLM 5');
});
