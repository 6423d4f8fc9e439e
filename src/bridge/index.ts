import type { BridgeContext } from '../protocol/bridgeContext.ts';

/** Given by the window layer. */
declare const bridgeContext: BridgeContext;
const { platform, invoke, post, subscribe, expose } = bridgeContext;

expose('orvanteelDesktop', {
  platform,
  bootstrap: () => invoke('desktop:bootstrap'),
  pickRepository: (input: unknown) => invoke('desktop:pick-repository', input),
  createSession: (input: unknown) => invoke('desktop:create-session', input),
  startChat: (input: unknown) => invoke('desktop:start-chat', input),
  cancelRun: (sessionId: unknown) => invoke('desktop:cancel-run', sessionId),
  onChatEvent: (fn: (event: unknown) => void) => subscribe('desktop:chat-event', fn),
});

let hostState: unknown;
expose('orvanteelHost', {
  postMessage: (message: unknown) => post('desktop:host-message', message),
  getState: () => hostState,
  setState: (nextState: unknown) => (hostState = nextState),
});
subscribe('desktop:host-message', message => window.postMessage(message, '*'));

addEventListener('DOMContentLoaded', () => (document.documentElement.dataset.desktopPlatform = platform), {
  once: true,
});
