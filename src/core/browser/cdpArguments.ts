/**
 * Checks the arguments of a `browser_cdp` call and throws on the first thing that doesn't fit; a
 * call that passes is left unchanged. One table of methods and parameters feeds the method type,
 * the set of known names and the test of what a method accepts. Names are settled first and values
 * after them, so the later checks can rely on foreign parameters being gone. Origins go through an
 * exported parser that also gives their normal form.
 */
type Args = Record<string, unknown>;

/** The methods that the agent may call, each with the parameters that it takes. */
const parametersByMethod = {
  'Runtime.evaluate': ['expression', 'awaitPromise'],
  'Performance.getMetrics': [],
  'Page.getLayoutMetrics': [],
  'Page.addScriptToEvaluateOnNewDocument': ['source', 'authorizedOrigins', 'runImmediately'],
  'Page.removeScriptToEvaluateOnNewDocument': ['scriptId'],
  'Page.reload': ['ignoreCache'],
  'DOM.getDocument': ['depth'],
  'DOM.querySelector': ['nodeId', 'selector'],
  'DOM.querySelectorAll': ['nodeId', 'selector'],
  'DOM.describeNode': ['nodeId', 'depth'],
  'DOM.getOuterHTML': ['nodeId'],
  'DOM.getBoxModel': ['nodeId'],
  'CSS.getComputedStyleForNode': ['nodeId'],
  'CSS.getMatchedStylesForNode': ['nodeId'],
  'Emulation.setDeviceMetricsOverride': [
    'width',
    'height',
    'deviceScaleFactor',
    'mobile',
    'screenWidth',
    'screenHeight',
  ],
  'Emulation.clearDeviceMetricsOverride': [],
  'Emulation.setEmulatedMedia': ['media', 'features'],
} satisfies Record<string, string[]>;

export type BrowserCdpMethod = keyof typeof parametersByMethod;
export const browserCdpMethods = Object.keys(parametersByMethod) as BrowserCdpMethod[];

/**
 * A method added to the table counts as persistent unless it is listed here too.
 */
const passingMethods: BrowserCdpMethod[] = [
  'Runtime.evaluate',
  'Performance.getMetrics',
  'Page.getLayoutMetrics',
];
/** What they set up, or the ids that they give, must outlast the call. */
export const persistentCdpMethods: ReadonlySet<string> = new Set(
  browserCdpMethods.filter(method => !passingMethods.includes(method)),
);

const commonNames = ['viewId', 'action', 'method'];
/**
 * The union over all methods: a name found here may still be wrong for the method at hand, which
 * is tested separately.
 */
const knownNames = new Set<string>([...commonNames, ...Object.values(parametersByMethod).flat()]);

/**
 * A `Map`, so that a name such as `constructor` finds nothing inherited. Its keys are `unknown`
 * because names are looked up before anything is known about their type.
 */
const mediaFeatures = new Map<unknown, string[]>([
  ['prefers-color-scheme', ['light', 'dark', 'no-preference']],
  ['prefers-reduced-motion', ['reduce', 'no-preference']],
]);

/** Refuses a call of `browser_cdp` whose arguments don't belong together; each fits its schema already. */
export function validateBrowserCdpArgs(args: Args) {
  // Keys count even when their value is undefined: `{ action: 'read_console', method: undefined }`
  // is refused.
  const names = Object.keys(args);
  for (const name of names) if (!knownNames.has(name)) throw new Error(`Invalid argument: ${name}`);
  // Whatever isn't `command` is held to the console rule; the action's own spelling isn't checked
  // here.
  if (args.action !== 'command') {
    if (names.some(name => name !== 'viewId' && name !== 'action')) {
      throw new Error('Console actions do not accept method or command parameters.');
    }
    return;
  }
  if (args.method === undefined) throw new Error('A CDP command requires method.');
  // Comparing with the listed names keeps inherited ones such as `toString` out, and gives the
  // value the narrow type that the table lookup needs.
  const method = browserCdpMethods.find(each => each === args.method);
  if (!method) throw new Error('Invalid argument: method');
  const accepted: string[] = parametersByMethod[method];
  for (const name of names) {
    if (!commonNames.includes(name) && !accepted.includes(name)) {
      throw new Error(`${method} does not accept ${name}.`);
    }
  }
  validateMethodArgs(method, args);
}

function validateMethodArgs(method: BrowserCdpMethod, args: Args) {
  // These can be tested without regard to the method: a flag that it doesn't take was refused
  // before.
  for (const name of ['awaitPromise', 'runImmediately', 'ignoreCache']) {
    if (args[name] !== undefined && typeof args[name] !== 'boolean') {
      throw new Error(`Invalid argument: ${name}`);
    }
  }
  if (method.startsWith('DOM.') || method.startsWith('CSS.')) return validateInspection(method, args);
  // Methods without a case, such as `Page.reload`, have nothing left to check.
  switch (method) {
    case 'Runtime.evaluate':
      return requireText(args.expression, 16_000, `${method} requires expression (1–16000 characters).`);
    case 'Page.addScriptToEvaluateOnNewDocument':
      requireText(args.source, 16_000, `${method} requires source (1–16000 characters).`);
      validateOrigins(args.authorizedOrigins);
      return;
    case 'Page.removeScriptToEvaluateOnNewDocument':
      return requireText(args.scriptId, 200, `${method} requires scriptId.`);
    case 'Emulation.setDeviceMetricsOverride':
      for (const name of ['deviceScaleFactor', 'mobile', 'screenWidth', 'screenHeight']) {
        if (name in args) throw new Error(`Invalid argument: ${name}`);
      }
      // Both sizes are required: with `width: 800` alone, `height` is undefined, which is no
      // integer.
      requireInteger(args, 'width', 1, 7680);
      requireInteger(args, 'height', 1, 4320);
      return;
    case 'Emulation.setEmulatedMedia':
      return validateMedia(args);
  }
}

function validateInspection(method: string, args: Args) {
  // An inspection starts at the document, so this method alone needs no node id.
  if (method !== 'DOM.getDocument') {
    requireText(args.nodeId, 200, `${method} requires nodeId from this document's DOM inspection.`);
  }
  // The prefix covers `DOM.querySelectorAll` as well.
  if (method.startsWith('DOM.querySelector')) {
    requireText(args.selector, 1000, `${method} requires selector (1–1000 characters).`);
  }
  // May be left out. Only `DOM.getDocument` and `DOM.describeNode` get here with a depth, as the
  // table lists it for no other method.
  if (args.depth !== undefined) requireInteger(args, 'depth', 0, 8);
}

function validateOrigins(origins: unknown) {
  const isOrigin = (origin: unknown) =>
    typeof origin === 'string' && origin.length >= 1 && origin.length <= 200;
  if (!Array.isArray(origins) || origins.length < 1 || origins.length > 8 || !origins.every(isOrigin)) {
    throw new Error('authorizedOrigins must be 1–8 non-empty strings.');
  }
  // Called for its errors alone: the normalised origins are dropped, so `args` keeps the caller's
  // spelling.
  origins.forEach(parseAuthorizedOrigin);
}

/** The origin as a page's `location.origin` names it, or "about:blank". */
export function parseAuthorizedOrigin(value: string): string {
  // Taken before the test below, which its protocol would fail.
  if (value === 'about:blank') return value;
  // Throws by itself for text that is no absolute address, such as `a.test`.
  const url = new URL(value);
  // User names, paths and queries all make the address longer than its origin.
  if (!/^https?:$/.test(url.protocol) || url.href !== `${url.origin}/`) {
    throw new Error(
      'authorizedOrigins entries must be HTTP/HTTPS origins or about:blank, without credentials or paths.',
    );
  }
  return url.origin;
}

function validateMedia({ media, features }: Args) {
  // Undefined means left out, while an empty string or array is a request to reset and passes.
  if (media === undefined && features === undefined) {
    throw new Error(
      'Emulation.setEmulatedMedia requires media and/or features. Pass media:"" and features:[] to reset both.',
    );
  }
  if (media !== undefined && media !== '' && media !== 'screen' && media !== 'print') {
    throw new Error('Invalid argument: media');
  }
  if (features === undefined) return;
  if (!Array.isArray(features) || features.length > 8) {
    throw new Error('features must be an array of at most 8 supported media features.');
  }
  for (const feature of features) {
    // `typeof` says `object` for null and arrays too, so both are ruled out before the keys are
    // read.
    if (feature === null || typeof feature !== 'object' || Array.isArray(feature)) {
      throw new Error('Each media feature must be { name, value }.');
    }
    if (Object.keys(feature).some(key => key !== 'name' && key !== 'value')) {
      throw new Error('Media features only accept name and value.');
    }
    // An unknown name gives undefined and is refused like a wrong value. `reduce` fits
    // `prefers-reduced-motion` but fails under `prefers-color-scheme`.
    if (!mediaFeatures.get(feature.name)?.includes(feature.value)) {
      throw new Error(
        'Supported media features are prefers-color-scheme (light|dark|no-preference) and prefers-reduced-motion (reduce|no-preference).',
      );
    }
  }
}

/**
 * Lengths count UTF-16 units, and text made of spaces passes.
 */
function requireText(value: unknown, longest: number, message: string) {
  if (typeof value !== 'string' || value.length < 1 || value.length > longest) throw new Error(message);
}

function requireInteger(args: Args, name: string, least: number, most: number) {
  // Nothing is converted: `'800'`, `800.5` and a missing value fail, while both limits themselves
  // are allowed.
  const value = args[name];
  if (!Number.isInteger(value) || (value as number) < least || (value as number) > most) {
    throw new Error(`${name} must be an integer from ${least} to ${most}.`);
  }
}
