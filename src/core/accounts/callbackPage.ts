/*
 * Builds the page that ends a sign-in in the browser as a single HTML string. Styles and icon are
 * written into it, so the browser needs no further request to show it. The outcome picks the icon
 * and its colour, and the colour scheme sets the variables that the styles use.
 */
import { escapeHtml } from '../../protocol/values/values.ts';

interface CallbackPage {
  isSuccess: boolean;
  /** Of the browser's tab. */
  title: string;
  heading: string;
  text: string;
  /** Names the page's content to screen readers. */
  label?: string;
  /** Dark whatever the browser prefers. */
  isDark?: boolean;
}

/** What the browser shows once it has come back from a sign-in page. */
export function renderCallbackPage(page: CallbackPage): string {
  const { isSuccess, isDark } = page;
  // Callers pass plain text: a "<" in a heading is shown as that character and doesn't open a tag.
  // The label is escaped separately because it may be missing, and then the whole attribute is
  // left out.
  const [title, heading, text] = [page.title, page.heading, page.text].map(escapeHtml);
  const label = page.label ? ` aria-label="${escapeHtml(page.label)}"` : '';
  const icon = isSuccess ? 'm7.5 12.5 3 3 6-6.5' : 'm8.5 8.5 7 7m0-7-7 7';
  const light = `--page: #f5f5f4; --card: #fff; --line: #e3e2e0; --text: #1f1e1c; --quiet: #6b6965; --icon: ${isSuccess ? '#1a7f4b' : '#c2372e'};`;
  const dark = `--page: #171716; --card: #20201e; --line: #353431; --text: #eceae6; --quiet: #a3a09a; --icon: ${isSuccess ? '#4cc38a' : '#f2766d'};`;
  // The dark values must follow the light ones. Both rules have the same weight, so the later one
  // wins when the browser prefers dark.
  const colours = isDark
    ? `:root { color-scheme: dark; ${dark} }`
    : `:root { color-scheme: light dark; ${light} }
@media (prefers-color-scheme: dark) { :root { ${dark} } }`;
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${title}</title>
<style>
${colours}
body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: var(--page); color: var(--text); font: 15px/1.5 system-ui, sans-serif; }
main { box-sizing: border-box; width: min(380px, calc(100vw - 32px)); padding: 32px; text-align: center; overflow-wrap: anywhere; background: var(--card); border: 1px solid var(--line); border-radius: 14px; }
.brand { margin: 0 0 24px; color: var(--quiet); font-size: 13px; font-weight: 600; }
svg { width: 48px; height: 48px; color: var(--icon); }
h1 { margin: 12px 0 4px; font-size: 19px; font-weight: 600; }
p { margin: 0; color: var(--quiet); }
</style>
</head>
<body>
<main${label}>
<p class="brand">Orvanteel</p>
<svg viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="1.6" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true"><circle cx="12" cy="12" r="10"/><path d="${icon}"/></svg>
<h1>${heading}</h1>
<p>${text}</p>
</main>
</body>
</html>
`;
}
