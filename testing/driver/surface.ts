import { writeFile } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import type { DriverSession } from './appProcess.ts';
import { keyPress, parseKeys, type KeyPress } from './keys.ts';

/** The exact accessible name, or an expression that it matches. */
export type Name = string | RegExp;

export interface WaitOptions {
  /** Milliseconds; 60,000 unless given. */
  timeout?: number;
}

export interface ClickOptions extends WaitOptions {
  button?: 'left' | 'middle' | 'right';
  /** 2 for a double click. */
  count?: number;
}

/** What the accessibility tree tells about an element. */
export interface Found {
  role: string;
  name: string;
  value: string;
  /** States that are set, such as `checked`, `expanded`, `selected`, `disabled`, `focused`. */
  [state: string]: unknown;
}

type Element = { found: Found; backendNodeId: number };
type Point = { x: number; y: number };

/** So long a hand takes between the presses of a double click. */
const HAND_MS = 150;
/** When the mouse was pressed for that time in a row, as the page hears it: a busy computer would make single clicks of them. */
export const pressTime = (start: number, clickCount: number) => (start + HAND_MS * (clickCount - 1)) / 1000;

/** Another click in the same place is the second half of a double click, unless it comes later, whatever was pressed between:
 *  a press that closes something may end without a click. */
const clicks: (Point & { at: number })[] = [];
const isJustPressed = ({ x, y }: Point) =>
  clicks.some(last => Date.now() - last.at < 500 && Math.hypot(x - last.x, y - last.y) < 12);

/** Not there yet; worth another look until the time is up. */
class NotYetError extends Error {}

/** A page as its user meets it: elements are found by role and name through the accessibility tree, which also
 *  sees menus and message boxes, and real mouse and key events reach them. Every action waits until its element
 *  can take it. */
export class Surface {
  readonly session: DriverSession;
  /** Limits the search to what lies inside this element. */
  readonly #scope: [role: string, name: Name | undefined][];

  constructor(session: DriverSession, scope: [role: string, name: Name | undefined][] = []) {
    this.session = session;
    this.#scope = scope;
  }

  /** The same page, looking only inside one element: `within('dialog', 'Settings').click('button', 'Close')`. */
  within(role: string, name?: Name): Surface {
    return new Surface(this.session, [...this.#scope, [role, name]]);
  }

  /** Runs a function with these arguments, or an expression, in the page; promises are waited for. */
  async evaluate<Args extends unknown[], Result>(
    script: string | ((...args: Args) => Result),
    ...args: Args
  ): Promise<Awaited<Result>> {
    const values = args.map(value => (value === undefined ? 'undefined' : JSON.stringify(value)));
    const { result, exceptionDetails } = await this.session.send('Runtime.evaluate', {
      expression: typeof script === 'string' ? script : `(${String(script)})(${values.join()})`,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    if (exceptionDetails) throw pageError(exceptionDetails);
    return result.value;
  }

  /** Resolves with the value as soon as the script gives a truthy one. */
  async waitUntil<Args extends unknown[], Result>(
    script: string | ((...args: Args) => Result),
    ...args: Args
  ): Promise<Awaited<Result>> {
    return this.#retry(`Waiting for ${String(script)}`, {}, async () => {
      const value = await this.evaluate(script, ...args);
      if (!value) throw new NotYetError(`it gave ${String(value)}`);
      return value;
    });
  }

  async waitFor(role: string, name?: Name, options: WaitOptions = {}): Promise<Found> {
    const { found } = await this.#retry(`Waiting for ${describe(role, name)}`, options, () =>
      this.#find(role, name),
    );
    return found;
  }

  async waitForGone(role: string, name?: Name, options: WaitOptions = {}): Promise<void> {
    await this.#retry(`Waiting until ${describe(role, name)} is gone`, options, async () => {
      if ((await this.findAll(role, name)).length > 0) throw new NotYetError('it is still there');
    });
  }

  /** All that are there this moment, in document order. */
  async findAll(role: string, name?: Name): Promise<Found[]> {
    return (await this.#elements(role, name)).map(element => element.found);
  }

  /** The text that an element shows. */
  async text(role: string, name?: Name): Promise<string> {
    const element = await this.#retry(`Reading ${describe(role, name)}`, {}, () => this.#find(role, name));
    return this.#callOn(element, 'function () { return this.innerText ?? this.textContent; }');
  }

  async click(role: string, name?: Name, options: ClickOptions = {}): Promise<void> {
    const { button = 'left', count = 1 } = options;
    const point = await this.#pointAt(`Clicking ${describe(role, name)}`, role, name, options);
    const start = Date.now();
    for (let clickCount = 1; clickCount <= count; clickCount++) {
      // What the press before has changed is there by then.
      if (clickCount > 1) await sleep(HAND_MS);
      const press = { button, clickCount, timestamp: pressTime(start, clickCount) };
      await this.#mouse('mousePressed', point, press);
      await this.#mouse('mouseReleased', point, press);
    }
    clicks.push({ ...point, at: Date.now() });
  }

  async hover(role: string, name?: Name, options: WaitOptions = {}): Promise<void> {
    await this.#pointAt(`Pointing at ${describe(role, name)}`, role, name, options);
  }

  /** Drags the element by so many pixels, in three steps. `midway` runs before the button is let go. */
  async drag(
    role: string,
    name: Name | undefined,
    by: Partial<Point>,
    midway: () => Promise<void> = async () => {},
  ): Promise<void> {
    const start = await this.#pointAt(`Dragging ${describe(role, name)}`, role, name, {});
    const after = (part: number) => ({ x: start.x + (by.x ?? 0) * part, y: start.y + (by.y ?? 0) * part });
    await this.#mouse('mousePressed', start, { button: 'left', clickCount: 1 });
    for (const part of [1 / 3, 2 / 3, 1])
      await this.#mouse('mouseMoved', after(part), { button: 'left', buttons: 1 });
    await midway();
    await this.#mouse('mouseReleased', after(1), { button: 'left', clickCount: 1 });
  }

  /** Turns the mouse wheel over the element, downwards unless negative. */
  async wheel(role: string, name: Name | undefined, deltaY: number): Promise<void> {
    const point = await this.#pointAt(`Scrolling ${describe(role, name)}`, role, name, {});
    await this.#mouse('mouseWheel', point, { deltaX: 0, deltaY });
  }

  /** Types at the end of what the field holds. */
  async type(role: string, name: Name | undefined, text: string): Promise<void> {
    await this.#focus(role, name, 'moveToEndOfDocument');
    await this.#write(text);
  }

  /** Replaces what the field holds. */
  async fill(role: string, name: Name | undefined, text: string): Promise<void> {
    await this.#focus(role, name, 'selectAll');
    if (text) await this.#write(text);
    else await this.press('Delete');
  }

  /** A key or a combination, such as "Enter" or "Control+Shift+P", to whatever has the focus. */
  async press(keys: string): Promise<void> {
    await this.#key(parseKeys(keys));
  }

  /** Writes a PNG picture and returns its bytes. */
  async screenshot(path?: string): Promise<Buffer> {
    const { data } = await this.session.send('Page.captureScreenshot', { format: 'png' });
    const picture = Buffer.from(data, 'base64');
    if (path) await writeFile(path, picture);
    return picture;
  }

  /** Roles and names of all that is there, one a line, indented as it is nested. */
  async outline(): Promise<string> {
    const { nodes } = await this.session.send('Accessibility.getFullAXTree');
    const nodeById = new Map<string, any>(nodes.map((node: any) => [node.nodeId, node]));
    const lines: string[] = [];
    const add = (node: any, depth: number) => {
      const { role, name } = foundIn(node);
      const shown = !node.ignored && (name || !unnamedRoles.has(role)) && role !== 'InlineTextBox';
      if (shown) lines.push(`${'  '.repeat(depth)}${role}${name ? ` "${name}"` : ''}`);
      for (const id of node.childIds ?? []) {
        const child = nodeById.get(id);
        if (child) add(child, shown ? depth + 1 : depth);
      }
    };
    if (nodes[0]) add(nodes[0], 0);
    return lines.join('\n');
  }

  async #focus(role: string, name: Name | undefined, command: string) {
    await this.click(role, name);
    await this.session.send('Input.dispatchKeyEvent', { type: 'keyDown', commands: [command] });
  }

  async #write(text: string) {
    // Sent without waiting in between; they arrive in this order.
    await Promise.all(
      Array.from(text, character => {
        const press = keyPress(character === '\n' ? 'Enter' : character);
        return press ? this.#key(press) : this.session.send('Input.insertText', { text: character });
      }),
    );
  }

  async #key(press: KeyPress) {
    const { text, ...up } = press;
    await Promise.all([
      this.session.send('Input.dispatchKeyEvent', { type: text ? 'keyDown' : 'rawKeyDown', ...press }),
      this.session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...up }),
    ]);
  }

  async #mouse(type: string, point: Point, options: object = {}) {
    await this.session.send('Input.dispatchMouseEvent', { type, ...point, ...options });
  }

  /** Moves the mouse to the element once a click there would reach it. */
  async #pointAt(doing: string, role: string, name: Name | undefined, options: WaitOptions): Promise<Point> {
    return this.#retry(doing, options, async () => {
      const element = await this.#find(role, name);
      if (element.found.disabled) throw new NotYetError('it is disabled');
      const place = await this.#callOn(element, placeInPage);
      if (typeof place === 'string') throw new NotYetError(place);
      await this.#mouse('mouseMoved', place);
      if (!(await this.#callOn(element, isUnderMouse))) throw new NotYetError('it is not drawn yet');
      if (isJustPressed(place)) throw new NotYetError('something was pressed there just now');
      return place as Point;
    });
  }

  async #find(role: string, name: Name | undefined): Promise<Element> {
    const elements = await this.#elements(role, name);
    if (elements.length === 1) return elements[0];
    if (elements.length === 0) throw new NotYetError('it is not there');
    const names = elements.map(({ found }) => describe(found.role, found.name)).join(', ');
    throw new NotYetError(`there are ${elements.length} of them; name one exactly or use within(): ${names}`);
  }

  async #elements(role: string, name: Name | undefined): Promise<Element[]> {
    const { result } = await this.session.send('Runtime.evaluate', { expression: 'document' });
    let objectId: string = result.objectId;
    for (const [scopeRole, scopeName] of this.#scope) {
      const [scope, ...others] = await this.#query(objectId, scopeRole, scopeName);
      if (!scope || others.length > 0) {
        const problem = scope ? `there are ${others.length + 1} of` : 'there is no';
        throw new NotYetError(`${problem} ${describe(scopeRole, scopeName)} to look into`);
      }
      objectId = await this.#resolve(scope);
    }
    return this.#query(objectId, role, name);
  }

  async #query(objectId: string, role: string, name: Name | undefined): Promise<Element[]> {
    const { nodes } = await this.session.send('Accessibility.queryAXTree', { objectId, role });
    return nodes
      .filter((node: any) => !node.ignored && node.backendDOMNodeId)
      .map((node: any): Element => ({ found: foundIn(node), backendNodeId: node.backendDOMNodeId }))
      .filter(
        ({ found }: Element) =>
          name === undefined || (typeof name === 'string' ? found.name === name : name.test(found.name)),
      );
  }

  async #resolve({ backendNodeId }: Element): Promise<string> {
    const { object } = await this.session.send('DOM.resolveNode', { backendNodeId });
    return object.objectId;
  }

  async #callOn(element: Element, functionDeclaration: string): Promise<any> {
    const { result, exceptionDetails } = await this.session.send('Runtime.callFunctionOn', {
      objectId: await this.#resolve(element),
      functionDeclaration,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails) throw pageError(exceptionDetails);
    return result.value;
  }

  /** Looks again, a little later each time, until the page is as far as `attempt` needs it. */
  async #retry<T>(doing: string, { timeout = 60_000 }: WaitOptions, attempt: () => Promise<T>): Promise<T> {
    const end = performance.now() + timeout;
    for (let pause = 5; ; pause = Math.min(pause * 1.5, 60)) {
      try {
        return await attempt();
      } catch (error) {
        if (!(error instanceof NotYetError) && !isStale(error)) throw error;
        if (performance.now() > end) {
          const message = `${doing} took longer than ${timeout / 1000} s: ${(error as Error).message}.`;
          throw new Error(`${message}\nThe page holds:\n${await this.outline()}`);
        }
        await sleep(pause);
      }
    }
  }
}

/** The element was replaced, or the page loaded anew, between two steps of one look. */
function isStale(error: unknown) {
  return (
    error instanceof Error &&
    /No node with given id|Could not find node|not belong to the document|context.*(destroyed|id)|Cannot find context|Could not find object|navigated or closed/i.test(
      error.message,
    )
  );
}

const unnamedRoles = new Set(['generic', 'none', 'StaticText', 'LayoutTableCell', 'paragraph', 'group']);

function foundIn(node: any): Found {
  const states = (node.properties ?? []).map((property: any) => [property.name, property.value.value]);
  return {
    ...Object.fromEntries(states),
    role: node.role?.value ?? '',
    name: node.name?.value ?? '',
    value: String(node.value?.value ?? ''),
  };
}

function describe(role: string, name: Name | undefined) {
  if (name === undefined) return role;
  return `${role} ${typeof name === 'string' ? `"${name}"` : String(name)}`;
}

function pageError(details: any) {
  return new Error(details.exception?.description ?? details.exception?.value ?? details.text);
}

/** Runs on the element: the point to click once it rests there uncovered, else what is in the way. */
const placeInPage = `async function () {
  const element = this.nodeType === Node.ELEMENT_NODE ? this : this.parentElement;
  // Things move from frame to frame, however long a busy computer takes for one.
  const frame = () => new Promise(resolve => {
    requestAnimationFrame(() => resolve(true));
    setTimeout(resolve, 10_000, false);
  });
  const box = () => {
    const rects = [...element.getClientRects()].filter(rect => rect.width > 0 && rect.height > 0);
    return rects[0];
  };
  // On a busy computer two frames in a row can show the same moment of an animation.
  const moves = ({ playState, effect }) =>
    playState === 'running' && effect?.target?.contains(element) && effect.getComputedTiming().endTime < Infinity;
  element.scrollIntoViewIfNeeded();
  if (!(await frame())) return 'the page is not drawn';
  const before = box();
  if (!before) return 'it has no size';
  if (!(await frame())) return 'the page is not drawn';
  const now = box();
  if (!now) return 'it has no size';
  const isAnimated = element.getRootNode().getAnimations().some(moves);
  if (isAnimated || ['x', 'y', 'width', 'height'].some(side => before[side] !== now[side])) return 'it is moving';
  const middle = (start, length, end) => (Math.max(start, 0) + Math.min(start + length, end)) / 2;
  const x = middle(now.x, now.width, innerWidth), y = middle(now.y, now.height, innerHeight);
  const hit = element.getRootNode().elementFromPoint(x, y);
  if (!hit) return 'it lies outside the window';
  const own = element.contains(hit) || hit.closest('label')?.control === element;
  if (!own) return 'it is covered by <' + hit.localName + (hit.className ? ' class="' + hit.className + '"' : '') + '>';
  return { x, y };
}`;

/** Runs on the element. The browser gives the mouse to what it has drawn: beneath something that has only just come, that
 *  may still be the page of a browser tab. */
const isUnderMouse = `function () {
  const element = this.nodeType === Node.ELEMENT_NODE ? this : this.parentElement;
  return !document.querySelector('orvanteel-guest') || [element, ...(element.labels ?? [])].some(part => part.matches(':hover'));
}`;
