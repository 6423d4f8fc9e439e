/*
 * Acts on one element inside the page, either by sending it the events of a key press or by
 * replacing its selection with text. Both share the checks of expiry, attachment and control type.
 * Typing first plans the replaced range and the resulting value without touching the page, then
 * sends `beforeinput`, tests the control again and writes. Page handlers run synchronously during
 * these events, so what was true before one may not hold after it.
 */
import type { ActionSettings, PageAnswer, PageStep } from './pageAnswer.ts';
import { answer, Refusal } from './refusal.ts';

type TextControl = HTMLInputElement | HTMLTextAreaElement;

/** Keys, for the page's own handlers, and typing at the caret. */
export function browserTextAction(
  element: Element,
  action: PageStep,
  value: string,
  expiresAt: number,
  settings: ActionSettings,
) {
  return answer(() => {
    if (Date.now() > expiresAt) throw new Refusal('The action expired. Inspect the page before retrying.');
    // `instanceof` also fails for elements of another frame, whose window has its own
    // `HTMLElement`.
    if (!(element instanceof HTMLElement) || !element.isConnected || element.ownerDocument !== document) {
      throw new Refusal('The text target was detached. Take a fresh snapshot.');
    }
    if (element.matches('input:is([type=password], [type=file])')) {
      throw new Refusal('Password and file controls require user takeover.');
    }
    if (action === 'key') return pressKey(element, value);
    // Planned even when the action isn't `type`: such a step gets the same refusals, but nothing
    // is written.
    const typed = planTyping(element, value, settings.clear === true);
    if (action === 'type') insert(typed, value);
  });
}

/** Many pages know keys only by these numbers. */
const keyCodes: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Escape: 27,
  Space: 32,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Delete: 46,
};

function pressKey(element: HTMLElement, name: string): Omit<PageAnswer, 'ok'> {
  const keyCode = keyCodes[name]!;
  const key = { key: name === 'Space' ? ' ' : name, code: name, keyCode };
  const data = { bubbles: true, cancelable: true, composed: true, view: window, ...key };
  const tell = (type: string, more = {}) => {
    const goesOn = element.dispatchEvent(new KeyboardEvent(type, { ...data, ...more }));
    if (!element.isConnected) {
      throw new Refusal('The key handler detached the target. Inspect the result before retrying.');
    }
    return goesOn;
  };
  const defaultPrevented = !tell('keydown');
  // These two write something, and pages may wait for that event alone. Being untrusted, it submits no form.
  if (!defaultPrevented && /^(Enter|Space)$/.test(name)) tell('keypress', { charCode: keyCode });
  // Sent without `tell`, so a target that is detached by this last event causes no refusal.
  element.dispatchEvent(new KeyboardEvent('keyup', data));
  // Key events made by a script don't set off the browser's own editing or scrolling.
  return { key: { defaultPrevented, nativeDefaultExecuted: false } };
}

/**
 * `start` and `end` bound the text to replace; `value` is the control's whole content afterwards.
 */
interface Typing {
  control: TextControl;
  start: number;
  end: number;
  value: string;
}

function planTyping(element: HTMLElement, text: string, clear: boolean): Typing {
  const isInput = element instanceof HTMLInputElement;
  if (
    !(element instanceof HTMLTextAreaElement) &&
    !(isInput && /^(text|search|tel|url)$/.test(element.type))
  ) {
    throw new Refusal(
      'Type supports text/search/tel/url inputs and textareas. Use fill for email inputs; rich editors and other input types require takeover.',
    );
  }
  if (isFixed(element)) throw new Refusal('The input is read-only or disabled.');
  if (isInput && text.includes('\n')) {
    throw new Refusal('Single-line inputs cannot receive line breaks. Click the submit button separately.');
  }
  // With `abcd`, `bc` selected and `X` typed, `start` is 1, `end` is 3 and the value becomes
  // `aXd`. This relies on the type test above: an email input answers null for its selection.
  const start = clear ? 0 : element.selectionStart!;
  const end = clear ? element.value.length : element.selectionEnd!;
  const value = element.value.slice(0, start) + text + element.value.slice(end);
  if (isTooLong(element, value)) throw new Refusal('The typed text exceeds the input length limit.');
  return { control: element, start, end, value };
}

function insert({ control, start, end, value }: Typing, text: string) {
  // Unlike `select`, this leaves the focus where it is.
  if (start !== control.selectionStart || end !== control.selectionEnd) control.setSelectionRange(start, end);
  // One string, so that a single comparison shows whether a handler touched the selection, type or
  // text.
  const state = () => [control.selectionStart, control.selectionEnd, control.type, control.value].join('\n');
  const before = state();
  const input = { bubbles: true, composed: true, inputType: 'insertText', data: text };
  if (!control.dispatchEvent(new InputEvent('beforeinput', { ...input, cancelable: true }))) {
    throw new Refusal(
      'The page cancelled typing. Earlier characters may have been entered; inspect before retrying.',
    );
  }
  // `value` was worked out before the handlers ran; writing it after a change would undo what the
  // page did.
  if (!control.isConnected || isFixed(control) || state() !== before || isTooLong(control, value)) {
    throw new Refusal('The page changed the input during beforeinput. Inspect before retrying.');
  }
  // Setting the value may move the caret and sends no event, so both are done by hand. In the
  // `abcd` example the caret lands at 2, behind the `X`.
  control.value = value;
  control.setSelectionRange(start + text.length, start + text.length);
  control.dispatchEvent(new InputEvent('input', input));
}

/**
 * `:disabled` also matches a control in a disabled fieldset, which its `disabled` property doesn't
 * tell.
 */
const isFixed = (control: TextControl) => control.readOnly || control.matches(':disabled');

/**
 * `maxLength` is -1 without the attribute. Browsers hold users to the limit but not scripts, hence
 * this test.
 */
const isTooLong = (control: TextControl, value: string) =>
  control.maxLength >= 0 && value.length > control.maxLength;
