import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { createFile } from '../../storage/files/createFile.ts';
import { getOrvanteelHomeDir } from '../../storage/identity.ts';
import { CommunityCommit, MAX_PACKAGE_BYTES } from '../download/communityCommit.ts';
import { repoOfSource, type CommunityEntry } from './communityEntry.ts';
import { CommunityPluginError } from '../download/communityPluginError.ts';
import { packageFiles } from '../download/packageFiles.ts';

const ARGUMENTS_NOTE =
  '`$ARGUMENTS` and `$1`, `$2` in this file stand for what the user typed after the command.';
const COMMANDS_NOTE = 'Where this file has !`command`, run that command first and use its output there.';

/** What an installed plugin may keep for itself. */
export function communityDataFolder(id: string): string {
  return join(getOrvanteelHomeDir(), 'desktop', 'plugin-data', id);
}

/**
 * Writes exactly the files that the review has seen into the target, where none of them may be yet. The plugin will
 * live in `folder` later, and its texts name that.
 */
export async function downloadCommunityPlugin(
  entry: CommunityEntry,
  target: string,
  folder: string,
): Promise<void> {
  const changed = () => new CommunityPluginError('This plugin changed. Open it again before installing.');
  const repo = repoOfSource(entry.source);
  if (!repo) throw changed();
  await CommunityCommit.open(repo, entry.revision, async commit => {
    const tree = await commit.tree(entry.community.path);
    if (commit.id !== entry.revision || tree?.hash !== entry.tree) throw changed();
    const files = packageFiles(tree.files);
    const contents = await commit.read(files.map(({ sha }) => sha));
    let total = 0;
    for (const { path, sha, mode } of files) {
      const content = contents.get(sha)!;
      const data = /\.md$/i.test(path) ? localBytes(content, entry, path, folder) : content;
      total += data.length;
      if (total > MAX_PACKAGE_BYTES) throw new CommunityPluginError('This plugin is too large.');
      const file = join(target, path);
      await mkdir(dirname(file), { recursive: true });
      if (!(await createFile(file, data, { mode: mode === '100755' ? 0o755 : 0o644 }))) {
        throw new Error(`Cannot write ${file}: there is a file of this name.`);
      }
    }
  });
}

/** The markdown with this computer's paths, and with notes on what is done for the user in other tools. */
function localMarkdown(markdown: string, entry: CommunityEntry, file: string, folder: string): string {
  const item = entry.community.items.find(each => each.file === file);
  const paths = new Map([
    ['PLUGIN_ROOT', folder],
    ['PLUGIN_DATA', communityDataFolder(entry.id)],
    ['PROJECT_DIR', '.'],
  ]);
  if (item) paths.set('SKILL_DIR', join(folder, dirname(file)));
  const text = markdown.replace(
    /\$\{CLAUDE_([A-Z_]+)\}/g,
    (written, name: string) => paths.get(name)?.replaceAll('\\', '/') ?? written,
  );
  if (!item) return text;
  const [top] = /^\uFEFF?(?:---[ \t]*\r?\n(?:[^]*?\n)??---[ \t]*(?:\r?\n|$))?/.exec(text)!;
  const body = text.slice(top.length);
  const takesArguments = body.includes('$ARGUMENTS') || (item.command && /\$\d(?![\d.,])/.test(body));
  const runsCommands = /(^|\s)!`[^`\n]+`|^```!/m.test(body);
  const notes = [takesArguments && ARGUMENTS_NOTE, runsCommands && COMMANDS_NOTE].filter(Boolean);
  return notes.length > 0 ? `${top}\n> ${notes.join(' ')}\n\n${body}` : text;
}

/** A file with nothing to change stays as it is, whatever its encoding. */
function localBytes(content: Buffer, entry: CommunityEntry, file: string, folder: string): Buffer {
  const markdown = content.toString();
  const text = localMarkdown(markdown, entry, file, folder);
  return text === markdown ? content : Buffer.from(text);
}
