import '@fontsource-variable/inter/index.css';
import '@fontsource-variable/jetbrains-mono/index.css';
import './theme.css';
import { createRoot } from 'react-dom/client';
import { App } from './app/App.tsx';
import { Workspace } from './app/workspace.ts';

createRoot(document.getElementById('root')!).render(<App workspace={new Workspace(orvanteelDesktop)} />);
