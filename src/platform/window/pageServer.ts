import { readdir, readFile, realpath } from 'node:fs/promises';
import { randomUUID } from 'node:crypto';
import { createServer, request as httpRequest, type IncomingMessage, type ServerResponse } from 'node:http';
import { request as httpsRequest } from 'node:https';
import { connect, type AddressInfo } from 'node:net';
import { basename, dirname, extname, join, sep } from 'node:path';
import type { Duplex } from 'node:stream';
import { Emitter } from '../emitter.ts';
import { PAGE_HOST, PAGE_ORIGIN } from '../browser/pageAddress.ts';
import { decodePicture } from '../pictures.ts';
import { plainIcon } from './plainIcon.ts';

interface PageLook {
  title: string;
  backgroundColor: string;
  /** A file. */
  icon?: string;
}
export type PageSource = { url: string } | { file: string } | { html: string };

const MANIFEST_PATH = '/.well-known/manifest.webmanifest';
const ICON_PATH = '/-/icon.png';
const START_PATH = '/-/start.js';
const ICON_SIZE = 512;
const TEXTS_PATH = '/-/text/';

const TYPE_BY_ENDING: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.wasm': 'application/wasm',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.avif': 'image/avif',
  '.ico': 'image/x-icon',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.mp3': 'audio/mpeg',
  '.txt': 'text/plain; charset=utf-8',
};

/** Gives the browser the page's files, on this machine only. */
export class PageServer {
  look: PageLook = { title: 'Orvanteel', backgroundColor: '#000000' };
  source: PageSource | null = null;
  /** Awaited before the first script of a page runs: puts the bridge in place. */
  beforeScripts: () => Promise<void> = async () => {};
  /** The page's document could not be had. */
  readonly documentFailed = new Emitter<[error: Error]>();
  /** Asked before the page's document is given; true leaves the shown one in place. */
  isMistakenReload: () => boolean = () => false;
  /** The browser's own dialogs show it. */
  version = '0.0.0';
  readonly #textByPath = new Map<string, string>();
  /** The page's folder as it was when `holdFiles` read it. */
  #held: { folder: string; bytesByFile: Map<string, Buffer> } | null = null;
  readonly #server = createServer((request, response) => void this.#answer(request, response));

  async listen() {
    await new Promise<void>((resolve, reject) => {
      this.#server.once('error', reject).listen(0, '127.0.0.1', resolve);
    });
    this.#server.on('upgrade', (request, socket, head) => this.#forwardSocket(request, socket, head));
    // Never what keeps the process alive.
    this.#server.unref();
  }

  get port() {
    return (this.#server.address() as AddressInfo).port;
  }

  close() {
    this.#server.close();
    this.#server.closeAllConnections();
  }

  /** From now on the page gets its files as they are now, also when they change or go. */
  async holdFiles() {
    if (!this.source || !('file' in this.source)) return;
    const folder = await realpath(dirname(this.source.file));
    const bytesByFile = new Map<string, Buffer>();
    // One after the other, since nobody waits for it.
    for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
      const file = join(entry.parentPath, entry.name);
      if (entry.isFile()) bytesByFile.set(file, await readFile(file));
    }
    this.#held = { folder, bytesByFile };
  }

  #manifest() {
    const self = ['self'];
    return JSON.stringify({
      name: this.look.title,
      short_name: this.look.title,
      // Nothing but numbers; another one would keep the page from being installed.
      version: /^\d+(\.\d+)*/.exec(this.version)![0],
      id: '/',
      scope: '/',
      start_url: '/',
      // No colours: they would stay as they are now for good, while without them the window opens in the system's light or
      // dark, as the page does.
      display: 'standalone',
      icons: [{ src: ICON_PATH, sizes: `${ICON_SIZE}x${ICON_SIZE}`, type: 'image/png' }],
      permissions_policy: {
        'controlled-frame': self,
        'cross-origin-isolated': self,
        'clipboard-read': self,
        'clipboard-write': self,
        // Guest pages count, too.
        fullscreen: ['*'],
      },
    });
  }

  /** Keeps a text for the page to fetch; answers its path. */
  offer(text: string, ending = '.txt'): string {
    const path = TEXTS_PATH + randomUUID() + ending;
    this.#textByPath.set(path, text);
    return path;
  }

  withdraw(path: string) {
    this.#textByPath.delete(path);
  }

  async #answer(request: IncomingMessage, response: ServerResponse) {
    try {
      response.setHeader('cache-control', 'no-store');
      response.setHeader('x-content-type-options', 'nosniff');
      if (!isFromPage(request)) return void response.writeHead(403).end();
      if (request.method !== 'GET' && request.method !== 'HEAD') return void response.writeHead(405).end();
      const url = new URL(request.url ?? '/', `http://${PAGE_HOST}`);
      switch (url.pathname) {
        case MANIFEST_PATH:
          return void response.setHeader('content-type', 'application/manifest+json').end(this.#manifest());
        case ICON_PATH:
          return void response.setHeader('content-type', 'image/png').end(await this.#icon());
        case START_PATH:
          await this.beforeScripts();
          return void response.setHeader('content-type', TYPE_BY_ENDING['.js']!).end();
      }
      if (url.pathname === '/' && this.isMistakenReload()) return void response.writeHead(204).end();
      const text = this.#textByPath.get(url.pathname);
      if (text !== undefined) return void response.setHeader('content-type', typeOf(url.pathname)).end(text);
      if (!this.source) return void response.writeHead(404).end();
      if ('html' in this.source) {
        if (url.pathname !== '/') return void response.writeHead(404).end();
        response.setHeader('content-type', TYPE_BY_ENDING['.html']!).end(this.#prepare(this.source.html));
      } else if ('url' in this.source)
        await this.#forward(new URL(url.pathname + url.search, this.source.url), response);
      else await this.#sendFile(this.source.file, url.pathname, response);
    } catch (error) {
      if (request.url === '/' || request.url === START_PATH) this.documentFailed.emit(error as Error);
      console.error(`Could not serve ${request.url} to the page:`, error);
      if (!response.headersSent) response.writeHead(500);
      response.end();
    }
  }

  /** The browser refuses all but PNG pictures of the announced size. */
  async #icon(): Promise<Uint8Array> {
    const own = this.look.icon ? await readFile(this.look.icon).catch(() => null) : null;
    const picture = own && (await decodePicture(own));
    if (!picture || picture.empty) return plainIcon(this.look.backgroundColor);
    return picture.resize({ width: ICON_SIZE, height: ICON_SIZE }).png();
  }

  async #sendFile(document: string, path: string, response: ServerResponse) {
    const held = this.#held;
    const folder = held?.folder ?? (await realpath(dirname(document)));
    if (path === '/') {
      const file = join(folder, basename(document));
      const html = (held?.bytesByFile.get(file) ?? (await readFile(file))).toString();
      return void response.setHeader('content-type', TYPE_BY_ENDING['.html']!).end(this.#prepare(html));
    }
    let bytes: Buffer | null = null;
    let file = '';
    try {
      file = join(folder, decodeURIComponent(path));
      if (held) bytes = held.bytesByFile.get(file) ?? null;
      else {
        file = await realpath(file);
        if (file.startsWith(folder + sep)) bytes = await readFile(file);
      }
    } catch {
      // No such file, or no file name at all.
    }
    if (!bytes) return void response.writeHead(404).end();
    response.setHeader('content-type', typeOf(file));
    response.end(bytes);
  }

  /** From a development server. */
  async #forward(url: URL, response: ServerResponse) {
    const isDocument = url.pathname === '/';
    const answer = await new Promise<IncomingMessage>((resolve, reject) => {
      const send = url.protocol === 'https:' ? httpsRequest : httpRequest;
      send(url, { headers: { accept: isDocument ? 'text/html' : '*/*' } }, resolve)
        .on('error', error => reject(new Error(`Cannot load the page from ${url.href}: ${error.message}`)))
        .end();
    });
    const chunks: Buffer[] = [];
    for await (const chunk of answer) chunks.push(chunk as Buffer);
    const body = Buffer.concat(chunks);
    const status = answer.statusCode ?? 500;
    if (isDocument && status !== 200) throw new Error(`Cannot load the page: ${url.href} answers ${status}.`);
    response.writeHead(status, {
      'content-type': answer.headers['content-type'] ?? 'application/octet-stream',
    });
    response.end(isDocument ? this.#prepare(this.#withoutInlineScripts(body.toString())) : body);
  }

  /** The window's policy refuses inline scripts, which development servers add. */
  #withoutInlineScripts(html: string) {
    return html.replace(/<script([^>]*)>([^]*?)<\/script>/g, (element, attributes: string, script: string) =>
      script.trim() ? `<script${attributes} src="${this.offer(script, '.js')}"></script>` : element,
    );
  }

  /** The line on which a development server tells the page of changed files. */
  #forwardSocket(request: IncomingMessage, socket: Duplex, head: Buffer) {
    const { source } = this;
    if (request.headers.origin !== PAGE_ORIGIN || !source || !('url' in source)) return socket.destroy();
    const { protocol, hostname, port, host, origin } = new URL(source.url);
    if (protocol !== 'http:') return socket.destroy();
    const server = connect(Number(port) || 80, hostname, () => {
      const headers = { ...request.headers, host, origin };
      const lines = Object.entries(headers).map(([name, value]) => `${name}: ${String(value)}`);
      server.write([`GET ${request.url} HTTP/1.1`, ...lines, '', ''].join('\r\n'));
      server.write(head);
      server.pipe(socket).pipe(server);
    });
    server.on('error', () => socket.destroy());
    socket.on('error', () => server.destroy());
  }

  #prepare(html: string) {
    // Dark from the start, also while the page's own styles still load.
    const style = `<style>html{background:${this.look.backgroundColor}}</style>`;
    const start = `<script src="${START_PATH}"></script>`;
    // Behind the page's policy: the browser looks ahead for what it can load meanwhile only where no policy can follow.
    const place = /<script|<\/head>/i.exec(html)?.index ?? 0;
    return html.slice(0, place) + style + start + html.slice(place);
  }
}

/** Other sites could lead here too, by a name of theirs or by the page's own address. Only what the browser loads
 *  for the installed page bears these marks, which no script can set. */
function isFromPage({ headers }: IncomingMessage) {
  return (
    headers.host === PAGE_HOST &&
    headers['sec-fetch-site'] === 'none' &&
    headers['sec-fetch-mode'] === 'no-cors'
  );
}

function typeOf(path: string) {
  return TYPE_BY_ENDING[extname(path).toLowerCase()] ?? 'application/octet-stream';
}
