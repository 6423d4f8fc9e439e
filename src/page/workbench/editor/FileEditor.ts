import {
  acceptCompletion,
  autocompletion,
  completionStatus,
  selectedCompletionIndex,
  setSelectedCompletion,
} from '@codemirror/autocomplete';
import { historyKeymap, indentWithTab, isolateHistory, redo, undo } from '@codemirror/commands';
import { indentUnit, syntaxHighlighting } from '@codemirror/language';
import { openSearchPanel, search, searchPanelOpen } from '@codemirror/search';
import {
  Annotation,
  EditorSelection,
  EditorState,
  Prec,
  StateEffect,
  countColumn,
  type Extension,
  type TransactionSpec,
} from '@codemirror/state';
import { EditorView, keymap } from '@codemirror/view';
import { basicSetup } from 'codemirror';
import { focusAsked } from '../../keyboard/askedFocus.ts';
import { noteWritten } from '../../keyboard/leftPasswordPrompts.ts';
import { expectStrayEnter } from '../../keyboard/strayEnter.ts';
import { begunMessage, focusComposer } from '../../keyboard/typeToComposer.ts';
import { isMarkdownPath } from '../../state/data/workbenchTabs.ts';
import { editorLanguageFor, indentationOf } from './editorLanguage.ts';
import { EDITOR_HIGHLIGHT_STYLE, EDITOR_THEME } from './editorTheme.ts';
import { changeTextForm, keptTextForm } from './keptTextForm.ts';
import { ownLetters } from './ownLetters.ts';
import { scrollThumb } from './scrollThumb.ts';
import { searchAsTyped } from './searchAsTyped.ts';
import { tabInTables } from './tabInTables.ts';
import { carriedOver, textChanges } from './textChanges.ts';
import { fileText, shownLineNumber, shownText, textFormOf } from './textForm.ts';
import { wrappedLines } from './wrappedLines.ts';

/** The editor's own begin with small letters, unlike everything else in the window. */
const SEARCH_LABELS = {
  next: 'Next',
  previous: 'Previous',
  all: 'All',
  'match case': 'Match case',
  regexp: 'Regex',
  'by word': 'Whole words',
  replace: 'Replace',
  'replace all': 'Replace all',
  go: 'Go',
};

export interface EditedFile {
  content: string;
  relativePath: string;
  editable: boolean;
}

/** What stands on the disk. */
export interface SavedText {
  savedContent: string;
  /** It goes on there. */
  truncated?: boolean;
}

export interface EditorHost {
  /** Gets the whole text after each change by the user, and the one before it. */
  onChange(text: string, before: string): void;
  onSave(): void;
}

/** Each object is one request to show the line and to take the keyboard; without a line, only the latter. */
export interface EditorLocation {
  line?: number;
  /** To search the text. */
  isSearch?: true;
  /** By `performance.now()`. */
  askedAt: number;
}

type SearchField = Pick<HTMLInputElement, 'name' | 'selectionStart' | 'selectionEnd'>;

const fromOutside = Annotation.define<true>();

/** The text of one open file. It outlives its view, and with it undo, selection and the place in the text. */
export class FileEditor {
  #file: EditedFile;
  #state: EditorState;
  #view: EditorView | null = null;
  #host: EditorHost | null = null;
  #scroll: StateEffect<unknown> | undefined;
  #shownLocation: EditorLocation | undefined;
  /** Where the keyboard was last, unless that was the text. */
  #searchField: SearchField | null = null;
  /** Begun by whoever searches here. They go on there once the search is closed, unless they do so in the text. */
  #message: HTMLElement | null = null;

  constructor(file: EditedFile) {
    this.#file = file;
    this.#state = this.#createState();
  }

  /** Draws the text into the element, until `hide`. */
  show(parent: HTMLElement, host: EditorHost) {
    this.#host = host;
    const view = (this.#view = new EditorView({ state: this.#state, scrollTo: this.#scroll }));
    // Asked by the menu, which knows nothing of the keys.
    view.dom.addEventListener('beforeinput', ({ target, inputType }) => {
      if (!(target as Element).matches('.cm-search :not(.cm-textfield)')) return;
      if (inputType === 'historyUndo') undo(view);
      if (inputType === 'historyRedo') redo(view);
    });
    view.dom.addEventListener('focusin', ({ target }) => {
      this.#searchField = searchFieldAt(target as Element);
      // A search that closes gives the text the keyboard first.
      if (target === view.contentDOM) queueMicrotask(() => this.#leaveSearch(view));
    });
    // A search that was left open takes the focus as it is drawn, but only in the page.
    parent.append(view.dom);
  }

  hide() {
    if (!this.#view) return;
    this.#state = this.#view.state;
    this.#scroll = this.#view.scrollSnapshot();
    if (this.#searchField) {
      const { name, selectionStart, selectionEnd } = this.#searchField;
      this.#searchField = { name, selectionStart, selectionEnd };
    }
    this.#view.destroy();
    this.#view = null;
    this.#host = null;
  }

  /** Takes over what has changed without the user's doing. */
  update(file: EditedFile) {
    const before = this.#file;
    this.#file = file;
    if (file.content !== before.content) this.#replaceText(file.content);
    if (file.relativePath !== before.relativePath || file.editable !== before.editable) {
      this.#dispatch({ effects: StateEffect.reconfigure.of(this.#extensions()) });
    }
  }

  showLine(location: EditorLocation, saved: SavedText) {
    if (location === this.#shownLocation) return;
    this.#shownLocation = location;
    if (location.line !== undefined) this.#selectLine(location.line, saved);
    if (this.#view) focusAsked(location.askedAt, this.#view.contentDOM, () => this.#focus(location));
    // In place of a document that was read, whose link has led here, it scrolls by key, too. Letters still begin a message.
    if (document.activeElement === document.body) this.#view?.scrollDOM.focus({ preventScroll: true });
  }

  /** Whoever has found it knows nothing of what was typed since. */
  #selectLine(line: number, { savedContent, truncated }: SavedText) {
    const { doc, selection } = this.#currentState;
    const form = textFormOf(savedContent);
    const saved = this.#currentState.toText(shownText(savedContent, form));
    const number = shownLineNumber(line, form);
    if (truncated && number > saved.lines)
      return this.#dispatch({ selection: { anchor: selection.main.head } });
    const found = saved.line(Math.min(Math.max(number, 1), saved.lines));
    const changes = textChanges(saved.toString(), doc.toString());
    // Where it began, a line that was written above it may begin by now.
    const { from, to } = doc.lineAt(carriedOver(saved, doc, changes)(found.to));
    // Then another line stands in its place, which the next letter must not replace.
    const isDeleted = changes.some(
      change => change.start === change.end && change.from <= found.from && change.to >= found.to,
    );
    this.#dispatch({
      selection: { anchor: from, head: isDeleted ? from : to },
      effects: EditorView.scrollIntoView(from, { y: 'center' }),
    });
  }

  #leaveSearch(view: EditorView) {
    const message = this.#message;
    this.#message = null;
    if (!message?.isConnected || searchPanelOpen(view.state)) return;
    focusComposer(message);
    expectStrayEnter();
    // Below a panel that lies over it, it gets the keyboard with the first letter.
    if (view.hasFocus) view.contentDOM.blur();
  }

  #focus({ line, isSearch }: EditorLocation) {
    if (isSearch && this.#view) {
      this.#message = begunMessage();
      openSearchPanel(this.#view);
      return;
    }
    const left = line === undefined && this.#searchField;
    const field =
      left && this.#view?.dom.querySelector<HTMLInputElement>(`.cm-search input[name="${left.name}"]`);
    // What was found is selected in the text, and Enter would replace it.
    if (!field) return this.#view?.focus();
    field.focus({ preventScroll: true });
    field.setSelectionRange(left.selectionStart, left.selectionEnd);
  }

  get #currentState() {
    return this.#view?.state ?? this.#state;
  }

  #dispatch(change: TransactionSpec) {
    if (this.#view) return this.#view.dispatch(change);
    const transaction = this.#state.update(change);
    this.#scroll = this.#scroll?.map(transaction.changes);
    this.#state = transaction.state;
  }

  #replaceText(content: string) {
    const form = textFormOf(content);
    const { doc, selection } = this.#currentState;
    const next = this.#currentState.toText(shownText(content, form));
    const changes = textChanges(doc.toString(), next.toString());
    const moved = carriedOver(doc, next, changes);
    const top = this.#view ? this.#view.lineBlockAtHeight(this.#view.scrollDOM.scrollTop).from : 0;
    this.#dispatch({
      changes: changes.map(({ from, to, start, end }) => ({ from, to, insert: next.slice(start, end) })),
      selection: EditorSelection.create(
        selection.ranges.map(({ anchor, head }) => EditorSelection.range(moved(anchor), moved(head))),
        selection.mainIndex,
      ),
      annotations: [fromOutside.of(true), isolateHistory.of('full')],
      effects: [
        changeTextForm.of(form),
        ...(changes.some(({ from, to }) => top > from && top < to)
          ? [EditorView.scrollIntoView(moved(top), { y: 'start', yMargin: 0 })]
          : []),
      ],
    });
  }

  #createState() {
    const form = textFormOf(this.#file.content);
    return EditorState.create({
      doc: shownText(this.#file.content, form),
      extensions: [keptTextForm.init(() => form), this.#extensions()],
    });
  }

  #extensions(): Extension {
    const { content, relativePath, editable } = this.#file;
    const indentation = indentationOf(relativePath, content);
    const language = editorLanguageFor(relativePath);
    const isMarkdown = isMarkdownPath(relativePath);
    return [
      Prec.highest(
        keymap.of([
          { key: 'Mod-s', scope: 'editor search-panel', preventDefault: true, run: () => this.#save() },
        ]),
      ),
      // Before the editor's own undo, which answers the browser wherever the keyboard is.
      ownLetters,
      isMarkdown ? [noSelectionKeys, wrappedLines] : [],
      basicSetup,
      suggestions,
      search({ top: true, literal: true }),
      searchAsTyped,
      undoFromSearch,
      EditorState.phrases.of(SEARCH_LABELS),
      language && !isMarkdown ? [] : tabInTables(relativePath, indentation),
      keymap.of([indentWithTab]),
      escapeFirst,
      caretAfterFocus,
      EDITOR_THEME,
      syntaxHighlighting(EDITOR_HIGHLIGHT_STYLE),
      scrollThumb,
      beginningInView,
      undoneInView,
      language ?? [],
      indentation ? indentUnit.of(indentation) : [],
      keptTextForm,
      EditorState.readOnly.of(!editable),
      EditorView.editable.of(editable),
      // Without editing it can still be read, searched and copied by keyboard.
      EditorView.contentAttributes.of({
        'aria-label': relativePath,
        'aria-description': 'Tab indents. To leave the text, press Escape first.',
        tabindex: '0',
      }),
      EditorView.updateListener.of(({ docChanged, state, transactions }) => {
        if (!docChanged || transactions.every(each => each.annotation(fromOutside))) return;
        noteWritten();
        const text = fileText(state.doc, state.field(keptTextForm));
        const before = this.#file.content;
        this.#file = { ...this.#file, content: text };
        this.#host?.onChange(text, before);
      }),
    ];
  }

  #save() {
    this.#host?.onSave();
    return true;
  }
}

/** In the search, the one in which whoever comes back to this element goes on. A space would press a button again. */
function searchFieldAt(element: Element): HTMLInputElement | null {
  if (element.matches('.cm-search .cm-textfield')) return element as HTMLInputElement;
  return element.closest('.cm-search')?.querySelector<HTMLInputElement>('[name="search"]') ?? null;
}

/** Whoever writes prose means italics and underlining by them. The editor would select the paragraph, or something that was
 *  selected before, and the next letter replace it. */
const noSelectionKeys = keymap.of(['Mod-i', 'Mod-u'].map(key => ({ key, run: () => true })));

/** Tab leaves the text after Escape, however long whoever pressed that takes for the next key. */
const escapeFirst: Extension = [
  Prec.lowest(keymap.of([{ key: 'Escape', run: letTabLeave }])),
  // Where text is selected, the editor takes the key to end that.
  Prec.high(
    keymap.of([{ key: 'Escape', run: view => !view.state.selection.main.empty && letTabLeave(view) }]),
  ),
  // Whoever comes back, or has pressed the mouse since, indents again.
  EditorView.domEventObservers({
    blur: (_event, view) => view.setTabFocusMode(-1),
    mousedown: (_event, view) => view.setTabFocusMode(-1),
  }),
];

function letTabLeave(view: EditorView) {
  // The editor allows two seconds, right after this.
  queueMicrotask(() => view.setTabFocusMode(Infinity));
  return false;
}

/** The browser puts the caret at the top when the text gets the focus from anybody but the editor, which takes that for the
 *  user's doing once the page is slow. */
const caretAfterFocus = EditorView.domEventObservers({
  focus(_event, view) {
    // Where it believes the caret to be may have been true before, and then it would leave it at the top.
    (view as unknown as { observer: { clearSelectionRange(): void } }).observer.clearSelectionRange();
    view.focus();
  },
});

/** A new line after a long one is shown from its beginning, and not only from right before the caret. */
const beginningInView = EditorView.scrollHandler.of((view, { head }) => {
  const { scrollDOM, state, defaultCharacterWidth } = view;
  const { from, text } = state.doc.lineAt(head);
  // An estimate will do, and nothing can be measured at this moment.
  const caret = countColumn(text, state.tabSize, head - from) * defaultCharacterWidth;
  const isNearEdge = caret < scrollDOM.scrollLeft + 80;
  if (isNearEdge && caret < scrollDOM.clientWidth / 2) scrollDOM.scrollLeft = 0;
  // The editor does the rest.
  return false;
});

/** What undo and redo change is seen: it may be the agent's work, far from the caret, which alone would come into view. */
const undoneInView = EditorState.transactionExtender.of(transaction => {
  if (!transaction.isUserEvent('undo') && !transaction.isUserEvent('redo')) return null;
  const { newDoc, newSelection, changes } = transaction;
  const caretLine = newDoc.lineAt(newSelection.main.head);
  let nearest = { distance: Infinity, from: 0, to: 0 };
  changes.iterChangedRanges((_oldFrom, _oldTo, from, to) => {
    const distance = Math.max(from - caretLine.to, caretLine.from - to, 0);
    if (distance < nearest.distance) nearest = { distance, from, to };
  });
  if (nearest.distance === 0 || nearest.distance === Infinity) return null;
  // Of one that is larger than the view, its beginning.
  return { effects: EditorView.scrollIntoView(EditorSelection.range(nearest.to, nearest.from)) };
});

/** Enter stays a new line after a word that was typed in full: only Tab and the arrow keys choose a suggestion. */
const suggestions: Extension = [
  autocompletion({ selectOnOpen: false }),
  Prec.highest(
    keymap.of([
      {
        key: 'Tab',
        run: view => {
          if (completionStatus(view.state) !== 'active') return false;
          if (selectedCompletionIndex(view.state) === null)
            view.dispatch({ effects: setSelectedCompletion(0) });
          return acceptCompletion(view);
        },
      },
    ]),
  ),
];

/** What a button of the search panel has changed is undone from there, too. The browser would empty the fields beside it. */
const undoFromSearch = keymap.of(
  historyKeymap.map(({ key, mac, linux, run }) => ({
    ...{ key, mac, linux, scope: 'search-panel' },
    run(view) {
      if (view.root.activeElement?.matches('.cm-textfield')) return false;
      run!(view);
      return true;
    },
  })),
);
