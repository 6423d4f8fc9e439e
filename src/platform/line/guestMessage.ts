import type { KeyInput } from '../../protocol/browser/guestPage.ts';

/** Longer addresses are neither loaded nor told of: a page may give itself one of a million letters at every moment. */
export const LONGEST_ADDRESS = 16_384;
/** Of a page's icon, whose address may hold the picture itself. */
export const LONGEST_ICON_ADDRESS = 200_000;

/** What the script inside guest pages tells the main process. */
export type GuestMessage =
  /** The application's own key, which the page never saw. Behind one that leads out, it sees no other. */
  | { kind: 'taken'; key: KeyInput; leadsOut: boolean }
  /** One of those. */
  | { kind: 'withheld'; key: WithheldKey }
  /** A key on which the browser would act, and which the page left alone. */
  | { kind: 'left'; key: LeftKey }
  /** `at` by `Date.now()`. */
  | { kind: 'input'; input: UserInput; at: number }
  /** Of the top document; without an icon when it names none. */
  | { kind: 'head'; title: string; icon?: string }
  | { kind: 'window'; url: string }
  /** It may lead out with the next key. */
  | { kind: 'control'; isDown: boolean }
  | { kind: 'written' }
  /** It wants to be closed. */
  | { kind: 'close' }
  /** The browser asks for a security key or an account, in a dialog that covers the application, or no longer does. */
  | { kind: 'credential'; asks: boolean }
  /** Something has the keyboard there that hears of keys in place of all scripts, or no longer does. */
  | { kind: 'hidesKeys'; hides: boolean }
  /** The user comes to a player in whose controls we don't listen yet. */
  | { kind: 'player' }
  /** The user has clicked on an address for mail. */
  | { kind: 'mail'; url: string };

/** `key` is what the key writes. */
export type LeftKey = KeyInput & { key: string };

/** `at` is precise enough to tell which of two came first. */
export type WithheldKey = LeftKey & { keyCode: number; at: number; isUp: boolean };

/** What a page doesn't hear: nothing, all keys but those that are pressed again, or all. */
export type Withheld = 'none' | 'new' | 'all';

export type UserInput = 'keyboard' | 'mouseDown' | 'mouseWheel' | 'contextMenu' | 'other';

/** What only the element can do. */
export type GuestCommand = 'reload' | 'renew' | 'answer' | 'refuse' | 'press' | 'written';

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
  showsFailure: boolean;
  posted: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
}
