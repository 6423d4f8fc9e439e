import type { Line } from '../line/line.ts';

/** The application's document never gives way to another, and opens no windows; where the page wanted to go is
 *  reported instead. */
export function stayOnPage(line: Line) {
  const askWindow = (url: string) => line.post('page:window-requested', url);
  const leave = (url: string) => line.post('page:navigates-away', url);

  navigation.addEventListener('navigate', event => {
    const { url, sameDocument } = event.destination;
    const isReload = withoutHash(url) === withoutHash(location.href);
    if (sameDocument || isReload || event.downloadRequest !== null) return;
    event.preventDefault();
    leave(url);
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
      event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey || !staysHere(link.target);
    if (!inNewWindow) return;
    event.preventDefault();
    askWindow(link.href);
  };
  addEventListener('click', onClick);
  addEventListener('auxclick', onClick);
  // The page's policy refuses forms before they become a navigation.
  addEventListener('submit', event => {
    const form = event.target as HTMLFormElement;
    const { submitter } = event;
    const method = submitter?.getAttribute('formmethod') ?? form.getAttribute('method');
    if (event.defaultPrevented || method?.toLowerCase() === 'dialog') return;
    event.preventDefault();
    const action = submitter?.getAttribute('formaction') ?? form.getAttribute('action') ?? '';
    const url = new URL(action, document.baseURI).href;
    if (staysHere(submitter?.getAttribute('formtarget') ?? form.target)) leave(url);
    else askWindow(url);
  });

  // The browser would offer to store the page itself as a file.
  addEventListener('keydown', event => {
    if ((event.ctrlKey || event.metaKey) && !event.altKey && event.key.toLowerCase() === 's')
      event.preventDefault();
  });

  // The browser's own menu would load the page anew, or look inside it.
  addEventListener('contextmenu', event => event.preventDefault(), true);

  // The page gives a text to what is only moved about in it, and no field is to take that.
  let isThing = false;
  addEventListener('dragstart', ({ target }) => {
    isThing = target instanceof Element && target.closest('[draggable="true"]') !== null;
  });
  addEventListener('dragend', () => (isThing = false));
  const isForField = (event: DragEvent) => !isThing && isTextForField(event);

  // A file or link dropped where nothing takes it would be opened in place of the page.
  addEventListener('dragover', event => {
    if (event.defaultPrevented || isForField(event)) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
  });
  addEventListener('drop', event => {
    if (event.defaultPrevented || isForField(event)) return;
    event.preventDefault();
    const url = event.dataTransfer
      ?.getData('text/uri-list')
      .split(/\r?\n/)
      .find(line => line && !line.startsWith('#'));
    if (url) leave(url);
  });
}

/** A field takes it, and the document stays. */
function isTextForField(event: DragEvent) {
  const [target] = event.composedPath();
  const types = event.dataTransfer?.types ?? [];
  if (!types.includes('text/plain') || types.includes('Files')) return false;
  if (target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement)
    return !target.disabled && !target.readOnly;
  const element = target instanceof Text ? target.parentElement : target;
  return element instanceof HTMLElement && element.isContentEditable;
}

const withoutHash = (url: string) => url.split('#')[0];
const staysHere = (target: string) => ['', '_self', '_top', '_parent'].includes(target.toLowerCase());
