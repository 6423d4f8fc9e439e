import { hasControlCharacter, hasSubstitution } from '../../protocol/values/enteredText.ts';
import type { PluginConnectField } from '../../protocol/settings/plugins.ts';
import { isObject } from '../../protocol/values/values.ts';

const MOST_INPUTS = 4;
const LONGEST_VALUE = 4096;

/** What may be sent of what the user has entered, by input id. Throws when something is missing or can't be right. */
export function validateConnectValues(inputs: PluginConnectField[], values: unknown): Record<string, string> {
  const ids = new Set(inputs.map(({ id }) => id));
  const isForm = inputs.length >= 1 && inputs.length <= MOST_INPUTS && ids.size === inputs.length;
  if (!isForm || !isObject(values) || Object.keys(values).some(id => !ids.has(id))) throw refusal();
  const accepted = inputs.flatMap(({ id, required }): [string, string][] => {
    const value: unknown = Object.hasOwn(values, id) ? values[id] : undefined;
    if (value === undefined || value === '') {
      if (required) throw refusal();
      return [];
    }
    if (typeof value !== 'string' || value.length > LONGEST_VALUE) throw refusal();
    if (hasControlCharacter(value) || hasSubstitution(value)) throw refusal();
    return [[id, value]];
  });
  return Object.fromEntries(accepted);
}

export function connectValuesValid(inputs: PluginConnectField[], values: Record<string, string>): boolean {
  try {
    validateConnectValues(inputs, filledValues(inputs, values));
    return true;
  } catch {
    return false;
  }
}

/** Of the form's own inputs, those with something in them. A text that was copied may come with blanks around it. */
export function filledValues(inputs: PluginConnectField[], values: Record<string, string>) {
  const entered = inputs.map(({ id }) => [id, (values[id] ?? '').trim()]);
  return Object.fromEntries(entered.filter(([, value]) => value)) as Record<string, string>;
}

const refusal = () => new Error('Enter the required fields.');
