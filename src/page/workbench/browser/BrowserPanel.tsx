import {
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
  type ComponentProps,
  type RefObject,
} from 'react';
import { flushSync } from 'react-dom';
import { CircleAlert, Globe } from 'lucide-react';
import type { BrowserViewport } from '../../../protocol/browser/browser.ts';
import type { InlineImage } from '../../../protocol/conversation/messages.ts';
import { Button } from '../../kit/controls/Button.tsx';
import { classNames } from '../../kit/react/classNames.ts';
import { Icon } from '../../kit/controls/Icon.tsx';
import { PanelNote } from '../../kit/controls/PanelNote.tsx';
import type { Size } from '../../kit/overlays/placement.ts';
import { focusAfterPress } from '../../keyboard/focusAfterPress.ts';
import { comesUnasked } from '../../keyboard/pressOnce.ts';
import { isMacPlatform } from '../../keyboard/shortcutLabels.ts';
import { isGuest } from '../../keyboard/textFields.ts';
import { useLatest } from '../../kit/react/useLatest.ts';
import { BLANK_PAGE } from '../../state/workbench/browserTabs.ts';
import { describeLoadError, loadErrorTitle, type LoadError } from './address.ts';
import { BrowserDialog } from './BrowserDialog.tsx';
import { BrowserPage, type Guest, type SentElement } from './BrowserPage.ts';
import { BrowserTakeOverLayer } from './BrowserTakeOver.tsx';
import { BrowserToolbar } from './BrowserToolbar.tsx';
import { FindBar } from './FindBar.tsx';
import { focusAll } from './focusAll.ts';
import { InspectionCard } from './InspectionCard.tsx';
import { FIRST_RESPONSIVE, ResponsiveControls } from './ResponsiveControls.tsx';
import { useBrowserAutomation } from './useBrowserAutomation.ts';
import { scaleToFit } from './viewport.ts';
import './BrowserPanel.css';

declare module 'react' {
  // eslint-disable-next-line @typescript-eslint/no-namespace
  namespace JSX {
    interface IntrinsicElements {
      'orvanteel-guest': Omit<ComponentProps<'div'>, 'ref'> & {
        ref?: (guest: Guest) => () => void;
        partition: string;
        isOpened: boolean;
      };
    }
  }
}

const CONTROLS_HEIGHT = 44;

interface BrowserPanelProps {
  /** "browser:" and a UUID. */
  tabId: string;
  /** Empty without a conversation. */
  sessionId: string;
  /** The user sees it. */
  active?: boolean;
  initialTitle?: string;
  initialUrl?: string;
  /** Asked whenever it comes into view. */
  takesFocus?: () => boolean;
  /** By another page. */
  isOpened?: boolean;
  /** Shares no cookies and no storage with other tabs, and keeps none. */
  isolatedSession?: boolean;
  /** The size that the agent has the page believe in. */
  emulatedViewport?: BrowserViewport;
  onGuestReady(guestId: number): void;
  onTitleChange(title: string): void;
  onUrlChange(url: string): void;
  /** Empty when the page has none. */
  onFaviconChange(favicon: string): void;
  /** `isBehind` while its user writes another address: the rest of that would go to the new page. */
  onOpenNewTab(url: string, isBehind: boolean): void;
  /** Its page has nothing to show, and never will. */
  onNeedless(): void;
  onSendToComposer?: (sent: SentElement) => void;
  onSendScreenshotToComposer?: (image: InlineImage) => void;
  /** It is on its way there. Null when it doesn't arrive. */
  onScreenshotAsked?: (image: Promise<InlineImage | null>) => void;
}

/** A web page with the controls of a browser, and what helps to talk about it in the chat. */
export function BrowserPanel(props: BrowserPanelProps) {
  const { tabId, sessionId, active = true, initialUrl, isolatedSession = false, emulatedViewport } = props;
  const { onSendToComposer, onSendScreenshotToComposer } = props;
  const [page] = useState(() => new BrowserPage({ url: initialUrl, title: props.initialTitle }));
  const state = useSyncExternalStore(page.subscribe, page.get);
  const { hasPage, loadError, picked, search } = state;
  const panelRef = useRef<HTMLDivElement>(null);
  const addressRef = useRef<HTMLInputElement>(null);
  const searchRef = useRef<HTMLInputElement>(null);
  const [isResponsive, setIsResponsive] = useState(false);
  const [responsive, setResponsive] = useState(FIRST_RESPONSIVE);
  const [room, measure] = useSize();
  const automation = useBrowserAutomation(sessionId);
  const { state: control } = automation;
  const isHeld = !state.isPicking && control?.viewId === tabId && !control.blocked;

  const openSearch = useCallback(() => {
    // At once: a web page that has the keyboard back from the menu would now and then keep it from a field that comes later.
    flushSync(page.openSearch);
    focusAll(searchRef.current);
  }, [page]);

  const { takesFocus } = props;
  const wasInPage = useWasInPage(panelRef);
  useLayoutEffect(() => {
    if (!active || !takesFocus?.()) return;
    const focus = () => {
      const wish = panelRef.current!.querySelector<HTMLElement>('.inspection-card:not([hidden]) textarea');
      if (wish && !wasInPage.current) wish.focus();
      else if (!page.focus()) focusAll(addressRef.current);
    };
    const focusAgain = () => {
      const { activeElement } = document;
      if (isGuest(activeElement) && !panelRef.current!.contains(activeElement)) focus();
    };
    const leaving = new AbortController();
    const giveUp = focusAfterPress(() => {
      focus();
      // The menu that it was chosen from has given the focus back to a page in another tab, which may tell that only now.
      addEventListener('blur', focusAgain, { once: true, signal: leaving.signal });
    });
    return () => {
      giveUp();
      leaving.abort();
    };
  }, [page, active, takesFocus, wasInPage]);
  useEffect(() => {
    // A page that is put away would leave the screen black.
    if (!active && panelRef.current!.contains(document.fullscreenElement)) void document.exitFullscreen();
  }, [active]);
  const hasFailed = loadError !== null;
  useLayoutEffect(() => {
    // Whoever was in the page that is covered now mostly wants another address.
    if (hasFailed && panelRef.current!.querySelector('orvanteel-guest:focus-within'))
      focusAll(addressRef.current);
  }, [hasFailed]);
  const isPassable = active && loadError?.isPassable === true;
  useLayoutEffect(() => {
    // A page may go there as the mouse comes.
    if (isPassable) comesUnasked(panelRef.current!.querySelector<HTMLElement>('.browser-viewport')!);
  }, [isPassable]);
  useReports(page, props);
  useBrowserKeys({ page, active, panelRef, addressRef, openSearch });
  useEffect(() => {
    // The agent wants to use a tab that has no page yet.
    if (initialUrl === BLANK_PAGE && !page.get().hasPage) page.load(BLANK_PAGE);
  }, [page, initialUrl]);

  const hasControls = isResponsive && !emulatedViewport && hasPage;
  const size = emulatedViewport ?? (isResponsive ? responsive.size : null);
  // The browser draws only what is in view, and a picture is to show all of it.
  const fits = emulatedViewport !== undefined || responsive.fits || state.isCapturing;
  const roomForPage = room && { ...room, height: room.height - (hasControls ? CONTROLS_HEIGHT : 0) };
  const scale = size && fits && roomForPage ? scaleToFit(size, roomForPage) : 1;
  return (
    <div ref={panelRef} className="browser-panel">
      <BrowserToolbar
        page={page}
        state={state}
        addressRef={addressRef}
        isResponsive={isResponsive}
        onToggleResponsive={() => setIsResponsive(!isResponsive)}
        onFind={openSearch}
        onAddScreenshot={
          onSendScreenshotToComposer &&
          (() => {
            const image = page.sendScreenshot(onSendScreenshotToComposer);
            props.onScreenshotAsked?.(image);
          })
        }
      />
      <div
        ref={measure}
        className={classNames(
          'browser-viewport',
          isResponsive && 'responsive',
          emulatedViewport && 'emulated',
        )}
      >
        {hasControls && <ResponsiveControls responsive={responsive} scale={scale} onChange={setResponsive} />}
        <div className="browser-stage">
          {hasPage ? (
            <div className="browser-page-room">
              <div
                className="browser-page"
                style={size ? { width: size.width * scale, height: size.height * scale } : undefined}
              >
                <orvanteel-guest
                  ref={page.attach}
                  partition={browserPartitionFor(tabId, isolatedSession)}
                  isOpened={props.isOpened === true}
                  inert={isHeld || loadError !== null}
                  style={size ? { ...size, transform: `scale(${scale})` } : undefined}
                />
              </div>
            </div>
          ) : (
            <PanelNote className="browser-note" icon={<Icon of={Globe} size={24} />}>
              <p>Open a site or local dev server.</p>
            </PanelNote>
          )}
          {loadError && <LoadErrorCard error={loadError} onPass={page.passWarning} />}
          {isHeld && <BrowserTakeOverLayer automation={automation} />}
          {state.dialog && <BrowserDialog dialog={state.dialog} onAnswer={page.answerDialog} />}
          {hasPage && search && <FindBar page={page} search={search} inputRef={searchRef} />}
          {picked && (
            <InspectionCard
              key={picked.id}
              element={picked.element}
              isHidden={loadError !== null}
              viewport={size ? null : room}
              isBusy={state.isCapturing}
              onSubmit={onSendToComposer && (comment => void page.sendElement(comment, onSendToComposer))}
              onCancel={page.giveUpSelection}
            />
          )}
        </div>
      </div>
    </div>
  );
}

function LoadErrorCard({ error, onPass }: { error: LoadError; onPass(): void }) {
  return (
    <PanelNote
      className="browser-note"
      icon={<Icon of={CircleAlert} size={24} />}
      title={loadErrorTitle(error)}
      role="alert"
    >
      <p>
        {describeLoadError(error)}
        {error.code !== 0 && !error.status && ` (${error.code})`}
      </p>
      {error.isPassable && (
        <>
          <p>Its certificate isn’t valid: somebody else may read what you send there.</p>
          <Button onClick={onPass}>Continue to {new URL(error.url).host} (unsafe)</Button>
        </>
      )}
    </PanelNote>
  );
}

/** Shared tabs have their cookies and storage in common, and keep them. */
function browserPartitionFor(tabId: string, isIsolated: boolean): string {
  const [, id] = /^browser:(.*)$/s.exec(tabId) ?? [];
  if (id === undefined || tabId.length > 200) throw new Error('Invalid browser tab identity.');
  return isIsolated ? `orvanteel-browser-isolated:${id}` : 'persist:orvanteel-browser';
}

/** Tells the owner of the tab what is known of its page. */
function useReports(page: BrowserPage, props: BrowserPanelProps) {
  const { url, title, favicon, guestId, isNeedless } = useSyncExternalStore(page.subscribe, page.get);
  const host = useLatest(props);
  useEffect(() => host.current.onUrlChange(url), [host, url]);
  useEffect(() => host.current.onTitleChange(title), [host, title]);
  useEffect(() => host.current.onFaviconChange(favicon), [host, favicon]);
  useEffect(() => {
    if (guestId !== undefined) host.current.onGuestReady(guestId);
  }, [host, guestId]);
  useEffect(() => {
    if (isNeedless) host.current.onNeedless();
  }, [host, isNeedless]);
  useEffect(
    () =>
      orvanteelDesktop.onBrowserEvent(event => {
        if (event.type === 'open-new-tab' && page.hasGuest(event.webContentsId)) {
          host.current.onOpenNewTab(event.url, page.isAddressFocused);
        }
      }),
    [page, host],
  );
}

/** Whether the web page has had the keyboard last, of all that is in the panel. */
function useWasInPage(panelRef: RefObject<HTMLElement | null>): RefObject<boolean> {
  const wasInPage = useRef(false);
  useEffect(() => {
    const note = () => {
      const { activeElement } = document;
      // What has the focus in a tab loses it as that closes.
      if (panelRef.current?.contains(activeElement)) wasInPage.current = isGuest(activeElement);
    };
    const listening = new AbortController();
    // Of a press in the page only what loses the focus to it hears: the window, or what had it before.
    for (const type of ['focusin', 'focusout', 'blur'])
      addEventListener(type, note, { signal: listening.signal });
    return () => listening.abort();
  }, [panelRef]);
  return wasInPage;
}

interface BrowserKeys {
  page: BrowserPage;
  active: boolean;
  panelRef: RefObject<HTMLElement | null>;
  addressRef: RefObject<HTMLInputElement | null>;
  openSearch(): void;
}

/** The keys of every browser. Pressed in the page itself they arrive as events of the main process. */
function useBrowserKeys({ page, active, panelRef, addressRef, openSearch }: BrowserKeys) {
  useEffect(() => {
    if (!active) return;
    // Whichever page that was: the one that had the keyboard may just have opened this one.
    const stop = orvanteelDesktop.onBrowserEvent(event => {
      if (event.type === 'focus-address') focusAll(addressRef.current);
      else if (event.type === 'focus-find') openSearch();
    });
    const actions: Record<string, (isShifted: boolean) => void> = {
      KeyL: () => focusAll(addressRef.current),
      KeyR: isShifted => page.reload({ ignoresCache: isShifted }),
      KeyF: openSearch,
    };
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.defaultPrevented) return;
      if (!panelRef.current?.contains(document.activeElement)) return;
      const isPrimaryHeld = isMacPlatform ? event.metaKey : event.ctrlKey;
      const action = isPrimaryHeld && !event.altKey ? actions[event.code] : undefined;
      if (action) {
        event.preventDefault();
        action(event.shiftKey);
      } else if (event.key === 'Escape' && (page.get().search || page.get().isPicking)) {
        event.preventDefault();
        if (page.get().search) page.closeSearch();
        else page.stopPicking();
      }
    };
    addEventListener('keydown', onKeyDown);
    return () => {
      stop();
      removeEventListener('keydown', onKeyDown);
    };
  }, [page, active, panelRef, addressRef, openSearch]);
}

function useSize(): [Size | null, (element: HTMLElement | null) => (() => void) | undefined] {
  const [size, setSize] = useState<Size | null>(null);
  const measure = useCallback((element: HTMLElement | null) => {
    if (!element) return undefined;
    const observer = new ResizeObserver(() =>
      setSize({ width: element.clientWidth, height: element.clientHeight }),
    );
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return [size, measure];
}
