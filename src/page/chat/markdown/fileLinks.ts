import { isWebAddress } from '../../kit/openExternal.ts';

const filesOfList = new WeakMap<readonly string[], Set<string>>();

/** Whether inline code could be the path of a file. */
export function looksLikePath(text: string): boolean {
  const trimmed = text.trim();
  if (!trimmed || /[\r\n]/.test(trimmed) || isWebAddress(trimmed)) return false;
  return trimmed.startsWith('.') || trimmed.includes('/') || /\.[a-z\d]+$/i.test(trimmed);
}

/** The listed file that the text names, or an empty text. */
export function fileLinkTarget(text: string, fileList: readonly string[]): string {
  const path = normalize(text.trim());
  if (!path || path.endsWith('/') || /[\r\n]/.test(path)) return '';
  let files = filesOfList.get(fileList);
  if (!files) filesOfList.set(fileList, (files = new Set(fileList.map(normalize))));
  return files.has(path) ? path : '';
}

function normalize(path: string) {
  return path.replaceAll('\\', '/').replace(/^\.?\//, '');
}
