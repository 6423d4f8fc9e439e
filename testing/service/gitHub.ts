/*
 * Stands in for GitHub on the loopback address and leaves the real work to the installed git. A
 * request is redirected if `others` is given and the folder lacks the repository; otherwise
 * `answer` streams an archive of a commit or runs git's http-backend as a CGI program and turns
 * its output into an HTTP response.
 */
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';

interface GitHubOptions {
  /**
   * With 0 the system picks a free port, and the returned `url` holds the real one.
   */
  port?: number;
  /** The address where git finds all other repositories. */
  others?: string;
}

/**
 * Serves public repositories on this computer, and archives of them: those in the folder, bare or not, named in lower
 * case as owner/repo.
 */
export async function startGitHub(folder: string, { port = 0, others }: GitHubOptions = {}) {
  const server = createServer((request, response) => {
    // The lazy group leaves the ending out: `/Owner/Repo.git/info/refs` gives `Owner/Repo`.
    const [, repo] = /^\/([\w.-]+\/[\w.-]+?)(?:\.git)?\//.exec(request.url ?? '') ?? [];
    if (others && !existsSync(join(folder, repo?.toLowerCase() ?? ''))) {
      return response.writeHead(302, { Location: others + request.url }).end();
    }
    answer(folder, request, response).catch(error => response.writeHead(500).end(String(error)));
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, '127.0.0.1', resolve);
  });
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    close: () =>
      new Promise<void>(resolve => {
        server.close(() => resolve());
        // Without this, close would wait for clients that keep their connections open.
        server.closeAllConnections();
      }),
  };
}

async function answer(folder: string, request: IncomingMessage, response: ServerResponse) {
  // The case of a name makes no difference.
  const { pathname, search } = new URL((request.url ?? '/').toLowerCase(), 'http://github');
  const [, repo, commit] = /^\/([\w.-]+\/[\w.-]+)\/tar\.gz\/([0-9a-f]{40})$/.exec(pathname) ?? [];
  if (repo && commit) {
    const archive = spawn('git', ['archive', '--format=tar.gz', `--prefix=wrapper-${commit}/`, commit], {
      cwd: join(folder, repo),
    });
    response.writeHead(200, { 'Content-Type': 'application/x-gzip' });
    return void archive.stdout.pipe(response);
  }
  const backend = spawn('git', ['-c', 'uploadpack.allowFilter=true', 'http-backend'], {
    env: {
      PATH: process.env.PATH,
      GIT_PROJECT_ROOT: folder,
      GIT_HTTP_EXPORT_ALL: '1',
      // The folder may belong to somebody else than who runs the tests.
      GIT_CONFIG_COUNT: '2',
      GIT_CONFIG_KEY_0: 'safe.directory',
      GIT_CONFIG_VALUE_0: '*',
      GIT_CONFIG_KEY_1: 'uploadpack.allowAnySHA1InWant',
      GIT_CONFIG_VALUE_1: 'true',
      GIT_PROTOCOL: String(request.headers['git-protocol'] ?? ''),
      HTTP_CONTENT_ENCODING: request.headers['content-encoding'],
      CONTENT_TYPE: request.headers['content-type'],
      REQUEST_METHOD: request.method,
      PATH_INFO: pathname.replace(/\.git(?=\/)/, ''),
      QUERY_STRING: search.slice(1),
    },
  });
  request.pipe(backend.stdin);
  // Git may exit before it has read the whole body. Without a listener, that write error would end
  // the process.
  backend.stdin.on('error', () => {});
  // Read whole, because the status and headers stand at the start of the output and must be known
  // before the response begins.
  const output = await buffer(backend.stdout);
  const end = output.indexOf('\r\n\r\n');
  const headers = new Map(
    output
      .toString('latin1', 0, end)
      .split('\r\n')
      .map(line => [line.slice(0, line.indexOf(':')), line.slice(line.indexOf(':') + 2)]),
  );
  // A CGI program may leave the status out when all went well, hence 200.
  const status = parseInt(headers.get('Status') ?? '200');
  headers.delete('Status');
  // It doesn't tell a repository that doesn't exist from a private one.
  if (status === 404) return response.writeHead(401, { 'WWW-Authenticate': 'Basic realm="GitHub"' }).end();
  // The 4 skips the blank line between headers and body, which stays in bytes because packs are
  // binary.
  response.writeHead(status, Object.fromEntries(headers)).end(output.subarray(end + 4));
}
