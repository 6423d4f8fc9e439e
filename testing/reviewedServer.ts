import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { packageFilesHash, setReviewedServerHost } from '../src/core/mcp/reviewedPackage.ts';

const integrity = `sha512-${'a'.repeat(86)}==`;

/** An application that comes with the local server "figures", and a project beside it. `root` must be a real path. */
export async function installReviewedServer(root: string) {
  const folder = join(root, 'resources/framelink/node_modules/figures');
  const workspace = join(root, 'project');
  await Promise.all([mkdir(folder, { recursive: true }), mkdir(workspace, { recursive: true })]);
  const change = async (file: string, fields: object) => {
    const path = join(folder, file);
    const before = JSON.parse(await readFile(path, 'utf8').catch(() => '{}'));
    await writeFile(path, JSON.stringify({ ...before, ...fields }));
  };
  await change('package.json', {
    name: 'figures',
    version: '1.2.3',
    license: 'MIT',
    bin: { figures: 'start.mjs' },
  });
  await change('../../package-lock.json', lockfile({}));
  const program = join(import.meta.dirname, 'mcp/server.mjs');
  const settings = JSON.stringify({ tools: [{ name: 'env', inputSchema: { type: 'object' } }, {}] });
  await writeFile(
    join(folder, 'start.mjs'),
    `process.argv[2] = ${JSON.stringify(settings)}; await import(${JSON.stringify(program)});`,
  );
  setReviewedServerHost({
    resourcesDir: join(root, 'resources'),
    scriptMode: { executable: process.execPath, env: {} },
  });
  const policy = policyWith(await packageFilesHash(folder));
  return { root, folder, workspace, policy, change };
}

export function policyWith(filesHash: string) {
  const texts = { title: 'Token', help: 'From your settings.' };
  return {
    ...{ package: 'figures', version: '1.2.3', integrity, filesHash, args: ['--stdio'] },
    input: { id: 'token', type: 'string', sensitive: true, required: true, ...texts },
    env: { TOKEN: 'token' },
  };
}

export function lockfile(change: object) {
  const resolved = 'https://registry.npmjs.org/figures/-/figures-1.2.3.tgz';
  return { packages: { 'node_modules/figures': { version: '1.2.3', integrity, resolved, ...change } } };
}
