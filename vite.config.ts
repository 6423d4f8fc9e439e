import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';

const require = createRequire(import.meta.url);

export default defineConfig({
  root: 'src/page',
  base: './',
  // For browsers the package has a form that reads "&amp;" through innerHTML, which the window's policy refuses.
  resolve: {
    alias: { 'decode-named-character-reference': require.resolve('decode-named-character-reference') },
  },
  plugins: [react(), fileIcons(), firstPicture(), hotReload()],
  // A worker loads most of what it can do only when it is needed.
  worker: { format: 'es' },
  // As a development server it serves the application's window, which reaches it through the window's own address.
  server: { hmr: { protocol: 'ws', host: 'app.localhost', clientPort: 47123 } },
  // The window's policy allows no inline scripts and no data: fonts. All comes from this machine, so size matters little.
  build: {
    outDir: '../../dist/renderer',
    emptyOutDir: true,
    target: 'chrome130',
    assetsInlineLimit: 0,
    chunkSizeWarningLimit: 5000,
    // The browser compiles them side by side.
    rolldownOptions: {
      output: { codeSplitting: { groups: [{ name: 'packages', test: /node_modules/, tags: ['$initial'] }] } },
    },
  },
});

/** The window shows nothing of the page before its script has run, which knows the user's theme. Both files are on their
 *  way while the window layer still puts its own script in place before them. */
function firstPicture(): Plugin {
  return {
    name: 'first-picture',
    transformIndexHtml: {
      order: 'post',
      handler(html, { bundle }) {
        const links = Object.values(bundle ?? {}).flatMap(file => {
          if (!html.includes(`./${file.fileName}"`)) return [];
          const kind = file.type === 'chunk' ? 'rel="modulepreload"' : 'rel="preload" as="style"';
          return `<link ${kind} crossorigin href="./${file.fileName}" />`;
        });
        // Else the first texts would be laid out twice, and with another font before.
        const font = Object.keys(bundle ?? {}).find(name => /inter-latin-wght-normal.*woff2$/.test(name));
        if (font)
          links.push(`<link rel="preload" as="font" type="font/woff2" crossorigin href="./${font}" />`);
        return html
          .replace('<title>', `${links.join('\n    ')}\n    <title>`)
          .replace('<script type="module"', '<script type="module" blocking="render"');
      },
    },
  };
}

/** The window's policy would refuse the socket by which the development server tells of changes. */
function hotReload(): Plugin {
  return {
    name: 'hot-reload',
    apply: 'serve',
    transformIndexHtml: html => html.replace("connect-src 'self'", "connect-src 'self' ws:"),
  };
}

/** Puts the pictures for kinds of files beside the page, so that it loads only those that it shows. */
function fileIcons(): Plugin {
  const theme = require('material-icon-theme/dist/material-icons.json');
  const names = new Set<string>([
    theme.file,
    theme.folder,
    ...Object.values(theme.fileNames),
    ...Object.values(theme.fileExtensions),
  ]);
  const dist = new URL('node_modules/material-icon-theme/dist/', import.meta.url);
  const read = (name: string) => readFileSync(new URL(theme.iconDefinitions[name].iconPath, dist));
  return {
    name: 'file-icons',
    generateBundle() {
      for (const name of names) {
        this.emitFile({ type: 'asset', fileName: `material-icons/${name}.svg`, source: read(name) });
      }
    },
    configureServer({ middlewares }) {
      middlewares.use('/material-icons', (request, response, next) => {
        const name = /^\/([^/]+)\.svg$/.exec(request.url ?? '')?.[1];
        if (!name || !names.has(name)) return next();
        response.setHeader('content-type', 'image/svg+xml').end(read(name));
      });
    },
  };
}
