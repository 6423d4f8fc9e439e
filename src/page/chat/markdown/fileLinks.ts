import { parseNamedLine } from '../../../protocol/conversation/responseFileLink.ts';
import { isWebAddress } from '../../kit/requests/openExternal.ts';

/** The paths of each list, by their last part. */
const filesOfList = new WeakMap<readonly string[], Map<string, string[]>>();

/** Whether inline code could be the path of a file. */
export function looksLikePath(text: string): boolean {
  const trimmed = text.trim();
  if (!trimmed || /[\r\n]/.test(trimmed) || isWebAddress(trimmed)) return false;
  const file = parseNamedLine(trimmed)?.path ?? trimmed;
  return file.startsWith('.') || file.includes('/') || /\.[a-z\d]+$/i.test(file);
}

/** The listed file that the text names, with the line that it names there, or an empty text. */
export function fileLinkTarget(text: string, fileList: readonly string[]): string {
  const path = normalize(text.trim());
  if (!path || path.endsWith('/') || /[\r\n]/.test(path)) return '';
  return listedFile(path, fileList) ? path : '';
}

/** As much of a listed path's end as tells it from the others. */
export function shortFileName(path: string, fileList: readonly string[]): string {
  const file = listedFile(path, fileList) ?? path;
  const others = namesakes(file, fileList).filter(other => other !== file);
  let start = path.lastIndexOf('/') + 1;
  while (start > 0 && others.some(other => `/${other}`.endsWith(`/${file.slice(start)}`))) {
    start = path.lastIndexOf('/', start - 2) + 1;
  }
  return path.slice(start);
}

/** Without a line that the path names, unless a file is called so. */
const listedFile = (path: string, fileList: readonly string[]) =>
  [path, parseNamedLine(path)?.path].find(file => file && namesakes(file, fileList).includes(file));

/** The listed paths that end in the same name. */
function namesakes(path: string, fileList: readonly string[]): string[] {
  let byName = filesOfList.get(fileList);
  if (!byName) {
    filesOfList.set(fileList, (byName = new Map()));
    for (const listed of fileList) {
      const file = normalize(listed);
      const same = byName.get(nameOf(file));
      if (same) same.push(file);
      else byName.set(nameOf(file), [file]);
    }
  }
  return byName.get(nameOf(path)) ?? [];
}

const nameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1);

function normalize(path: string) {
  return path
    .replaceAll('\\', '/')
    .replace(/^\.?\//, '')
    .normalize('NFC');
}
