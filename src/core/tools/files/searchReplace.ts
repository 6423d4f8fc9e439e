import { isUtf8 } from 'node:buffer';
import { readFile, stat } from 'node:fs/promises';
import { relative } from 'node:path';
import { isOn, trimmedText } from '../../../protocol/values/values.ts';
import { isMissingFileError } from '../../storage/files/fileErrors.ts';
import { inFileOrder } from '../../storage/files/fileOrder.ts';
import { findRealPath } from '../../storage/files/realPath.ts';
import { NO_UTF8, writeFileWithHistory, type FileEditOptions } from './fileChanges.ts';
import { refuseProtectedFile } from '../consent/protectedFiles.ts';
import { knowsFile, noteChange } from './seenFiles.ts';
import { findToolPath, isOutsideWorkspace } from '../toolPaths.ts';

const MAX_SEARCH_REPLACE_FILE_SIZE_BYTES = 10 * 1024 * 1024;
const LINE_END = /\r?\n/g;

/** The tool "search_replace". Fails without touching the file when the text can't be replaced. */
export async function searchReplaceHandler(
  args: any,
  workspaceRoot: string,
  { onFileEdit, sessionId }: FileEditOptions,
) {
  const replaceIn = prepareSearchReplace(args);
  const path = await findToolPath(workspaceRoot, trimmedText(args.file_path)).catch(explainMissing);
  const filePath = relative(workspaceRoot, path);
  const refusal = new Error('file_path must be inside the workspace');
  if (!filePath || isOutsideWorkspace(workspaceRoot, path)) throw refusal;
  const place = await refuseProtectedFile(path, workspaceRoot);
  // Through a link.
  if (isOutsideWorkspace(await findRealPath(workspaceRoot), place)) throw refusal;
  const { record, ...result } = await inFileOrder(place, async () => {
    // Fails before the file is touched.
    let replaced = replaceIn(await readBytes(place).catch(explainMissing));
    let isKnown = false;
    const textFor = (present: Buffer | null) => {
      isKnown = knowsFile(sessionId, place);
      // Another program may have written to it since.
      if (present) replaced = replaceIn(present);
      return replaced.newContent;
    };
    const record = await writeFileWithHistory(path, place, textFor, workspaceRoot);
    // The edit itself shows the agent nothing of the rest.
    await noteChange(sessionId, place, isKnown ? record.afterText : null);
    return { success: true, file_path: filePath, replacements: replaced.replacements, record };
  });
  onFileEdit?.(record);
  return result;
}

/** Fails for arguments that can't be meant. What it answers fails for a file in which the text can't be replaced. */
function prepareSearchReplace(args: any) {
  const { file_path, old_string, new_string, replace_all } = Object(args);
  if (!trimmedText(file_path)) throw new Error('file_path is required');
  if (typeof old_string !== 'string') throw new Error('old_string must be a string');
  if (typeof new_string !== 'string') throw new Error('new_string must be a string');
  if (!old_string) throw new Error('old_string cannot be empty');
  if (hasNumberedLines(old_string) || hasNumberedLines(new_string)) {
    throw new Error('old_string/new_string must not include line numbers (e.g. "12 |")');
  }
  return (bytes: Buffer) => {
    // Decoding would replace what is not UTF-8, and writing the text back would lose it.
    if (!isUtf8(bytes)) throw new Error(`file_path ${NO_UTF8}`);
    const replaced = replaceText(bytes.toString('utf8'), old_string, new_string);
    if (replaced.replacements === 0) throw new Error('old_string does not match the file content');
    if (replaced.replacements > 1 && !isOn(replace_all)) {
      throw new Error('old_string matches multiple locations; add more context or set replace_all');
    }
    return replaced;
  };
}

/**
 * Nobody sees how a line ends, so every line break matches any other. New text ends its lines as the replaced text did,
 * or as the line around it: a file may hold both kinds, and all others have to stay.
 */
function replaceText(text: string, searched: string, replacement: string) {
  const lineEnds = text.match(LINE_END) ?? [];
  const [first = '', ...others] = text.replace(LINE_END, '\n').split(searched.replace(LINE_END, '\n'));
  const searchedLineEnds = searched.match(LINE_END)?.length ?? 0;
  let passed = 0;
  const withLineEnds = (unchanged: string) => unchanged.replace(/\n/g, () => lineEnds[passed++]!);
  const parts = [withLineEnds(first)];
  for (const unchanged of others) {
    const lineEnd = lineEnds[passed] ?? lineEnds[passed - 1] ?? '\n';
    passed += searchedLineEnds;
    parts.push(
      replacement.replace(LINE_END, () => lineEnd),
      withLineEnds(unchanged),
    );
  }
  return { newContent: parts.join(''), replacements: others.length };
}

async function readBytes(path: string): Promise<Buffer> {
  const found = await stat(path);
  if (found.size > MAX_SEARCH_REPLACE_FILE_SIZE_BYTES) {
    throw new Error(
      `file_path is too large for search_replace (${formatFileSize(found.size)}). Maximum supported size is 10 MB.`,
    );
  }
  // Reading from a pipe would wait for whoever writes to it.
  if (!found.isFile() && !found.isDirectory()) throw new Error('file_path is not a regular file');
  return readFile(path);
}

function explainMissing(error: unknown): never {
  throw isMissingFileError(error) ? new Error('file_path does not exist') : error;
}

function formatFileSize(bytes: number) {
  return `${(bytes / 1024 / 1024).toFixed(1).replace(/\.0$/, '')} MB`;
}

/** Copied from what "read_file" answers. */
function hasNumberedLines(text: string) {
  return text.split(/\r?\n/).some(line => /^\s*\d+\s*\|/.test(line));
}
