import { fileExtensions, fileNames } from 'material-icon-theme/dist/material-icons.json';

const GENERIC = 'file';
const FOLDER = 'folder';
const iconByFileName = new Map(Object.entries(fileNames));
const iconByExtension = new Map(Object.entries(fileExtensions));
const icons = new Set([...iconByFileName.values(), ...iconByExtension.values()]);

/** The picture for this kind of file. Takes a name or a path; a folder's ends in "/". The build puts the pictures beside
 *  the page. */
export function fileIconUrl(name: string): string {
  return `material-icons/${iconName(name)}.svg`;
}

function iconName(path: string) {
  if (path.endsWith('/')) return FOLDER;
  const name = path.toLowerCase().split(/[/\\]/).at(-1)!;
  const whole = iconByFileName.get(name);
  if (whole) return whole;
  // "app.test.ts" has an icon for "test.ts" and one for "ts"; the longest ending counts.
  const endings = name.split('.').slice(1);
  for (let from = 0; from < endings.length; from++) {
    const icon = iconByExtension.get(endings.slice(from).join('.'));
    if (icon) return icon;
  }
  const extension = endings.at(-1);
  return extension && icons.has(extension) ? extension : GENERIC;
}
