/*
 * Draws the menu for a right-clicked target, with entries chosen by `target.kind`, and carries out
 * the picked one. Picking an entry closes the menu through `onDismiss` before the clipboard or
 * link request is sent, so `onError` may be called when the menu is already gone. For an editable
 * target the saved selection is put back at two points: ahead of an editing command, and when the
 * menu goes away.
 */
import { useLayoutEffect } from 'react';
import { Clipboard, Copy, ExternalLink, Link, MessageSquareQuote, Scissors } from 'lucide-react';
import { invokeErrorMessage } from '../requests/invokeErrorMessage.ts';
import { restoreEditableSelection, type ContextTarget } from './contextTarget.ts';
import { Icon } from '../controls/Icon.tsx';
import type { Point } from './placement.ts';
import { MenuItem, MenuSeparator, PopupMenu } from './PopupMenu.tsx';
import { PRIMARY_SHORTCUT_PREFIX } from '../../keyboard/shortcutLabels.ts';

interface TextContextMenuProps {
  position: Point;
  target: ContextTarget;
  /** The selected text can be quoted. */
  onAddQuote?: () => void;
  onDismiss: () => void;
  onError: (message: string) => void;
}

const CLIPBOARD_ERROR = 'Could not reach the clipboard.';
const LINK_ERROR = 'Could not open the link.';

/** Menus of text fields, web links and selected text. */
export function TextContextMenu({ position, target, onAddQuote, onDismiss, onError }: TextContextMenuProps) {
  // Dismissing without a command must also leave the field as it was. Focus on the body, in the
  // field or still in a menu counts as not moved on; focus anywhere else is left alone.
  useLayoutEffect(() => {
    if (target.kind !== 'editable') return;
    return () => {
      const { activeElement } = document;
      const hasMovedOn =
        activeElement &&
        activeElement !== document.body &&
        activeElement !== target.element &&
        !activeElement.closest('.app-menu');
      if (!hasMovedOn) restoreEditableSelection(target.element, target.selection);
    };
  }, [target]);

  const edit = async (command: 'cut' | 'copy' | 'paste') => {
    if (target.kind !== 'editable') return;
    // The command acts on focus and selection, so both must be back before it is sent. If the
    // field is gone or no longer editable, the menu just closes and nothing is cut, copied or
    // pasted.
    const isRestored = restoreEditableSelection(target.element, target.selection);
    onDismiss();
    if (isRestored) await run(command);
  };
  // Sets no selection itself: callers first focus what the command is to act on. A refusal (`ok`
  // false) and a rejected call both end in `onError`.
  const run = async (command: 'cut' | 'copy' | 'paste') => {
    try {
      const { ok } = await orvanteelDesktop.editCommand(command);
      if (!ok) onError(CLIPBOARD_ERROR);
    } catch (error) {
      onError(invokeErrorMessage(error, CLIPBOARD_ERROR));
    }
  };
  const copy = async (text: string) => {
    onDismiss();
    try {
      await navigator.clipboard.writeText(text);
    } catch (error) {
      onError(invokeErrorMessage(error, CLIPBOARD_ERROR));
    }
  };
  const open = async (href: string) => {
    onDismiss();
    try {
      const answer = await orvanteelDesktop.openExternal(href);
      // An empty or absent `error` falls back to the general message.
      if (!answer.ok) onError(answer.error || LINK_ERROR);
    } catch (error) {
      onError(invokeErrorMessage(error, LINK_ERROR));
    }
  };

  const { selectedText } = target;
  const addToChat = onAddQuote && (
    <MenuItem
      icon={<Icon of={MessageSquareQuote} />}
      label="Add to chat"
      onClick={() => {
        onDismiss();
        onAddQuote();
      }}
    />
  );
  const copySelected = (label: string) => (
    <MenuItem
      icon={<Icon of={Copy} />}
      label={label}
      shortcut={`${PRIMARY_SHORTCUT_PREFIX}C`}
      onClick={() => {
        // Only a `selection` target can carry an editor. It gets the focus and copies by command;
        // otherwise the text captured when the menu opened is written directly.
        const editor = target.kind === 'selection' && target.editor;
        if (!editor) return void copy(selectedText);
        onDismiss();
        editor.focus({ preventScroll: true });
        void run('copy');
      }}
    />
  );

  switch (target.kind) {
    case 'editable':
      // Paste stays enabled without selected text, since it needs only a place to insert. The
      // height of 108 equals `menuHeight(3)`.
      return (
        <PopupMenu label="Text actions" {...{ position, onDismiss }} width={168} estimatedHeight={108}>
          <MenuItem
            icon={<Icon of={Scissors} />}
            label="Cut"
            shortcut={`${PRIMARY_SHORTCUT_PREFIX}X`}
            disabled={!selectedText}
            onClick={() => void edit('cut')}
          />
          <MenuItem
            icon={<Icon of={Copy} />}
            label="Copy"
            shortcut={`${PRIMARY_SHORTCUT_PREFIX}C`}
            disabled={!selectedText}
            onClick={() => void edit('copy')}
          />
          <MenuItem
            icon={<Icon of={Clipboard} />}
            label="Paste"
            shortcut={`${PRIMARY_SHORTCUT_PREFIX}V`}
            onClick={() => void edit('paste')}
          />
        </PopupMenu>
      );
    case 'link':
      // Two entries are fixed and two depend on the props, so the estimate runs from 76 + 11 = 87
      // to 140 + 11 = 151.
      return (
        <PopupMenu
          label="Link actions"
          {...{ position, onDismiss }}
          width={196}
          estimatedHeight={menuHeight(2 + (selectedText ? 1 : 0) + (onAddQuote ? 1 : 0)) + 11}
        >
          <MenuItem
            icon={<Icon of={ExternalLink} />}
            label="Open link"
            onClick={() => void open(target.href)}
          />
          <MenuSeparator />
          <MenuItem
            icon={<Icon of={Link} />}
            label="Copy link address"
            onClick={() => void copy(target.href)}
          />
          {selectedText && copySelected('Copy selected text')}
          {addToChat}
        </PopupMenu>
      );
    case 'selection':
      return (
        <PopupMenu
          label="Selection actions"
          {...{ position, onDismiss }}
          width={onAddQuote ? 196 : 168}
          estimatedHeight={menuHeight(onAddQuote ? 2 : 1)}
        >
          {addToChat}
          {copySelected('Copy')}
        </PopupMenu>
      );
  }
}

/**
 * `PopupMenu` takes the larger of this estimate and the measured height, so too high a value moves
 * a menu near the lower edge up further than it needs.
 */
function menuHeight(itemCount: number) {
  return 32 * itemCount + 12;
}
