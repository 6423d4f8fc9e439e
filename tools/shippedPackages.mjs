// Which npm packages an installed application holds, and what their makers allow. A package is named by its folder, as
// there can be several versions of one.
import { cp, readFile, readdir } from 'node:fs/promises';
import { existsSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { noticesOf } from './grammars.mjs';

const root = join(import.meta.dirname, '..');
const readManifest = async folder => JSON.parse(await readFile(join(folder, 'package.json'), 'utf8'));

/** What is compiled into a program or library comes with its makers' terms. Whoever takes a newer version looks whether
 *  they are still all. */
const linked = {
  '@img/sharp-libvips-': 'libvips.txt',
  '@napi-rs/keyring-': 'keyring.txt',
  '@vscode/ripgrep-': 'ripgrep.txt',
};

/** The packages that are loaded from folders of their own at run time, with all that these need on this kind of
 *  computer. `builtIn` has those that aren't. */
export async function packagesBesides(builtIn) {
  const { dependencies } = await readManifest(root);
  const found = new Set();
  const add = async (name, user) => {
    const folder = folderOf(name, user);
    // npm has left out what is for other computers.
    if (!folder || found.has(folder)) return;
    found.add(folder);
    const { dependencies, optionalDependencies } = await readManifest(folder);
    for (const needed of Object.keys({ ...dependencies, ...optionalDependencies })) await add(needed, folder);
  };
  for (const name of Object.keys(dependencies)) {
    if (!builtIn.includes(folderOf(name, root))) await add(name, root);
  }
  return [...found];
}

/** Where Node.js finds a package for the code of another one. */
function folderOf(name, user) {
  const folder = join(user, 'node_modules', name);
  if (existsSync(folder)) return folder;
  return user === root ? undefined : folderOf(name, dirname(user));
}

export async function copyPackages(folders, target) {
  for (const folder of folders) {
    const place = relative(join(root, 'node_modules'), folder);
    // One within another comes along with it.
    if (place.includes('node_modules')) continue;
    await cp(folder, join(target, place), { recursive: true, dereference: true });
  }
}

/** The packages of which the built files hold a part. */
export function packagesBuiltInto(files) {
  const folders = files.flatMap(
    file => /node_modules\/(?:.*node_modules\/)?(?:@[^/]+\/)?[^/]+/.exec(file) ?? [],
  );
  return [...new Set(folders.map(folder => join(root, folder)))];
}

/** Their names with what their makers allow, for those who want to know. */
export async function licencesOf(folders) {
  const packages = await Promise.all(
    folders.map(async folder => {
      const { name, version, license, repository } = await readManifest(folder);
      const source = `${license} ${(repository?.url ?? repository ?? name).replace(/\/tree\/.*/, '')}`;
      const texts = [...(await ownTexts(folder)), ...(await linkedTexts(name)), ...(await noticesOf(name))];
      return { title: `${name} ${version}`, name, source, texts };
    }),
  );
  packages.sort((one, other) => (one.title < other.title ? -1 : 1));
  return packages
    .filter(({ title }, at) => title !== packages[at - 1]?.title)
    .map(({ title, name, source, texts }) => {
      // The part for one kind of computer is under the terms of the whole, as is one of several from the same source.
      const whole = packages.find(
        other => other.texts.length > 0 && (name.startsWith(`${other.name}-`) || other.source === source),
      );
      if (texts.length === 0 && !whole)
        throw new Error(`${title} has no licence text, so it can't be shipped.`);
      return section(title, texts.length > 0 ? texts.join('\n\n') : `As ${whole.title}.`);
    })
    .join('');
}

async function ownTexts(folder) {
  const files = (await readdir(folder)).filter(file => /^(licen[cs]e|copying|notice)/i.test(file));
  return Promise.all(files.sort().map(file => readFile(join(folder, file), 'utf8')));
}

async function linkedTexts(name) {
  const file = Object.entries(linked).find(([start]) => name.startsWith(start))?.[1];
  return file ? [await readFile(join(root, 'build/licences', file), 'utf8')] : [];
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

function section(title, text) {
  return `${title}\n${'='.repeat(title.length)}\n\n${text.trim()}\n\n\n`;
}
