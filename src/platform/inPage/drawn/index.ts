import type { AboutPanel, DrawnMenu, MessageBox } from '../../line/drawn.ts';
import type { Link } from '../../line/link.ts';
import { pickFolder } from './folderPicker.ts';
import { watchKeyboard } from './keyboard.ts';
import { OpenMenu } from './menu.ts';
import { showAbout, showMessageBox } from './messageBox.ts';
import { Stage } from './stage.ts';
import { undoWhereWritten } from './undoWhereWritten.ts';

/** Draws menus, message boxes and the folder picker over the page, and watches its keyboard. Runs before any
 *  other script of the page. */
export function installDrawn(link: Link, isInGuest: () => boolean) {
  const stage = new Stage();
  const tell = (method: string, ...args: unknown[]) => {
    link.call(method, ...args).catch((error: unknown) => console.error(error));
  };

  let menu: DrawnMenu | null = null;
  let openMenu: OpenMenu | null = null;
  const install = (next: DrawnMenu) => {
    menu = next;
    openMenu?.replace(next);
  };
  const showMenu = async (place: Parameters<typeof OpenMenu.show>[2]) => {
    if (!menu || stage.busy) return;
    const choice = await OpenMenu.show(stage, menu, place, open => (openMenu = open));
    openMenu = null;
    if (choice) tell('menu:choose', choice.key);
  };

  /** One message box after the other; the folder picker may stay open below. */
  let lastMessage: Promise<unknown> = Promise.resolve();
  const inTurn = <Answer>(show: () => Promise<Answer>): Promise<Answer> => {
    const answer = lastMessage.then(() => {
      openMenu?.close();
      return show();
    });
    lastMessage = answer.catch(() => {});
    return answer;
  };

  link.handle('drawn:menu', install);
  link.handle('drawn:openMenu', (unfold: boolean) => {
    void showMenu({ bar: true, unfold });
  });
  link.handle('drawn:popup', (top: number, x: number, y: number) => showMenu({ bar: false, top, x, y }));
  link.handle('drawn:message', (box: MessageBox) => inTurn(() => showMessageBox(stage, box)));
  link.handle('drawn:about', (about: AboutPanel) =>
    inTurn(() => showAbout(stage, about, () => tell('system:openExternal', about.website))),
  );
  link.handle('drawn:folder', (title: string, start: string) => {
    openMenu?.close();
    return pickFolder(stage, link, title, start, menu?.mac ?? false);
  });

  // Refused while the window is not in front.
  link.handle('drawn:copy', (text: string) =>
    navigator.clipboard.writeText(text).then(
      () => true,
      () => false,
    ),
  );

  // The page may keep the titles in view, in the place where the menu draws them.
  addEventListener('click', ({ isTrusted, target }) => {
    const title = isTrusted && target instanceof Element && target.closest('[data-menu-index]');
    if (title) void showMenu({ bar: true, unfold: true, top: Number(title.getAttribute('data-menu-index')) });
  });

  watchKeyboard(stage, {
    isInGuest,
    menu: () => menu,
    choose: key => tell('menu:choose', key),
    openMenu: unfold => void showMenu({ bar: true, unfold }),
  });

  undoWhereWritten(stage, isInGuest);

  // The menu may have been installed before this page was there.
  link.call('menu:get').then(
    (installed: DrawnMenu | null) => {
      if (installed && !menu) install(installed);
    },
    (error: unknown) => console.error(error),
  );
}
