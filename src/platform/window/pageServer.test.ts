/*
 * Sends real HTTP requests to a `PageServer` that serves a temporary folder, and checks the
 * status, type and text that come back. Each call of `serve` makes its own folder and server, and
 * returns a function that requests one path with the headers of the installed page unless told
 * otherwise.
 */
import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { PAGE_HOST } from '../browser/pageAddress.ts';
import { PageServer } from './pageServer.ts';

/**
 * `isFromPage` wants all three of these values; one that differs gives 403 before the path is
 * looked at.
 */
const fromPage = { host: PAGE_HOST, 'sec-fetch-site': 'none', 'sec-fetch-mode': 'no-cors' };

async function serve() {
  const folder = await mkdtemp(join(tmpdir(), 'page-'));
  await mkdir(join(folder, 'page'));
  await writeFile(
    join(folder, 'page', 'index.html'),
    '<html><head><title>Page</title><script src="a.js"></script></head></html>',
  );
  await writeFile(join(folder, 'page', 'a b.css'), 'p{}');
  await writeFile(join(folder, 'secret.txt'), 'secret');
  // The link lies in the page's folder but resolves outside it, so only the check after `realpath`
  // can refuse it.
  await symlink(join(folder, 'secret.txt'), join(folder, 'page', 'link.txt'));
  const server = new PageServer();
  server.source = { file: join(folder, 'page', 'index.html') };
  await server.listen();
  onTestFinished(async () => {
    server.close();
    await rm(folder, { recursive: true });
  });
  // Not `fetch`, which tidies paths and decides on the host itself.
  return (path: string, headers: Record<string, string> = fromPage) =>
    new Promise<{ status: number; type?: string; text: string }>((resolve, reject) => {
      request({ port: server.port, path, headers }, response => {
        let text = '';
        response.on('data', chunk => (text += chunk));
        response.on('end', () =>
          resolve({ status: response.statusCode!, type: response.headers['content-type'], text }),
        );
      })
        .on('error', reject)
        .end();
    });
}

test('the page gets its files, and the bridge comes before its first script', async () => {
  const get = await serve();
  expect((await get('/')).text).toMatch(/<script src="[^"]+start\.js"><\/script><script src="a\.js">/);
  expect(await get('/a%20b.css')).toEqual({ status: 200, type: 'text/css; charset=utf-8', text: 'p{}' });
});

// The URL parser already turns `/../` and `/%2e%2e/` into `/secret.txt`, which the page's folder
// lacks. `..%2f` survives until `decodeURIComponent` and then fails the folder check, while `/%`
// cannot be decoded at all.
test.each(['/../secret.txt', '/..%2fsecret.txt', '/%2e%2e/secret.txt', '/link.txt', '/%', '/none.js'])(
  'nothing is served for %s',
  async path => {
    const get = await serve();
    expect((await get(path)).status).toBe(404);
  },
);

test.each([
  ['by its own name', { host: 'evil.test' }],
  ['by number', { host: '127.0.0.1:47123' }],
  ["by the page's address", { 'sec-fetch-site': 'cross-site' }],
  ['as a document', { 'sec-fetch-mode': 'navigate' }],
])('another site gets nothing %s', async (_case, headers) => {
  const get = await serve();
  // Each case replaces one header of `fromPage` and keeps the other two valid.
  expect((await get('/', { ...fromPage, ...headers })).status).toBe(403);
});
