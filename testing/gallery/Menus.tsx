/*
 * Offers popup menus in three positions and reports what is chosen in them to the parent as a
 * short text. Two menu states are kept: one for the rows, which remembers the row's name, and one
 * that both buttons share, which remembers on which side to open. Choosing an entry closes both
 * and then reports.
 */
import { Archive, Pencil, Pin, Trash2 } from 'lucide-react';
import { Button } from '../../src/page/kit/controls/Button.tsx';
import { Icon } from '../../src/page/kit/controls/Icon.tsx';
import {
  MenuGroupLabel,
  MenuItem,
  MenuRadioItem,
  MenuSeparator,
  PopupMenu,
} from '../../src/page/kit/overlays/PopupMenu.tsx';
import { useContextMenu } from '../../src/page/kit/overlays/useContextMenu.ts';

/**
 * The names are labels and at the same time the values written to the body's chat theme attribute.
 */
const themes = ['slate', 'ocean', 'light'];

/** A menu by right click on a row, one below its button, and one that stands on its button. */
export function Menus({ onChoose }: { onChoose: (choice: string) => void }) {
  // The target is the name of the row that was clicked. Every row compares it with its own name,
  // so one state is enough and at most one row shows its menu.
  const rowMenu = useContextMenu<string>();
  // The target is handed on as the popup's placement and also decides its label: "above" makes it
  // "Account", "below" makes it "Themes".
  const menu = useContextMenu<'below' | 'above'>();
  // Closes both menus without asking which one is open, so that entries of either can use it.
  const choose = (choice: string) => {
    rowMenu.close();
    menu.close();
    onChoose(choice);
  };
  // Read from the document on each render, not kept in state, so a theme that was set elsewhere is
  // marked correctly when the menu is next drawn. Without the attribute "slate" counts as chosen.
  const theme = document.body.dataset.chatTheme ?? 'slate';

  return (
    <>
      <div role="list" className="rows">
        {['First row', 'Second row'].map(name => (
          <div
            key={name}
            className="row"
            role="listitem"
            aria-label={name}
            onContextMenu={event => rowMenu.open(event, name)}
            onClick={() => onChoose(`clicked ${name}`)}
          >
            {name}
            {rowMenu.state?.target === name && (
              <PopupMenu
                label={`${name} actions`}
                position={rowMenu.state.position}
                trigger={rowMenu.state.trigger}
                onDismiss={rowMenu.close}
              >
                <MenuItem icon={<Icon of={Pin} />} label="Pin" onClick={() => choose(`pin ${name}`)} />
                <MenuItem
                  icon={<Icon of={Pencil} />}
                  label="Rename"
                  shortcut="F2"
                  onClick={() => choose(`rename ${name}`)}
                />
                <MenuItem
                  icon={<Icon of={Archive} />}
                  label="Archive"
                  disabled
                  onClick={() => choose('archive')}
                />
                <MenuSeparator />
                <MenuItem label="Unread" checked onClick={() => choose('unread')} />
                <MenuItem label="Archived" checked={false} onClick={() => choose('archived')} />
                <MenuSeparator />
                <MenuItem
                  icon={<Icon of={Trash2} />}
                  label="Delete"
                  danger
                  onClick={() => choose('delete')}
                />
              </PopupMenu>
            )}
          </div>
        ))}
      </div>
      <Button aria-haspopup="menu" onClick={event => menu.open(event, 'below', 'element')}>
        Themes
      </Button>
      <Button
        className="account"
        aria-haspopup="menu"
        onClick={event => menu.open(event, 'above', 'element')}
      >
        Account
      </Button>
      {menu.state && (
        <PopupMenu
          label={menu.state.target === 'above' ? 'Account' : 'Themes'}
          position={menu.state.position}
          trigger={menu.state.trigger}
          placement={menu.state.target}
          width={200}
          estimatedHeight={150}
          onDismiss={menu.close}
        >
          <MenuGroupLabel>Theme</MenuGroupLabel>
          {themes.map(name => (
            <MenuRadioItem
              key={name}
              selected={name === theme}
              label={name}
              onClick={() => {
                // Writing the attribute makes React draw nothing by itself; it is closing the menu
                // in choose that leads to a new render, which then reads this value.
                document.body.dataset.chatTheme = name;
                choose(name);
              }}
            />
          ))}
        </PopupMenu>
      )}
    </>
  );
}
