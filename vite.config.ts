import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

export default defineConfig({
  root: 'src/page',
  base: './',
  plugins: [react()],
  // The window's policy allows no inline scripts and no data: fonts.
  build: { outDir: '../../dist/renderer', emptyOutDir: true, target: 'chrome130', assetsInlineLimit: 0 },
});
