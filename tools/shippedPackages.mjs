// Which npm packages an installed application holds, and what their makers allow.
import { cp, readFile, readdir } from 'node:fs/promises';
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';

const root = join(import.meta.dirname, '..');
const folderOf = name => join(root, 'node_modules', name);
const readManifest = async name => JSON.parse(await readFile(join(folderOf(name), 'package.json'), 'utf8'));

/** The packages that are loaded from folders of their own at run time, with all that these need on this kind of
 *  computer. `builtIn` names those that aren't. */
export async function packagesBesides(builtIn) {
  const { dependencies } = JSON.parse(await readFile(join(root, 'package.json'), 'utf8'));
  const found = new Set();
  const add = async name => {
    // npm has left out what is for other computers.
    if (found.has(name) || !existsSync(folderOf(name))) return;
    found.add(name);
    const { dependencies, optionalDependencies } = await readManifest(name);
    for (const needed of Object.keys({ ...dependencies, ...optionalDependencies })) await add(needed);
  };
  for (const name of Object.keys(dependencies)) if (!builtIn.includes(name)) await add(name);
  return [...found].sort();
}

export async function copyPackages(names, folder) {
  for (const name of names) {
    await cp(folderOf(name), join(folder, name), { recursive: true, dereference: true });
  }
}

/** The packages of which the built files hold a part. */
export function packagesBuiltInto(files) {
  return [...new Set(files.filter(file => file.includes('node_modules/')).map(packageOf))].sort();
}

/** Their names with what their makers allow, for those who want to know. */
export async function licencesOf(names) {
  const texts = await Promise.all(
    names.map(async name => {
      const { version, license, author, homepage } = await readManifest(name);
      const files = (await readdir(folderOf(name))).filter(file =>
        /^(licen[cs]e|copying|notice)/i.test(file),
      );
      const parts = await Promise.all(files.sort().map(file => readFile(join(folderOf(name), file), 'utf8')));
      if (!parts.length) {
        const maker = author?.name ?? author ?? homepage;
        parts.push([`Licence: ${license}`, ...(maker ? [`By ${maker}`] : [])].join('\n'));
      }
      return section(`${name} ${version}`, parts.join('\n\n'));
    }),
  );
  return texts.join('');
}

/** Whoever installs Node.js gets its licence too, but not always in the same place. */
export async function licenceOfNode() {
  const prefix = dirname(dirname(process.execPath));
  const places = [
    join(prefix, 'LICENSE'),
    join(prefix, 'share/doc/nodejs/LICENSE'),
    join(prefix, 'share/doc/nodejs/copyright'),
    join(prefix, 'share/doc/node/LICENSE'),
  ];
  const file = places.find(existsSync);
  if (!file) throw new Error(`The licence of Node.js is missing. Put it into ${places[0]}.`);
  return section(`Node.js ${process.version}`, await readFile(file, 'utf8'));
}

function packageOf(path) {
  return /.*node_modules\/((?:@[^/]+\/)?[^/]+)/.exec(path)[1];
}

function section(title, text) {
  return `${title}\n${'='.repeat(title.length)}\n\n${text.trim()}\n\n\n`;
}
