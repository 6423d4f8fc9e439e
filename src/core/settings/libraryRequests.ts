import type { LibraryKind, LibraryScope } from '../../protocol/settings/settingsRequests.ts';
import { trimmedText } from '../../protocol/values/values.ts';
import type { Library } from '../library/library.ts';

const KINDS: readonly LibraryKind[] = ['rules', 'skills', 'commands'];
const SCOPES: readonly LibraryScope[] = ['user', 'project'];

type Message = Record<string, unknown>;

/** What the settings screens ask of the user's and the project's rules, skills and commands. */
export class LibraryRequests {
  readonly #library: Library;
  readonly #trash: (path: string) => Promise<void>;

  constructor(library: Library, trash: (path: string) => Promise<void>) {
    this.#library = library;
    this.#trash = trash;
  }

  async list({ scope, kind }: Message, workspaceRoot?: string) {
    const items = await this.#library.listScopedItems(
      workspaceRoot,
      SCOPES.find(known => known === scope) ?? 'all',
      KINDS.find(known => known === kind),
    );
    return { items };
  }

  async create(message: Message, workspaceRoot?: string) {
    const place = readPlace(message);
    const item = await this.#library.createScopedItem({ workspaceRoot, ...place, ...readContent(message) });
    return { item };
  }

  async update(message: Message, workspaceRoot?: string) {
    const place = { ...readPlace(message), path: readPath(message.path, 'Path is required.') };
    const item = await this.#library.updateScopedItem({ workspaceRoot, ...place, ...readContent(message) });
    return { item };
  }

  async delete(message: Message, workspaceRoot?: string): Promise<{ ok: true }> {
    const item = { ...readPlace(message), path: readPath(message.path, 'Path is required.') };
    await this.#library.deleteScopedItem({ workspaceRoot, ...item }, this.#trash);
    return { ok: true };
  }

  async import(message: Message, workspaceRoot?: string) {
    const sourcePath = readPath(message.path, 'Source path is required.');
    const imported = await this.#library.importExternalSkill({
      workspaceRoot,
      sourcePath,
      targetScope: readScope(message.targetScope),
      name: trimmedText(message.name) || undefined,
    });
    return { imported };
  }
}

function readPlace({ kind, scope }: Message) {
  const known = KINDS.find(name => name === kind);
  if (!known) throw new Error('Invalid kind. Expected rules, skills, or commands.');
  return { kind: known, scope: readScope(scope) };
}

function readScope(scope: unknown) {
  const known = SCOPES.find(name => name === scope);
  if (!known) throw new Error('Invalid scope. Expected user or project.');
  return known;
}

/** As it is: a file's name may end in a space. */
function readPath(path: unknown, failure: string) {
  if (typeof path !== 'string' || !path.trim()) throw new Error(failure);
  return path;
}

function readContent({ name, content, enabled }: Message) {
  if (!trimmedText(name)) throw new Error('Name is required.');
  return {
    name: trimmedText(name),
    content: typeof content === 'string' ? content : '',
    enabled: typeof enabled === 'boolean' ? enabled : true,
  };
}
