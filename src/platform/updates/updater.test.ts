import { createHash } from 'node:crypto';
import { mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { compareVersions, parseFeed } from './updateFeed.ts';
import { Updater } from './updater.ts';

const NAME = 'Orvanteel-2.0.0-win-x64.exe';
/**
 * The pattern repeats every 253 bytes, so a download joined at the wrong place shows. Byte 0 is 0,
 * while byte 100,000, where the interrupted download breaks off, is 244.
 */
const setup = Buffer.from(Array.from({ length: 300_000 }, (_, n) => (n * 31) % 253));
const sha512 = (bytes: Buffer) => createHash('sha512').update(bytes).digest('base64');
/**
 * The indented `version: 9.9.9` belongs to the release notes; a reader that took it for the feed's
 * own version would announce the wrong release.
 */
const feed = (version = '2.0.0', digest = sha512(setup), size = setup.length) =>
  `version: ${version}\nfiles:\n  - url: ${NAME}\n    sha512: ${digest}\n    size: ${size}\npath: ${NAME}\nsha512: ${digest}\nreleaseNotes: |-\n  version: 9.9.9\nreleaseDate: '2025-01-01T00:00:00.000Z'\n`;

type Answer = (request: IncomingMessage, response: ServerResponse) => void;
const send: Answer = (_request, response) => response.end(setup);

async function updaterFor({ feedText = feed(), file = send, prerelease = false, signed = true } = {}) {
  const requests: string[] = [];
  const server = createServer((request, response) => {
    // Keeps the last part of the address and the range, if one was asked for, as in `latest.yml`
    // or the file's name followed by `bytes=100000-`.
    requests.push(`${request.url!.split('/').at(-1)} ${request.headers.range ?? ''}`.trim());
    // Other feed names, such as one with the `-mac` suffix, get a 404, so the check has to manage
    // with the plain name.
    if (request.url === '/updates/latest.yml') response.end(feedText);
    else if (request.url === `/updates/${NAME}`) file(request, response);
    else response.writeHead(404).end();
  });
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  const cacheFolder = await mkdtemp(join(tmpdir(), 'updater-'));
  onTestFinished(async () => {
    // Connections kept open for reuse would otherwise hold up the server's closing.
    server.closeAllConnections();
    server.close();
    await rm(cacheFolder, { recursive: true });
  });

  const events: string[] = [];
  const installed: string[] = [];
  // Steps are collected, not run, so a test plays the exit itself by calling one with or without a
  // new start.
  const exitSteps: ((startsAgain: boolean) => Promise<void>)[] = [];
  // Each call makes a new Updater over the same cache folder and server, which is how a test
  // imitates the application's next start.
  const start = (version = '1.1.0') => {
    const updater = new Updater({
      version,
      cacheFolder,
      feedSuffixes: ['-mac', ''],
      installer: {
        ending: '.exe',
        checkSignature: async path => {
          if (!signed) throw new Error('signed by somebody else');
          // Comparing all the bytes also proves that the signature is checked on the complete
          // file.
          if (!setup.equals(await readFile(path))) throw new Error('damaged');
        },
        install: async (path, options) =>
          void installed.push(`${path.split('/').at(-1)} ${JSON.stringify(options)}`),
      },
      restart: () => events.push('restart'),
      beforeExit: step => exitSteps.push(step),
      retryMs: 1,
    });
    for (const event of ['checking', 'available', 'none', 'downloaded', 'error'] as const) {
      updater.on(event, ({ version, error }) =>
        events.push([event, version ?? (error as Error)?.message].join(' ').trim()),
      );
    }
    const folder = `http://127.0.0.1:${(server.address() as AddressInfo).port}/updates`;
    updater.configure({ folder, channel: 'latest', prerelease });
    return updater;
  };
  const pending = () => readdir(join(cacheFolder, 'pending')).then(names => names.sort());
  return { start, requests, events, installed, exitSteps, pending, cacheFolder };
}

test('a newer version is downloaded, checked, kept for the next start and installed at the exit', async () => {
  const { start, requests, events, installed, exitSteps, pending, cacheFolder } = await updaterFor();
  const updater = start();
  await (await updater.check())!.download;
  expect(events).toEqual(['checking', 'available 2.0.0', 'downloaded 2.0.0']);
  expect(await pending()).toEqual([NAME, 'update-info.json']);
  expect(JSON.parse(await readFile(join(cacheFolder, 'pending/update-info.json'), 'utf8')).fileName).toBe(
    NAME,
  );

  // One exit step serves both ways out: a plain exit installs silently and does not start the
  // application again, while quitAndInstall leads to a visible installation that does.
  await exitSteps[0]!(false);
  updater.quitAndInstall();
  expect(events.at(-1)).toBe('restart');
  await exitSteps[0]!(true);
  expect(installed).toEqual([
    `${NAME} {"silent":true,"relaunch":false}`,
    `${NAME} {"silent":false,"relaunch":true}`,
  ]);

  // The second updater finds the first one's file in the cache, so the count of requests for it
  // stays at one.
  await (await start().check())!.download;
  expect(requests.filter(request => request === NAME)).toHaveLength(1);
  // Somebody else may have written to the folder since.
  await writeFile(join(cacheFolder, 'pending', NAME), 'something else');
  await expect(exitSteps.at(-1)!(false)).rejects.toThrow('has changed');
  expect(installed).toHaveLength(2);
});

// Where pre-releases are allowed, the order of versions alone has to rule the release out:
// 1.1.0-beta.4 ranks below 1.1.0. In the last row the version is newer and only the setting stands
// against it.
test.each([
  ['the same version', feed('1.1.0'), false],
  ['an older version', feed('1.0.9'), true],
  ['a pre-release of the running version', feed('1.1.0-beta.4'), true],
  ['a pre-release nobody asked for', feed('2.0.0-beta.1'), false],
])('%s is no update', async (_name, feedText, prerelease) => {
  const { start, events, requests } = await updaterFor({ feedText, prerelease });
  expect(await start().check()).toBeNull();
  expect(events.at(-1)).toMatch(/^none/);
  expect(requests).not.toContain(NAME);
});

test.each<[string, Parameters<typeof updaterFor>[0], RegExp]>([
  ['another digest', { feedText: feed('2.0.0', sha512(Buffer.from('x'))) }, /digest differs/],
  [
    'fewer bytes than announced',
    { feedText: feed('2.0.0', sha512(setup), 400_000) },
    /300000 bytes, not the 400000/,
  ],
  ['more bytes than announced', { feedText: feed('2.0.0', sha512(setup), 5) }, /longer than the 5 bytes/],
  ['another signature', { signed: false }, /somebody else/],
  ['no file', { file: (_request, response) => response.writeHead(404).end() }, /answers 404/],
])('a download with %s is an error and is deleted', async (_name, faults, message) => {
  const { start, events, exitSteps, pending } = await updaterFor(faults);
  const updater = start();
  // The check itself succeeds, since the feed is sound; the fault comes out of the download's own
  // promise.
  await expect((await updater.check())!.download).rejects.toThrow(message);
  expect(events.at(-1)).toMatch(/^error/);
  expect(events.at(-1)).toMatch(message);
  // No exit step may be registered for a file that failed, or the exit would try to install it.
  expect([await pending(), exitSteps]).toEqual([[], []]);
  expect(() => updater.quitAndInstall()).toThrow('No update');
});

test.each([
  ['goes on where it stopped', true],
  ['starts again when the server cannot go on', false],
])('an interrupted download %s', async (_name, hasRanges) => {
  let times = 0;
  const { start, requests, cacheFolder } = await updaterFor({
    file: async (request, response) => {
      // Without ranges the header is ignored and the file sent from byte 0 with status 200. With
      // them, `bytes=100000-` is answered by `bytes 100000-299999/300000`.
      const from = hasRanges ? Number(/\d+/.exec(request.headers.range ?? '0')![0]) : 0;
      if (from)
        response.writeHead(206, { 'content-range': `bytes ${from}-${setup.length - 1}/${setup.length}` });
      else response.writeHead(200, { 'content-length': setup.length });
      // Only the first request is broken off, after 100,000 bytes; later ones are answered to the
      // end.
      if (times++ > 0) return void response.end(setup.subarray(from));
      response.write(setup.subarray(0, 100_000));
      // What is still on its way when the connection breaks would be lost.
      const unfinished = join(cacheFolder, 'pending', `unfinished-${NAME}`);
      await vi.waitFor(async () => expect((await stat(unfinished)).size).toBe(100_000));
      response.destroy();
    },
  });
  await (await start().check())!.download;
  // The second request asks for the rest in both cases. When the whole file comes instead, the
  // digest fits only if the first 100,000 bytes are not kept in front of it.
  expect(requests.slice(-2)).toEqual([NAME, `${NAME} bytes=100000-`]);
});

test('an unusable feed is reported before the check fails', async () => {
  const { start, events } = await updaterFor({ feedText: '<html>Not here</html>' });
  await expect(start().check()).rejects.toThrow('names no version');
  expect(events).toEqual(['checking', expect.stringMatching(/^error The update feed names no version/)]);
});

test('versions are ordered, pre-releases before their release', () => {
  // `beta.2` before `beta.11` needs a comparison as numbers, since as text 11 would come first.
  // `alpha` before `alpha.1` shows that the shorter of two otherwise equal lists is older.
  const inOrder = [
    '1.0.0-alpha',
    '1.0.0-alpha.1',
    '1.0.0-beta.2',
    '1.0.0-beta.11',
    '1.0.0-rc.1',
    '1.0.0',
    '1.0.10',
    '1.2.0',
  ];
  expect([...inOrder].reverse().sort(compareVersions)).toEqual(inOrder);
});

test.each(['../../evil.exe', 'a/..%2F..%2Fevil.exe', '.hidden', 'C:%5Cevil.exe'])(
  'the feed cannot write outside its folder with the file "%s"',
  url => {
    // The digest has to be a proper one, because it is checked before the name and would otherwise
    // cause a different error.
    const text = `version: 2.0.0\npath: ${url}\nsha512: ${sha512(setup)}`;
    let names: string[] = [];
    try {
      names = parseFeed(text, new URL('https://updates.test/win/')).files.map(file => file.name);
    } catch (error) {
      expect((error as Error).message).toContain('cannot be stored');
    }
    // Either outcome will do: the first two addresses are cut down to `evil.exe`, while `.hidden`
    // and the one with a backslash are refused and leave the list empty.
    for (const name of names) expect(name).toBe('evil.exe');
  },
);
