/*
 * Turns the service's loosely filled model profiles into complete ones and derives from them what
 * a picker row and the conversation's model show. Profiles go through `normalizeModelProfiles`
 * first, as the other functions read `models` and `options` without checking them. A choice
 * travels as one text such as `cedar?effort=high`: its options are laid over the profile's
 * defaults, and `withModelOption` puts a changed set together again. Nothing is kept between
 * calls, so the last choice for each model and entries no longer offered come in as arguments.
 */
import { getBaseModelValue } from '../../../protocol/settings/modelValues.ts';
import { isObject, objectsIn } from '../../../protocol/values/values.ts';
import {
  formatModelValue,
  isAutoModel,
  parseModelOptions,
  prettyModelName,
} from '../../state/data/modelValues.ts';
import type {
  ModelEntry,
  ModelOptionKey,
  ModelOptions,
  ModelProfile,
  ModelProfileOption,
  ModelValue,
} from '../../rows/types.ts';

/** The service's profiles with all their fields; without any, each model is one by itself. */
export function normalizeModelProfiles(
  profiles: readonly Partial<ModelProfile>[],
  models: readonly ModelEntry[],
): ModelProfile[] {
  // Entries that are no objects go first, so a list of nothing but nulls counts as empty and falls
  // back to the models.
  const known = profiles.filter(isObject) as Partial<ModelProfile>[];
  if (known.length === 0) return models.map(profileOfModel);
  return known.map(profile => {
    const { value, defaultModel, label } = profile;
    // Without usable models of its own, a profile borrows those that its value or default model
    // names. That may still be none, so later code has to allow for an empty list.
    const own = (Array.isArray(profile.models) ? profile.models.filter(isObject) : []) as ModelEntry[];
    return {
      ...profile,
      id: profile.id || value || defaultModel || label || '',
      models:
        own.length > 0 ? own : models.filter(model => model.value === value || model.value === defaultModel),
      options: (objectsIn(profile.options) as ModelProfileOption[])
        .filter(({ values }) => Array.isArray(values))
        .map(option => ({ ...option, values: option.values.filter(isObject) })),
    };
  });
}

/**
 * With no options there are no defaults either: such a profile has an empty summary, and whether
 * it thinks depends on `reasoning` and the effort in the value.
 */
function profileOfModel(model: ModelEntry): ModelProfile {
  const { value, label, maxContextTokens, supportsImages, maxImages, reasoning } = model;
  return {
    id: value,
    value,
    defaultModel: value,
    label: label || value,
    description: reasoning ? 'Reasoning model' : undefined,
    models: [model],
    options: [],
    maxContextTokens,
    supportsImages,
    maxImages,
    reasoning,
  };
}

/**
 * Leaves the options out, so that values can be compared by their model alone.
 */
export function profileBaseModel({ value, defaultModel, models }: ModelProfile): ModelValue {
  return getBaseModelValue(value || defaultModel || models[0]?.value);
}

/**
 * The profile's own entry comes before the one in the general list. If neither has the base value,
 * the profile's first model stands in, whose value then differs from the base.
 */
function selectedProfileModel(profile: ModelProfile, models: readonly ModelEntry[]): ModelEntry | undefined {
  const base = profileBaseModel(profile);
  const isSelected = (model: ModelEntry) => model.value === base;
  return profile.models.find(isSelected) ?? models.find(isSelected) ?? profile.models[0];
}

/** The options in force for a profile: those that the value names, if it is of this profile, before the defaults. */
export function effectiveModelOptions(profile: ModelProfile, value: ModelValue): ModelOptions {
  // This object is made anew on each call, so writing the chosen options into it leaves the
  // profile as it is.
  const options = defaultModelOptions(profile);
  if (getBaseModelValue(value) !== profileBaseModel(profile)) return options;
  // Options that the value doesn't name keep their defaults: `cedar?context=1m` gives thinking
  // `off`, effort `medium` and context `1m`. The choices offered aren't consulted, so a withdrawn
  // one stays in force.
  for (const [key, option] of Object.entries(parseModelOptions(value))) {
    if (option) options[key as ModelOptionKey] = option;
  }
  return options;
}

export function withModelOption(
  profile: ModelProfile,
  value: ModelValue,
  key: ModelOptionKey,
  option: string,
): ModelValue {
  // The new choice is spread last to replace the one in force. A value of another model
  // contributes nothing, as only the defaults come back for it.
  const options = { ...effectiveModelOptions(profile, value), [key]: option };
  return formatModelValue(profileBaseModel(profile), options, defaultModelOptions(profile));
}

function defaultModelOptions({ options }: ModelProfile): ModelOptions {
  return Object.fromEntries(options.map(option => [option.key, defaultChoice(option)?.value]));
}

/**
 * Gives undefined for an option without choices; the option then has no default.
 */
function defaultChoice({ values }: ModelProfileOption) {
  return values.find(choice => choice.default) ?? values[0];
}

/** What is worth telling of a value's options beside the model's name. */
function modelOptionSummary(profile: ModelProfile, value: ModelValue): string {
  // Read from the value itself and not from the options in force, to tell what was chosen from
  // what is merely usual. The value has to be of this profile: that isn't checked here.
  const chosen = parseModelOptions(value);
  const labels = profile.options.map(({ key, values }) => {
    // Callers report thinking in a field of its own.
    if (key === 'thinking') return '';
    const usual = values.find(choice => choice.default);
    const choice = values.find(choice => choice.value === chosen[key]) ?? usual;
    // The service has withdrawn it, but that is what it will be asked for.
    if (chosen[key] && choice?.value !== chosen[key]) return chosen[key];
    // A context at its default isn't worth a word, but the effort is named even then: `cedar`
    // gives `MEDIUM`, `cedar?context=1m` gives `MEDIUM · 1M`.
    return key === 'context' && choice === usual ? '' : choice?.label;
  });
  return labels.filter(Boolean).join(' · ');
}

/** Whether the model thinks before it answers. */
function isThinking(
  { profile, entry }: { profile?: ModelProfile; entry?: ModelEntry },
  value: ModelValue,
): boolean {
  const { thinking, effort } = profile ? effectiveModelOptions(profile, value) : parseModelOptions(value);
  // Where thinking can be switched, the switch alone decides. Otherwise a reasoning model counts
  // as thinking unless its effort is `none`.
  if (profile?.options.some(({ key }) => key === 'thinking')) return thinking === 'on';
  return Boolean(profile?.reasoning || entry?.reasoning) && effort !== 'none';
}

/** Why the effort can't be chosen now, or an empty text. */
export function effortHint(profile: ModelProfile, models: readonly ModelEntry[], value: ModelValue): string {
  const needsThinking =
    profile.options.some(({ key }) => key === 'thinking') &&
    selectedProfileModel(profile, models)?.effortControl !== 'verbosity';
  // No entry is needed here: `needsThinking` implies a thinking option, and with one `isThinking`
  // doesn't look at the entry.
  return needsThinking && !isThinking({ profile }, value) ? 'Turn on Thinking to use reasoning effort' : '';
}

/** A profile as a row of the picker. */
export interface ModelRow {
  profile: ModelProfile;
  label: string;
  isCurrent: boolean;
  /** What choosing the row gives. */
  choice: ModelValue;
  /**
   * Told, like the summary, for the current value if the row is current, else for the one last
   * chosen or the default.
   */
  thinking: boolean;
  summary: string;
}

/** @param lastByBase the value that was last chosen for each model */
export function describeModelRow(
  profile: ModelProfile,
  models: readonly ModelEntry[],
  current: ModelValue,
  lastByBase: Record<string, ModelValue>,
): ModelRow {
  const entry = selectedProfileModel(profile, models);
  const model = entry?.value || profile.value || profile.defaultModel || '';
  // Also the key into `lastByBase`, so that record has to be keyed by values without options.
  const base = getBaseModelValue(model);
  const isCurrent = base === getBaseModelValue(current);
  // The current row skips what is remembered, or an older choice would replace the one in use.
  const last = isCurrent ? undefined : lastByBase[base];
  const described = isCurrent ? current : last || profile.defaultModel || profile.value || model;
  return {
    profile,
    label: profile.label || entry?.label || model,
    isCurrent,
    choice: last || profileRowValue(profile, current),
    thinking: isThinking({ profile, entry }, described),
    summary: modelOptionSummary(profile, described),
  };
}

function profileRowValue(profile: ModelProfile, current: ModelValue): ModelValue {
  const base = profileBaseModel(profile);
  // Keeps the current value with its options, so choosing the current row again changes nothing.
  return getBaseModelValue(current) === base ? current : profile.defaultModel || profile.value || base;
}

/** What a search looks through. */
export function modelSearchText(profile: ModelProfile, models: readonly ModelEntry[]): string {
  // The result is in lower case, so a query has to be as well to match.
  const selected = selectedProfileModel(profile, models);
  return [profile.label, profile.value, profile.defaultModel, selected?.label, selected?.value]
    .filter(Boolean)
    .join(' ')
    .toLowerCase();
}

export interface ActiveModel {
  label: string;
  summary: string;
  thinking: boolean;
  /** The service chooses the model for each message. */
  isAuto: boolean;
}

/** The model of the conversation, which may no longer be among those offered. */
export function describeActiveModel({
  value,
  models,
  profiles,
  knownEntry,
  knownProfile,
}: {
  value: ModelValue;
  models: readonly ModelEntry[];
  /** Normalised. */
  profiles: readonly ModelProfile[];
  /**
   * Names the model when `models` no longer has it.
   */
  knownEntry?: ModelEntry | null;
  /**
   * Used when none of `profiles` holds the model.
   */
  knownProfile?: ModelProfile | null;
}): ActiveModel {
  const base = getBaseModelValue(value);
  const entry = findActiveEntry(value, models, knownEntry);
  const hasBase = (profile: ModelProfile) => profile.models.some(model => model.value === base);
  // The known profile may lack models, so it can borrow the active entry. It must still hold the
  // base value, or its label would be shown for a different model.
  const profile =
    profiles.find(hasBase) ??
    (knownProfile ? normalizeModelProfiles([knownProfile], entry ? [entry] : []).find(hasBase) : undefined);
  return {
    label: profile?.label || entry?.label || value,
    summary: profile ? modelOptionSummary(profile, value) : '',
    thinking: isThinking({ profile, entry }, value),
    isAuto: isAutoModel(entry?.value || value),
  };
}

function findActiveEntry(
  value: ModelValue,
  models: readonly ModelEntry[],
  known: ModelEntry | null | undefined,
): ModelEntry | undefined {
  // Without a value the first model offered stands for the choice; undefined comes back only if
  // there is none.
  if (!value) return models[0];
  const base = getBaseModelValue(value);
  // An entry for the exact value, options included, comes before the one for its base.
  const offered = models.find(model => model.value === value) ?? models.find(model => model.value === base);
  if (offered) return offered;
  // `known` isn't compared with the value, so it has to belong to that model. Without it the name
  // is made from the value: `z-ai/glm-5` becomes `GLM 5`.
  return {
    ...known,
    label: known?.label || prettyModelName(value),
    value: known?.value || base || value,
  };
}
