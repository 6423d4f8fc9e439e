import './MenuBar.css';

/** In the order of the application menu. */
export const WINDOW_MENU_LABELS = ['File', 'Edit', 'View', 'Window', 'Help'];

/** Where the system draws the window's title but no menu. The layer below the page opens it, also by F10 and Alt, and in
 *  the same place. */
export function MenuBar() {
  return (
    <header className="menu-bar" role="menubar" aria-label="Application menu">
      {WINDOW_MENU_LABELS.map((label, index) => (
        <button
          key={label}
          type="button"
          role="menuitem"
          aria-haspopup="menu"
          tabIndex={-1}
          data-menu-index={index}
          // "Copy" and its like are meant for what the user is in.
          onMouseDown={event => event.preventDefault()}
        >
          {label}
        </button>
      ))}
    </header>
  );
}
