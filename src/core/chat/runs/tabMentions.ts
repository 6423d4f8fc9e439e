import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { TabMention } from '../../../protocol/conversation/messages.ts';
import { trimmedText } from '../../../protocol/values/values.ts';
import type { IgnoreMatcher } from '../../tools/search/ignore.ts';
import { cutListNote, MAX_LIST_CHARS } from '../../tools/files/listDir.ts';
import type { WorkspaceServices } from '../chatHost.ts';

type Workspace = Pick<WorkspaceServices, 'resolveWorkspacePath' | 'createIgnoreMatcher' | 'listDir'>;

/**
 * Tells the agent of the files and folders attached to a message, not of what is in the files: it reads
 * what it needs. One that can't be found or read is left out; an ignore file that can't be read fails.
 */
export async function expandTabMentions(
  workspace: Workspace,
  text: string,
  mentions: TabMention[],
  workspaceRoot: string,
  stopSignal?: AbortSignal,
): Promise<string> {
  if (!Array.isArray(mentions) || mentions.length === 0) return text;
  const ignore = await workspace.createIgnoreMatcher(workspaceRoot);
  const tags = await Promise.all(
    mentions.map(mention =>
      describeMention(workspace, mention, workspaceRoot, ignore, stopSignal).catch(() => ''),
    ),
  );
  return [text, ...tags.filter(Boolean)].join('\n\n');
}

/** How many lines "<start>-<end>" spans; 0 when it says nothing usable. */
function parseMentionRange(range: string | undefined): number {
  const [, start, end] = /^\s*(\d+)\s*-\s*(\d+)\s*$/.exec(range ?? '') ?? [];
  return start && Number(end) >= Number(start) ? Number(end) - Number(start) + 1 : 0;
}

async function describeMention(
  workspace: Workspace,
  mention: TabMention,
  workspaceRoot: string,
  ignore: IgnoreMatcher,
  stopSignal?: AbortSignal,
) {
  const path = [mention?.fullPath, mention?.fileName].find(name => trimmedText(name));
  if (!path) return '';
  const resolved = await workspace.resolveWorkspacePath(workspaceRoot, path);
  const found = await stat(resolved);
  if (found.isDirectory()) {
    const options = { root: workspaceRoot, ignore, maxChars: MAX_LIST_CHARS };
    const entries = await workspace.listDir(resolved, false, options);
    const lines = [...entries.map(entry => `  ${entry}`), cutListNote(entries)];
    return `<dir_list path="${path}">\n${lines.filter(Boolean).join('\n')}\n</dir_list>`;
  }
  // Reading from a pipe would wait for whoever writes to it.
  if (!found.isFile()) return '';
  const lines = parseMentionRange(mention.range) || (await countLines(resolved, stopSignal));
  return `<file_ref path="${path}">lines:${lines}</file_ref>`;
}

/** The pieces between line breaks: what follows the last one counts even when it is empty. When the turn is stopped, those
 *  up to there will do, as the message keeps its file. */
async function countLines(file: string, stopSignal?: AbortSignal) {
  let lines = 1;
  for await (const chunk of createReadStream(file) as AsyncIterable<Buffer>) {
    for (let at = chunk.indexOf(10); at !== -1; at = chunk.indexOf(10, at + 1)) lines++;
    if (stopSignal?.aborted) break;
  }
  return lines;
}
