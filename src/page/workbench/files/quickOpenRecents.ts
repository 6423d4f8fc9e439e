/*
 * Keeps a list of recently opened paths for each workspace root, all in one JSON object under a
 * single `localStorage` key.
 */
import { isObject } from '../../../protocol/values/values.ts';
import { remember } from '../../kit/storage/remember.ts';
import { storedJson } from '../../kit/storage/storedJson.ts';

const KEY = 'orvanteel.quickOpenRecents';
const MOST_PER_WORKSPACE = 30;

/** The files that were opened last by their names, the latest first. They lead every search for a name. */
export function readQuickOpenRecents(workspaceRoot: string): string[] {
  const paths = readAll()[workspaceRoot];
  // Stored data may have any shape, so whatever isn't a list of strings is left out.
  if (!Array.isArray(paths)) return [];
  return paths.filter(path => typeof path === 'string').slice(0, MOST_PER_WORKSPACE);
}

export function rememberQuickOpenRecent(workspaceRoot: string, relativePath: string) {
  if (!workspaceRoot || !relativePath) return;
  // Opening `b` after `a, b, c` gives `b, a, c`, without a duplicate.
  const others = readQuickOpenRecents(workspaceRoot).filter(path => path !== relativePath);
  const paths = [relativePath, ...others].slice(0, MOST_PER_WORKSPACE);
  // The other workspaces share the key and have to be written back too.
  remember(localStorage, KEY, JSON.stringify({ ...readAll(), [workspaceRoot]: paths }));
}

function readAll(): Record<string, unknown> {
  const stored = storedJson(localStorage.getItem(KEY));
  return isObject(stored) ? stored : {};
}
