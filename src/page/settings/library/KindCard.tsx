/*
 * Shows the items of one kind from a `LibraryItems` store, where an opened row gives way to an
 * editor in the same place. The components read the store through selectors and hand what the user
 * does back to its methods, so typed text, errors and pending switches outlive a row that is drawn
 * anew. A new item and an opened one are separate states, and both editors can be open at once.
 * Saving is tracked for the whole kind and locks both.
 */
import { memo, useRef, type ReactNode } from 'react';
import { ChevronDown, FolderGit2, RefreshCw, Trash2, UserRound } from 'lucide-react';
import type { LibraryKind, LibraryScope, ScopedItem } from '../../../protocol/settings/settingsRequests.ts';
import { Button, IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { MenuItem, PopupMenu } from '../../kit/overlays/PopupMenu.tsx';
import { RevealedName } from '../../kit/text/RevealedName.tsx';
import { useContextMenu } from '../../kit/overlays/useContextMenu.ts';
import { useStore } from '../../state/store/useStore.ts';
import { ActionError } from '../ActionError.tsx';
import { SettingsCard } from '../SettingsCard.tsx';
import { Switch } from '../../kit/controls/Switch.tsx';
import { commandSlugFromPath, kindTexts, shortenPathTail, skillFolderName } from './itemKinds.ts';
import { ItemEditor } from './ItemEditor.tsx';
import type { EditedItem, LibraryItems } from './LibraryItems.ts';

/**
 * Used for the menu's width and for its position, which have to agree for the right edges to meet.
 */
const MENU_WIDTH = 180;

interface KindCardProps {
  kind: LibraryKind;
  items: LibraryItems;
  hasWorkspace: boolean;
  /**
   * Without it the card has no refresh button.
   */
  refresh?: { disabled: boolean; run: () => Promise<void> };
  /** Stands below the list. */
  children?: ReactNode;
}

/** All rules, all skills or all commands. */
export function KindCard({ kind, items, hasWorkspace, refresh, children }: KindCardProps) {
  const texts = kindTexts[kind];
  // Each value has its own selector, so that a change elsewhere in the store need not draw this
  // card again.
  const listed = useStore(items, state => state.itemsByKind[kind]);
  const error = useStore(items, state => state.errorByKind[kind]);
  const newItem = useStore(items, state => state.newItemByKind[kind]);
  const isSaving = useStore(items, state => state.savingByKind[kind]);
  const isLoading = useStore(items, state => state.isLoading);
  // Switches that are ahead of the list. An entry here wins over the item's own `enabled`, so a
  // switch moves at once and not when the file has been written.
  const switchedById = useStore(items, state => state.switchedById);
  // One item at most is open across all kinds. The cards of the other kinds get null, and so are
  // not drawn again for each typed character.
  const edited = useStore(items, ({ edited }) => (edited?.item.kind === kind ? edited : null));
  const scope = useStore(items, state => state.scope);
  // Its file may be gone while somebody writes; what is typed must not go with it.
  const isEditedGone =
    edited &&
    (scope === 'all' || scope === edited.item.scope) &&
    !listed.some(({ id }) => id === edited.item.id);
  // It is put at the end, as its old place is unknown. With a filter for another scope its absence
  // says nothing about the file, so nothing is added: a 'user' item is not shown under 'project'.
  const rows = isEditedGone ? [...listed, edited.item] : listed;
  // Leads to the name field of the new item's form, which may not be there yet when the button is
  // used.
  const newItemRef = useRef<HTMLFormElement>(null);
  // Made once and placed in one of two spots: below the row it belongs to, or above the list when
  // no row shown has its id.
  const errorNote = error && <ActionError>{error.text}</ActionError>;
  // In a long list, one at its top would be out of sight.
  const hasErrorInRow = rows.some(({ id }) => id === error?.itemId);

  return (
    <SettingsCard
      title={texts.title}
      note={texts.description}
      actions={
        <>
          {refresh && (
            <IconButton
              name="Refresh skills"
              // Truly disabled, it would lose the focus.
              aria-disabled={refresh.disabled}
              onClick={() => {
                // `aria-disabled` alone does not stop clicks, so the handler has to check for
                // itself.
                if (!refresh.disabled) void refresh.run();
              }}
            >
              <Icon of={RefreshCw} />
            </IconButton>
          )}
          <NewButton
            kind={kind}
            hasWorkspace={hasWorkspace}
            onChoose={scope => {
              // The store changes first and the focus moves in the next frame, when the form has
              // been drawn. A form that has just appeared focuses its name by `autoFocus`, but one
              // that was already there would not.
              items.startNew(kind, scope, hasWorkspace);
              // Its editor may have been open already.
              requestAnimationFrame(() => newItemRef.current?.querySelector('input')?.focus());
            }}
          />
        </>
      }
    >
      {newItem && (
        <ItemEditor
          kind={kind}
          formRef={newItemRef}
          label={`New ${texts.singular}`}
          isNew
          name={{ value: newItem.name, label: texts.nameLabel }}
          content={newItem.content}
          isSaving={isSaving}
          onChange={change => items.setNew(kind, { ...newItem, ...change })}
          onSave={() => void items.create(kind, hasWorkspace)}
          onCancel={() => items.setNew(kind, null)}
        />
      )}
      {!hasErrorInRow && errorNote}
      {rows.length > 0 && (
        <ul className="library-items">
          {rows.map(item => (
            <li key={item.id}>
              {item.id === edited?.item.id ? (
                <EditedItemEditor edited={edited} items={items} isSaving={isSaving} />
              ) : (
                <ItemRow item={item} isEnabled={switchedById[item.id] ?? item.enabled} items={items} />
              )}
              {item.id === error?.itemId && errorNote}
            </li>
          ))}
        </ul>
      )}
      {!isLoading && rows.length === 0 && !error?.isListFailure && (
        <p className="settings-empty">No {kind} found for this filter.</p>
      )}
      {children}
    </SettingsCard>
  );
}

interface NewButtonProps {
  kind: LibraryKind;
  hasWorkspace: boolean;
  onChoose: (scope: LibraryScope) => void;
}

function NewButton({ kind, hasWorkspace, onChoose }: NewButtonProps) {
  const menu = useContextMenu();
  const { singular } = kindTexts[kind];
  // The menu is closed before the choice is passed on, so that the focus can then go to the new
  // item's editor.
  const choose = (scope: LibraryScope) => {
    menu.close();
    onChoose(scope);
  };
  // Measured anew on each drawing while the menu is open. With a right edge at 500 the menu starts
  // at 500 - 180 = 320.
  const button = menu.state?.trigger.getBoundingClientRect();
  return (
    <>
      <Button
        aria-description={singular}
        aria-haspopup="menu"
        aria-expanded={menu.state !== null}
        onClick={event => menu.open(event, undefined, 'element')}
      >
        New
        <Icon of={ChevronDown} size={14} />
      </Button>
      {menu.state && button && (
        <PopupMenu
          {...menu.state}
          // Below the button's end, so that it stays above the settings.
          position={{ x: button.right - MENU_WIDTH, y: menu.state.position.y }}
          label={`New ${singular}`}
          width={MENU_WIDTH}
          onDismiss={menu.close}
        >
          <MenuItem
            icon={<Icon of={UserRound} />}
            label={`User ${singular}`}
            onClick={() => choose('user')}
          />
          <MenuItem
            icon={<Icon of={FolderGit2} />}
            label={`Project ${singular}`}
            disabled={!hasWorkspace}
            onClick={() => choose('project')}
          />
        </PopupMenu>
      )}
    </>
  );
}

interface ItemRowProps {
  item: ScopedItem;
  isEnabled: boolean;
  items: LibraryItems;
}

/**
 * With `memo` a row is skipped as long as its item, switch and store stay the same, so typing in
 * one editor does not draw a long list again.
 */
const ItemRow = memo(function ItemRow({ item, isEnabled, items }: ItemRowProps) {
  const { kind, name, scope, path } = item;
  return (
    <div className="library-item">
      <button type="button" title={path} onClick={() => void items.edit(item)}>
        <strong>
          <RevealedName name={name} />
        </strong>
        <span>
          {kind === 'commands' && `/${commandSlugFromPath(path)} | `}
          {scope} | {shortenPathTail(path)}
        </span>
      </button>
      <Switch
        label={`Toggle ${name}`}
        checked={isEnabled}
        onChange={enabled => void items.switch(item, enabled)}
      />
      <IconButton name={`Delete ${name}`} onClick={() => void items.delete(item)}>
        <Icon of={Trash2} />
      </IconButton>
    </div>
  );
});

interface EditedItemEditorProps {
  edited: EditedItem;
  items: LibraryItems;
  isSaving: boolean;
}

function EditedItemEditor({ edited, items, isSaving }: EditedItemEditorProps) {
  // The label takes the name from the item and not from what is being typed, so it stays the same
  // during a rename.
  const { kind, name, path } = edited.item;
  // Only rules have a name field here. Skills and commands show a name that follows from their
  // path, which makes the text their only editable part.
  return (
    <ItemEditor
      kind={kind}
      label={`Edit ${name}`}
      name={kind === 'rules' ? { value: edited.name, label: 'Name' } : undefined}
      note={
        kind === 'skills' ? (
          <>
            Skill folder: <code>{skillFolderName(path)}</code>
          </>
        ) : (
          kind === 'commands' && (
            <>
              Command trigger: <code>/{commandSlugFromPath(path)}</code>
            </>
          )
        )
      }
      content={edited.content}
      isSaving={isSaving}
      onChange={change => items.changeEdited(change)}
      onSave={() => void items.saveEdited()}
      onCancel={() => items.cancelEdit()}
    />
  );
}
