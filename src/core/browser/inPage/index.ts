// Runs in the pages of the built-in browser, in a world of its own: what the pages do to their own objects doesn't
// reach it, and `element.value = …` is always the browser's own setter.
import { browserTextAction } from './browserTextAction.ts';
import { elementAction } from './elementAction.ts';

Object.assign(globalThis, { elementAction, browserTextAction });
