import type { ModelDescriptor } from './backend.ts';
import { getBaseModelValue } from './modelValues.ts';
import { trimmedText } from '../values/values.ts';

/** Which model a reading of the context meter belongs to, and how much that model can hold. */
export function resolveDesktopContextUsageMetadata({
  usage,
  requestedModel,
  resolvedModel,
  models,
}: {
  usage?: Record<string, any>;
  requestedModel: string;
  /** The one that the service ran. */
  resolvedModel?: string;
  models?: ModelDescriptor[];
}): { model: string; maxTokens?: number } {
  const requested = trimmedText(requestedModel);
  const model = trimmedText(resolvedModel) || requested;
  // The window is chosen with the requested model's options; only "auto" has none of its own.
  const isAuto = requested === '' || requested.toLowerCase() === 'auto';
  const maxTokens =
    positiveNumber(usage?.contextWindowTokens) ?? getModelContextTokens(isAuto ? model : requested, models);
  return { model, maxTokens };
}

/** The window that a model value stands for: the one chosen in its options, else the model's usual one. */
function getModelContextTokens(modelValue: string, models: ModelDescriptor[] = []): number | undefined {
  if (!modelValue) return undefined;
  const lowerBase = getBaseModelValue(modelValue).trim().toLowerCase();
  const entry = models.find(
    model => model?.value === modelValue || trimmedText(model?.value).toLowerCase() === lowerBase,
  );
  const maximum = positiveNumber(entry?.maxContextTokens);
  const selected = parseContextTokenSelection(modelValue);
  if (selected) return Math.min(selected, maximum ?? Infinity);
  return positiveNumber(entry?.defaultContextTokens) ?? maximum;
}

/** The `context` option of a model value: "200k", "1.5m" or plain tokens. */
function parseContextTokenSelection(modelValue: string): number | undefined {
  const start = modelValue.indexOf('?');
  if (start === -1) return undefined;
  const options = new URLSearchParams(modelValue.slice(start + 1));
  const selection = (options.get('context') || options.get('ctx') || '').trim().toLowerCase();
  const [, count, unit] = /^(\d+(?:\.\d+)?)([km])$/.exec(selection) ?? [];
  const tokens = unit ? Number(count) * (unit === 'k' ? 1000 : 1_000_000) : Number(selection);
  return positiveNumber(Math.floor(tokens));
}

function positiveNumber(value: unknown) {
  return typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : undefined;
}
