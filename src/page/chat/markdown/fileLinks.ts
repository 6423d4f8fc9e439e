import { isWebAddress } from '../../kit/openExternal.ts';

/** The paths of each list, by their last part. */
const filesOfList = new WeakMap<readonly string[], Map<string, string[]>>();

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
  return namesakes(path, fileList).includes(path) ? path : '';
}

/** As much of a listed path's end as tells it from the others. */
export function shortFileName(path: string, fileList: readonly string[]): string {
  const others = namesakes(path, fileList).filter(other => other !== path);
  let start = path.lastIndexOf('/') + 1;
  while (start > 0 && others.some(other => `/${other}`.endsWith(`/${path.slice(start)}`))) {
    start = path.lastIndexOf('/', start - 2) + 1;
  }
  return path.slice(start);
}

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
  return path.replaceAll('\\', '/').replace(/^\.?\//, '');
}
