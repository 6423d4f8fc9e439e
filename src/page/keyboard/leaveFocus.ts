import type { MouseEvent } from 'react';
import { PANE_BUTTON, PRESSED_IN_PANEL, TAB_PANEL } from './places.ts';
import { TEXT_FIELD } from './textFields.ts';

/** What calls `leaveFocus`. */
export const LEAVES_FOCUS = `${PANE_BUTTON}, .panel-tab, .splitter`;

/** Whoever presses something in there goes on elsewhere, mostly with the agent. */
const LEADS_AWAY = 'dialog, [data-leads-away]';

/** Of a file. What has been found is selected in its text, and the next key would replace it: whatever is pressed here has the
 *  keyboard itself, unless somebody still writes what to look for. */
const SEARCH = '.cm-search';
const SEARCH_FIELD = '.cm-search .cm-textfield';
const SEARCHES = 'label, [name="next"], [name="prev"], [name="select"]';

/** What the last press of the mouse was on, if that leaves the focus where it was. */
export let pressedInPassing: HTMLElement | null = null;
for (const type of ['pointerdown', 'keydown']) addEventListener(type, () => (pressedInPassing = null), true);

/** As `onMouseDown`: whoever presses this writes on where they are. */
export function leaveFocus(event: MouseEvent<HTMLElement>) {
  event.preventDefault();
  const { currentTarget } = event;
  pressedInPassing = currentTarget.querySelector<HTMLElement>('[role="tab"]') ?? currentTarget;
}

/** Whoever writes in a panel and presses a button of it writes on there: the rest of the line would go to the agent, and a
 *  space would press the button again. */
function leaveText(event: globalThis.MouseEvent) {
  const { activeElement } = document;
  const pressed = event.target instanceof Element && event.target.closest<HTMLElement>(PRESSED_IN_PANEL);
  if (!pressed || pressed.closest(LEADS_AWAY) || !activeElement?.matches(TEXT_FIELD)) return;
  if (activeElement.matches('[type="checkbox"]') || !pressed.closest(TAB_PANEL)!.contains(activeElement))
    return;
  // One that is disabled takes the focus from the text, too, and hears of nothing else.
  if (event.type === 'pointerdown' && !pressed.matches(':disabled')) return;
  if (pressed.closest(SEARCH) && !(activeElement.matches(SEARCH_FIELD) && pressed.matches(SEARCHES))) return;
  event.preventDefault();
  pressedInPassing = pressed;
}
for (const type of ['pointerdown', 'mousedown'] as const) addEventListener(type, leaveText, true);
