/*
 * Keeps projects, conversations and the selection in one state object, which is replaced and never
 * altered in place. What the user does goes to the desktop API, and the results come back through
 * #set. Chat events take the way through #change to the conversation that has their session id. A
 * message is shown before the service has accepted it, and is taken back when startChat fails.
 */
import type { RepositoryGroup } from '../../protocol/backend.ts';
import type { ChatEvent } from '../../protocol/chatEvent.ts';
import type { OrvanteelDesktop } from '../../protocol/desktopApi.ts';
import type { Off } from '../../protocol/off.ts';

export interface ShownMessage {
  role: 'user' | 'assistant';
  text: string;
}

export interface Conversation {
  id: string;
  projectId: string;
  title: string;
  messages: ShownMessage[];
  /** What the service says it is doing at the moment. */
  status: string;
  running: boolean;
  error: string;
}

export interface WorkspaceState {
  ready: boolean;
  projects: RepositoryGroup[];
  conversations: Conversation[];
  projectId: string | null;
  conversationId: string | null;
  error: string;
}

/** The page's state: what is open and what has been said. Components subscribe to it. */
export class Workspace {
  readonly #desktop: OrvanteelDesktop;
  readonly #listeners = new Set<() => void>();
  #state: WorkspaceState = {
    ready: false,
    projects: [],
    conversations: [],
    projectId: null,
    conversationId: null,
    error: '',
  };

  constructor(desktop: OrvanteelDesktop) {
    this.#desktop = desktop;
    desktop.onChatEvent(event => this.#onChatEvent(event));
    // ready becomes true after a failure as well, then with an error and no projects. The first
    // repository is selected, or none if the list is empty.
    desktop.bootstrap().then(
      ({ repositories }) =>
        this.#set({ ready: true, projects: repositories, projectId: repositories[0]?.id ?? null }),
      error => this.#set({ ready: true, error: messageOf(error) }),
    );
  }

  /**
   * This and subscribe are arrow functions, so they can be handed over without their object.
   */
  readonly get = () => this.#state;

  readonly subscribe = (fn: () => void): Off => {
    this.#listeners.add(fn);
    return () => this.#listeners.delete(fn);
  };

  async openFolder() {
    try {
      const picked = await this.#desktop.pickRepository();
      // Nothing picked leaves the state as it is, an earlier error included.
      if (!picked) return;
      const project = { ...picked.repository, sessions: [] };
      // A folder that is already listed moves to the front instead of appearing twice.
      const others = this.#state.projects.filter(({ id }) => id !== project.id);
      this.#set({ projects: [project, ...others], projectId: project.id, conversationId: null, error: '' });
    } catch (error) {
      this.#set({ error: messageOf(error) });
    }
  }

  /** Shows the start screen of a project, from which the next message begins a conversation. */
  selectProject(projectId: string) {
    this.#set({ projectId, conversationId: null, error: '' });
  }

  selectConversation({ id, projectId }: Conversation) {
    this.#set({ projectId, conversationId: id, error: '' });
  }

  dismissError() {
    this.#set({ error: '' });
    // An error may stand in the workspace or in the open conversation, so both are cleared.
    if (this.#state.conversationId) this.#change(this.#state.conversationId, () => ({ error: '' }));
  }

  /** False when nothing was sent; the composer then keeps its text. */
  async send(text: string): Promise<boolean> {
    const project = this.#state.projects.find(({ id }) => id === this.#state.projectId);
    if (!project) return false;
    try {
      // The session is created only with the first message. If that fails, the outer catch reports
      // it in the workspace, as there is no conversation yet to hold the error.
      const id = this.#state.conversationId ?? (await this.#begin(project, text));
      this.#change(id, ({ messages }) => ({
        messages: [...messages, { role: 'user', text }],
        running: true,
        error: '',
      }));
      try {
        await this.#desktop.startChat({ sessionId: id, requestId: crypto.randomUUID(), text });
        return true;
      } catch (error) {
        // The conversation exists by now, so it holds the error itself.
        this.#change(id, ({ messages }) => ({
          messages: messages.slice(0, -1),
          running: false,
          error: messageOf(error),
        }));
      }
    } catch (error) {
      this.#set({ error: messageOf(error) });
    }
    return false;
  }

  async stop(conversationId: string) {
    // running stays true here; it turns false when the run_stopped event arrives.
    await this.#desktop.cancelRun(conversationId);
  }

  async #begin(project: RepositoryGroup, text: string) {
    const session = await this.#desktop.createSession({ workspaceRoot: project.workspaceRoot });
    const conversation: Conversation = {
      id: session.id,
      projectId: project.id,
      title: text.trim().split('\n')[0],
      messages: [],
      status: '',
      running: false,
      error: '',
    };
    // The conversation must be in the state before its id is returned, because #change passes over
    // ids that it doesn't find.
    this.#set({
      conversations: [conversation, ...this.#state.conversations],
      projectId: project.id,
      conversationId: session.id,
    });
    return session.id;
  }

  #onChatEvent(event: ChatEvent) {
    this.#change(event.sessionId, conversation => {
      switch (event.type) {
        case 'token':
          // The first words of a reply replace the status that was shown until then.
          return { status: '', messages: withDelta(conversation.messages, event.delta) };
        case 'status':
          return { status: event.message };
        case 'error':
          // An error alone doesn't end the run; only run_stopped does that.
          return { error: event.message };
        case 'run_stopped':
          return { running: false, status: '' };
        default:
          return null;
      }
    });
  }

  /**
   * The callback gets the conversation as it is at this moment and returns only the fields that
   * change. Null changes none of them, though the listeners are still called.
   */
  #change(id: string, change: (conversation: Conversation) => Partial<Conversation> | null) {
    const conversations = this.#state.conversations.map(conversation =>
      conversation.id === id ? { ...conversation, ...change(conversation) } : conversation,
    );
    this.#set({ conversations });
  }

  #set(change: Partial<WorkspaceState>) {
    // Replaced before the listeners run, so that get already gives them the new state.
    this.#state = { ...this.#state, ...change };
    for (const listener of this.#listeners) listener();
  }
}

/**
 * Appends to the reply that is being written, or begins one. After a user's message, "Hel" becomes
 * a new assistant message, and a following "lo" makes it "Hello".
 */
function withDelta(messages: ShownMessage[], delta: string): ShownMessage[] {
  const last = messages.at(-1);
  if (last?.role !== 'assistant') return [...messages, { role: 'assistant', text: delta }];
  return [...messages.slice(0, -1), { role: 'assistant', text: last.text + delta }];
}

/** The main process's own words, without the channel that they came through. */
function messageOf(error: unknown) {
  const text = error instanceof Error ? error.message : String(error);
  // "Error invoking remote method 'x': Error: No access" becomes "No access"; other texts stay
  // whole.
  return text.replace(/^Error invoking remote method '[^']*': (Error: )?/, '');
}
