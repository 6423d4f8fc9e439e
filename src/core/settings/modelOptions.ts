/*
 * Turns untyped lists of models and gateways into typed ones. Each entry goes through the same
 * steps: without its two required texts it is dropped, otherwise every other field is checked by
 * itself, and those left undefined are removed at the end. One bad field thus never costs the
 * whole entry.
 */
import type { GatewayDescriptor, ModelOption } from '../../protocol/settings/settingsRequests.ts';
import { objectsIn, trimmedText } from '../../protocol/values/values.ts';

/** The models of the service's description of itself, without what is no model. */
export function normalizeModelOptions(models: unknown): ModelOption[] {
  return objectsIn(models).flatMap(entry => {
    const label = trimmedText(entry.label);
    const value = trimmedText(entry.value);
    // An empty list makes `flatMap` skip the entry. A label of blanks counts as missing, since it
    // is trimmed first.
    if (!label || !value) return [];
    const { catalogSource, availableGatewayIds } = entry;
    const option: ModelOption = {
      label,
      value,
      supportsImages: ofType('boolean', entry.supportsImages),
      maxImages: ofType('number', entry.maxImages),
      maxContextTokens: ofType('number', entry.maxContextTokens),
      reasoning: ofType('boolean', entry.reasoning),
      defaultEnabled: ofType('boolean', entry.defaultEnabled),
      gatewayId: trimmedText(entry.gatewayId) || undefined,
      catalogSource: catalogSource === 'gateway' || catalogSource === 'platform' ? catalogSource : undefined,
      provider: trimmedText(entry.provider) || undefined,
      providerModelId: trimmedText(entry.providerModelId) || undefined,
      requiresGatewayAuth: ofType('boolean', entry.requiresGatewayAuth),
      availableGatewayIds: Array.isArray(availableGatewayIds)
        ? availableGatewayIds.map(trimmedText).filter(Boolean)
        : undefined,
    };
    // Only undefined goes, so `maxImages: 0` and `reasoning: false` are kept.
    return [withoutUndefined(option)];
  });
}

export function normalizeGatewayDescriptors(gateways: unknown): GatewayDescriptor[] {
  return objectsIn(gateways).flatMap(entry => {
    const id = trimmedText(entry.id);
    const label = trimmedText(entry.label);
    if (!id || !label) return [];
    const { authStrategy } = entry;
    // Unlike a model, a gateway gets a value for what it doesn't state properly: an unknown
    // `authStrategy` such as 'magic' becomes 'backend', and a `catalogSource` of 1 becomes
    // 'platform'.
    const gateway: GatewayDescriptor = {
      id,
      label,
      catalogSource: entry.catalogSource === 'gateway' ? 'gateway' : 'platform',
      authStrategy: authStrategy === 'apiKey' || authStrategy === 'chatgpt' ? authStrategy : 'backend',
      description: trimmedText(entry.description) || undefined,
    };
    return [withoutUndefined(gateway)];
  });
}

function ofType(type: 'boolean', value: unknown): boolean | undefined;
function ofType(type: 'number', value: unknown): number | undefined;
/**
 * Converts nothing: the text '3' is no number and gives undefined.
 */
function ofType(type: string, value: unknown) {
  return typeof value === type ? value : undefined;
}

function withoutUndefined<T extends object>(value: T): T {
  return Object.fromEntries(Object.entries(value).filter(([, field]) => field !== undefined)) as T;
}
