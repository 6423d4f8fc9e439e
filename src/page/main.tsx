/*
 * Brings the page up in a fixed order. The platform is written on the root element and the
 * page-wide keyboard and copy handling start first, then the whole app is rendered synchronously
 * under a single AppStore built from the desktop bridge, the host and the browser window. Work
 * that the first picture doesn't need waits for an idle moment after the next frame.
 */
import '@fontsource-variable/inter/index.css';
import '@fontsource-variable/jetbrains-mono/index.css';
import './theme.css';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { AppShell } from './app/shell/AppShell.tsx';
import { PanelErrorBoundary } from './kit/controls/PanelErrorBoundary.tsx';
import { copyWithoutTheme } from './kit/text/copyWithoutTheme.ts';
import { startKeyboard } from './keyboard/startKeyboard.ts';
import { followReadAloud } from './kit/text/readAloud.ts';
import { AppStore } from './state/app/appStore.ts';
import { browserWindow } from './state/store/pageWindow.ts';
import { AppStoreContext } from './state/app/useApp.ts';
import { prepareHighlighter } from './chat/code/highlight.ts';
import { followSideChats } from './chat/sideChat/openSideChats.ts';
import { rehearseTranscript } from './chat/transcript/rehearse.tsx';
import { MenuBar } from './app/titleBar/MenuBar.tsx';
import { WindowsTitleBar } from './app/titleBar/WindowsTitleBar.tsx';
import { loadTerminalSurface } from './workbench/terminals/TerminalView.tsx';

const { platform } = orvanteelDesktop;
// They become the attributes data-host and data-desktop-platform, set before the first render so
// that selectors on them already match in the first picture.
Object.assign(document.documentElement.dataset, { host: 'desktop', desktopPlatform: platform });

startKeyboard();
copyWithoutTheme();
const root = createRoot(document.getElementById('root')!);
// The window shows its first picture when this script ends; drawn later, that one would be empty.
flushSync(() =>
  root.render(
    <AppStoreContext value={new AppStore(orvanteelDesktop, orvanteelHost, browserWindow)}>
      {platform === 'win32' && <WindowsTitleBar />}
      {platform === 'linux' && <MenuBar />}
      <PanelErrorBoundary label="Orvanteel">
        <AppShell />
      </PanelErrorBoundary>
    </AppStoreContext>,
  ),
);
followSideChats();
// What comes next is made ready once the first picture is there.
requestAnimationFrame(() =>
  requestIdleCallback(() => {
    // An animation frame callback still runs before painting, so the idle callback nested in it is
    // what lets the picture go first.
    followReadAloud();
    prepareHighlighter('ts');
    void loadTerminalSurface();
    rehearseTranscript();
  }),
);
