import type { Accelerator } from './keys.ts';

// What the main process and the drawn parts of the page say to each other over the Link. The main process calls
// "drawn:message", "drawn:folder", "drawn:about", "drawn:menu", "drawn:openMenu", "drawn:popup" and "drawn:copy"; the page calls
// "menu:get", "menu:choose", "folders:list", "folders:create" and "system:openExternal".

export interface MessageBox {
  type: 'info' | 'error' | 'question' | 'warning';
  message: string;
  detail: string;
  buttons: string[];
  defaultId: number;
  cancelId: number;
  /** The window is there for it alone, and gets as high as it needs. */
  isAlone?: true;
}

export interface FolderListing {
  /** Absolute; empty for the list of drives on Windows. */
  path: string;
  /** Null at the top. */
  parent: string | null;
  home: string;
  folders: { name: string; path: string; hidden: boolean }[];
}

/** Listing and creating answer what went wrong as a text for the user. */
export type FolderAnswer = { listing: FolderListing } | { error: string };

export type DrawnItem =
  | { separator: true }
  | {
      /** Names the item towards the main process; stays the same when the menu is installed anew. */
      key: string;
      label: string;
      /** As shown beside the label. */
      shortcut: string;
      enabled: boolean;
      hidden: boolean;
      /** Pressed, these choose the item. Empty where the browser itself does it, as with copy and paste. */
      accelerators: Accelerator[];
    };
export interface DrawnMenu {
  mac: boolean;
  /** False where the page shows the menu's titles itself. */
  bar: boolean;
  tops: { label: string; items: DrawnItem[] }[];
}

export interface AboutPanel {
  name: string;
  version: string;
  website: string;
}
