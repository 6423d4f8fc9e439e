import { resolve } from 'node:path';
import { isIgnoredFromAbove, liesInRepository } from '../../tools/search/gitRules.ts';
import { runGit } from '../runGit.ts';

/** What tools download or keep for the next time. Nobody looks for their own files in there. */
const NEVER_OWN = ['node_modules', '.next', '.cache'];
/** Names that many tools give to what they build, and some people to their own folders. Git knows which it is. */
const PERHAPS_OWN = ['dist', 'build', 'coverage'];

export const GENERATED_FOLDERS: readonly string[] = [...NEVER_OWN, ...PERHAPS_OWN];

/** The names of folders that a search leaves out, and how ripgrep leaves out what git ignores. */
export async function findSearchRules(
  workspaceRoot: string,
): Promise<{ leftOut: readonly string[]; options: readonly string[] }> {
  const root = resolve(workspaceRoot);
  if ((await liesInRepository(root)) && !(await isIgnoredFromAbove(root)))
    return { leftOut: NEVER_OWN, options: [] };
  // Its own rules are meant for it also without a repository, though ripgrep then lets them hide files of repositories further
  // down, too, which git would not. Those further up are not: many people keep a few files of their home folder in a repository,
  // and let that ignore all the rest.
  return { leftOut: GENERATED_FOLDERS, options: ['--no-require-git', '--no-ignore-parent'] };
}

/** Those of the folders, given as paths from the root on, that hold what tools have made. */
export async function findGenerated(root: string, folders: readonly string[]): Promise<Set<string>> {
  const nameOf = (folder: string) => folder.slice(folder.lastIndexOf('/') + 1);
  const generated = new Set(folders.filter(folder => GENERATED_FOLDERS.includes(nameOf(folder))));
  const uncertain = [...generated].filter(folder => PERHAPS_OWN.includes(nameOf(folder)));
  if (uncertain.length === 0) return generated;
  // The slash tells that it is a folder, also before there is one. What is tracked is never named in the answer.
  const input = Buffer.from(uncertain.map(folder => `${folder}/\0`).join(''));
  const args = ['check-ignore', '-z', '--stdin'];
  const { code, stdout, stderr, missing } = await runGit(root, args, 'look', { input });
  // With 1 none is ignored; any other failure means that git can't tell.
  if (code > 1 || missing || stderr) return generated;
  const ignored = new Set(stdout.split('\0'));
  for (const folder of uncertain) if (!ignored.has(`${folder}/`)) generated.delete(folder);
  return generated;
}

/** Tells of many changed paths in a folder whether they are generated, and asks git once for all that come together. */
export class GeneratedPaths {
  readonly #root: string;
  readonly #isGenerated = new Map<string, boolean>();
  readonly #unknown = new Set<string>();
  #question: Promise<void> | undefined;

  private constructor(root: string) {
    this.#root = root;
  }

  static async of(root: string): Promise<GeneratedPaths> {
    const paths = new GeneratedPaths(root);
    await paths.#find(GENERATED_FOLDERS);
    return paths;
  }

  /** The names of generated folders that lie, or may come to lie, in the folder itself. */
  get names(): string[] {
    return GENERATED_FOLDERS.filter(name => this.#isGenerated.get(name));
  }

  /** Takes a path from the folder on. */
  has(path: string): boolean | Promise<boolean> {
    const names = path.split('/');
    const folders = names.flatMap((name, index) =>
      GENERATED_FOLDERS.includes(name) ? names.slice(0, index + 1).join('/') : [],
    );
    if (names.some(name => NEVER_OWN.includes(name))) return true;
    if (folders.some(folder => this.#isGenerated.get(folder))) return true;
    const unknown = folders.filter(folder => !this.#isGenerated.has(folder));
    if (unknown.length === 0) return false;
    for (const folder of unknown) this.#unknown.add(folder);
    return (this.#question ??= this.#ask()).then(() => this.has(path));
  }

  async #ask() {
    await new Promise(setImmediate);
    const folders = [...this.#unknown];
    this.#unknown.clear();
    await this.#find(folders);
    this.#question = undefined;
  }

  async #find(folders: readonly string[]) {
    const generated = await findGenerated(this.#root, folders);
    for (const folder of folders) this.#isGenerated.set(folder, generated.has(folder));
  }
}
