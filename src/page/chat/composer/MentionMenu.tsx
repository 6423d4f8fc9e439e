/*
 * Shows the files and folders offered for an "@" as one group of an EditorMenu. The entries, the
 * active key and the handlers all come from the menu state passed in; nothing is kept here.
 */
import { EditorMenu } from '../editor/EditorMenu.tsx';
import { fileIconUrl } from '../../kit/controls/fileIcon.ts';
import type { MentionMenuState } from './useMentionMenu.ts';
import './MentionMenu.css';

/** What can be put in place of the "@" at the caret. Nothing while there is none. */
export function MentionMenu({ menu, className }: { menu: MentionMenuState; className?: string }) {
  if (menu.items.length === 0) return null;
  // An entry's key is its path, and a trailing "/" marks a folder, drawn with its first letter
  // instead of a file icon. Array.from splits by code point, so an emoji at the start isn't cut in
  // half.
  return (
    <EditorMenu
      id={menu.id}
      label="Files & Folders"
      groups={[{ id: 'paths', label: 'Files & Folders', items: menu.items }]}
      activeKey={menu.activeKey}
      iconOf={({ key: path, name }) =>
        path.endsWith('/') ? (
          <span className="mention-folder">{Array.from(name)[0]?.toUpperCase()}</span>
        ) : (
          <img src={fileIconUrl(path)} alt="" />
        )
      }
      onMove={menu.moveTo}
      onPick={menu.pick}
      onDismiss={menu.close}
      className={className}
    />
  );
}
