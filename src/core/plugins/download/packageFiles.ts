import type { TreeFile } from './communityCommit.ts';
import { CommunityPluginError } from './communityPluginError.ts';

const MAX_PACKAGE_FILES = 1500;
/** Not all systems can open files with longer ones. */
const MAX_PATH_LENGTH = 1000;
/** Of each folder's or file's own name. */
const MAX_NAME_BYTES = 255;
/** What the user has agreed to, as it was then. Written once, with the plugin. */
export const RECEIPT_FILE = '.orvanteel-install.json';
/** There as long as the plugin is switched off. */
export const DISABLED_FILE = '.disabled';
/** A plugin with files of these names would vouch for itself. */
const FILES_OF_INSTALL = [RECEIPT_FILE, DISABLED_FILE];

/** The files that an install writes: regular ones only, each with a name that is safe on every system. */
export function packageFiles(files: TreeFile[]): TreeFile[] {
  const regular = files.filter(({ mode }) => mode.startsWith('100'));
  if (regular.length > MAX_PACKAGE_FILES) throw new CommunityPluginError('This plugin has too many files.');
  const fileNames = new Set<string>(FILES_OF_INSTALL);
  const folderNames = new Set<string>();
  for (const { path } of regular) {
    if (path.length > MAX_PATH_LENGTH) throw unsafeName();
    // Some systems take names for the same that differ only in this.
    const name = path.normalize('NFC').toLowerCase();
    if (path.split('/').some(isUnsafePart) || fileNames.has(name)) throw unsafeName();
    fileNames.add(name);
    for (let end = name.indexOf('/'); end > 0; end = name.indexOf('/', end + 1)) {
      folderNames.add(name.slice(0, end));
    }
  }
  if ([...folderNames].some(name => fileNames.has(name))) throw unsafeName();
  return regular;
}

function isUnsafePart(part: string) {
  return (
    part === '' ||
    Buffer.byteLength(part) > MAX_NAME_BYTES ||
    // Also "." and "..".
    /[. ]$/.test(part) ||
    /[\\:\0-\x1f\x7f\uFFFD]/.test(part) ||
    /^(con|prn|aux|nul|(com|lpt)\d)(\.|$)/i.test(part) ||
    // Some systems leave out characters that can't be seen.
    part.replace(/[^\x21-\x7e]/g, '').toLowerCase() === '.git'
  );
}

function unsafeName() {
  return new CommunityPluginError('This plugin has a file name Orvanteel can’t install safely.');
}
