import type { KeyInput } from '../keys.ts';

/** What the script inside guest pages tells the main process. */
export type GuestMessage =
  /** The application's own key, which the page never saw. */
  | { kind: 'taken'; key: KeyInput }
  /** A key on which the browser would act, and which the page left alone. */
  | { kind: 'left'; key: LeftKey }
  | { kind: 'input'; input: UserInput }
  /** Of the top document. */
  | { kind: 'head'; title: string; icons: string[] }
  | { kind: 'window'; url: string };

/** `key` is what the key writes. */
export type LeftKey = KeyInput & { key: string };

export type UserInput = 'keyboard' | 'mouseDown' | 'mouseWheel' | 'contextMenu' | 'other';

/** What it finds in one frame. */
export interface FoundInFrame {
  matches: number;
  /** The first match at or below the upper edge of what is visible. */
  next: number;
}

export type LoadFailure = { code: number; description: string; url: string; mainFrame: boolean };

/** What the element in the application's page knows of its guest; travels with every event. */
export interface GuestState {
  url: string;
  title: string;
  canGoBack: boolean;
  canGoForward: boolean;
}
