type Todo = Record<string, unknown>;

const listsByConversation = new Map<string | undefined, Todo[]>();

/** The tool "todo_write". Each conversation has a list of its own, kept until the application ends. */
export function executeTodoWrite(args: any, sessionId?: string) {
  const { todos, merge } = Object(args);
  if (!Array.isArray(todos)) return { success: false, error: 'todos must be provided' };
  const list = merge ? mergeTodos(listsByConversation.get(sessionId) ?? [], todos) : [...todos];
  listsByConversation.set(sessionId, list);
  return { success: true, todos: list };
}

/** What is known by its id changes in its place; what is new goes to the end. */
function mergeTodos(existing: Todo[], updates: Todo[]): Todo[] {
  const todoById = new Map(existing.map(todo => [todo.id, { ...todo }]));
  for (const update of updates) todoById.set(update.id, { ...todoById.get(update.id), ...update });
  return [...todoById.values()];
}
