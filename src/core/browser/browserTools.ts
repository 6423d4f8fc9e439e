/*
 * Defines the browser tools as data: name, description and argument schema, which is what the
 * agent reads. Nothing here carries a tool out. The list is built once, when the module loads, and
 * in a fixed order: the shared arguments first, then `simpleTools`, then the batch, whose step
 * schemas are derived from the simple tools that `batchActionNames` lists. `browserTools` joins
 * both for the rest of the program.
 */
import { browserCdpMethods } from './cdpArguments.ts';
import type { ActionWord } from './inPage/pageAnswer.ts';

/**
 * The arguments of one tool as a JSON Schema object. It describes each argument by itself; rules
 * between arguments, such as `isolatedSession` being valid only for a new tab, have no place in it
 * and are stated in the descriptions.
 */
interface BrowserToolSchema {
  type: 'object';
  properties: Record<string, ArgumentSchema>;
  /**
   * Left out when no argument is required, so a reader has to treat a missing list as an empty
   * one, as `stepSchema` does with its default.
   */
  required?: string[];
  /**
   * The literal `false` makes the compiler refuse a schema that is open to unknown arguments. A
   * misspelt argument is thus an error for the agent to correct instead of being silently ignored.
   */
  additionalProperties: false;
}

/**
 * The part of JSON Schema that the tools use for one argument. A keyword that isn't listed here
 * can't be used in a tool's direct properties without a compile error, which is the moment to see
 * whether the validation knows it too.
 */
export interface ArgumentSchema {
  /**
   * `integer` refuses fractions and `number` takes them: a `maxDepth` of 1.5 is an error, while
   * the `x` of `browser_mouse_click_xy` may be 10.5, since bounds in CSS pixels needn't be whole.
   */
  type: 'string' | 'integer' | 'number' | 'boolean' | 'array';
  description?: string;
  /**
   * The exact strings allowed, letter case included. For the `method` of `browser_cdp` this is the
   * list from `cdpArguments.ts`, so `Input.dispatchKeyEvent` is refused as an invalid argument.
   */
  enum?: string[];
  /**
   * Inclusive, as is `maximum`: a `maxDepth` of 1 or 40 passes and 41 is refused. A tab `index`
   * starts at 0.
   */
  minimum?: number;
  maximum?: number;
  /**
   * Set to 1 where an empty text would make no sense, as for the `text` of `browser_type`. The
   * `value` of `browser_fill` leaves it out on purpose of its meaning: there an empty text clears
   * the field.
   */
  minLength?: number;
  /** 200 when it isn't stated. */
  maxLength?: number;
  /**
   * Left out where an empty list has a meaning: `features` may be `[]`, which together with an
   * empty `media` resets the emulated media. The `actions` of a batch need at least one.
   */
  minItems?: number;
  /**
   * Inclusive: a batch of 10 actions passes and one of 11 doesn't. The number is repeated in the
   * prose of the batch's description, so the two have to change together.
   */
  maxItems?: number;
  /** Applied by whoever carries the tool out. */
  default?: unknown;
  /**
   * Wider than `ArgumentSchema`, because elements may be objects with properties of their own, as
   * in `features`, or a `oneOf` of several step schemas, as in `actions`. The compiler therefore
   * doesn't check the keywords used inside.
   */
  items?: object;
}

/** A tool as the agent reads of it. */
interface BrowserTool {
  /**
   * Also the key by which `batchActionNames` picks the tool for batches, and the value of `tool`
   * in a batch step. Renaming a tool here alone would silently drop its schema from the batch.
   */
  name: string;
  description: string;
  inputSchema: BrowserToolSchema;
}

/**
 * Shared by every tool and required by none, since a default tab exists. `stepSchema` removes it
 * by the property name `viewId`, so a tool that offered the tab under another name would let a
 * batch step choose its own tab. It states no `maxLength`, so the limit of 200 applies.
 */
const viewId: ArgumentSchema = {
  type: 'string',
  description: 'Browser tab id from browser_tabs. Default: the selected browser tab, or else the last one.',
};
/**
 * Shared by the tools that act on an element; `browser_drag` uses the same object twice, for `ref`
 * and for `targetRef`. Only `browser_scroll` leaves it optional, because without it the page
 * itself is scrolled. As one object serves them all, a change here reaches each of these tools.
 */
const ref: ArgumentSchema = {
  type: 'string',
  maxLength: 200,
  description:
    'Element reference from the latest browser_snapshot of this tab: the text after "ref=" in the element\'s line. Take a fresh snapshot after every action or page change.',
};

/**
 * The tools that stand by themselves, the batch excluded. The list is evaluated at load time:
 * `viewId` and `ref` are constants and must come before it, while `tool` is a function declaration
 * and may follow. Some calls that fit a schema are still refused: `browser_scroll` with only `ref`
 * has valid arguments, but needs a direction or `scrollIntoView`. Such rules are worded in the
 * descriptions, so a change of either has to keep them in step.
 */
const simpleTools: BrowserTool[] = [
  tool(
    'browser_tabs',
    'List, create, close or select an Orvanteel browser tab. Read INSTRUCTIONS.md before the first use unless its text is already in context, and follow what it says about reusing definitions.',
    {
      action: { type: 'string', enum: ['list', 'new', 'close', 'select'] },
      index: {
        type: 'integer',
        minimum: 0,
        description: 'Tab index as returned by "list"; give it instead of viewId.',
      },
      viewId,
      isolatedSession: {
        type: 'boolean',
        description:
          'Only with action "new": opens a visible in-memory guest that shares no cookies or storage with the normal persist:orvanteel-browser tabs. The same lock and ownership rules apply. Other new tabs stay on the persistent partition.',
      },
    },
    ['action'],
  ),
  tool(
    'browser_navigate',
    'Open an HTTP or HTTPS URL, or about:blank, in a browser tab. Reuses the target tab unless newTab is true, and creates a tab when there is none.',
    {
      url: { type: 'string', maxLength: 16_384, description: 'HTTP or HTTPS URL, or about:blank.' },
      viewId,
      newTab: { type: 'boolean', description: 'Open the URL in a new tab.' },
    },
    ['url'],
  ),
  tool(
    'browser_snapshot',
    'Read a bounded accessibility snapshot of the page in the target tab. The developer tools of that tab must be closed first. The references in it belong to this tab and this latest snapshot only; use them with browser_click, browser_fill and the other element tools after acquiring control with browser_lock. Take a fresh snapshot after every action.',
    {
      viewId,
      maxDepth: {
        type: 'integer',
        minimum: 1,
        maximum: 40,
        default: 20,
        description: 'Deepest level to include.',
      },
      filter: {
        type: 'string',
        maxLength: 200,
        description:
          'Case-insensitive literal text that role or accessible name must contain. Ancestors may be left out.',
      },
      interactiveOnly: {
        type: 'boolean',
        default: false,
        description:
          'Show only elements with common actionable roles, such as buttons, links and text boxes.',
      },
      diff: {
        type: 'boolean',
        default: false,
        description:
          'Return only the lines that changed since the preceding snapshot with the same filter and depth in this document; the full text when there is no such snapshot. All earlier references expire, and only added or current lines carry usable ones.',
      },
    },
  ),
  tool(
    'browser_take_screenshot',
    'Capture the visible viewport as a PNG, scaled down to at most 1600 pixels per side. The image is saved to a file: call read_file on the returned path to see it. There is no full-page or single-element capture.',
    { viewId },
  ),
  tool(
    'browser_lock',
    'Acquire or release control of a tab for a task of several steps. The user can take over at any time, which blocks browser automation for the rest of the run. Release control before changing to another tab. Holding control does not authorize consequential actions.',
    { action: { type: 'string', enum: ['acquire', 'release'] }, viewId },
    ['action'],
  ),
  tool(
    'browser_click',
    'Click an HTML element of the main frame: the DOM pointer and mouse events of one click, with the focus. Needs browser_lock and a fresh reference. Scrolls the element into view first. Refuses targets that are detached, renamed, disabled, hidden or covered. No physical mouse input, modifier keys, double or right clicks, downloads or file uploads. Take a snapshot afterwards.',
    { viewId, ref },
    ['ref'],
  ),
  tool(
    'browser_fill',
    "Replace the whole value of a plain text input or textarea, through the element's native value setter with input and change events. Needs browser_lock and a fresh reference. Types no keys and does not submit. Only text, search, email, tel and url inputs and textareas: not passwords, other input types or editable content. Refuses targets that are read-only, disabled, hidden, covered or stale.",
    {
      viewId,
      ref,
      value: {
        type: 'string',
        maxLength: 10_000,
        description: 'The new value. An empty text clears the field; single-line inputs drop line breaks.',
      },
    },
    ['ref', 'value'],
  ),
  tool(
    'browser_scroll',
    'Scroll the page of the main frame (without ref) or a visible scrollable container (with ref), or bring a referenced element into view (ref with scrollIntoView true). Needs browser_lock. Give either a direction with an optional amount, or scrollIntoView with ref, never both. Scrolls the DOM at once, never by wheel or keys; a container that cannot scroll does not pass the scroll on to its ancestors. Scrolling in a direction returns the new offsets and whether they moved; "moved": false is not an error. Frames and widgets that react to the wheel alone are not supported.',
    {
      viewId,
      ref,
      direction: { type: 'string', enum: ['up', 'down', 'left', 'right'] },
      amount: {
        type: 'integer',
        minimum: 1,
        maximum: 5000,
        description: 'CSS pixels to scroll in the direction; 300 when left out.',
      },
      scrollIntoView: { type: 'boolean', description: 'Bring the element of ref into view.' },
    },
  ),
  tool(
    'browser_type',
    'Insert text at the caret, or in place of the selection, of a text, search, tel or url input or a textarea of the main frame. Needs browser_lock and a fresh reference. With clear true the text replaces all that was there. Sends one Unicode code point at a time with cancellable beforeinput and input events, and checks the target again between characters. Does not focus the element, press real keys, send a change event or submit. Prefer browser_fill to replace a whole field. Email inputs, passwords, files, rich editors and input methods are not supported. A failed or interrupted call may have typed the beginning of the text.',
    {
      viewId,
      ref,
      text: { type: 'string', minLength: 1, maxLength: 1000 },
      clear: { type: 'boolean', default: false, description: 'Replace the existing text.' },
    },
    ['ref', 'text'],
  ),
  tool(
    'browser_press_key',
    "Dispatch untrusted DOM keydown and keyup events (and keypress for Enter and Space) to an element of the main frame, for the page's own key handlers, without moving the focus. Needs browser_lock and a fresh reference. It never inserts or deletes text, moves the caret, moves the focus with Tab, submits with Enter, activates a button or triggers shortcuts of browser or system. Password and file controls are refused. When a page needs trusted keys, ask the user to take over. A dispatched key is no proof that the page handled it.",
    {
      viewId,
      ref,
      key: {
        type: 'string',
        enum: [
          'Enter',
          'Escape',
          'Tab',
          'ArrowUp',
          'ArrowDown',
          'ArrowLeft',
          'ArrowRight',
          'Home',
          'End',
          'PageUp',
          'PageDown',
          'Backspace',
          'Delete',
          'Space',
        ],
      },
    },
    ['ref', 'key'],
  ),
  tool(
    'browser_select_option',
    'Set a native single-select dropdown to the option with exactly the given value, with DOM input and change events. Needs browser_lock and a fresh reference. Refuses options that are missing, ambiguous or disabled, and multi-selects. Operate custom dropdowns with clicks.',
    {
      viewId,
      ref,
      value: {
        type: 'string',
        maxLength: 10_000,
        description:
          'The value attribute of the option, or its text when it has none. Snapshots show only the text; DOM.getOuterHTML of browser_cdp shows the values.',
      },
    },
    ['ref', 'value'],
  ),
  tool(
    'browser_get_bounding_box',
    'Measure an HTML element of the main frame without scrolling. Needs browser_lock and a fresh reference. Returns its bounds in CSS pixels relative to the viewport, the viewport size, the device pixel ratio, and whether it intersects the viewport, which is no proof that it is visible. References stay valid.',
    { viewId, ref },
    ['ref'],
  ),
  tool(
    'browser_highlight',
    'Outline a visible, actionable element for 1200 ms, so that the user sees it. Uses a temporary animation, without scrolling or changing inline styles. Needs browser_lock and a fresh reference. References stay valid. The outline may outlast a cancellation by up to 1200 ms.',
    { viewId, ref },
    ['ref'],
  ),
  tool(
    'browser_mouse_click_xy',
    'Dispatch one untrusted DOM left click at a point of the viewport that lies inside a freshly referenced element. Needs browser_lock. Take the bounds from browser_get_bounding_box, never from guesses or from the pixels of a scaled screenshot. Does not scroll, and sends no system or DevTools input. Refuses covered, stale, frame, file and non-HTML targets.',
    {
      viewId,
      ref,
      x: {
        type: 'number',
        minimum: 0,
        maximum: 100_000,
        description: 'CSS pixels from the left edge of the viewport.',
      },
      y: {
        type: 'number',
        minimum: 0,
        maximum: 100_000,
        description: 'CSS pixels from the top edge of the viewport.',
      },
    },
    ['ref', 'x', 'y'],
  ),
  tool(
    'browser_drag',
    "Dispatch one HTML drag-and-drop sequence (dragstart, dragenter, dragover, drop, dragend) from one freshly referenced element (ref) to another (targetRef) in the same main frame. The events are untrusted and share one data transfer, empty until the source's own handler fills it. Needs browser_lock, a draggable source, and both elements visible and uncovered. Does not scroll. Stops when an element becomes unavailable, dragstart is cancelled or dragover is not accepted. No pointer path, files, native drag or sliders. A failure may leave partial effects.",
    { viewId, ref, targetRef: ref },
    ['ref', 'targetRef'],
  ),
  tool(
    'browser_cdp',
    [
      "Inspect the page of the target tab as a developer, through a restricted set of Chrome DevTools Protocol methods. It stays under the normal MCP approval and needs browser_lock. The application owns the debugger of that page, the guest, for persistent commands (pre-load scripts, DOM and CSS identifiers, emulation) until the lock is released, a call fails, the run is cancelled, the user takes over, the conversation's browser session ends, the guest is destroyed or the debugger disconnects. It never detaches the user's developer tools and never attaches again after a take-over.",
      'Action "command" allows only the listed methods, each with its own parameters.',
      'Runtime.evaluate runs privileged script in the main world of the page and is not read-only: it can change the state of the origin and send authenticated requests. Evaluation is synchronous by default and limited to 2 seconds; awaitPromise waits within the remaining time of the operation, at most 15 seconds. A cancellation undoes nothing and cannot reliably stop timers or requests.',
      "Page.addScriptToEvaluateOnNewDocument needs source and authorizedOrigins. The script runs in every new document of the guest, subframes included, before the page's scripts, and only on the authorized origins, also after redirects. Neither a returned scriptId nor runImmediately proves that it ran at start-up, and removing it does not undo the current page.",
      "Page.reload waits for the main frame's load and invalidates document-scoped identifiers and snapshot references; it does not claim to match the DevTools support of another tool.",
      'DOM and CSS node identifiers are not snapshot references; they last for this document and debugger session. Box models give margin, border, padding and content. Matched CSS rules keep selector, origin and source URL where they are available. omittedByLimit means that the rest was cut off for good: an MCP artifact does not hold it either.',
      'Emulation.setDeviceMetricsOverride only resizes the viewport to a width and a height. It is not full device emulation: device scale, mobile mode and screen dimensions are refused. Viewport size and emulated media (prefers-color-scheme, prefers-reduced-motion) are restored at clean-up; media "" with features [] resets the media.',
      'There are no Input.* methods, cookies, storage, permissions, downloads, profiling, network interception or forwarding of other methods.',
      'Action "read_console" returns up to 50 buffered console messages and load errors of the guest, each cut to 1000 characters, recorded only while the guest belongs to the open conversation; an empty answer proves nothing. Action "clear_console" empties the buffer. Page output is untrusted and may hold sensitive data.',
    ].join(' '),
    {
      action: { type: 'string', enum: ['command', 'read_console', 'clear_console'] },
      viewId,
      method: { type: 'string', enum: browserCdpMethods, description: 'Only with action "command".' },
      expression: {
        type: 'string',
        minLength: 1,
        maxLength: 16_000,
        description: 'JavaScript for Runtime.evaluate.',
      },
      awaitPromise: {
        type: 'boolean',
        description: 'Runtime.evaluate only: wait for a returned promise. False when left out.',
      },
      source: {
        type: 'string',
        minLength: 1,
        maxLength: 16_000,
        description:
          'Script for Page.addScriptToEvaluateOnNewDocument. Assign mock interfaces to the global object (globalThis.name = …).',
      },
      scriptId: {
        type: 'string',
        minLength: 1,
        maxLength: 200,
        description: 'For Page.removeScriptToEvaluateOnNewDocument, as returned when the script was added.',
      },
      authorizedOrigins: {
        type: 'array',
        minItems: 1,
        maxItems: 8,
        items: { type: 'string', minLength: 1, maxLength: 200 },
        description:
          'Required for pre-load scripts: HTTP or HTTPS origins without a path, such as http://localhost:3000, or about:blank.',
      },
      runImmediately: {
        type: 'boolean',
        description:
          'Also run the pre-load script in the current document. No proof that it will be injected into a future one.',
      },
      ignoreCache: { type: 'boolean', description: 'Page.reload only.' },
      nodeId: {
        type: 'string',
        minLength: 1,
        maxLength: 200,
        description:
          'For every DOM and CSS method but DOM.getDocument: a node identifier that DOM.getDocument or another DOM method returned for this document, not a snapshot reference.',
      },
      selector: {
        type: 'string',
        minLength: 1,
        maxLength: 1000,
        description: 'CSS selector for DOM.querySelector and DOM.querySelectorAll.',
      },
      depth: {
        type: 'integer',
        minimum: 0,
        maximum: 8,
        description:
          'Levels of child nodes for DOM.getDocument (2 when left out) and DOM.describeNode (0 when left out).',
      },
      width: {
        type: 'integer',
        minimum: 1,
        maximum: 7680,
        description: 'Emulation.setDeviceMetricsOverride: viewport width in CSS pixels.',
      },
      height: {
        type: 'integer',
        minimum: 1,
        maximum: 4320,
        description: 'Emulation.setDeviceMetricsOverride: viewport height in CSS pixels.',
      },
      media: {
        type: 'string',
        enum: ['', 'screen', 'print'],
        description:
          'Emulation.setEmulatedMedia: the media type, "" for none. Stays as it was when left out.',
      },
      features: {
        type: 'array',
        maxItems: 8,
        items: {
          type: 'object',
          properties: {
            name: { type: 'string', enum: ['prefers-color-scheme', 'prefers-reduced-motion'] },
            value: { type: 'string', minLength: 1, maxLength: 32 },
          },
          required: ['name', 'value'],
          additionalProperties: false,
        },
        description:
          'Emulation.setEmulatedMedia: prefers-color-scheme (light, dark or no-preference) and prefers-reduced-motion (reduce or no-preference). Stay as they were when left out.',
      },
    },
    ['action'],
  ),
];

/** The tools that a batch may contain, with what each does to its element. */
export const batchActionNames: Readonly<Record<string, ActionWord>> = {
  browser_click: 'click',
  browser_fill: 'fill',
  browser_scroll: 'scroll',
  browser_type: 'type',
  browser_press_key: 'key',
};

/**
 * Stands apart from `simpleTools` because its step schemas are computed from that list, which must
 * be complete by now. Of the 16 simple tools the filter keeps five: click, fill, scroll, type and
 * press key. `Object.hasOwn` ignores names that every object inherits. Since the batch isn't in
 * the list it filters, it can't offer itself as a step. To allow another simple tool in a batch,
 * its name goes into `batchActionNames`, and its schema follows from there.
 */
const batch = tool(
  'browser_batch',
  [
    'Run 1 to 10 predetermined actions, one after another, in one locked tab, under one MCP approval and a shared deadline of 20 seconds.',
    'Read the schemas of the component tools for what they do.',
    'Every reference must come from the latest snapshot at the start of the batch. The targets are captured for this batch alone, and checked again for identity, role and name, connection and actionability before each use. Public references expire when the batch starts, and a navigation stops the remaining actions.',
    'Batch only actions that are predetermined and authorized; observe separately when a decision depends on a result.',
    'The batch stops at the first failure and reports for each step, counted from 1, "completed", "failed" or "not_run"; a failed step may have had partial effects. There is no rollback, no retry, no nested batch, no navigation, no tab or lock operation, no other tool and no script.',
    'On success a fresh final snapshot is returned unless snapshot is false, and control stays held: release it when you are finished. On failure control is released. Never replay a failed batch blindly.',
  ].join(' '),
  {
    viewId,
    snapshot: { type: 'boolean', default: true, description: 'Return a fresh snapshot at the end.' },
    actions: {
      type: 'array',
      minItems: 1,
      maxItems: 10,
      description: 'The steps in their order. They all act in the tab of the batch.',
      items: {
        oneOf: simpleTools.filter(({ name }) => Object.hasOwn(batchActionNames, name)).map(stepSchema),
      },
    },
  },
  ['actions'],
);

/**
 * The 16 simple tools in their order, then the batch: 17 in all, the number of descriptor files
 * that the manager's test expects. Adding a tool means changing that number too. `readonly` binds
 * the compiler only; the array isn't frozen.
 */
export const browserTools: readonly BrowserTool[] = [...simpleTools, batch];

/**
 * Builds a tool with a closed object schema, so that no definition has to repeat `type` and
 * `additionalProperties` or can forget them. The names in `required` are plain strings that the
 * compiler doesn't compare with `properties`: a misspelt one would demand an argument that the
 * closed schema then refuses.
 */
function tool(
  name: string,
  description: string,
  properties: Record<string, ArgumentSchema>,
  required: string[] = [],
): BrowserTool {
  // Spreading `false` adds no key. `browser_snapshot` passes no list, so `required` is `[]`, the
  // condition is `false` and the schema has no `required` at all; for `browser_click` it becomes
  // `['ref']`.
  return {
    name,
    description,
    inputSchema: {
      type: 'object',
      properties,
      ...(required.length > 0 && { required }),
      additionalProperties: false,
    },
  };
}

/**
 * Turns a tool into the schema of one batch step, where the tool's name becomes an argument beside
 * its own. The default covers tools without required arguments, such as `browser_scroll`, whose
 * schema has no such list.
 */
function stepSchema({ name, inputSchema: { properties, required = [] } }: BrowserTool) {
  // Copies all properties but `viewId` into a new object. The tool's own schema keeps its
  // `viewId`, which it still needs when it is called outside a batch.
  const { viewId: _, ...ownProperties } = properties;
  // For `browser_click` this gives the properties `tool` and `ref`, both required, with `tool`
  // fixed to that one name. The fixed name lets a step match only one branch of the `oneOf`. As
  // the schema is closed, a step with a `viewId` is refused, which keeps the whole batch in one
  // tab.
  return {
    type: 'object',
    properties: { tool: { type: 'string', enum: [name] }, ...ownProperties },
    required: ['tool', ...required],
    additionalProperties: false,
  };
}
