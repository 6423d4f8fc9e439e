import { vi } from 'vitest';
import { initialState } from '../src/page/state/data/appState.ts';
import { AppStore } from '../src/page/state/app/appStore.ts';
import type { PageWindow } from '../src/page/state/store/pageWindow.ts';
import { shownRows } from '../src/page/state/data/shownRows.ts';
import type { DesktopBootstrap } from '../src/protocol/settings/backend.ts';
import type { ChatEvent } from '../src/protocol/conversation/chatEvent.ts';
import type { DesktopSession, DesktopSessionSummary } from '../src/protocol/conversation/conversation.ts';
import type { OrvanteelDesktop } from '../src/protocol/bridge/desktopApi.ts';
import type { CanonicalMessage } from '../src/protocol/conversation/messages.ts';
import { sortSidebarEntries } from '../src/protocol/conversation/sidebarEntries.ts';

// The page's state without a page: on one side a main process that remembers conversations, on the other no window.

type Requests = { [Name in keyof OrvanteelDesktop]?: (...args: any[]) => unknown };

interface SessionFields extends Partial<Omit<DesktopSession, 'chat' | 'messageQueue'>> {
  id: string;
  chat?: object[];
  messageQueue?: object[];
}

export const userMessage = (text: string, turnId?: string): CanonicalMessage => ({
  role: 'user',
  text,
  ...(turnId && { localMeta: { turnId } }),
});

export const reply = (text: string): CanonicalMessage => ({ role: 'assistant', text });

/**
 * A project "project" with these conversations, the first of them selected and loaded. `told` is what running turns have
 * told before the page opened.
 */
export async function openPage(
  sessions: SessionFields[],
  requests: Requests = {},
  stored: object = {},
  told: ChatEvent[] = [],
) {
  const desktop = new FakeDesktop(sessions, requests);
  desktop.requests.restoreRuns = () => told.forEach(event => desktop.push(event));
  const window = new FakeWindow({ 'orvanteel.selectedSessionId': sessions[0]?.id ?? '', ...stored });
  const app = new AppStore(
    desktop.bridge,
    { postMessage: () => {}, getState: () => {}, setState: state => state },
    window,
  );
  await settled();
  return { app, desktop, window };
}

/** All that needs no time has happened. */
export async function settled() {
  for (let turn = 0; turn < 60; turn++) await Promise.resolve();
}

/** Type and text of each row of the shown transcript. */
export const shown = (app: AppStore) =>
  shownRows(app.get()).map(row => [row.type, 'text' in row ? row.text : '']);

/** What the main process tells of the run that the page has asked for last. */
export function answerRun(desktop: FakeDesktop, id: string) {
  const { requestId, text, turnId, replaceFromMessageIndex } = desktop.sent('startChat').at(-1);
  const session = desktop.sessions.get(id)!;
  const messages = session.messages.slice(0, replaceFromMessageIndex);
  const message = userMessage(text, turnId);
  const push = (event: object) => desktop.push({ sessionId: id, ...event } as ChatEvent);
  return {
    push,
    begin() {
      push({ type: 'run_started', requestId });
      push({ type: 'user_message', message, messageIndex: messages.length, replaceFromMessageIndex });
      session.messages = [...messages, message];
    },
    complete(answer: string, whole = answer) {
      push({ type: 'token', delta: answer });
      session.messages = [...messages, message, reply(whole)];
      push({ type: 'complete', requestId, session });
      push({ type: 'run_stopped', requestId });
    },
    stop: () => push({ type: 'run_stopped', requestId }),
  };
}

class FakeDesktop {
  readonly sessions = new Map<string, DesktopSession>();
  /** Every request, in order; those that only list something are left out. */
  readonly calls: { name: string; args: any[] }[] = [];
  readonly bridge: OrvanteelDesktop;
  readonly requests: Requests;
  readonly #listeners = new Map<string, (value: any) => void>();

  constructor(sessions: SessionFields[], requests: Requests) {
    for (const session of sessions) this.add(session);
    this.requests = { ...this.#defaults(), ...requests };
    this.bridge = new Proxy({} as OrvanteelDesktop, {
      get: (_, name: string) => {
        if (name.startsWith('on')) {
          return (listener: (value: any) => void) => {
            this.#listeners.set(name, listener);
            return () => this.#listeners.delete(name);
          };
        }
        return async (...args: any[]) => {
          if (!name.startsWith('list')) this.calls.push({ name, args });
          return structuredClone(await this.requests[name as keyof OrvanteelDesktop]?.(...args));
        };
      },
    });
  }

  add(fields: SessionFields): DesktopSession {
    const session = {
      workspaceRoot: '/project',
      projectRoot: '/project',
      workspaceKind: 'local',
      title: 'New chat',
      model: 'auto',
      mode: 'agent',
      yolo: false,
      createdAt: '2026-01-01T00:00:00.000Z',
      updatedAt: '2026-01-01T00:00:00.000Z',
      messages: [],
      chat: [],
      tabs: [],
      images: [],
      composerDraftText: '',
      composerDraftReferences: [],
      messageQueue: [],
      contextUsage: null,
      editBatches: [],
      archived: false,
      unread: false,
      persisted: true,
      interrupted: false,
      ...fields,
    } as DesktopSession;
    this.sessions.set(session.id, session);
    return session;
  }

  push(event: ChatEvent) {
    this.tell('onChatEvent', event);
  }

  tell(name: string, value: unknown) {
    this.#listeners.get(name)?.(structuredClone(value));
  }

  /** The requests of this name, each with its first argument. */
  sent(name: string): any[] {
    return this.calls.filter(call => call.name === name).map(({ args }) => args[0]);
  }

  #defaults(): Requests {
    const found = (id: string) => this.sessions.get(id) ?? null;
    return {
      bootstrap: () => this.#bootstrap(),
      loadSession: found,
      saveSessionUiState: ({ sessionId, patch, keptRows }) => {
        const session = found(sessionId);
        if (session) {
          const kept = keptRows && { chat: [...session.chat.slice(0, keptRows.count), ...patch.chat] };
          Object.assign(session, patch, kept);
        }
        return { ok: true };
      },
      renameSession: ({ sessionId, title }) => Object.assign(found(sessionId)!, { title }),
      deleteSession: id => this.sessions.delete(id) && { ok: true },
      createSession: input => this.add({ id: `new-${this.sessions.size}`, ...input }),
      createWorktreeSession: ({ baseBranch, ...input }) =>
        this.add({
          id: `new-${this.sessions.size}`,
          workspaceRoot: `/worktrees/${baseBranch}`,
          workspaceKind: 'worktree',
          ...input,
        }),
      startChat: () => ({ ok: true }),
      retryChat: () => ({ ok: true }),
      cancelRun: () => ({ ok: true }),
      listWorkspace: () => [],
      listWorkspaceFilePaths: () => [],
      listSideChats: () => [],
      listTerminals: () => [],
      watchWorkspace: () => ({ watchId: 'watch' }),
      listSlashCatalog: () => ({ commands: [], skills: [] }),
    };
  }

  #bootstrap(): DesktopBootstrap {
    const models = [{ value: 'auto', label: 'Auto', supportsImages: true, maxImages: 2 }];
    const times = { createdAt: '', updatedAt: '', lastOpenedAt: '' };
    return {
      startedAt: Date.now(),
      auth: { signedIn: true },
      backend: { healthy: true, bootstrap: { models }, models },
      config: {
        backendUrl: 'https://service.test',
        defaultModel: 'auto',
        defaultMode: 'agent',
        autoApprove: false,
      },
      repositories: [
        {
          id: 'project',
          workspaceRoot: '/project',
          name: 'project',
          slug: 'project',
          ...times,
          sessions: sortSidebarEntries([...this.sessions.values()].map(summaryOf)),
        },
      ],
    };
  }
}

function summaryOf({ messages, chat, images, ...session }: DesktopSession): DesktopSessionSummary {
  return { pinned: false, empty: false, ...session, messageCount: messages.length };
}

class FakeWindow implements PageWindow {
  readonly stored: Map<string, string>;
  readonly copied: string[] = [];
  readonly #listeners: Record<string, Set<(value?: any) => void>> = {};
  storage: PageWindow['storage'];
  texts: PageWindow['texts'];
  /** What the window tells the page of. */
  readonly tell: Record<string, (value?: any) => void> = {};
  prefersDark = () => initialState.systemPrefersDark;
  showTheme = vi.fn();
  showTextSize = vi.fn();

  constructor(stored: object) {
    this.stored = new Map(Object.entries(stored));
    this.storage = {
      getItem: key => this.stored.get(key) ?? null,
      setItem: (key, value) => void this.stored.set(key, value),
      removeItem: key => void this.stored.delete(key),
    };
    this.texts = { ...this.storage, keys: () => [...this.stored.keys()] };
  }

  onPrefersDark = (fn: (dark: boolean) => void) => this.#listen('prefersDark', fn);
  onMessage = (fn: (data: unknown) => void) => this.#listen('message', fn);
  onBlur = (fn: () => void) => this.#listen('blur', fn);
  onFocus = (fn: () => void) => this.#listen('focus', fn);
  onPageHide = (fn: () => void) => this.#listen('pageHide', fn);
  onBeforeLeave = (fn: () => boolean) => this.#listen('beforeLeave', fn);
  onLeaving = (fn: (endsAlone: boolean) => void) => this.#listen('leaving', fn);
  leave = vi.fn(async () => {});
  noteUnsavedFiles = async () => {};
  hasGoneOn = () => true;
  awaitPlace = () => {};
  loseAwaited = () => {};
  isWritingIn = () => false;
  isWritingInPanel = () => false;
  isWritingOutsidePanel = () => true;
  untilWritingPauses = async () => {};
  untilWordEnds = async () => {};
  untilQuestionFits = async () => false;
  nextFrame = (draw: () => void) => draw();
  copyText = async (text: string) => void this.copied.push(text);

  #listen(name: string, fn: (value?: any) => void) {
    const listeners = (this.#listeners[name] ??= new Set());
    listeners.add(fn);
    this.tell[name] = value => listeners.forEach(listener => listener(value));
    return () => void listeners.delete(fn);
  }
}
