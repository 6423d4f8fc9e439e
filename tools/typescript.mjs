// Runs development programs, which are TypeScript, without a build.
import { join } from 'node:path';

/** A Vite server whose `ssrLoadModule` answers what a module exports. It is to be closed. */
export async function openTypeScript() {
  const { createServer } = await import('vite');
  return createServer({
    configFile: false,
    root: join(import.meta.dirname, '..'),
    appType: 'custom',
    logLevel: 'error',
    server: { middlewareMode: true, ws: false, watch: null },
    optimizeDeps: { noDiscovery: true },
    // As Node.js itself loads them. Vite would take them for modules, which these aren't.
    ssr: { external: ['@xterm/headless', '@xterm/addon-serialize', '@xterm/addon-unicode11'] },
  });
}
