import { writeFile } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { isFilledText, isObject } from '../../../protocol/values/values.ts';
import { findRealPath } from '../../storage/files/realPath.ts';
import { writeNewFile } from '../files/newFiles.ts';
import { toPosix } from '../toolPaths.ts';

const OUTPUTS = join('.orvanteel', 'mcp-outputs');

interface SavedFile {
  /** Relative to the workspace, with "/" between the names. */
  path: string;
  mimeType: string;
  size: number;
}

/** Puts the pictures of an MCP result into files; the result then names them instead. */
export async function sanitizeMcpResult(
  result: unknown,
  workspaceRoot: string,
  server: string,
  toolName: string,
): Promise<unknown> {
  if (!isObject(result)) return result;
  const key = ['content', 'contents'].find(name => Array.isArray(result[name]));
  if (!key) return result;
  const savedFiles: SavedFile[] = [];
  const items: unknown[] = [];
  for (const item of result[key]) {
    const data = isObject(item) && item.type === 'image' && [item.data, item.blob].find(isFilledText);
    if (!data) {
      items.push(isObject(item) ? { ...item } : item);
      continue;
    }
    const mimeType = typeof item.mimeType === 'string' ? item.mimeType : 'image/png';
    const bytes = Buffer.from(data, 'base64');
    const extension = mimeTypeToExtension(mimeType);
    try {
      const path = await writeMcpBinary(workspaceRoot, server, toolName, bytes, extension);
      items.push({ type: 'image', filePath: path, mimeType, size: bytes.length });
      savedFiles.push({ path, mimeType, size: bytes.length });
    } catch (error) {
      // The tool has done its work; whoever took this for its failure would do it again.
      const text = `The tool answered a picture here, which could not be saved: ${(error as Error).message}`;
      items.push({ type: 'text', text });
    }
  }
  return { ...result, [key]: items, ...(savedFiles.length > 0 && { savedFiles }) };
}

async function writeMcpBinary(
  workspaceRoot: string,
  server: string,
  toolName: string,
  bytes: Buffer,
  extension: string,
) {
  const serverSegment = sanitizeSegment(server);
  const folder = ['', '.', '..'].includes(serverSegment) ? 'mcp-server' : serverSegment;
  const outputs = join(workspaceRoot, OUTPUTS);
  const path = await writeNewFile(
    workspaceRoot,
    join(outputs, folder),
    `${sanitizeSegment(toolName) || 'mcp-tool'}-${new Date().toISOString().replace(/[:.]/g, '-')}`,
    extension,
    bytes,
  );
  // A link has been set by somebody who may keep other files there, too.
  const isLinked = (await findRealPath(outputs)) !== join(await findRealPath(workspaceRoot), OUTPUTS);
  // Nobody means to commit them, and the project's own .gitignore is its user's. One that is there stays as it is.
  if (!isLinked)
    await writeFile(join(outputs, '.gitignore'), '*\n', { flag: 'wx' }).catch(error => {
      if (error.code !== 'EEXIST') console.warn('[MCP] Git is not told to ignore saved pictures:', error);
    });
  return toPosix(relative(workspaceRoot, path));
}

function mimeTypeToExtension(mimeType: string) {
  const [, known = 'bin'] = /(png|jpe?g|webp|gif)/.exec(mimeType.toLowerCase()) ?? [];
  return known === 'jpeg' ? 'jpg' : known;
}

function sanitizeSegment(name: string) {
  return name
    .trim()
    .replace(/[^\w.-]+/g, '-')
    .replace(/-+/g, '-')
    .replace(/^-|-$/g, '');
}
