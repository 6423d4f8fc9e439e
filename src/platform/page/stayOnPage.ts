import type { Line } from '../line.ts';

/** The application's document never gives way to another, and opens no windows; where the page wanted to go is
 *  reported instead. */
export function stayOnPage(line: Line) {
  const ownAddress = new URL('/', location.href).href;
  const isOwn = (url: string) => url.split(/[?#]/)[0] === ownAddress;
  const askWindow = (url: string) => line.post('page:window-requested', url);
  const leave = (url: string) => line.post('page:navigates-away', url);

  navigation.addEventListener('navigate', event => {
    if (isOwn(event.destination.url) || event.downloadRequest !== null) return;
    event.preventDefault();
    leave(event.destination.url);
  });

  window.open = url => {
    askWindow(new URL(String(url ?? 'about:blank'), document.baseURI).href);
    return null;
  };

  // After the page's own handlers, which may have taken the click.
  const onClick = (event: MouseEvent) => {
    if (event.defaultPrevented || event.button > 1) return;
    const link = event.composedPath().find(node => node instanceof HTMLAnchorElement && node.href);
    if (!(link instanceof HTMLAnchorElement) || link.hasAttribute('download')) return;
    const inNewWindow =
      event.button === 1 ||
      event.ctrlKey ||
      event.metaKey ||
      event.shiftKey ||
      (link.target && !['_self', '_top', '_parent'].includes(link.target));
    if (!inNewWindow) return;
    event.preventDefault();
    askWindow(link.href);
  };
  addEventListener('click', onClick);
  addEventListener('auxclick', onClick);
  addEventListener('submit', event => {
    const form = event.target as HTMLFormElement;
    const target = (event.submitter?.getAttribute('formtarget') ?? form.target) || '_self';
    if (event.defaultPrevented || ['_self', '_top', '_parent'].includes(target)) return;
    event.preventDefault();
    askWindow(form.action);
  });

  // A file or link dropped where nothing takes it would be opened in place of the page.
  addEventListener('dragover', event => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
  });
  addEventListener('drop', event => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    const url = event.dataTransfer
      ?.getData('text/uri-list')
      .split(/\r?\n/)
      .find(line => line && !line.startsWith('#'));
    if (url) leave(url);
  });
}
