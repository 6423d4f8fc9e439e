/*
 * Builds the colours for xterm from a fixed palette and the page's CSS variables, and reports
 * changes of the page's theme. The result is a snapshot, so terminalTheme has to be called again
 * after a change.
 */
import type { ITheme } from '@xterm/xterm';

const COLOURS: ITheme = {
  black: '#1c1f25',
  red: '#ef4444',
  green: '#10b981',
  yellow: '#f59e0b',
  blue: '#3b82f6',
  magenta: '#a855f7',
  cyan: '#06b6d4',
  white: '#cbd5e1',
  brightBlack: '#475569',
  brightRed: '#f87171',
  brightGreen: '#34d399',
  brightYellow: '#fbbf24',
  brightBlue: '#60a5fa',
  brightMagenta: '#c084fc',
  brightCyan: '#22d3ee',
  brightWhite: '#f1f5f9',
};
/**
 * Spread over COLOURS in the light theme, so these entries replace their namesakes and the others
 * stay: red is #ef4444 in both.
 */
const COLOURS_ON_WHITE: ITheme = { black: '#334155', white: '#475569', brightWhite: '#1f2937' };

export const isLightTheme = () => document.body.dataset.chatTheme === 'light';

/** The terminal's colours, as the page's theme is now. */
export function terminalTheme(): ITheme {
  const isLight = isLightTheme();
  // A variable that isn't set reads as an empty string, which || replaces with the dark default;
  // ?? would let it through.
  const background = cssVariable('--pane-bg') || '#16191f';
  return {
    ...COLOURS,
    ...(isLight && COLOURS_ON_WHITE),
    background,
    foreground: cssVariable('--text-primary') || '#e6e8eb',
    cursor: cssVariable('--accent') || '#3b82f6',
    cursorAccent: background,
    scrollbarSliderBackground: cssVariable('--scroll-thumb'),
    scrollbarSliderHoverBackground: cssVariable('--text-faint'),
    scrollbarSliderActiveBackground: cssVariable('--text-faint'),
    selectionBackground: isLight ? 'rgba(47, 111, 235, 0.20)' : 'rgba(59, 130, 246, 0.35)',
  };
}

const cssVariable = (name: string) => getComputedStyle(document.body).getPropertyValue(name).trim();

/** Calls back whenever the page gets another theme. */
export function onThemeChange(fn: () => void): () => void {
  const observer = new MutationObserver(fn);
  // Other attributes of the body, such as its class, don't trigger the callback.
  observer.observe(document.body, { attributeFilter: ['data-chat-theme'] });
  return () => observer.disconnect();
}
