import type { FolderAnswer, FolderListing } from '../../line/drawn.ts';
import type { Link } from '../../line/link.ts';
import { button, icon, make, onUser, setAttributes } from './dom.ts';
import { panel, type Stage } from './stage.ts';

type Folder = FolderListing['folders'][number];

const ROW_HEIGHT = 30;
const LIST_PADDING = 8;
/** Hardly any folder's name begins like this. */
const PATH_START = /^(\/|~\/|[a-z]:\\|\\\\)/i;

/** Resolves with the path of the folder chosen, or null. */
export async function pickFolder(
  stage: Stage,
  link: Link,
  title: string,
  start: string,
  mac: boolean,
): Promise<string | null> {
  const picker = new FolderPicker(link, title, mac);
  const closed = stage.show(picker.dialog, event => picker.onKey(event, stage.focused));
  void picker.open(start);
  await closed;
  return picker.answer;
}

class FolderPicker {
  answer: string | null = null;
  readonly dialog: HTMLDialogElement;
  readonly #link: Link;
  readonly #mac: boolean;
  #listing: FolderListing | null = null;
  /** The listing's folders that filter and hidden choice let through. */
  #shown: Folder[] = [];
  #selected = -1;
  /** The last thing asked of the main process; answers to earlier ones come too late. */
  #asked: object | null = null;

  readonly #up = button('Parent folder', 'square', () => this.#goUp(), icon('up'));
  readonly #home = button(
    'Home folder',
    'square',
    () => void this.open(this.#listing?.home ?? ''),
    icon('home'),
  );
  readonly #create = button('New folder', 'square', () => this.#askName(), icon('newFolder'));
  readonly #path = make('input', {
    class: 'field path',
    'aria-label': 'Path',
    spellcheck: 'false',
    autocomplete: 'off',
  });
  readonly #filter = make('input', {
    class: 'field filter',
    role: 'combobox',
    'aria-label': 'Filter folders',
    'aria-controls': 'folders',
    'aria-expanded': 'true',
    'aria-autocomplete': 'list',
    placeholder: 'Type to filter',
    spellcheck: 'false',
    autocomplete: 'off',
  });
  readonly #hidden = make('input', { type: 'checkbox' });
  readonly #list = make('div', {
    class: 'list',
    role: 'listbox',
    id: 'folders',
    'aria-label': 'Folders',
    tabindex: -1,
  });
  readonly #name = make('input', {
    class: 'field',
    'aria-label': 'Name of the new folder',
    placeholder: 'Name of the new folder',
    spellcheck: 'false',
    autocomplete: 'off',
  });
  readonly #trouble = make('div', { class: 'chosen', role: 'status' });
  readonly #naming = make(
    'div',
    { class: 'row create', hidden: true },
    icon('newFolder'),
    this.#name,
    button('Cancel new folder', 'button', () => this.#stopNaming(), 'Cancel'),
    button('Create', 'button', () => void this.#createFolder()),
  );
  readonly #choose = button('Open', 'button primary', () => void this.#finish());

  constructor(link: Link, title: string, mac: boolean) {
    this.#link = link;
    this.#mac = mac;
    this.dialog = panel(
      'dialog',
      'folders',
      make(
        'header',
        {},
        make('h2', { id: 'title' }, title),
        make('div', { class: 'row places' }, this.#up, this.#home, this.#path, this.#create),
        make(
          'div',
          { class: 'row' },
          this.#filter,
          make('label', { class: 'hidden' }, this.#hidden, 'Hidden folders'),
        ),
      ),
      this.#list,
      this.#naming,
      make(
        'footer',
        {},
        this.#trouble,
        make(
          'div',
          { class: 'actions' },
          button('Cancel', 'button', () => this.dialog.close()),
          this.#choose,
        ),
      ),
    );
    this.dialog.setAttribute('aria-labelledby', 'title');
    // One goes up several folders, and into one by a double click.
    for (const steps of [this.#up, this.#list]) steps.dataset.steps = '';
    this.#filter.autofocus = true;
    onUser(this.#filter, 'input', () => {
      if (PATH_START.test(this.#filter.value)) this.#goOnInPath();
      else this.#refresh();
    });
    onUser(this.#path, 'input', () => (this.#choose.disabled = false));
    onUser(this.#hidden, 'change', () => this.#refresh(this.#selectedFolder()?.name));
    this.#list.addEventListener('scroll', () => this.#draw());
    onUser(this.#list, 'mousedown', event => {
      // The focus stays with the filter, which takes the keys.
      event.preventDefault();
      const row = (event.target as Element).closest<HTMLElement>('.option');
      this.#select(row ? Number(row.dataset.index) : -1);
      this.#filter.focus();
      // The row that was pressed is drawn anew, so that no double click would follow.
      if (row && event.detail === 2) this.#enter();
    });
  }

  /** Shows the folder; `select` names the entry to begin with. False when it cannot be shown. */
  async open(path: string, select?: string): Promise<boolean> {
    const asked = (this.#asked = {});
    const pathBefore = this.#path.value;
    const answer: FolderAnswer = await this.#link
      .call('folders:list', path)
      .catch((error: Error) => ({ error: error.message }));
    if (this.#asked !== asked) return false;
    if ('error' in answer) {
      this.#tell(answer.error, { isTrouble: true });
      return false;
    }
    this.#listing = answer.listing;
    // What the user has begun to type meanwhile stays.
    if (this.#path.value === pathBefore) this.#path.value = answer.listing.path;
    this.#up.disabled = answer.listing.parent === null;
    this.#create.disabled = !answer.listing.path;
    this.#filter.value = '';
    this.#refresh(select);
    return true;
  }

  onKey(event: KeyboardEvent, focused: Element | null) {
    const { key } = event;
    const primary = this.#mac ? event.metaKey : event.ctrlKey;
    const inList = focused === this.#filter || focused === this.#list || !focused;
    let taken = true;
    if (key === 'Escape') {
      if (!this.#naming.hidden) this.#stopNaming();
      else if (this.#filter.value) {
        this.#filter.value = '';
        this.#refresh(this.#selectedFolder()?.name);
      } else this.dialog.close();
    } else if (key === 'Enter' && primary) void this.#finish();
    else if (key === 'Enter' && focused === this.#path) void this.#goToPath();
    else if (key === 'Enter' && focused === this.#name) void this.#createFolder();
    else if (key === 'Enter' && inList) {
      if (this.#selectedFolder()) this.#enter();
      // Nothing is marked: what is meant is the folder that the dialog shows.
      else if (!this.#filter.value) void this.#finish();
    } else if (key === 'ArrowUp' && event.altKey) this.#goUp();
    else if (key.toLowerCase() === 'h' && event.ctrlKey) this.#hidden.click();
    else if (inList) taken = this.#onListKey(event);
    else taken = false;
    if (taken) event.preventDefault();
  }

  #onListKey({ key }: KeyboardEvent): boolean {
    const page = Math.max(1, Math.floor(this.#list.clientHeight / ROW_HEIGHT) - 1);
    const isFiltering = this.#filter.value !== '';
    if (key === 'ArrowDown') this.#select(this.#selected + 1);
    else if (key === 'ArrowUp') this.#select(Math.max(0, this.#selected - 1));
    else if (key === 'PageDown') this.#select(this.#selected + page);
    else if (key === 'PageUp') this.#select(Math.max(0, this.#selected - page));
    // With text in the filter these move its caret.
    else if (isFiltering) return false;
    else if (key === 'Home') this.#select(0);
    else if (key === 'End') this.#select(this.#shown.length - 1);
    else if (key === 'ArrowRight') this.#enter();
    else if (key === 'ArrowLeft' || key === 'Backspace') this.#goUp();
    else return false;
    return true;
  }

  #selectedFolder(): Folder | undefined {
    return this.#shown[this.#selected];
  }

  /** The marked folder, or the one whose folders are listed. Whoever filters means neither that nor what isn't there. */
  #chosen(): string {
    const folder = this.#selectedFolder();
    return folder ? folder.path : this.#filter.value.trim() ? '' : (this.#listing?.path ?? '');
  }

  #enter() {
    const folder = this.#selectedFolder();
    if (folder) void this.open(folder.path);
  }

  #goUp() {
    if (this.#listing?.parent == null) return;
    const path = this.#listing.path.replace(/[\\/]+$/, '');
    void this.open(
      this.#listing.parent,
      path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1),
    );
    this.#filter.focus();
  }

  /** What is typed where the folders are filtered is a path. */
  #goOnInPath() {
    const { value, selectionStart } = this.#filter;
    this.#filter.value = '';
    this.#refresh();
    this.#path.value = value;
    this.#path.focus();
    this.#path.setSelectionRange(selectionStart, selectionStart);
    this.#choose.disabled = false;
  }

  /** Whoever has mistyped it stays there. */
  async #goToPath() {
    if (await this.open(this.#path.value)) this.#filter.focus();
  }

  async #finish() {
    // A path typed but not gone to yet is what the user means, if there is such a folder.
    if (this.#path.value !== this.#listing?.path && !(await this.open(this.#path.value))) return;
    const chosen = this.#chosen();
    if (!chosen) return;
    this.answer = chosen;
    this.dialog.close();
  }

  #refresh(select?: string) {
    const text = this.#filter.value.trim().toLowerCase();
    // Who types a dot first looks for a hidden folder.
    const withHidden = this.#hidden.checked || text.startsWith('.');
    const folders = (this.#listing?.folders ?? []).filter(
      folder =>
        (withHidden || !folder.hidden || folder.name === select) && folder.name.toLowerCase().includes(text),
    );
    if (text) {
      const rank = (folder: Folder) => (folder.name.toLowerCase().startsWith(text) ? 0 : 1);
      folders.sort((one, other) => rank(one) - rank(other));
    }
    this.#shown = folders;
    this.#list.scrollTop = 0;
    this.#select(
      select === undefined ? (text ? 0 : -1) : folders.findIndex(folder => folder.name === select),
    );
  }

  #select(index: number) {
    this.#selected = Math.min(index, this.#shown.length - 1);
    if (this.#selected >= 0) {
      const top = LIST_PADDING + this.#selected * ROW_HEIGHT;
      const { scrollTop, clientHeight } = this.#list;
      if (top < scrollTop + LIST_PADDING) this.#list.scrollTop = top - LIST_PADDING;
      else if (top + ROW_HEIGHT > scrollTop + clientHeight - LIST_PADDING) {
        this.#list.scrollTop = top + ROW_HEIGHT + LIST_PADDING - clientHeight;
      }
    }
    this.#draw();
    const chosen = this.#chosen();
    this.#tell(chosen, { isTrouble: false });
    this.#choose.disabled = !chosen;
  }

  #tell(text: string, { isTrouble }: { isTrouble: boolean }) {
    this.#trouble.classList.toggle('trouble', isTrouble);
    // Whoever hears the name of each folder need not hear its path after it.
    this.#trouble.ariaLive = isTrouble ? 'polite' : 'off';
    this.#trouble.textContent = text;
    this.#trouble.title = text;
  }

  /** Makes only the rows in sight, so that thousands of folders cost nothing. */
  #draw() {
    if (!this.#shown.length) {
      const note = this.#filter.value ? 'No folder matches.' : 'No folders in here.';
      this.#list.replaceChildren(make('div', { class: 'note', role: 'status' }, this.#listing ? note : ''));
      setAttributes(this.#filter, { 'aria-activedescendant': undefined });
      return;
    }
    const first = Math.max(0, Math.floor((this.#list.scrollTop - LIST_PADDING) / ROW_HEIGHT) - 4);
    const last = Math.min(this.#shown.length, first + Math.ceil(this.#list.clientHeight / ROW_HEIGHT) + 9);
    const rows = this.#shown.slice(first, last).map((folder, offset) => {
      const index = first + offset;
      const row = make(
        'div',
        {
          class: 'option',
          role: 'option',
          id: `folder-${index}`,
          'aria-selected': String(index === this.#selected),
          'aria-setsize': this.#shown.length,
          'aria-posinset': index + 1,
          'data-index': index,
          title: folder.name,
        },
        icon('folder'),
        make('span', {}, folder.name),
      );
      row.style.top = `${LIST_PADDING + index * ROW_HEIGHT}px`;
      return row;
    });
    const end = make('div', { 'aria-hidden': 'true' });
    end.style.height = `${this.#shown.length * ROW_HEIGHT + 2 * LIST_PADDING}px`;
    this.#list.replaceChildren(end, ...rows);
    const active = this.#selected >= first && this.#selected < last ? `folder-${this.#selected}` : undefined;
    setAttributes(this.#filter, { 'aria-activedescendant': active });
  }

  #askName() {
    this.#naming.hidden = false;
    this.#name.value = '';
    this.#name.focus();
  }

  #stopNaming() {
    this.#naming.hidden = true;
    this.#filter.focus();
    this.#select(this.#selected);
  }

  async #createFolder() {
    if (!this.#listing) return;
    const asked = (this.#asked = {});
    const { path } = this.#listing;
    const name = this.#name.value.trim();
    const answer: { name: string } | { error: string } = await this.#link
      .call('folders:create', path, name)
      .catch((error: Error) => ({ error: error.message }));
    if (this.#asked !== asked) return;
    if ('error' in answer) return this.#tell(answer.error, { isTrouble: true });
    this.#stopNaming();
    await this.open(path, answer.name);
  }
}
