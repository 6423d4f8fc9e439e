// Makes a Debian package and an archive of the application, for computers of this kind. The folder that both hold
// needs nothing but a browser.
//   npm run package
import { execFile } from 'node:child_process';
import {
  chmod,
  copyFile,
  cp,
  mkdir,
  readdir,
  readFile,
  rename,
  rm,
  stat,
  symlink,
  writeFile,
} from 'node:fs/promises';
import { basename, join } from 'node:path';
import { promisify } from 'node:util';
import { gzipSync } from 'node:zlib';
import { preparePackages } from './prepare.mjs';
import { withLock } from './lock.mjs';

const run = promisify(execFile);
const root = join(import.meta.dirname, '..');
const release = join(root, 'release');
const { version, description, author } = JSON.parse(await readFile(join(root, 'package.json'), 'utf8'));

/** The versions of Node.js that are kept up for years. */
const securityFixesEnd = { 20: '2026-04-30', 22: '2027-04-30', 24: '2028-04-30', 26: '2029-04-30' };

/** How desktops with Wayland call the window; the browser makes it from the page's id, which never changes. */
const waylandName = 'chrome-fpnhfmhgcdiochbdaohjjocfbgknpidj-Default';
/** Of which one must be there. Their packages bear the same names at their makers'. */
const browsers = 'chromium | google-chrome-stable | microsoft-edge-stable';

/** With an address once whoever publishes has entered theirs. */
const maintainer = author ?? 'Orvanteel';

const copyright = `Copyright of Orvanteel's own code: its owner. No licence has been given, so nobody
may copy, change or pass it on without the owner's permission.

What others have made, and under which licences it is:
/usr/lib/orvanteel/licences.txt
`;

const startScript = `#!/bin/sh
# Started by a link in /usr/bin, too. A project in the PATH may have a program of this name.
folder=$(PATH="/usr/bin:/bin:$PATH" readlink -f "$0")
folder=\${folder%/*}
# Meant for the user's own programs, which get it back.
[ -z "$NODE_OPTIONS" ] || export ORVANTEEL_NODE_OPTIONS="$NODE_OPTIONS"
unset NODE_OPTIONS
exec "$folder/node" "$folder/dist/main/index.js" "$@"
`;

if (process.platform !== 'linux') {
  console.error('Packages can only be made for Linux, on Linux.');
  process.exit(1);
}
refuseOutdatedNode();
await preparePackages();
/** Says which build this is, and puts each after those before it. */
const { built, sources } = await whenBuilt();
const buildVersion = `${version}+${built.toISOString().replace(/\D/g, '').slice(0, 14)}`;
/** Null on systems without Debian's tools; the archive does for those. */
const architecture = await run('dpkg', ['--print-architecture']).then(
  ({ stdout }) => stdout.trim(),
  () => null,
);
const libraries = await librariesOf(process.execPath);
const runsEverywhere = libraries.every(isEverywhere);
if (!architecture) console.log('No Debian package, since this system has no dpkg.');
if (!runsEverywhere) {
  console.log(
    'No archive for other kinds of Linux, since this Node.js needs libraries of this one. The Node.js from https://nodejs.org has its own.',
  );
  if (!architecture) process.exit(1);
}
await withLock('package', async () => {
  const unfinished = join(release, 'unfinished');
  await rm(unfinished, { recursive: true, force: true });
  try {
    const folder = join(unfinished, 'usr/lib/orvanteel');
    console.log('Building the application…');
    await writeApplication(folder);
    if (architecture) await writeDebianFiles(unfinished, folder);
    await makeReadable(unfinished);
    console.log('Packing it…');
    const made = await Promise.all([
      ...(runsEverywhere ? [makeArchive(folder)] : []),
      ...(architecture ? [makeDebianPackage(unfinished)] : []),
    ]);
    console.log(made.join('\n'));
    // Of older versions nothing stays that could be installed by mistake.
    for (const name of await readdir(release)) {
      if (!made.includes(join(release, name))) await rm(join(release, name), { recursive: true });
    }
  } finally {
    await rm(unfinished, { recursive: true, force: true });
  }
});

/** The package brings along the Node.js that makes it. */
function refuseOutdatedNode() {
  const [major] = process.versions.node.split('.').map(Number);
  const isServed = Object.entries(securityFixesEnd).filter(([, end]) => new Date(end) > new Date());
  const newest = Math.max(...Object.keys(securityFixesEnd).map(Number));
  if (major > newest || isServed.some(([served]) => Number(served) === major)) return;
  const versions = new Intl.ListFormat('en-GB', { type: 'disjunction' }).format(
    isServed.map(([served]) => served),
  );
  const problem = `This Node.js (${process.versions.node}) gets no more security fixes, and the package would bring it along.`;
  if (process.argv.includes('--any-node')) return console.warn(problem);
  console.error(
    `${problem}\nMake it with Node.js ${versions || `newer than ${newest}`}, from https://nodejs.org. Or take this one all the same: npm run package -- --any-node`,
  );
  process.exit(1);
}

/** Of the last commit, so that the same sources make the same package; of now, when something has been changed. */
async function whenBuilt() {
  const git = (...args) => run('git', ['-C', root, ...args]).then(({ stdout }) => stdout.trim());
  try {
    const [commit, time] = (await git('log', '-1', '--format=%H %ct')).split(' ');
    if (await git('status', '--porcelain'))
      return { built: new Date(), sources: `commit ${commit} with changes` };
    return { built: new Date(time * 1000), sources: `commit ${commit}` };
  } catch {
    return { built: new Date(), sources: 'sources without Git' };
  }
}

function seconds(date) {
  return String(Math.floor(date / 1000));
}

/** Everything that runs, as it lies in the folder of an installed application. */
async function writeApplication(folder) {
  // Loaded here, since they need the installed packages.
  const { buildPage, bundlePageScripts, bundlePrograms, bundleSearchProgram, mainPrograms } =
    await import('./bundles.mjs');
  const { copyPackages, licenceOfNode, licencesOf, packagesBesides, packagesBuiltInto } =
    await import('./shippedPackages.mjs');
  const { launcher } = await import('./searchProgram.mjs');

  const dist = join(folder, 'dist');
  const pageFiles = [];
  const noteFiles = {
    name: 'note-files',
    generateBundle(_options, bundle) {
      for (const file of Object.values(bundle)) pageFiles.push(...(file.moduleIds ?? file.originalFileNames));
    },
  };
  const [main, ...others] = await Promise.all([
    // Without what lets tests drive the window.
    bundlePrograms(dist, mainPrograms, { define: { 'process.env.ORVANTEEL_DRIVER': '""' } }),
    bundleSearchProgram(dist),
    bundlePageScripts(dist),
    buildPage(join(dist, 'renderer'), { plugins: [noteFiles] }),
  ]);
  const programFiles = [main, ...others.slice(0, 2)].flatMap(({ metafile }) => Object.keys(metafile.inputs));
  const builtIn = packagesBuiltInto([...programFiles, ...pageFiles]);
  const besides = await packagesBesides(builtIn);
  await copyPackages(besides, join(folder, 'node_modules'));
  const licences = (await licenceOfNode()) + (await licencesOf([...new Set([...builtIn, ...besides])]));

  await copyFile(process.execPath, join(folder, 'node'));
  // Only debuggers miss what this takes away. Not everybody who makes packages has it.
  await run('strip', [join(folder, 'node')]).catch(error => {
    if (error.code !== 'ENOENT') throw error;
  });
  await writeFile(join(folder, 'orvanteel'), startScript, { mode: 0o755 });
  await mkdir(join(folder, 'resources'));
  await writeFile(join(folder, 'resources/ovsearch'), launcher('node="${0%/*}/../node"'), { mode: 0o755 });
  await cp(join(root, 'build/icon.png'), join(folder, 'build/icon.png'));
  await writeFile(
    join(folder, 'package.json'),
    JSON.stringify({ name: 'orvanteel', version, build: buildVersion, type: 'module' }),
  );
  await writeFile(join(folder, 'orvanteel.desktop'), menuEntry('StartupWMClass=orvanteel'));
  await writeFile(join(folder, 'licences.txt'), licences);
}

/** For every user, whatever the one who makes the package allows others. */
async function makeReadable(folder) {
  await chmod(folder, 0o755);
  for (const entry of await readdir(folder, { withFileTypes: true, recursive: true })) {
    const path = join(entry.parentPath, entry.name);
    const runs = entry.isDirectory() || (await stat(path)).mode & 0o100;
    await chmod(path, runs ? 0o755 : 0o644);
  }
}

async function makeArchive(folder) {
  const name = `orvanteel-${buildVersion}-linux-${process.arch}`;
  return finish(`${name}.tar.gz`, async file => {
    // The same files make the same archive.
    const same = ['--owner=0', '--group=0', '--numeric-owner', '--sort=name', `--mtime=@${seconds(built)}`];
    const compress = ['--use-compress-program', 'gzip -n'];
    await run('tar', ['-cf', file, ...compress, ...same, `--transform=s,^\\.,${name},`, '-C', folder, '.']);
  });
}

function makeDebianPackage(packageRoot) {
  return finish(`orvanteel_${buildVersion}_${architecture}.deb`, file =>
    run('dpkg-deb', ['--root-owner-group', '-Zxz', '-z1', '--build', packageRoot, file], {
      env: { ...process.env, SOURCE_DATE_EPOCH: seconds(built) },
    }),
  );
}

/** What the package has besides the application's own folder. */
async function writeDebianFiles(packageRoot, folder) {
  const share = join(packageRoot, 'usr/share');
  const applications = join(share, 'applications');
  await mkdir(applications, { recursive: true });
  await copyFile(join(folder, 'orvanteel.desktop'), join(applications, 'orvanteel.desktop'));
  // There the window can't be given our name, so its own has to lead to ours.
  await writeFile(join(applications, `${waylandName}.desktop`), menuEntry('NoDisplay=true'));
  await writeIcons(join(share, 'icons/hicolor'));
  const documents = join(share, 'doc/orvanteel');
  await mkdir(documents, { recursive: true });
  await writeFile(join(documents, 'copyright'), copyright);
  await writeFile(join(documents, 'changelog.gz'), gzipSync(changelog(), { level: 9 }));
  await mkdir(join(packageRoot, 'usr/bin'));
  await symlink('../lib/orvanteel/orvanteel', join(packageRoot, 'usr/bin/orvanteel'));

  const { stdout: size } = await run('du', ['-sk', '--apparent-size', join(packageRoot, 'usr')]);
  await mkdir(join(packageRoot, 'DEBIAN'));
  await writeFile(
    join(packageRoot, 'DEBIAN/control'),
    `Package: orvanteel
Version: ${buildVersion}
Architecture: ${architecture}
Maintainer: ${maintainer}
Installed-Size: ${parseInt(size)}
Depends: ${[browsers, ...(await neededPackages())].join(', ')}
Recommends: git, xdg-utils
Section: devel
Priority: optional
Description: workspace for conversations with a coding agent
 Add a project folder, say what you want, and watch each step: what the agent
 reads, changes and runs. It asks before it runs commands, and every
 conversation is kept on your disk.
`,
  );
}

function changelog() {
  return `orvanteel (${buildVersion}) unstable; urgency=medium

  * Made from ${sources}.

 -- ${maintainer}  ${built.toUTCString().replace('GMT', '+0000')}
`;
}

function menuEntry(lastLine) {
  return `[Desktop Entry]
Type=Application
Name=Orvanteel
Comment=${description}
Exec=orvanteel
Icon=orvanteel
Terminal=false
Categories=Development;
${lastLine}
`;
}

async function writeIcons(theme) {
  const { default: sharp } = await import('sharp');
  for (const size of [16, 24, 32, 48, 64, 128, 256, 512]) {
    const folder = join(theme, `${size}x${size}/apps`);
    await mkdir(folder, { recursive: true });
    await sharp(join(root, 'build/icon.png')).resize(size).toFile(join(folder, 'orvanteel.png'));
  }
}

/** The files that a program loads its libraries from. The Node.js of Linux distributions needs many, down to one that
 *  holds nearly all of it; the one from nodejs.org only some that every system has. */
async function librariesOf(program) {
  const { stdout } = await run('ldd', [program]);
  return [...stdout.matchAll(/(?:=> |^\s+)(\/\S+)/gm)].map(([, path]) => path);
}

function isEverywhere(library) {
  return /^(ld-linux.*|lib(c|m|dl|rt|pthread|gcc_s|stdc\+\+|atomic))\.so/.test(basename(library));
}

/** The system's packages that hold the libraries of our Node.js. */
async function neededPackages() {
  const packages = new Set();
  for (const path of libraries) {
    // Where /lib is a link to /usr/lib, either may be the one that dpkg knows.
    const names = [path, `/usr${path}`, path.replace(/^\/usr/, '')];
    const { stdout: owners } = await run('dpkg', ['--search', ...names]).catch(error => error);
    // Some lines only tell that a package has moved another one's file.
    const owner = /^(?!diversion )([^:,\s]+)/m.exec(owners)?.[1];
    if (!owner) throw new Error(`No package of this system holds ${path}, which this Node.js needs.`);
    packages.add(owner);
  }
  const versions = (await readFile(process.execPath, 'latin1')).matchAll(/GLIBC_2\.(\d+)/g);
  const newest = Math.max(...[...versions].map(([, minor]) => Number(minor)));
  return [...packages].sort().map(name => (name === 'libc6' ? `libc6 (>= 2.${newest})` : name));
}

/** Whoever takes the file while it is being written would get half of it. */
async function finish(name, write) {
  const file = join(release, name);
  await write(`${file}.new`);
  await rename(`${file}.new`, file);
  return file;
}
