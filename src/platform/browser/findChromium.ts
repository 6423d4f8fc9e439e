/*
 * Looks for installed browsers and returns their paths, the preferred one first. A program named
 * in ORVANTEEL_CHROMIUM ends the search at once; otherwise the commands are tried in the PATH
 * folders, then the fixed places of the platform. Candidates that can be executed lose their
 * duplicates, and snaps move to the end. When nothing is left, a CannotStartError takes the place
 * of an empty list.
 */
import { accessSync, constants, realpathSync, statSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { CannotStartError } from './cannotStartError.ts';
import { snapOf } from './snaps.ts';

const COMMANDS =
  process.platform === 'win32'
    ? ['chrome.exe', 'chromium.exe', 'msedge.exe']
    : [
        'chromium',
        'chromium-browser',
        'google-chrome',
        'google-chrome-stable',
        'chrome',
        'microsoft-edge',
        'microsoft-edge-stable',
        'msedge',
      ];

/** The user's own choice, else the first on the PATH, else in the usual places. */
export function findChromium(): string {
  // The assertion holds because findChromiums throws rather than return an empty list.
  return findChromiums()[0]!;
}

/** All that there are, the likeliest first; never none. */
export function findChromiums(): string[] {
  const { env } = process;
  const chosen = env.ORVANTEEL_CHROMIUM;
  if (chosen) {
    // A wrong choice is an error; no other browser is started in its place.
    if (isProgram(chosen)) return [chosen];
    throw new CannotStartError(`ORVANTEEL_CHROMIUM names "${chosen}", which is not a program.`);
  }
  // An empty entry would make join return the bare command, which is then looked up in the current
  // directory.
  const folders = (env.PATH ?? '').split(delimiter).filter(Boolean);
  // The command outweighs the folder: with a and b on the PATH, b/chromium still comes before
  // a/google-chrome.
  const candidates = [
    ...COMMANDS.flatMap(command => folders.map(folder => join(folder, command))),
    ...usualPlaces(env),
  ];
  const found = candidates.filter(isProgram);
  // One program often has several names.
  const places = found.map(program => realpathSync(program));
  // Keeps the first name of each real file: for places [x, y, x], index 2 finds x at 0 and is
  // dropped.
  const programs = found.filter((_, index) => places.indexOf(places[index]!) === index);
  // Snaps may do less than others; and whoever has had another browser keeps its profile when a snap is installed.
  const isSnap = (program: string) => snapOf(program) !== undefined;
  // Both filters keep the earlier order within their group.
  if (programs.length > 0) return [...programs.filter(one => !isSnap(one)), ...programs.filter(isSnap)];
  throw new CannotStartError(`Orvanteel needs Chromium or Google Chrome: ${howToGetIt()}.`);
}

function howToGetIt() {
  if (process.platform === 'linux') {
    return 'install the package "chromium" of your distribution, or get Chrome from https://www.google.com/chrome/';
  }
  return 'get it from https://www.google.com/chrome/';
}

function usualPlaces(env: NodeJS.ProcessEnv): string[] {
  switch (process.platform) {
    case 'darwin':
      return ['Chromium', 'Google Chrome', 'Microsoft Edge'].flatMap(name =>
        ['/Applications', join(env.HOME ?? '', 'Applications')].map(folder =>
          join(folder, `${name}.app`, 'Contents', 'MacOS', name),
        ),
      );
    case 'win32':
      // A variable that is not set adds no paths.
      return [env.PROGRAMFILES, env['PROGRAMFILES(X86)'], env.LOCALAPPDATA].flatMap(folder =>
        folder
          ? [
              join(folder, 'Google', 'Chrome', 'Application', 'chrome.exe'),
              join(folder, 'Chromium', 'Application', 'chrome.exe'),
              join(folder, 'Microsoft', 'Edge', 'Application', 'msedge.exe'),
            ]
          : [],
      );
    default:
      return [
        '/usr/lib/chromium/chromium',
        '/opt/google/chrome/chrome',
        '/opt/microsoft/msedge/msedge',
        '/snap/bin/chromium',
        '/var/lib/flatpak/exports/bin/org.chromium.Chromium',
      ];
  }
}

function isProgram(path: string) {
  try {
    // Throws for a missing path, which the catch turns into false. Folders can pass this check
    // too, hence isFile.
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
