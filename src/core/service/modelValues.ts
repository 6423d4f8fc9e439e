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

const textOf = (value: unknown) => String(value ?? '').trim();
