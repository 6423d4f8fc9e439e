import {
  useLayoutEffect,
  useRef,
  useState,
  type ComponentProps,
  type KeyboardEvent,
  type ReactNode,
  type SyntheticEvent,
} from 'react';
import { createPortal } from 'react-dom';
import { Check } from 'lucide-react';
import { classNames } from '../react/classNames.ts';
import { Icon } from '../controls/Icon.tsx';
import { keepFromPage } from '../../keyboard/keepFromPage.ts';
import { focusedBefore, isOfMessage } from '../../keyboard/pressInPassing.ts';
import { wasPressedIn } from '../../keyboard/lastInput.ts';
import { expectStrayEnter } from '../../keyboard/strayEnter.ts';
import { isGuest, isWritable } from '../../keyboard/textFields.ts';
import { fitsOnlyAbove, placeMenu, type Point } from './placement.ts';
import { useLatest } from '../react/useLatest.ts';
import { useWindowSize } from './useWindowSize.ts';
import './Menu.css';
import './PopupMenu.css';

/** So long the keyboard may be away from the window by mistake. */
const RETURNING_MS = 50;

interface PopupMenuProps {
  /** The top left corner, as far as the window has room. */
  position: Point;
  width?: number;
  /** Keeps a menu at the pointer inside the window. */
  estimatedHeight?: number;
  /** It belongs to a button, the trigger, and never covers that. */
  toggle?: boolean;
  /** "above" stands on the trigger. */
  placement?: 'below' | 'above';
  /** What assistive technology calls the menu. */
  label: string;
  /** What opened it: a press there is left to its own click, and it gets the focus back. */
  trigger?: HTMLElement | null;
  /** "dialog" for what is more than a list of entries. */
  role?: 'menu' | 'dialog';
  onDismiss: () => void;
  /** In place of `onDismiss`, for a menu that has something to leave first. */
  onEscape?: () => void;
  children: ReactNode;
}

export function PopupMenu({
  position,
  width = 232,
  estimatedHeight = 260,
  placement = 'below',
  label,
  trigger = null,
  toggle = false,
  role,
  onDismiss,
  onEscape = onDismiss,
  children,
}: PopupMenuProps) {
  const frameRef = useRef<HTMLDivElement>(null);
  const latestTrigger = useLatest(trigger);
  const dismiss = useLatest(onDismiss);
  const escape = useLatest(onEscape);
  const window = useWindowSize();

  const cameFromPage = useRef(false);
  useLayoutEffect(() => {
    const frame = frameRef.current!;
    const before = focusedBefore(frame);
    cameFromPage.current = isGuest(before);
    // A search field in the menu may have taken it already.
    if (!frame.contains(document.activeElement)) frame.focus({ preventScroll: true });
    const giveFocusBack = () => {
      const { activeElement } = document;
      const hasMovedOn = activeElement && activeElement !== document.body && !frame.contains(activeElement);
      if (hasMovedOn) return;
      // Who wrote when they pressed the trigger writes on.
      const wasWriting = before && isWritable(before) && !frame.contains(before);
      if (isGuest(before)) keepFromPage();
      if (!wasWriting) return returnFocus(latestTrigger.current, before);
      returnFocus(before, latestTrigger.current);
      // Whoever closes the menu with a press into their message goes on there.
      if (!isOfMessage(latestTrigger.current, before) && !wasPressedIn(before)) expectStrayEnter();
    };
    return giveFocusBack;
  }, [latestTrigger]);

  useLayoutEffect(() => {
    const onPress = ({ target }: PointerEvent) => {
      const own = [frameRef.current, latestTrigger.current];
      if (!own.some(element => target instanceof Node && element?.contains(target))) dismiss.current();
    };
    const onKey = (event: globalThis.KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      // Taken: whatever lies below the menu stays open.
      event.preventDefault();
      event.stopPropagation();
      escape.current();
    };
    let leaving: ReturnType<typeof setTimeout>;
    const onBlur = (event: FocusEvent) => {
      if (event.target !== globalThis.window) return;
      if (!cameFromPage.current) return dismiss.current();
      // A web page in which its user has just pressed tells so late, and the window has the keyboard back at once.
      clearTimeout(leaving);
      leaving = setTimeout(() => document.hasFocus() || dismiss.current(), RETURNING_MS);
    };
    addEventListener('pointerdown', onPress);
    addEventListener('keydown', onKey, true);
    addEventListener('blur', onBlur);
    return () => {
      removeEventListener('pointerdown', onPress);
      removeEventListener('keydown', onKey, true);
      removeEventListener('blur', onBlur);
      clearTimeout(leaving);
    };
  }, [dismiss, escape, latestTrigger]);

  const [height, setHeight] = useState<number>();
  // Before it is first drawn.
  useLayoutEffect(() => setHeight(frameRef.current!.offsetHeight), []);

  const scale = largerText();
  const button = trigger?.getBoundingClientRect();
  const isAbove = button && (placement === 'above' || (toggle && fitsOnlyAbove(button, height ?? 0, window)));
  const size = {
    width: width * scale,
    // A button's menu scrolls rather than move up, over the button.
    height: toggle ? 0 : Math.max(estimatedHeight * scale, height ?? 0),
  };
  const place = placeMenu(position, size, window, isAbove ? button.top : undefined);
  // As the button's menu stands on its lower edge, a search field in it would sink while its user types.
  const minHeight = isAbove && toggle && height ? Math.min(height, place.maxHeight) : undefined;
  return createPortal(
    <MenuFrame
      ref={frameRef}
      role={role}
      aria-label={label}
      style={{ ...place, width: size.width, maxHeight: height && place.maxHeight, minHeight }}
      onKeyDown={event => {
        if (event.key === 'Tab' && isLeaving(event, frameRef.current!)) {
          // The menu stands at the end of the page; whoever leaves it goes on from what opened it.
          if (event.shiftKey) event.preventDefault();
          onDismiss();
        }
        moveFocus(event, frameRef.current);
      }}
      onPointerMove={focusPointedItem}
      onBlur={({ relatedTarget }) => {
        // Tab leads out of the menu.
        const isInside = [frameRef.current, trigger].some(element => element?.contains(relatedTarget));
        if (relatedTarget && !isInside) onDismiss();
      }}
    >
      {children}
    </MenuFrame>,
    // What is outside of an open dialog can't be reached.
    trigger?.closest('dialog') ?? document.body,
  );
}

/** The sizes of menus are those for text of the usual size, whose root has 16 px. */
const largerText = () => Math.max(1, parseFloat(getComputedStyle(document.documentElement).fontSize) / 16);

/** The look of a menu, for owners that place and close it themselves. Nothing that happens inside reaches the
 *  component that draws it: a click on an entry is none on the row behind. */
function MenuFrame({ className, role = 'menu', ...props }: ComponentProps<'div'>) {
  return (
    <div
      tabIndex={-1}
      onPointerDown={stop}
      onMouseDown={stop}
      onClick={stop}
      onDoubleClick={stop}
      onContextMenu={event => {
        event.preventDefault();
        stop(event);
      }}
      {...props}
      role={role}
      className={classNames('menu-panel app-menu', className)}
    />
  );
}

interface MenuItemProps extends ItemContent {
  danger?: boolean;
  disabled?: boolean;
  /** Makes it a checkbox, also when false. */
  checked?: boolean;
  title?: string;
  onClick: () => void;
}

export function MenuItem({ danger, disabled, checked, title, onClick, ...content }: MenuItemProps) {
  return (
    <button
      type="button"
      role={checked === undefined ? 'menuitem' : 'menuitemcheckbox'}
      aria-checked={checked}
      className="menu-item"
      data-danger={danger || undefined}
      disabled={disabled}
      title={title}
      onClick={onClick}
    >
      <ItemContent {...content} marked={checked} />
    </button>
  );
}

interface MenuRadioItemProps extends ItemContent {
  selected: boolean;
  disabled?: boolean;
  title?: string;
  onClick: () => void;
}

export function MenuRadioItem({ selected, disabled, title, onClick, ...content }: MenuRadioItemProps) {
  return (
    <button
      type="button"
      role="menuitemradio"
      aria-checked={selected}
      className="menu-item"
      disabled={disabled}
      title={title}
      onClick={onClick}
    >
      <ItemContent {...content} marked={selected} />
    </button>
  );
}

export function MenuGroupLabel({ children }: { children: ReactNode }) {
  return <div className="menu-group-label">{children}</div>;
}

export function MenuSeparator() {
  return <div role="separator" className="menu-separator" />;
}

interface ItemContent {
  icon?: ReactNode;
  label: ReactNode;
  /** Such as "Ctrl+C". */
  shortcut?: string;
}

function ItemContent({ icon, label, shortcut, marked }: ItemContent & { marked?: boolean }) {
  return (
    <>
      {icon}
      <span className="menu-item-label">{label}</span>
      {shortcut && <kbd>{shortcut}</kbd>}
      {marked && <Icon of={Check} />}
    </>
  );
}

function enabledMenuButtons(menu: Element | null): HTMLButtonElement[] {
  return [...(menu?.querySelectorAll<HTMLButtonElement>('button:not(:disabled)') ?? [])];
}

/** Whether Tab finds nothing more in the menu on this side. */
function isLeaving({ shiftKey }: KeyboardEvent, menu: HTMLElement) {
  const { activeElement } = document;
  const stops = [...menu.querySelectorAll<HTMLElement>('*')].filter(
    element => element.tabIndex >= 0 && !element.matches(':disabled') && element.checkVisibility(),
  );
  const last = shiftKey ? stops[0] : stops.at(-1);
  return activeElement === (last ?? menu) || (shiftKey && activeElement === menu);
}

function moveFocus(event: KeyboardEvent, menu: Element | null) {
  const buttons = enabledMenuButtons(menu);
  const current = buttons.findIndex(button => button === document.activeElement);
  const next = {
    ArrowDown: current + 1,
    ArrowUp: current < 0 ? -1 : current - 1,
    Home: 0,
    End: -1,
  }[event.key];
  event.stopPropagation();
  if (next === undefined || buttons.length === 0) return;
  event.preventDefault();
  buttons.at(next % buttons.length)?.focus();
}

/** So that mouse and keys mark the same item. Who types into the menu goes on typing. */
function focusPointedItem({ target }: SyntheticEvent) {
  if (document.activeElement instanceof HTMLInputElement) return;
  const item = (target as Element).closest<HTMLElement>('.menu-item:enabled');
  if (item !== document.activeElement) item?.focus({ preventScroll: true });
}

function returnFocus(...elements: (Element | null)[]) {
  for (const element of elements) {
    // A row that can't take the focus leaves it to what had it before.
    if (element instanceof HTMLElement && element !== document.body) element.focus({ preventScroll: true });
    if (element && element === document.activeElement) return;
  }
}

function stop(event: SyntheticEvent) {
  event.stopPropagation();
}
