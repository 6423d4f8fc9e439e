import type { LibraryKind, LibraryScope, ScopedItem } from '../../../protocol/settings/settingsRequests.ts';
import { LatestRequest } from '../../kit/requests/LatestRequest.ts';
import { remember } from '../../kit/storage/remember.ts';
import { hasTexts, putAside, storedJson } from '../../kit/storage/storedJson.ts';
import { Store } from '../../state/store/store.ts';
import type { AskSettings } from '../settingsState.ts';
import { applyCommandName, commandSlugFromPath, kindTexts, scopedItemKinds } from './itemKinds.ts';
import {
  isSameSkillText,
  skillEnabledFromFrontmatter,
  skillNameFromFrontmatter,
} from './skillFrontMatter.ts';

export type ScopeFilter = LibraryScope | 'all';

interface NewItem {
  scope: LibraryScope;
  name: string;
  content: string;
}

export interface EditedItem {
  /** As it was when the editor was opened. */
  item: ScopedItem;
  name: string;
  content: string;
  /** What was written into the file meanwhile; the user has been told, and may replace it. */
  replaceable?: string;
}

interface LibraryItemsState {
  scope: ScopeFilter;
  isLoading: boolean;
  itemsByKind: Record<LibraryKind, readonly ScopedItem[]>;
  errorByKind: Record<LibraryKind, ItemsError | null>;
  newItemByKind: Record<LibraryKind, NewItem | null>;
  savingByKind: Record<LibraryKind, boolean>;
  /** One in all three lists. */
  edited: EditedItem | null;
  /** By item id: what the user has switched, until the lists tell it too. */
  switchedById: Readonly<Record<string, boolean>>;
}

interface ItemsError {
  text: string;
  /** The item that it is about, unless it is about all of them or a new one. */
  itemId?: string;
  /** The items are there, but couldn't be listed. */
  isListFailure?: boolean;
}

/** Where text that isn't saved outlives the window. */
interface TextStorage {
  key: string;
  storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;
}

interface TypedText {
  edited: EditedItem | null;
  newItemByKind: LibraryItemsState['newItemByKind'];
  unsavedById: [string, EditedItem][];
}

const ofEachKind = <Value>(value: Value) => ({ rules: value, skills: value, commands: value });

/** The rules, skills and commands as files hold them, and what the user is changing about them. */
export class LibraryItems extends Store<LibraryItemsState> {
  readonly #request: AskSettings;
  readonly #loading = new LatestRequest();
  #latestLoad: Promise<void> | undefined;
  readonly #opening = new LatestRequest();
  readonly #firstScope: ScopeFilter;
  /** What was typed and not saved before another item was opened, by item id. */
  readonly #unsavedById: Map<string, EditedItem>;

  constructor(request: AskSettings, scope: ScopeFilter, { key, storage }: TextStorage) {
    const stored = storedJson(storage.getItem(key));
    const typed = isTypedText(stored) ? stored : null;
    if (!typed) putAside(storage, key);
    super({
      scope,
      isLoading: true,
      itemsByKind: ofEachKind([]),
      errorByKind: ofEachKind(null),
      newItemByKind: typed?.newItemByKind ?? ofEachKind(null),
      savingByKind: ofEachKind(false),
      edited: typed?.edited ?? null,
      switchedById: {},
    });
    this.#request = request;
    this.#firstScope = scope;
    this.#unsavedById = new Map(typed?.unsavedById);
    this.react(
      state => [state.edited, state.newItemByKind, state.itemsByKind],
      () => {
        const typed = this.#typedText();
        const hasAny =
          typed.edited || typed.unsavedById.length > 0 || Object.values(typed.newItemByKind).some(Boolean);
        remember(storage, key, hasAny ? JSON.stringify(typed) : null);
      },
    );
  }

  /** The next visit begins anew, except for what was typed and not saved. */
  leave() {
    const { edited, newItemByKind } = this.#typedText();
    this.#opening.cancel();
    this.set({ scope: this.#firstScope, errorByKind: ofEachKind(null), newItemByKind, edited });
  }

  #typedText(): TypedText {
    const { edited, newItemByKind } = this.get();
    const typedNewItems = { ...newItemByKind };
    for (const kind of scopedItemKinds) {
      const newItem = newItemByKind[kind];
      if (newItem?.name === '' && newItem.content === kindTexts[kind].template) typedNewItems[kind] = null;
    }
    return {
      edited: edited && isTyped(edited) ? edited : null,
      newItemByKind: typedNewItems,
      unsavedById: [...this.#unsavedById],
    };
  }

  /** With `resetsEditor`, an editor in which nothing was typed shows what the file holds now, or closes when it is gone. */
  load({ resetsEditor = false } = {}): Promise<void> {
    return (this.#latestLoad = this.#load(resetsEditor));
  }

  async #load(resetsEditor: boolean) {
    const isLatest = this.#loading.begin();
    const { scope, errorByKind: errorsBefore } = this.get();
    this.set({ isLoading: true });
    const lists = await Promise.all(
      scopedItemKinds.map(kind =>
        this.#list(kind, scope).then(
          items => ({ kind, items, error: null }),
          error => ({ kind, items: [], error: { text: messageOf(error), isListFailure: true } }),
        ),
      ),
    );
    // Whoever waits for it wants to see what it has changed, which the later one shows.
    if (!isLatest()) return this.#latestLoad;
    const { itemsByKind, errorByKind, edited } = this.get();
    const [newItems, newErrors] = [{ ...itemsByKind }, { ...errorByKind }];
    for (const { kind, items, error } of lists) {
      newItems[kind] = items;
      // What has failed since the lists were asked for is still to be read.
      if (error || errorByKind[kind] === errorsBefore[kind]) newErrors[kind] = error;
    }
    this.set({ isLoading: false, itemsByKind: newItems, errorByKind: newErrors });
    if (!resetsEditor || !edited || isTyped(edited) || newErrors[edited.item.kind]?.isListFailure) return;
    const item = newItems[edited.item.kind].find(({ id }) => id === edited.item.id);
    this.set({ edited: item ? editorOf(item) : null });
  }

  setScope(scope: ScopeFilter) {
    if (scope === this.get().scope) return;
    this.set({ scope });
    void this.load();
  }

  // ------------------------------------------------------------ new items

  /** What was typed for another scope goes along. */
  startNew(kind: LibraryKind, scope: LibraryScope, hasWorkspace: boolean) {
    if (scope === 'project' && !hasWorkspace) {
      this.#fail(kind, 'Project scope requires an open workspace.');
      return;
    }
    this.#clearError(kind);
    const { name, content } = this.get().newItemByKind[kind] ?? {
      name: '',
      content: kindTexts[kind].template,
    };
    this.setNew(kind, { scope, name, content });
  }

  setNew(kind: LibraryKind, newItem: NewItem | null) {
    this.set({ newItemByKind: { ...this.get().newItemByKind, [kind]: newItem } });
  }

  async create(kind: LibraryKind, hasWorkspace: boolean) {
    const newItem = this.get().newItemByKind[kind];
    if (!newItem) return;
    const { scope, name, content } = newItem;
    if (!name.trim()) return this.#fail(kind, 'Name is required.');
    // It would be switched on, and the agent get nothing.
    if (!content.trim()) return this.#fail(kind, 'Content is required.');
    if (scope === 'project' && !hasWorkspace)
      return this.#fail(kind, 'Project scope requires an open workspace.');
    await this.#save(kind, undefined, async () => {
      await this.#request('settings:createScopedItem', {
        kind,
        scope,
        name,
        enabled: true,
        content: applyCommandName(kind, name, content),
      });
      this.setNew(kind, null);
      await this.load();
    });
  }

  // ------------------------------------------------------------ present items

  async edit(listed: ScopedItem) {
    const isLatest = this.#opening.begin();
    try {
      const item = await this.#readAgain(listed);
      if (!item || !isLatest()) return;
      const { edited } = this.get();
      if (edited && isTyped(edited)) this.#unsavedById.set(edited.item.id, edited);
      this.set({ edited: this.#unsavedById.get(item.id) ?? editorOf(item) });
      this.#unsavedById.delete(item.id);
    } catch (error) {
      this.#fail(listed.kind, messageOf(error), listed.id);
    }
  }

  changeEdited(change: Partial<Pick<EditedItem, 'name' | 'content'>>) {
    const { edited } = this.get();
    if (edited) this.set({ edited: { ...edited, ...change } });
  }

  cancelEdit() {
    this.set({ edited: null });
  }

  async saveEdited() {
    const { edited } = this.get();
    if (!edited) return;
    const { item, content } = edited;
    const { kind, scope, path, id } = item;
    const writtenName = kind === 'skills' ? skillNameFromFrontmatter(content) : '';
    const name = kind === 'rules' ? edited.name.trim() : writtenName || item.name.trim();
    if (!name) return this.#fail(kind, 'Name is required.', id);
    // A skill's text shows its state, too, and whoever changes it there means it.
    const written = kind === 'skills' ? skillEnabledFromFrontmatter(content) : undefined;
    await this.#save(kind, id, async () => {
      const present = (await this.#list(kind, scope)).find(each => each.id === id) ?? item;
      const isPresent = (text: string | undefined) =>
        kind === 'skills' && text !== undefined
          ? isSameSkillText(text, present.content)
          : text === present.content;
      if (!isPresent(item.content) && !isPresent(edited.replaceable)) {
        // Another item may have been opened meanwhile.
        if (this.get().edited === edited) this.set({ edited: { ...edited, replaceable: present.content } });
        const what = kindTexts[kind].singular;
        throw new Error(
          `This ${what} was changed elsewhere in the meantime. Save again to replace it with your text.`,
        );
      }
      const { item: saved } = await this.#request('settings:updateScopedItem', {
        kind,
        scope,
        path,
        name,
        enabled: written !== undefined && written !== item.enabled ? written : present.enabled,
        content: kind === 'commands' ? applyCommandName(kind, commandSlugFromPath(path), content) : content,
      });
      // Whoever has opened another item meanwhile has left this one behind as if it were not saved.
      if (this.#unsavedById.get(id) === edited) this.#unsavedById.delete(id);
      const shown = editorOf(saved);
      if (this.get().edited === edited) this.set({ edited: shown });
      await this.load();
      if (this.get().edited === shown) this.cancelEdit();
    });
  }

  /** Clicks that come faster than the file is written end with the last one. */
  async switch(item: ScopedItem, enabled: boolean) {
    const { id, kind } = item;
    const isRunning = id in this.get().switchedById;
    this.set({ switchedById: { ...this.get().switchedById, [id]: enabled } });
    if (isRunning) return;
    this.#clearError(kind);
    try {
      let written: boolean | undefined;
      while (written !== this.get().switchedById[id]) {
        written = this.get().switchedById[id]!;
        await this.#writeEnabled(item, written);
      }
    } catch (error) {
      this.#fail(kind, messageOf(error), id);
    } finally {
      const { [id]: _done, ...others } = this.get().switchedById;
      this.set({ switchedById: others });
    }
  }

  async delete({ id, kind, scope, path }: ScopedItem) {
    this.#clearError(kind);
    try {
      await this.#request('settings:deleteScopedItem', { kind, scope, path });
      this.#unsavedById.delete(id);
      await this.load();
    } catch (error) {
      this.#fail(kind, messageOf(error), id);
    }
  }

  async #writeEnabled(listed: ScopedItem, enabled: boolean) {
    const item = await this.#readAgain(listed);
    if (!item) return;
    const { kind, scope, path, name, content } = item;
    await this.#request('settings:updateScopedItem', { kind, scope, path, name, enabled, content });
    await this.load();
  }

  /** The tab may have been open for hours while the file was changed elsewhere. Answers nothing when it is gone. */
  async #readAgain({ id, kind, scope }: ScopedItem): Promise<ScopedItem | undefined> {
    const item = (await this.#list(kind, scope)).find(each => each.id === id);
    if (!item) await this.load();
    return item;
  }

  async #list(kind: LibraryKind, scope: ScopeFilter): Promise<ScopedItem[]> {
    return (await this.#request('settings:listScopedItems', { scope, kind })).items;
  }

  async #save(kind: LibraryKind, itemId: string | undefined, save: () => Promise<void>) {
    const setSaving = (isSaving: boolean) =>
      this.set({ savingByKind: { ...this.get().savingByKind, [kind]: isSaving } });
    if (this.get().savingByKind[kind]) return;
    setSaving(true);
    this.#clearError(kind);
    try {
      await save();
    } catch (error) {
      this.#fail(kind, messageOf(error), itemId);
    } finally {
      setSaving(false);
    }
  }

  #fail(kind: LibraryKind, text: string, itemId?: string) {
    this.set({ errorByKind: { ...this.get().errorByKind, [kind]: { text, itemId } } });
  }

  #clearError(kind: LibraryKind) {
    this.set({ errorByKind: { ...this.get().errorByKind, [kind]: null } });
  }
}

function isTypedText(value: any): value is TypedText {
  const isNewItem = (item: unknown) => hasTexts(item, 'scope', 'name', 'content');
  const isEdited = (edited: any) =>
    hasTexts(edited, 'name', 'content') &&
    hasTexts(edited.item, 'id', 'name', 'kind', 'scope', 'path', 'content');
  return (
    scopedItemKinds.every(
      kind => value?.newItemByKind?.[kind] === null || isNewItem(value?.newItemByKind?.[kind]),
    ) &&
    (value.edited === null || isEdited(value.edited)) &&
    Array.isArray(value.unsavedById) &&
    value.unsavedById.every((entry: unknown) => Array.isArray(entry) && isEdited(entry[1]))
  );
}

function editorOf(item: ScopedItem): EditedItem {
  return { item, name: item.name, content: item.content ?? '' };
}

function isTyped({ item, name, content }: EditedItem) {
  return name !== item.name || content !== (item.content ?? '');
}

function messageOf(error: unknown) {
  return error instanceof Error ? error.message : String(error);
}
