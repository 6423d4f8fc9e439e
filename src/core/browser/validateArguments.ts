import { isObject } from '../../protocol/values/values.ts';
import { batchActionNames, browserTools, type ArgumentSchema } from './browserTools.ts';
import { validateBrowserCdpArgs } from './cdpArguments.ts';

const LONGEST_TEXT = 200;
const MOST_STEPS = 10;

type Args = Record<string, unknown>;

/** Refuses a call that doesn't fit the tool's schema, in words that tell the agent what to change. */
export function validateArguments(name: string, args: Args): void {
  const tool = browserTools.find(each => each.name === name);
  if (!tool) throw new Error('Unknown built-in browser tool.');
  const { properties, required = [] } = tool.inputSchema;
  for (const argument of required) {
    if (args[argument] === undefined) throw new Error(`Missing argument: ${argument}`);
  }
  for (const [argument, value] of Object.entries(args)) {
    const isKnown = Object.hasOwn(properties, argument);
    if (!isKnown || !fits(value, properties[argument]!)) throw new Error(`Invalid argument: ${argument}`);
  }
  if (name === 'browser_scroll') validateScroll(args);
  else if (name === 'browser_cdp') validateBrowserCdpArgs(args);
  else if (name === 'browser_tabs') validateTabs(args);
  else if (name === 'browser_batch') validateBatch(args.actions);
}

function validateScroll({ ref, scrollIntoView, direction, amount }: Args): void {
  if (scrollIntoView === true) {
    if (ref !== undefined && direction === undefined && amount === undefined) return;
    throw new Error('scrollIntoView requires ref and cannot be combined with direction or amount.');
  }
  if (direction === undefined) {
    throw new Error('Specify a scroll direction or use scrollIntoView with ref.');
  }
}

function validateTabs({ action, isolatedSession }: Args): void {
  if (isolatedSession !== undefined && action !== 'new') {
    throw new Error('isolatedSession is only valid when creating a tab.');
  }
}

function validateBatch(actions: unknown) {
  if (!Array.isArray(actions) || actions.length < 1 || actions.length > MOST_STEPS) {
    throw new Error('A browser batch requires 1–10 actions.');
  }
  actions.forEach((step: unknown, index) => {
    const place = `Invalid batch step ${index + 1}:`;
    const tool = isObject(step) && !('viewId' in step) ? step.tool : undefined;
    if (typeof tool !== 'string' || !Object.hasOwn(batchActionNames, tool)) {
      throw new Error(`${place} use a supported action without a per-step viewId.`);
    }
    const { tool: _, ...args } = step as Args;
    try {
      validateArguments(tool, args);
    } catch (error) {
      throw new Error(`${place} ${(error as Error).message || 'invalid arguments'}`, { cause: error });
    }
  });
}

function fits(value: unknown, schema: ArgumentSchema): boolean {
  const { type, minimum = -Infinity, maximum = Infinity, minLength = 0, maxLength = LONGEST_TEXT } = schema;
  if (schema.enum && !schema.enum.includes(String(value))) return false;
  if (type === 'array') return Array.isArray(value);
  if (type === 'integer' && !Number.isInteger(value)) return false;
  if (typeof value !== (type === 'integer' ? 'number' : type)) return false;
  if (typeof value === 'number') return Number.isFinite(value) && value >= minimum && value <= maximum;
  if (typeof value === 'string') return value.length >= minLength && value.length <= maxLength;
  return true;
}
