import type { MainChannels } from '../../platform/platform.ts';
import { requestChannels, type Requests } from '../../protocol/bridge/desktopApi.ts';
import { isObject } from '../../protocol/values/values.ts';
import type { MainWindow } from '../mainWindow.ts';

/** Handlers check what they are given: the page may be wrong. */
export type HandlersOf<Asked> = {
  [Name in keyof Asked]: Asked[Name] extends (...args: infer Args) => Promise<infer Answer>
    ? (...args: Args) => Answer | Promise<Answer>
    : never;
};

type Joined<Groups extends object[]> = Groups extends [infer First, ...infer Rest extends object[]]
  ? First & Joined<Rest>
  : unknown;

/** As a spread, but none silently replaces another. */
export function joinHandlers<Groups extends object[]>(...groups: Groups): Joined<Groups> {
  const joined = new Map<string, unknown>();
  for (const [name, handler] of groups.flatMap(group => Object.entries(group))) {
    if (joined.has(name)) throw new Error(`The request "${name}" has a handler already.`);
    joined.set(name, handler);
  }
  return Object.fromEntries(joined) as Joined<Groups>;
}

const refusals: Partial<Record<keyof Requests, string>> = {
  getUpdateState: 'Invalid update sender',
  installUpdate: 'Invalid update sender',
  showWindowMenu: 'Invalid window menu sender',
  setWindowChrome: 'Invalid window chrome sender',
  listSideChats: 'Invalid side chat.',
  loadSideChat: 'Invalid side chat.',
  sendSideChat: 'Invalid side chat.',
  stopSideChat: 'Invalid side chat.',
  deleteSideChat: 'Invalid side chat.',
};

/** Answers the page of the main window, and nobody else. */
export function answerRequests(
  channels: MainChannels,
  mainWindow: MainWindow,
  handlers: HandlersOf<Requests>,
): void {
  for (const name of Object.keys(requestChannels) as (keyof Requests)[]) {
    const row = requestChannels[name];
    const takesRecord = typeof row === 'string';
    const handler: (...args: any[]) => unknown = handlers[name];
    channels.handle(takesRecord ? row : row[0], (from, ...args) => {
      if (from.window !== mainWindow.current) {
        throw new Error(refusals[name] ?? 'Browser IPC is restricted to the desktop renderer.');
      }
      if (!takesRecord) return handler(...args);
      // Without its record it gets an empty one.
      return handler(isObject(args[0]) ? args[0] : {});
    });
  }
}

/** For handlers that change files of the user's: the application doesn't end in the middle of it. */
export function trackChanges(changesUnderWay: Set<Promise<unknown>>) {
  return <Input, Answer>(handler: (input: Input) => Answer | Promise<Answer>) =>
    (input: Input): Promise<Answer> => {
      const change = (async () => handler(input))();
      changesUnderWay.add(change);
      const forget = () => changesUnderWay.delete(change);
      change.then(forget, forget);
      return change;
    };
}
