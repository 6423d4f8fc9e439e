import type { CanonicalMessage } from '../../../protocol/conversation/messages.ts';
import { isObject, isOn, parseJsonObject } from '../../../protocol/values/values.ts';

type Todo = Record<string, unknown>;

/** For when a summary has taken the place of the messages that told of the list. */
const todosByConversation = new Map<string, Todo[]>();

/** The agent's list of todos. A run begins with what its conversation tells of it: whatever was forked, undone or read from
 *  the disk, the agent goes by that, too. */
export class TodoList {
  readonly #conversationId: string;
  readonly #readMessages: () => Promise<CanonicalMessage[]>;
  #todos: Todo[] | undefined;

  constructor(conversationId: string, readMessages: () => Promise<CanonicalMessage[]>) {
    this.#conversationId = conversationId;
    this.#readMessages = readMessages;
  }

  /** The tool "todo_write". */
  async write(args: any) {
    const { todos, merge } = Object(args);
    if (!Array.isArray(todos)) return { success: false, error: 'todos must be provided' };
    if (!todos.every(isObject)) {
      return { success: false, error: 'Each of the todos must be an object with id, content and status' };
    }
    this.#todos = isOn(merge) ? mergeTodos(await this.#existing(), todos) : todos;
    todosByConversation.set(this.#conversationId, this.#todos);
    return { success: true, todos: this.#todos };
  }

  async #existing(): Promise<Todo[]> {
    return (
      this.#todos ??
      lastTodos(await this.#readMessages()) ??
      todosByConversation.get(this.#conversationId) ??
      []
    );
  }
}

function lastTodos(messages: CanonicalMessage[]): Todo[] | undefined {
  for (const { role, toolName, text } of messages.toReversed()) {
    const todos = role === 'tool' && toolName === 'todo_write' && parseJsonObject(text)?.todos;
    if (Array.isArray(todos)) return todos.filter(isObject);
  }
  return undefined;
}

/** What is known by its id changes in its place; what is new goes to the end. */
function mergeTodos(existing: Todo[], updates: Todo[]): Todo[] {
  // Some models leave out the ids, or write a number as a text.
  const keyOf = ({ id, content }: Todo) => String(id ?? content);
  const todoByKey = new Map(existing.map(todo => [keyOf(todo), { ...todo }]));
  for (const update of updates) {
    todoByKey.set(keyOf(update), { ...todoByKey.get(keyOf(update)), ...update });
  }
  return [...todoByKey.values()];
}
