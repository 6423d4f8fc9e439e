import type { SharedSettings } from './settings.ts';

// A model value is a model's id, with the options chosen for it after a "?".

/** The gateway that a model value names itself. */
export function getGatewayIdForModelValue(value: unknown): 'codex' | undefined {
  return textOf(value).startsWith('codex:') ? 'codex' : undefined;
}

export function getBaseModelValue(value: unknown): string {
  return textOf(value).split('?', 1)[0];
}

/** `models` is the list of the service's bootstrap document, as received. */
export function getAvailableGatewayIdsForModelValue(value: unknown, models: unknown): string[] {
  const named = getGatewayIdForModelValue(value);
  if (named) return [named];
  const base = getBaseModelValue(value);
  if (!base || !Array.isArray(models)) return [];
  const ids = models.find(model => model?.value === base)?.availableGatewayIds;
  return Array.isArray(ids) ? ids.map(textOf).filter(Boolean) : [];
}

export function getPreferredGatewayIdForModelValue(value: unknown, models: unknown): string | undefined {
  return getAvailableGatewayIdsForModelValue(value, models)[0];
}

/**
 * The model of a new conversation: the first of the wished ones that is enabled. `enabledModels` are entries of
 * the bootstrap document's list; when there are none, nobody knows better than the wishes.
 */
export function resolveDesktopNewSessionModel(
  preferred: unknown,
  enabledModels: readonly ({ value?: unknown } | null)[],
  fallback: unknown,
  secondFallback?: unknown,
): string {
  const wishes = [preferred, fallback, secondFallback].map(textOf).filter(Boolean);
  const enabledValues = enabledModels.map(model => textOf(model?.value)).filter(Boolean);
  const enabledWish = wishes.find(
    wish => enabledValues.includes(wish) || enabledValues.includes(getBaseModelValue(wish)),
  );
  return enabledWish ?? enabledValues[0] ?? wishes[0] ?? 'auto';
}

/** Whether the user wants to be offered the model: a switch of its own counts before the list, and that before the
 *  service's wish. */
export function isModelEnabled(
  { value, defaultEnabled }: { value: string; defaultEnabled?: unknown },
  { enabledModelIds, modelOverrides }: SharedSettings['models'],
): boolean {
  const override = Object.hasOwn(modelOverrides, value) ? modelOverrides[value]?.enabled : undefined;
  if (typeof override === 'boolean') return override;
  return enabledModelIds.length > 0 ? enabledModelIds.includes(value) : defaultEnabled !== false;
}

/** The models that the settings enable. It takes the service's entries as received. */
export function filterModelsBySettings<Model>(
  models: readonly Model[],
  settings: Pick<SharedSettings, 'models'>,
): Model[] {
  return models.filter(model => {
    const { value, defaultEnabled } = Object(model) as { value?: unknown; defaultEnabled?: unknown };
    if (typeof value !== 'string' || !value) return false;
    // There the service chooses the model itself.
    const isAuto = /(^|:)auto$/.test(value.trim().toLowerCase());
    return isAuto || isModelEnabled({ value, defaultEnabled }, settings.models);
  });
}

const textOf = (value: unknown) => String(value ?? '').trim();
