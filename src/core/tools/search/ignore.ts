import { join } from 'node:path';
import { isMissingFileError } from '../../storage/files/fileErrors.ts';
import { readText } from '../../storage/files/readText.ts';

/** What no project's .gitignore can bring back: what is of no use to the model, and what often holds secrets. */
export const DEFAULT_IGNORE_PATTERNS: readonly string[] = `
  package-lock.json pnpm-lock.yaml yarn.lock composer.lock Gemfile.lock bun.lockb .env* .git/ .svn/ .hg/
  *.lock *.bak *.tmp *.bin *.exe *.dll *.so *.lockb *.qwoff *.isl
  *.pdf *.doc *.xls *.xlsx *.ppt *.pptx *.odt *.ods *.odp *.odg *.odf *.sqlite *.sqlite3 *.db
  *.sxw *.sxc *.sxi *.sxd *.sdc *.jpg *.jpeg *.png *.gif *.bmp *.tif *.tiff *.avif
  *.mp3 *.wav *.wma *.ogg *.flac *.aac *.mp4 *.mov *.wmv *.flv *.avi
  *.zip *.tar *.gz *.7z *.rar *.tgz *.dmg *.iso *.cue *.mdf *.mds *.vcd *.toast *.img *.apk *.msi *.cab
  *.tar.gz *.tar.xz *.tar.bz2 *.tar.lzma *.tar.Z *.tar.sz *.lzma *.ttf *.otf *.pak *.woff *.woff2 *.eot *.webp
  *.vsix *.rmeta *.rlib *.parquet *.svg
  .egg-info/ .venv/ node_modules/ __pycache__/ .next/ .nuxt/ .cache/ .sass-cache/ .gradle/
  .orvanteel/ .orvanteel/** **/.orvanteel/** .DS_Store .ipynb_checkpoints/ .pytest_cache/ .mypy_cache/ .tox/
  .bzr/ .lock-wscript/ .Python/ .jupyter/ .history/ .yarn/ .yarn-cache/ .eslintcache/ .parcel-cache/
  .cache-loader/ .nyc_output/ .node_repl_history/ .pnp.js .pnp/
  **/.env **/.env.* **/credentials.json **/credentials.*.json **/secret.json **/secrets.json
  **/*.key **/*.pem **/*.pfx **/*.p12 **/*.crt **/*.cer **/id_rsa **/id_dsa **/.ssh/id_* **/.cursor/mcp.json
`
  .trim()
  .split(/\s+/);

export interface IgnoreMatcher {
  isIgnored(relativePath: string, isFolder: boolean): boolean;
}

/**
 * Judges single paths by the built-in patterns and the .gitignore in the root, as they are now. What lies in an
 * ignored folder is not ignored by itself: see `ignoringFolders`. Fails when the .gitignore can't be read.
 */
export async function createIgnoreMatcher(root: string): Promise<IgnoreMatcher> {
  const own = new PatternList((await loadGitignore(root)).map(compilePattern));
  return {
    isIgnored(path, isFolder) {
      const plainPath = path.replaceAll('\\', '/').replace(/^(\.\/|\/)/, '');
      if (isAlwaysIgnored(plainPath, isFolder)) return true;
      return own.lastMatch(plainPath, isFolder)?.negated === false;
    },
  };
}

/** By the built-in patterns alone. Takes a path relative to the root, with "/" between the names. */
export function isAlwaysIgnored(path: string, isFolder: boolean): boolean {
  return builtIn.lastMatch(path, isFolder) !== undefined;
}

/** Tells whether a file is ignored, by itself or for a folder that it lies in. Takes paths relative to the root,
 *  with "/" between the names, and remembers what it found out about folders. */
export function ignoringFolders(ignore: IgnoreMatcher): (relativePath: string) => boolean {
  const ignoredByFolder = new Map<string, boolean>([['', false]]);
  const isInIgnoredFolder = (path: string): boolean => {
    const folder = path.slice(0, Math.max(path.lastIndexOf('/'), 0));
    let ignored = ignoredByFolder.get(folder);
    if (ignored === undefined) {
      ignored = isInIgnoredFolder(folder) || ignore.isIgnored(folder, true);
      ignoredByFolder.set(folder, ignored);
    }
    return ignored;
  };
  return path => isInIgnoredFolder(path) || ignore.isIgnored(path, false);
}

async function loadGitignore(root: string): Promise<string[]> {
  let text;
  try {
    text = await readText(join(root, '.gitignore'));
  } catch (error) {
    if (isMissingFileError(error)) return [];
    throw error;
  }
  return text
    .split('\n')
    .map(line => line.trim())
    .filter(line => line && !line.startsWith('#'));
}

interface Pattern {
  negated: boolean;
  folderOnly: boolean;
  /** From the root on; else it may begin at any folder. */
  anchored: boolean;
  /** Without the signs at its ends that the other fields stand for. */
  body: string;
}

/** There are no braces: those signs stand for themselves. */
function compilePattern(line: string): Pattern {
  let body = line.trim();
  const negated = body.startsWith('!');
  // The backslash keeps "#" and "!" from being more than the first sign of a name.
  if (negated || /^\\[#!]/.test(body)) body = body.slice(1);
  let anchored = body.startsWith('/');
  if (anchored) body = body.slice(1);
  const folderOnly = body.endsWith('/');
  if (folderOnly) body = body.slice(0, -1);
  if (body.startsWith('**/')) {
    body = body.slice(3);
    anchored = false;
  } else if (body.includes('/')) anchored = true;
  return { negated, folderOnly, anchored, body };
}

/** Patterns of which the last that matches counts. */
class PatternList {
  /** Plain names and "*.ending", which most patterns are, need no search. Those for folders end in "/". */
  readonly #orderByName = new Map<string, number>();
  readonly #others: { order: number; matches: (path: string) => boolean; folderOnly: boolean }[] = [];
  readonly #patterns: Pattern[];

  constructor(patterns: Pattern[]) {
    this.#patterns = patterns;
    for (const [order, { body, anchored, folderOnly }] of patterns.entries()) {
      if (!body) continue;
      if (!anchored && /^(\*\.)?[^*?/[]+$/.test(body)) {
        this.#orderByName.set(folderOnly ? `${body}/` : body, order);
      } else {
        this.#others.push({ order, matches: pathMatcher(body, anchored), folderOnly });
      }
    }
  }

  lastMatch(path: string, isFolder: boolean): Pattern | undefined {
    const name = path.slice(path.lastIndexOf('/') + 1);
    let last = this.#orderOfName(name, isFolder);
    for (let dot = name.indexOf('.'); dot >= 0; dot = name.indexOf('.', dot + 1)) {
      last = Math.max(last, this.#orderOfName(`*${name.slice(dot)}`, isFolder));
    }
    for (let index = this.#others.length - 1; index >= 0; index--) {
      const { order, matches, folderOnly } = this.#others[index];
      if (order < last) break;
      if ((isFolder || !folderOnly) && matches(path)) return this.#patterns[order];
    }
    return this.#patterns[last];
  }

  #orderOfName(name: string, isFolder: boolean): number {
    const order = this.#orderByName.get(name) ?? -1;
    return isFolder ? Math.max(order, this.#orderByName.get(`${name}/`) ?? -1) : order;
  }
}

/**
 * Wildcards of a project must not be able to stop the application, so nothing here ever goes back: for each sign
 * of the path it keeps which parts of the pattern may come next.
 */
function pathMatcher(body: string, anchored: boolean): (path: string) => boolean {
  // Without a "/" it is for a single name.
  const crossing = anchored || body.includes('/') ? '**' : '*';
  const parts = body
    .match(/\*+|\[[!^]?\]?[^\]/]*\]|[^*]/g)!
    .map(part => (/^\*\*/.test(part) ? crossing : part));
  const isRun = parts.map(part => part.startsWith('*'));
  const choices = parts.map(part => (part.length > 1 && part.startsWith('[') ? choiceOf(part) : undefined));
  const signCount = isRun.filter(run => !run).length;
  const [start] = body.split(/[*?[]/, 1);
  const end = body.slice(Math.max(...['*', '?', ']'].map(sign => body.lastIndexOf(sign))) + 1);

  return path => {
    if (path.length < signCount || !path.endsWith(end) || !path.includes(start)) return false;
    let next = new Uint8Array(parts.length + 1);
    let before = new Uint8Array(parts.length + 1);
    for (let index = 0; index <= path.length; index++) {
      if (index === 0 || (!anchored && path[index - 1] === '/')) next[0] = 1;
      // A run may also be empty.
      for (let part = 0; part < parts.length; part++) if (next[part] && isRun[part]) next[part + 1] = 1;
      if (index === path.length) break;
      [before, next] = [next, before.fill(0)];
      const sign = path[index];
      for (let part = 0; part < parts.length; part++) {
        if (!before[part]) continue;
        if (isRun[part]) {
          if (sign !== '/' || parts[part] === '**') next[part] = 1;
        } else if (choices[part]?.(sign) ?? (parts[part] === sign || (parts[part] === '?' && sign !== '/'))) {
          next[part + 1] = 1;
        }
      }
    }
    return next[parts.length] === 1;
  };
}

/** "[Bb]", "[0-9]" or "[!a]": one sign of several. */
function choiceOf(part: string): (sign: string) => boolean {
  const [, negation, signs] = /^\[([!^]?)(.*)\]$/s.exec(part)!;
  const ranges = signs.match(/.-.|./gs) ?? [];
  return sign =>
    sign !== '/' && ranges.some(range => range[0] <= sign && sign <= range.at(-1)!) === (negation === '');
}

const builtIn = new PatternList(DEFAULT_IGNORE_PATTERNS.map(compilePattern));
