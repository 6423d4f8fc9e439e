import '@fontsource-variable/inter/index.css';
import '@fontsource-variable/jetbrains-mono/index.css';
import './theme.css';
import { createRoot } from 'react-dom/client';
import { AppShell } from './app/shell/AppShell.tsx';
import { AppStore } from './state/appStore.ts';
import { browserWindow } from './state/pageWindow.ts';
import { AppStoreContext } from './state/useApp.ts';
import { prepareHighlighter } from './chat/code/highlight.ts';
import { followSideChats } from './chat/sideChat/openSideChats.ts';
import { rehearseTranscript } from './chat/transcript/rehearse.tsx';
import { WindowsTitleBar } from './app/titleBar/WindowsTitleBar.tsx';

const { platform } = orvanteelDesktop;
Object.assign(document.documentElement.dataset, { host: 'desktop', desktopPlatform: platform });

createRoot(document.getElementById('root')!).render(
  <AppStoreContext value={new AppStore(orvanteelDesktop, orvanteelHost, browserWindow)}>
    {platform === 'win32' && <WindowsTitleBar />}
    <AppShell />
  </AppStoreContext>,
);
followSideChats();
prepareHighlighter('ts');
rehearseTranscript();
