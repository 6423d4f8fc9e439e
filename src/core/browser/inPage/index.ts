// Runs in the pages of the built-in browser, in a world of its own: what the pages do to their own objects doesn't
// reach it, and `element.value = …` is always the browser's own setter.
import { browserTextAction } from './browserTextAction.ts';
import { elementAction } from './elementAction.ts';
import type { ActionSettings, PageResult, PageStep } from './pageAnswer.ts';

const textSteps: PageStep[] = ['key', 'type', 'validate-type'];

function orvanteelAct(
  element: Element,
  step: PageStep,
  value: string,
  expiresAt: number,
  settings: ActionSettings,
  destination?: Element,
): PageResult {
  if (!textSteps.includes(step)) {
    return elementAction(element, step, value, expiresAt, settings, destination);
  }
  // In one go with the text, so that nothing can slip in front of the element between them.
  const checked = elementAction(element, 'check', value, expiresAt, settings);
  return checked.ok ? browserTextAction(element, step, value, expiresAt, settings) : checked;
}

Object.assign(globalThis, { orvanteelAct });
