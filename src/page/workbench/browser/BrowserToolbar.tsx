/*
 * Draws the row of controls for a browser page. What it shows is derived from the page's state,
 * and a press calls the page itself or a callback of the parent, so the row keeps no copy of that
 * state. Typed text makes the same round: it goes to the page and comes back as the address to
 * show. Only the address bar remembers something between events, namely how the focus got into it.
 */
import { useLayoutEffect, useRef, type RefObject } from 'react';
import {
  ArrowLeft,
  ArrowRight,
  Camera,
  CodeXml,
  Ellipsis,
  Globe,
  RotateCw,
  SquareDashedMousePointer,
  TabletSmartphone,
  X,
} from 'lucide-react';
import { IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { MenuItem, MenuSeparator, PopupMenu } from '../../kit/overlays/PopupMenu.tsx';
import { Spinner } from '../../kit/controls/Spinner.tsx';
import { TextField } from '../../kit/controls/TextField.tsx';
import { useContextMenu } from '../../kit/overlays/useContextMenu.ts';
import { focusedText, TEXT_FIELD } from '../../keyboard/textFields.ts';
import { useLatest } from '../../kit/react/useLatest.ts';
import { isWebAddress } from '../../kit/requests/openExternal.ts';
import type { BrowserPage, BrowserPageState } from './BrowserPage.ts';
import './BrowserToolbar.css';

/**
 * Serves both as the menu's width and to find its left edge: with a button that ends at 900, the
 * menu begins at 680.
 */
const MENU_WIDTH = 220;

interface BrowserToolbarProps {
  page: BrowserPage;
  state: BrowserPageState;
  /**
   * Made by the parent, so that it can reach the address field too.
   */
  addressRef: RefObject<HTMLInputElement | null>;
  isResponsive: boolean;
  onToggleResponsive(): void;
  onFind(): void;
  /** Absent where there is no conversation to add it to. */
  onAddScreenshot?: () => void;
}

export function BrowserToolbar(props: BrowserToolbarProps) {
  const { page, state, addressRef, isResponsive, onToggleResponsive, onFind, onAddScreenshot } = props;
  // These stand for different needs: responsive mode and the menu ask only for a page, while
  // inspecting, the screenshot and DevTools ask for one that is ready. Reload also works after a
  // load error, so that a failed page can be tried again, and while loading the same button stops
  // it.
  const { hasPage, isReady, isLoading, isCapturing } = state;
  const message = messageOf(state);
  return (
    <div className="browser-toolbar">
      <IconButton name="Back" data-steps disabled={!state.canGoBack} onClick={page.goBack}>
        <Icon of={ArrowLeft} />
      </IconButton>
      <IconButton name="Forward" data-steps disabled={!state.canGoForward} onClick={page.goForward}>
        <Icon of={ArrowRight} />
      </IconButton>
      <IconButton
        name={isLoading ? 'Stop' : 'Reload'}
        // A server that never answers must not be waited for.
        disabled={!isReady && !isLoading && !state.loadError}
        onClick={page.reloadOrStop}
      >
        <Icon of={isLoading ? X : RotateCw} />
      </IconButton>
      <AddressBar page={page} state={state} inputRef={addressRef} />
      {message && (
        <span
          className="browser-message"
          role="status"
          data-error={message.isError}
          title={message.detail ?? message.text}
        >
          {message.text}
        </span>
      )}
      <IconButton
        name={isResponsive ? 'Exit responsive mode' : 'Responsive mode'}
        aria-pressed={isResponsive}
        disabled={!hasPage}
        onClick={onToggleResponsive}
      >
        <Icon of={TabletSmartphone} />
      </IconButton>
      <IconButton
        name={onAddScreenshot ? 'Add screenshot to chat' : 'Open a conversation to add a screenshot'}
        disabled={!isReady || !onAddScreenshot || isCapturing}
        onClick={onAddScreenshot}
      >
        {isCapturing ? <Spinner /> : <Icon of={Camera} />}
      </IconButton>
      <IconButton
        name="Inspect element"
        aria-pressed={state.isPicking}
        disabled={!isReady || state.isPicking}
        // It leads into the page, and from there back to the text, also to one that is still empty.
        onMouseDown={event => focusedText() && event.preventDefault()}
        onClick={() => void page.inspect()}
      >
        <Icon of={SquareDashedMousePointer} />
      </IconButton>
      <IconButton name="Open DevTools" disabled={!isReady} onClick={() => void page.openDevTools()}>
        <Icon of={CodeXml} />
      </IconButton>
      <MoreActions page={page} state={state} onFind={onFind} />
    </div>
  );
}

interface Message {
  text: string;
  /** Where there is no room for it. */
  detail?: string;
  /**
   * True or absent, never false, so the data-error attribute is left out for ordinary messages.
   */
  isError?: true;
}

/**
 * The first match wins: a message of the page hides the hint for picking, and that hides the
 * download. With none of them the result is null and the status element isn't drawn.
 */
function messageOf({ message, isPicking, download }: BrowserPageState): Message | null {
  if (message) return { text: message, isError: true };
  if (isPicking) return { text: 'Select an element', detail: 'Select an element in the page' };
  switch (download?.state) {
    case 'running':
      return { text: `Downloading ${download.name}…` };
    case 'saved': {
      // Splits at both kinds of slashes and keeps the last two parts, so /home/me/Downloads/a.pdf
      // reads "Saved a.pdf to Downloads". The whole path remains in the tooltip. The path needs at
      // least two parts for this.
      const [folder, name] = download.path.split(/[/\\]/).slice(-2);
      return { text: `Saved ${name} to ${folder}`, detail: `Saved as ${download.path}` };
    }
    case 'failed':
      return { text: `Failed to download ${download.name}.`, isError: true };
    case 'refused':
      return { text: 'Blocked a download that you didn’t start.', isError: true };
    default:
      return null;
  }
}

interface AddressBarProps {
  page: BrowserPage;
  state: BrowserPageState;
  inputRef: RefObject<HTMLInputElement | null>;
}

function AddressBar({ page, state, inputRef }: AddressBarProps) {
  // Set when the mouse goes down and read at the click. By then the field has the focus in any
  // case, so only the earlier event can tell whether this press brought it there.
  const isFirstPress = useRef(false);
  // Tells whether the focus came from another text field. Escape then just leaves the address
  // instead of going into the page. Nothing drawn depends on it, hence a ref.
  const hasComeFromText = useRef(false);
  // Read through a ref to keep the address out of the effect's dependencies. The effect then runs
  // for a new URL and not for each typed character, where text that happens to equal the URL would
  // get selected under the user's hands.
  const shown = useLatest(state.address);
  useLayoutEffect(() => {
    // The page has gone on before anything was typed, and what comes now is still meant to take the place of all of it.
    if (page.isAddressFocused && shown.current === state.url) inputRef.current!.select();
  }, [page, shown, state.url, inputRef]);
  return (
    <form
      className="browser-address"
      onMouseDown={() => {
        isFirstPress.current = inputRef.current !== document.activeElement;
        // The browser keeps what was selected when the field was left, and a press there would only undo that.
        if (isFirstPress.current) getSelection()!.empty();
      }}
      onSubmit={event => {
        // Submitting a form would otherwise navigate the app's own window.
        event.preventDefault();
        page.submitAddress();
      }}
    >
      <TextField
        ref={inputRef}
        icon={<Icon of={Globe} size={14} />}
        aria-label="Address"
        placeholder="https://localhost:3000"
        value={state.address}
        action={state.isLoading && <Spinner label="Loading" />}
        onChange={({ target }) => page.editAddress(target.value)}
        onFocus={({ relatedTarget }) => {
          // The layout effect above reads this, to select a new URL only while the user is in the
          // field.
          page.isAddressFocused = true;
          // An earlier true must survive: when the window gets the focus back, the field receives
          // another focus event without a related target, which would erase it with a plain
          // assignment.
          hasComeFromText.current ||= relatedTarget?.matches(TEXT_FIELD) === true;
        }}
        onBlur={({ currentTarget }) => {
          page.leaveAddress();
          // Another window may have the focus for a while.
          if (document.activeElement !== currentTarget) hasComeFromText.current = false;
        }}
        onClick={({ currentTarget }) => {
          // The first click takes the whole address, to type another one over it.
          const { selectionStart, selectionEnd } = currentTarget;
          // A press that was dragged over part of the address leaves a range, which is kept. Only
          // a bare caret grows to the whole text.
          if (isFirstPress.current && selectionStart === selectionEnd) currentTarget.select();
        }}
        onKeyDown={event => {
          // Enter needs no case here, since the form's submit handles it.
          if (event.key !== 'Escape') return;
          event.preventDefault();
          event.stopPropagation();
          // After this the page is offered the focus, but only if the user didn't come from a
          // text. Where the page doesn't take it, the field merely loses it.
          page.restoreAddress();
          // Who was in a text goes back there by themselves.
          if (hasComeFromText.current || !page.focus()) event.currentTarget.blur();
        }}
      />
    </form>
  );
}

function MoreActions({ page, state, onFind }: Pick<BrowserToolbarProps, 'page' | 'state' | 'onFind'>) {
  const menu = useContextMenu();
  // Makes a click handler that closes the menu first and then runs the action. The result, which
  // may be a promise, isn't waited for.
  const choose = (action: () => unknown) => () => {
    menu.close();
    void action();
  };
  return (
    <>
      <IconButton
        name="More browser actions"
        aria-haspopup="menu"
        aria-expanded={menu.state !== null}
        disabled={!state.hasPage}
        onClick={event => menu.open(event, undefined, 'element')}
      >
        <Icon of={Ellipsis} />
      </IconButton>
      {menu.state && (
        <PopupMenu
          {...menu.state}
          // Ends where the button ends.
          position={{
            x: menu.state.trigger.getBoundingClientRect().right - MENU_WIDTH,
            y: menu.state.position.y,
          }}
          label="Browser actions"
          width={MENU_WIDTH}
          onDismiss={menu.close}
        >
          <MenuItem label="Find in page" disabled={!state.isReady} onClick={choose(onFind)} />
          <MenuItem
            label="Hard reload"
            disabled={!state.isReady}
            onClick={choose(() => page.reload({ ignoresCache: true }))}
          />
          <MenuSeparator />
          <MenuItem label="Copy URL" disabled={!state.url} onClick={choose(page.copyUrl)} />
          <MenuItem
            label="Open externally"
            disabled={!isWebAddress(state.url)}
            onClick={choose(page.openExternally)}
          />
        </PopupMenu>
      )}
    </>
  );
}
