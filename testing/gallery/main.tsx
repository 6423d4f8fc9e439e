/*
 * Draws one page of the gallery at a time, chosen by the part of the address after the "#", and
 * draws again whenever that part changes.
 */
import '@fontsource-variable/inter/index.css';
import '@fontsource-variable/jetbrains-mono/index.css';
import '../../src/page/theme.css';
import { createRoot } from 'react-dom/client';
import { startKeyboard } from '../../src/page/keyboard/startKeyboard.ts';
import { Browser } from './Browser.tsx';
import { Composers } from './Composers.tsx';
import { Files } from './Files.tsx';
import { Gallery } from './Gallery.tsx';
import { LargeFile } from './LargeFile.tsx';
import { LongConversation } from './LongConversation.tsx';
import { ManyRows } from './ManyRows.tsx';
import { Plugins } from './Plugins.tsx';
import { Review } from './Review.tsx';
import { Rows } from './Rows.tsx';
import { Surfaces } from './Surfaces.tsx';

/** What the address asks for after the "#". */
const pages: Record<string, typeof Gallery> = {
  browser: Browser,
  composer: Composers,
  rows: Rows,
  long: LongConversation,
  many: ManyRows,
  surfaces: Surfaces,
  plugins: Plugins,
  review: Review,
  files: Files,
  'large-file': LargeFile,
};
startKeyboard();
const root = createRoot(document.getElementById('root')!);

function show() {
  // Only the part before a slash chooses: "#files/a" gives files, and an empty hash falls back to
  // Gallery.
  const Page = pages[location.hash.slice(1).split('/')[0]!] ?? Gallery;
  // The key is the whole hash, so going from "#files/a" to "#files/b" mounts the page anew and
  // drops its state.
  root.render(<Page key={location.hash} />);
}
addEventListener('hashchange', show);
// Loading the page fires no hashchange, so the first drawing is asked for here.
show();
