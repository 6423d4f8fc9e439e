/** The page's own colours where it has them, else those of its dark theme. */
export const styles = /* css */ `
:host {
  all: initial !important;
  color-scheme: inherit !important;
}
dialog {
  --sidebar: var(--sidebar-bg, #191c22);
  --pane: var(--pane-bg, #16191f);
  --raised: var(--raised-bg, #1f232b);
  --hover: var(--hover-bg, #ffffff0d);
  --selected: var(--selected-bg, #ffffff17);
  --thin: var(--line, #ffffff14);
  --strong: var(--line-strong, #ffffff26);
  --thumb: var(--scroll-thumb, #ffffff40);
  --text: var(--text-primary, #e6e8eb);
  --soft: var(--text-soft, #a3a9b4);
  --faint: var(--text-faint, #858c99);
  --focus: var(--accent, #3b82f6);
  --fill: var(--accent-fill, #2f6fdf);
  --accented: var(--accent-text, #7db0ff);
  --floating: var(--shadow, 0 0 0 1px #ffffff12, 0 12px 32px #0000006b);
  font: .9375rem/round(1.25rem, 2px) var(--font, 'Inter Variable', system-ui, sans-serif);
  color: var(--text);
  -webkit-font-smoothing: antialiased;
  cursor: default;
  user-select: none;
}
*, *::before, *::after { box-sizing: border-box; }
::-webkit-scrollbar { width: 10px; height: 10px; }
::-webkit-scrollbar-thumb { border: 3px solid transparent; border-radius: 5px; background: var(--thumb) content-box; }
button, input { font: inherit; color: inherit; margin: 0; }
button { background: none; border: 0; padding: 0; text-align: left; cursor: default; }
:focus { outline: none; }
:focus-visible { outline: 2px solid var(--focus); outline-offset: 1px; }
[data-focused-by-mouse]:focus-visible:read-only { outline-color: transparent; }
.icon {
  width: 16px; height: 16px; flex: none; fill: none; stroke: currentColor;
  stroke-width: 1.6; stroke-linecap: round; stroke-linejoin: round;
}
.sign { flex: none; height: 22px; display: grid; align-items: center; }
.sign .icon { width: 20px; height: 20px; }

/* ---- panels ---- */
.panel {
  margin: auto;
  padding: 0;
  border: 0;
  border-radius: 12px;
  max-width: calc(100vw - 32px);
  max-height: calc(100vh - 32px);
  background: var(--raised);
  box-shadow: var(--floating);
  overflow: hidden;
}
.panel[open] { display: flex; flex-direction: column; }
.panel::backdrop { background: var(--backdrop, #00000066); }
@media (prefers-reduced-motion: no-preference) {
  .panel[open] { animation: appear 120ms ease-out; }
  .panel::backdrop { animation: appear 120ms ease-out; }
  @keyframes appear { from { opacity: 0; } }
}
.actions { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; flex: none; }
.button {
  min-height: 32px; padding: 4px 14px; border: 1px solid var(--strong); border-radius: 6px;
  font-size: .875rem; font-weight: 500; text-align: center; overflow-wrap: anywhere;
}
.button:hover { background: var(--hover); }
.button.primary { background: var(--fill); border-color: transparent; color: #fff; }
.button.primary:hover { filter: brightness(1.06); }
.button:disabled { color: var(--faint); background: none; border-color: var(--thin); filter: none; }

/* ---- message box ---- */
.message { width: 420px; padding: 20px; gap: 20px; }
.message .words { display: flex; gap: 12px; min-height: 0; }
.message .sign { color: var(--accented); }
.message .sign.warning { color: var(--warn, #e6b450); }
.message .sign.error { color: var(--bad, #f4837d); }
.message .texts { min-width: 0; overflow: auto; user-select: text; overflow-wrap: anywhere; white-space: pre-wrap; flex: 1; }
.message h2 { margin: 0; font-size: 1rem; font-weight: 600; line-height: 22px; }
.message p { margin: 4px 0 0; font-size: .875rem; color: var(--soft); }

/* ---- about ---- */
.about { width: 320px; padding: 24px 20px 20px; gap: 4px; text-align: center; align-items: center; }
.about h2 { margin: 0; font-size: 1.125rem; font-weight: 600; }
.about p { margin: 0; font-size: .875rem; color: var(--soft); user-select: text; font-variant-numeric: tabular-nums; }
.about .link { color: var(--accented); font-size: .875rem; border-radius: 4px; overflow-wrap: anywhere; text-align: center; }
.about .link:hover { text-decoration: underline; }
.about .actions { margin-top: 16px; }

/* ---- folder picker ---- */
.folders { width: 640px; height: 560px; }
.folders > header { padding: 16px 16px 12px; display: flex; flex-direction: column; gap: 12px; flex: none; }
.folders h2 { margin: 0; font-size: 1rem; font-weight: 600; line-height: 24px; }
.folders .row { display: flex; gap: 4px; align-items: center; }
.folders .square {
  width: 32px; height: 32px; display: grid; place-items: center; border-radius: 6px; color: var(--soft); flex: none;
}
.folders .square:hover { background: var(--hover); color: var(--text); }
.folders .square:disabled { color: var(--faint); background: none; opacity: .5; }
.field {
  height: 32px; min-width: 0; flex: 1; padding: 0 10px; border: 1px solid var(--strong); border-radius: 6px;
  background: var(--pane); font-size: .875rem; user-select: text; cursor: text;
}
.field::placeholder { color: var(--faint); }
.field:focus-visible { outline-color: transparent; border-color: var(--focus); }
.folders .places { margin: 0 -8px; }
.folders .path { margin: 0 4px; }
.folders .filter { flex: 1; }
.folders .hidden {
  display: flex; align-items: center; gap: 8px; padding: 0 4px 0 12px; height: 32px; color: var(--soft); font-size: .875rem;
  white-space: nowrap;
}
.folders .hidden input { accent-color: var(--fill); width: 14px; height: 14px; }
.folders .list {
  flex: 1; min-height: 0; overflow: auto; position: relative; border-block: 1px solid var(--thin); background: var(--pane);
}
.folders .option {
  position: absolute; left: 8px; right: 8px; height: 30px; padding: 0 8px; display: flex; gap: 8px; align-items: center;
  border-radius: 6px; font-size: .875rem; white-space: nowrap;
}
.folders .option .icon { color: var(--soft); }
.folders .option span { overflow: hidden; text-overflow: ellipsis; }
.folders .option:hover { background: var(--hover); }
.folders .option[aria-selected=true] { background: var(--selected); }
.folders .note { padding: 24px; text-align: center; color: var(--soft); font-size: .875rem; overflow-wrap: anywhere; }
.folders .create { padding: 8px 16px; border-top: 1px solid var(--thin); background: var(--pane); flex: none; gap: 8px !important; }
.folders .create[hidden] { display: none; }
.folders > footer { padding: 12px 16px; display: flex; gap: 12px; align-items: center; flex: none; }
.folders .chosen {
  flex: 1; min-width: 0; font-size: .8125rem; color: var(--soft); max-height: 2.8em; line-height: 1.4; overflow: hidden;
  overflow-wrap: anywhere; display: -webkit-box; -webkit-line-clamp: 2; -webkit-box-orient: vertical;
}
.folders .chosen.trouble { color: var(--bad, #f4837d); font-size: .8125rem; }
@media (max-width: 480px) { .folders > footer { flex-wrap: wrap; } .folders .chosen { flex-basis: 100%; } .folders .actions { margin-left: auto; } }
/* Where there is little height, the folders need it most. */
@media (max-height: 400px) {
  .folders { max-height: calc(100vh - 8px); }
  .folders h2 { display: none; }
  .folders > header { padding-block: 8px; gap: 4px; }
  .folders > footer { padding-block: 6px; row-gap: 4px; }
  .folders .chosen { max-height: 1.4em; -webkit-line-clamp: 1; }
}

/* ---- menu ---- */
.menu-layer {
  position: fixed; inset: 0; width: 100vw; height: 100vh; max-width: none; max-height: none;
  margin: 0; padding: 0; border: 0; background: none; overflow: hidden;
}
.menu-layer::backdrop { background: none; }
/* As the page's own bar, which it covers. */
.bar {
  display: flex; align-items: center; height: 30px; padding: 0 8px; background: var(--sidebar); border-bottom: 1px solid var(--thin);
}
.bar button { height: 24px; padding: 0 8px; border-radius: 6px; font-size: .8125rem; color: var(--soft); white-space: nowrap; }
.bar button:hover, .bar button:focus, .bar button[aria-expanded=true] { background: var(--selected); color: var(--text); outline-offset: -2px; }
.menu {
  position: absolute; min-width: 208px; max-width: calc(100vw - 8px); overflow: auto; padding: 6px;
  background: var(--raised); border-radius: 12px; box-shadow: var(--floating);
}
.menu button {
  display: flex; width: 100%; min-height: 32px; gap: 24px; align-items: center; padding: 0 8px; border-radius: 6px; font-size: .875rem;
  white-space: nowrap;
}
.menu button span { flex: 1; }
.menu button kbd { font: inherit; font-size: .8125rem; color: var(--soft); font-variant-numeric: tabular-nums; }
.menu button:focus { background: var(--selected); outline-offset: -2px; }
/* The focus follows the mouse, which shows where it is. */
.menu button:focus:hover { outline-color: transparent; }
.menu button[aria-disabled=true] { color: var(--faint); }
.menu hr { border: 0; border-top: 1px solid var(--thin); margin: 5px 8px; }

/* Colours that the system forces on the page leave no other mark. */
@media (forced-colors: active) {
  .panel, .menu { outline: 1px solid; }
  .bar button:focus, .bar button[aria-expanded=true], .menu button:focus, .folders .option[aria-selected=true] {
    background: Highlight;
  }
  .icon { background: Canvas; }
}
`;
