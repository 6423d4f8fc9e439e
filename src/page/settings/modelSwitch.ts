import { isModelEnabled } from '../../protocol/settings/modelValues.ts';
import type { SharedSettings } from '../../protocol/settings/settings.ts';
import type { ModelOption } from '../../protocol/settings/settingsRequests.ts';

type ModelChoice = SharedSettings['models'];
type Model = Pick<ModelOption, 'value' | 'defaultEnabled'>;

const isOnByDefault = (model: Model | undefined) => model?.defaultEnabled !== false;

/**
 * Turns one model on or off and leaves every other as it is. What differs from a model's default is kept, no list.
 * `isListed` says that a project has a list of its own, which only an override can go against.
 */
export function switchModel(
  choice: ModelChoice,
  models: readonly Model[],
  value: string,
  enabled: boolean,
  { isListed = false } = {},
): ModelChoice {
  const modelOverrides = overridesFromEnabledList(choice, models);
  const isDefault = enabled === isOnByDefault(models.find(model => model.value === value));
  if (isDefault && !isListed) delete modelOverrides[value];
  else modelOverrides[value] = { enabled };
  return { enabledModelIds: [], modelOverrides };
}

/** The same choice without a list; models that the service doesn't offer now keep their overrides. */
function overridesFromEnabledList(choice: ModelChoice, models: readonly Model[]) {
  const overrides = { ...choice.modelOverrides };
  if (choice.enabledModelIds.length === 0) return overrides;
  for (const model of models) {
    const enabled = isModelEnabled(model, choice);
    if (enabled === isOnByDefault(model)) delete overrides[model.value];
    else overrides[model.value] = { enabled };
  }
  return overrides;
}
