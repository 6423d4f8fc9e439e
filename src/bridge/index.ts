/*
 * Gives the page four objects: one for requests and events of the desktop, one for the window, one
 * for texts to be kept and one for host messages. Most requests are generated from tables of
 * channels and go straight to invoke, while events arrive through subscribe. Loading conversations
 * and keeping texts take a longer way, through a cache and a paced queue that live as long as this
 * script. The setup at the top can call the functions at the end because function declarations are
 * hoisted.
 */
import type { BridgeContext } from '../protocol/bridge/bridgeContext.ts';
import {
  bridgeChannels,
  desktopChannels,
  windowChannels,
  type OrvanteelDesktop,
  type OrvanteelHost,
  type OrvanteelTexts,
  type OrvanteelWindow,
  type RequestChannels,
  type Requests,
} from '../protocol/bridge/desktopApi.ts';
import { CompletedTurns } from '../protocol/conversation/completedTurns.ts';
import { prepareLatestSessions, prepareSessionsUnderMouse } from './likelySessions.ts';
import { SessionLoader } from './sessionLoader.ts';

/** Given by the window layer. */
declare const bridgeContext: BridgeContext;
/** Put before this script each time that the page loads. */
declare const keptTexts: [key: string, text: string][];
/** Some texts change with each key press. */
const TEXT_PAUSE_MS = 300;
const { platform, invoke, post, subscribe, expose } = bridgeContext;
const desktop = requestsOn(desktopChannels);
const bridge = requestsOn(bridgeChannels);

showLightOrDark();

/**
 * One loader serves the start, the resting mouse and the page's own loadSession, so a conversation
 * that either of the first two prepared is found when the page opens it.
 */
const sessionLoader = new SessionLoader(bridge.loadSession);
prepareSessionsUnderMouse(sessionLoader);
let hasStarted = false;

expose('orvanteelDesktop', {
  platform,
  ...desktop,
  // Stands after the spread, and so replaces the generated request of the same name. Preparing is
  // not awaited, which lets the page have its answer at once. The flag is set only after an answer
  // has come: if the first request fails, the next one still prepares, while later successful ones
  // don't.
  async bootstrap() {
    const bootstrap = await desktop.bootstrap();
    if (!hasStarted) void prepareLatestSessions(sessionLoader, bootstrap);
    hasStarted = true;
    return bootstrap;
  },
  loadSession: sessionLoader.load,

  onUpdateState: fn => subscribe('desktop:update-state', fn),
  onSideUpdate: fn => subscribe('desktop:side-update', fn),
  onSideChatsChanged: fn => subscribe('desktop:side-chats-changed', fn),
  onRemoteChanged: fn => subscribe('desktop:remote-changed', fn),
  onCodexAccountsChanged: fn => subscribe('desktop:codex-accounts-changed', () => fn()),
  onPluginCatalogChanged: fn => subscribe('desktop:plugin-catalog-changed', () => fn()),
  // Each subscription has its own CompletedTurns, so two listeners share nothing that it holds,
  // and each event passes through restore before the listener sees it.
  onChatEvent(fn) {
    const completedTurns = new CompletedTurns();
    return subscribe('desktop:chat-event', event => fn(completedTurns.restore(event)));
  },
  onApprovalRequest: fn => subscribe('desktop:approval-request', fn),
  onQuestionRequest: fn => subscribe('desktop:question-request', fn),
  onPaneShortcut: fn => subscribe('desktop:pane-shortcut', fn),
  onMenuAction: fn => subscribe('desktop:menu-action', fn),
  onTerminalEvent: fn => subscribe('desktop:terminal-event', fn),
  onWorkspaceChanged: fn => subscribe('desktop:workspace-changed', fn),
  onBackgroundTasksChanged: fn => subscribe('desktop:background-tasks-changed', () => fn()),
  onBackendStateUpdate: fn => subscribe('desktop:backend-state', fn),
  // Subscribing must come before the post, which says that the page listens: notices sent in
  // answer would otherwise reach nobody.
  onAuthNotice: fn => {
    const off = subscribe('desktop:auth-notice', fn);
    post('desktop:auth-notices-ready');
    return off;
  },
  onBrowserAutomation: fn => subscribe('desktop:browser-automation', fn),
  onBrowserCommand: fn => subscribe('desktop:browser-command', fn),
  onBrowserEvent: fn => subscribe('desktop:browser-event', fn),
} satisfies OrvanteelDesktop);

expose('orvanteelWindow', {
  ...requestsOn(windowChannels),
  onLeaving: fn => subscribe('desktop:leaving', fn),
} satisfies OrvanteelWindow);

const textByKey = new Map(keptTexts);
const changedKeys = new Set<string>();
/** They go along with the next change: a full disk may have room again by then. */
const refusedKeys = new Set<string>();
let isLeaving = false;
let pause: ReturnType<typeof setTimeout> | undefined;
/**
 * The first change goes out at once, and those that follow within the pause are gathered. With "a"
 * at 0 ms, "ab" at 100 and "abc" at 200, "a" is sent immediately and "abc" at about 300. A run
 * that finds nothing changed starts no new timer, so the next change is again sent at once.
 */
const sendTexts = () => {
  pause = undefined;
  // Refused keys don't start a round by themselves, or a full disk would be tried again after each
  // pause. They join a real change, or the last round before leaving, and then carry their newest
  // text.
  if (changedKeys.size > 0 || isLeaving) {
    for (const key of refusedKeys) changedKeys.add(key);
    refusedKeys.clear();
  }
  if (changedKeys.size === 0) return;
  for (const key of changedKeys) {
    bridge.keepText({ key, text: textByKey.get(key) ?? null }).catch(error => {
      console.warn(`[Desktop] Could not keep ${key}:`, error);
      refusedKeys.add(key);
    });
  }
  changedKeys.clear();
  pause = setTimeout(sendTexts, TEXT_PAUSE_MS);
};
const keepText = (key: string, text: string | null) => {
  // Where such texts lay before.
  localStorage.removeItem(key);
  // Null on both sides means that the key is already absent, so removing it twice sends nothing.
  if (text === (textByKey.get(key) ?? null)) return;
  if (text === null) textByKey.delete(key);
  else textByKey.set(key, text);
  changedKeys.add(key);
  // While the page is leaving, a change can't wait for a timer that may not fire any more.
  if (isLeaving || pause === undefined) sendTexts();
};
const sendLastTexts = () => {
  isLeaving = true;
  sendTexts();
  // The page may stay.
  setTimeout(() => (isLeaving = false));
};
// The browser waits for a busy page at the first, and hardly at the second.
addEventListener('beforeunload', sendLastTexts);
addEventListener('pagehide', sendLastTexts);
expose('orvanteelTexts', {
  // A text not yet kept here is still read from localStorage. Its first setItem or removeItem
  // takes it out of there.
  getItem: key => textByKey.get(key) ?? localStorage.getItem(key),
  setItem: keepText,
  removeItem: key => keepText(key, null),
  keys: () => [...textByKey.keys(), ...Object.keys(localStorage)],
} satisfies OrvanteelTexts);

let hostState: any;
expose('orvanteelHost', {
  postMessage: message => post('desktop:host-message', message),
  getState: () => hostState,
  setState: nextState => (hostState = nextState),
} satisfies OrvanteelHost);
subscribe('desktop:host-message', message => window.postMessage(message, '*'));

addEventListener('DOMContentLoaded', () => (document.documentElement.dataset.desktopPlatform = platform), {
  once: true,
});

/**
 * A row is either a channel, which passes on one argument, or a pair of channel and argument
 * count. With ['x', 2], a call with (a, b, c) becomes invoke('x', a, b). Surplus arguments are
 * dropped, so a count in the table has to grow along with its request.
 */
function requestsOn<Name extends keyof Requests>(
  channels: Pick<RequestChannels, Name>,
): Pick<Requests, Name> {
  const requests = Object.entries<string | [string, number]>(channels).map(([name, row]) => {
    const [channel, argumentCount] = typeof row === 'string' ? [row, 1] : row;
    return [name, (...args: unknown[]) => invoke(channel, ...args.slice(0, argumentCount))];
  });
  return Object.fromEntries(requests);
}

/** Until the page is drawn, the browser fills the window with white or nearly black. */
function showLightOrDark() {
  // With nothing stored, the system's preference decides. Any stored value but "auto" and "light"
  // gives dark.
  const theme = localStorage.getItem('orvanteel.theme') ?? 'auto';
  const isLight = theme === 'auto' ? matchMedia('(prefers-color-scheme: light)').matches : theme === 'light';
  document.documentElement.style.colorScheme = isLight ? 'light' : 'dark';
}
