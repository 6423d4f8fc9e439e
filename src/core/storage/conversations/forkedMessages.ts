import { constants } from 'node:fs';
import { access, copyFile, link, mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isObject } from '../../../protocol/values/values.ts';
import { getWorkspacesStorageRoot, sanitizeStorageSegment } from '../identity.ts';

/** What follows the folder of all projects: the project's own, the conversation's, and a long output or a command's. */
const OUTPUT = /^[\\/]([\w-]+)[\\/]sessions[\\/][\w.-]*\w[\\/](agent-tools|terminals)[\\/]([\w.-]*\w)/;

/**
 * Messages of another conversation for a fork of it. They name the files of long outputs, which are deleted together with
 * the conversation that they belong to; so the fork gets its own.
 */
export async function forkMessages<Messages>(
  messages: Messages,
  sourceId: string,
  forkId: string,
): Promise<Messages> {
  const root = getWorkspacesStorageRoot();
  const ownPathByPath = new Map<string, string>();
  const copied = replaceInTexts(messages, (text, field) => {
    for (const part of text.split(root).slice(1)) {
      const [path, project, kind, name] = OUTPUT.exec(part) ?? [];
      if (path)
        ownPathByPath.set(
          path,
          join('/', project!, 'sessions', sanitizeStorageSegment(forkId), kind!, name!),
        );
    }
    // What is quoted from the source stands in the fork, too.
    return field === 'sessionId' && text === sourceId ? forkId : text;
  });
  if (ownPathByPath.size === 0) return copied;
  for (const [path, ownPath] of ownPathByPath) {
    // It may have been deleted by hand, or be only mentioned.
    const isOwn = await linkOrCopy(root + path, root + ownPath).catch(() => false);
    if (!isOwn) ownPathByPath.delete(path);
  }
  return replaceInTexts(copied, text => {
    const [start, ...parts] = text.split(root);
    const replaced = parts.map(part => part.replace(OUTPUT, path => ownPathByPath.get(path) ?? path));
    return [start, ...replaced].join(root);
  });
}

/** A link takes no room, and goes on growing with a command that still runs. */
async function linkOrCopy(path: string, ownPath: string): Promise<boolean> {
  await access(path);
  await mkdir(dirname(ownPath), { recursive: true });
  await link(path, ownPath).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'EEXIST') throw error;
    return copyFile(path, ownPath, constants.COPYFILE_EXCL);
  });
  return true;
}

function replaceInTexts<Value>(
  value: Value,
  replace: (text: string, field: string) => string,
  field = '',
): Value {
  if (typeof value === 'string') return replace(value, field) as Value;
  if (Array.isArray(value)) return value.map(each => replaceInTexts(each, replace)) as Value;
  if (!isObject(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, each]) => [name, replaceInTexts(each, replace, name)]),
  ) as Value;
}
