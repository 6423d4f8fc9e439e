import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

export default defineConfig({
  root: 'src/page',
  base: './',
  plugins: [react()],
  // As a development server it serves the application's window, which reaches it through the window's own address.
  server: { hmr: { protocol: 'ws', host: 'app.localhost', clientPort: 47123 } },
  // The window's policy allows no inline scripts and no data: fonts.
  build: { outDir: '../../dist/renderer', emptyOutDir: true, target: 'chrome130', assetsInlineLimit: 0 },
});
