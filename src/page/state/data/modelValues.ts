import type { BackendUser, DesktopBootstrap, ModelDescriptor } from '../../../protocol/settings/backend.ts';
import { filterModelsBySettings, getBaseModelValue } from '../../../protocol/settings/modelValues.ts';
import type { SharedSettings } from '../../../protocol/settings/settings.ts';
import { isObject, pathOf, trimmedText } from '../../../protocol/values/values.ts';
import { isSameData } from './isSameData.ts';
import type { ModelEntry, ModelOptionKey, ModelOptions, ModelProfile, ModelValue } from '../../rows/types.ts';

type ModelList = readonly ModelDescriptor[] | null | undefined;

const OPTION_KEYS: ModelOptionKey[] = ['thinking', 'effort', 'context'];

const FAMILY_BY_VENDOR: Record<string, string> = {
  anthropic: 'Claude',
  deepseek: 'DeepSeek',
  google: 'Gemini',
  minimax: 'MiniMax',
  mistralai: 'Mistral',
  moonshotai: 'Kimi',
  openai: 'GPT',
  'x-ai': 'Grok',
  'z-ai': 'GLM',
};
const FAMILIES = ['claude', 'deepseek', 'gemini', 'glm', 'gpt', 'grok', 'kimi', 'minimax', 'mistral'];

/** The options that a model value names, also by the names that older versions wrote. */
export function parseModelOptions(value: ModelValue): ModelOptions {
  const start = value.indexOf('?');
  if (start === -1) return {};
  const query = new URLSearchParams(value.slice(start + 1));
  const first = (...names: string[]) => names.map(name => query.get(name)).find(Boolean) ?? undefined;
  const thinking = first('thinking', 'reasoning');
  return {
    thinking: { true: 'on', false: 'off' }[thinking ?? ''] ?? thinking,
    effort: first('effort', 'reasoningEffort', 'verbosity'),
    context: first('context', 'ctx'),
  };
}

/** The value of a model with these options; those that are at their defaults are left out. */
export function formatModelValue(
  base: ModelValue,
  options: ModelOptions,
  defaults: ModelOptions = {},
): ModelValue {
  const query = new URLSearchParams();
  for (const key of OPTION_KEYS) {
    const option = options[key];
    if (option && option !== defaults[key]) query.set(key, option);
  }
  return query.size > 0 ? `${base}?${query}` : base;
}

/** Whether the service chooses the model for each message. */
export function isAutoModel(value: ModelValue): boolean {
  return /^(?:.*:)?auto$/s.test(value.trim().toLowerCase());
}

/** A name made from the id, for models that nobody has described. */
export function prettyModelName(value: ModelValue): string {
  const base = getBaseModelValue(value);
  if (!base) return 'Auto';
  const slash = base.indexOf('/');
  const vendor = base.slice(0, Math.max(slash, 0));
  const name = base.slice(slash + 1);
  const family = FAMILY_BY_VENDOR[vendor];
  const prefixes = [family?.toLowerCase(), vendor, ...FAMILIES].filter(Boolean);
  const prefix = prefixes.find(word => name.toLowerCase().startsWith(`${word}-`));
  const words = name
    .slice(prefix ? prefix.length + 1 : 0)
    .split(/[-_]+/)
    .filter(Boolean)
    .map(capitalizeModelToken);
  return [family, ...words].filter(Boolean).join(' ') || base;
}

/** "200K", "1M". */
export function compactTokenCount(count: number): string {
  if (count >= 1_000_000) return `${Math.round(count / 1_000_000)}M`;
  return count >= 1000 ? `${Math.round(count / 1000)}K` : String(count);
}

/** What is known of a model: first by the models offered to the user, then by all that the service has. */
export function findModelEntry(enabled: ModelList, catalog: ModelList, value: ModelValue): ModelEntry | null {
  const base = getBaseModelValue(value);
  for (const models of [enabled, catalog]) {
    const entry =
      models?.find(model => model?.value === value) ?? models?.find(model => model?.value === base);
    if (entry) return entry;
  }
  return null;
}

/** Why the model can't take this many pictures, or an empty text. A maximum below 0 is none. */
export function imageLimitMessage(count: number, imageSupport: boolean, maxImages: number): string {
  if (count === 0) return '';
  if (!imageSupport || maxImages === 0) return 'Selected model does not support images.';
  return maxImages > 0 && count > maxImages ? `Selected model allows up to ${maxImages} images.` : '';
}

/** `profiles` are those of the service's bootstrap document, as received. */
export function findModelProfile(profiles: unknown, value: ModelValue): ModelProfile | null {
  const base = getBaseModelValue(value);
  if (!base) return null;
  return (
    profilesIn(profiles).find(profile =>
      [profile.value, profile.defaultModel, ...modelsOf(profile).map(model => model.value)].some(
        candidate => getBaseModelValue(candidate) === base,
      ),
    ) ?? null
  );
}

/** The profiles as far as they hold enabled models; all of them while nothing is known to be enabled. */
export function filterModelProfiles(profiles: unknown, enabled: readonly ModelDescriptor[]): ModelProfile[] {
  const values = new Set<unknown>(enabled.map(model => model.value).filter(Boolean));
  if (values.size === 0) return profilesIn(profiles);
  return profilesIn(profiles)
    .map(profile => ({ ...profile, models: modelsOf(profile).filter(model => values.has(model.value)) }))
    .filter(
      ({ value, defaultModel, models }) => values.has(value) || values.has(defaultModel) || models.length > 0,
    );
}

/** The state with what a settings message says of models and account; the same object when that is nothing new. */
export function applySettingsToAppState(
  state: DesktopBootstrap,
  payload: Record<string, any>,
): DesktopBootstrap {
  const defaultModel =
    trimmedText(payload.effectiveSettings?.general?.defaultModel) ||
    trimmedText(payload.globalSettings?.general?.defaultModel);
  const changed: Partial<DesktopBootstrap> = {};
  if (defaultModel && defaultModel !== state.config.defaultModel) {
    changed.config = { ...state.config, defaultModel };
  }
  const enabled = payload.models ?? enabledBy(payload.effectiveSettings, state);
  if (Array.isArray(enabled)) {
    const models = enabled.filter(isModelEntry);
    if (!isSameData(models, state.backend.models)) changed.backend = { ...state.backend, models };
  }
  if (isObject(payload.authProfile)) {
    const auth = mergeAuthProfile(state.auth, payload.authProfile);
    if (!isSameData(auth, state.auth)) changed.auth = auth;
  }
  return Object.keys(changed).length > 0 ? { ...state, ...changed } : state;
}

/** The answer to a change names no models. Its list comes only when every MCP server has been asked for news. */
function enabledBy(settings: unknown, { backend }: DesktopBootstrap): ModelDescriptor[] | undefined {
  if (!isObject(settings) || !isObject(settings.models)) return undefined;
  const catalog = backend.bootstrap?.models;
  return catalog && filterModelsBySettings(catalog, settings as SharedSettings);
}

/** Whether a settings message is about this folder, or about no folder at all. */
export function isPayloadForWorkspace(payload: Record<string, any>, workspaceRoot: string): boolean {
  const root = pathOf(payload.workspaceRoot);
  if (!root) return true;
  return workspaceRoot !== '' && withoutTrailingSlashes(root) === withoutTrailingSlashes(workspaceRoot);
}

/** False for the answer to an earlier question of the application's own about models. */
export function isCurrentModelsReply(requestId: unknown, currentRequestId: string): boolean {
  const isOurs = typeof requestId === 'string' && requestId.startsWith('desktop-chat-models:');
  return !isOurs || requestId === currentRequestId;
}

function mergeAuthProfile(
  auth: DesktopBootstrap['auth'],
  profile: Record<string, any>,
): DesktopBootstrap['auth'] {
  if (profile.signedIn !== true) return { signedIn: false };
  const user: BackendUser = { ...auth.user };
  for (const field of ['name', 'email', 'avatarUrl', 'planName'] as const) {
    const text = trimmedText(profile[field]);
    if (text) user[field] = text;
  }
  return Object.keys(user).length > 0 ? { signedIn: true, user } : { signedIn: true };
}

function isModelEntry(value: unknown): value is ModelDescriptor {
  return isObject(value) && trimmedText(value.label) !== '' && trimmedText(value.value) !== '';
}

function profilesIn(profiles: unknown): ModelProfile[] {
  return Array.isArray(profiles)
    ? profiles.filter(isObject as (value: unknown) => value is ModelProfile)
    : [];
}

function modelsOf(profile: ModelProfile): ModelEntry[] {
  return Array.isArray(profile.models)
    ? profile.models.filter(isObject as (value: unknown) => value is ModelEntry)
    : [];
}

const withoutTrailingSlashes = (path: string) => path.replace(/[\\/]+$/, '');

function capitalizeModelToken(token: string) {
  const isVersionOrSize = /^(?:v?\d+(?:\.\d+)*|[km]\d+(?:\.\d+)*|(?:fp|bf)\d+)$/i.test(token);
  return isVersionOrSize ? token.toUpperCase() : token.charAt(0).toUpperCase() + token.slice(1);
}
