/*
 * Answers a grep request with ripgrep, and turns to the JavaScript search only when ripgrep is
 * absent or could not be started and an environment variable allows it. The ignore matcher and the
 * binary are looked up together first; then mistakes in the arguments are answered before anything
 * is searched. Each answer names an engine, also the error that is left when neither search can
 * run.
 */
import { inspectRipgrepBinary, type RipgrepBinary } from '../../ripgrep.ts';
import { answerToMistake, type GrepToolArgs, type GrepToolResult } from './grepOutput.ts';
import { outputFolders } from '../../storage/conversations/toolOutputs.ts';
import { createIgnoreMatcher } from './ignore.ts';
import { runLegacyGrepSearch } from './legacyGrep.ts';
import { executeRipgrepSearch, normalizeRipgrepSearchPaths, RipgrepStartError } from './ripgrepSearch.ts';

const UNAVAILABLE =
  'ripgrep is required for grep. Orvanteel uses bundled ripgrep first and falls back to rg on PATH. ' +
  'Install rg or set ORVANTEEL_ALLOW_LEGACY_GREP_FALLBACK=1 to temporarily allow the legacy JavaScript fallback.';

/** The tool "grep", when the index of the search program can't answer. */
export async function grepHandler(
  input: unknown,
  workspaceRoot: string,
  {
    findRipgrep = inspectRipgrepBinary,
    sessionId,
    stopSignal,
  }: {
    findRipgrep?: () => Promise<RipgrepBinary | null>;
    sessionId?: string;
    stopSignal?: AbortSignal;
  } = {},
): Promise<GrepToolResult> {
  // Object() makes an empty object of null or undefined, so reading pattern can't throw and
  // answerToMistake gets to say that it is missing.
  const args: GrepToolArgs = Object(input);
  const [ignore, ripgrep] = await Promise.all([createIgnoreMatcher(workspaceRoot), findRipgrep()]);
  const engine = { engine: 'ripgrep', ...(ripgrep && { rg_source: ripgrep.source }) } as const;
  const mistake = answerToMistake(args);
  if (mistake) return { ...mistake, ...engine };
  let failure = '';
  if (ripgrep) {
    try {
      const outputs = sessionId ? await outputFolders(workspaceRoot, sessionId) : [];
      const found = await executeRipgrepSearch(
        args,
        workspaceRoot,
        ripgrep.path,
        ignore,
        outputs,
        stopSignal,
      );
      return { ...found, ...engine };
    } catch (error) {
      // Only a failed start may lead to the fallback; any other error goes to the caller instead
      // of being hidden behind a second search.
      if (!(error instanceof RipgrepStartError)) throw error;
      failure = ` Execution failed: ${error.message}`;
    }
  }
  if (shouldAllowLegacyGrepFallback()) {
    // Ripgrep is handed on even after a failed start, since it may still manage to list the files.
    return {
      ...(await runLegacyGrepSearch(args, workspaceRoot, ignore, ripgrep, stopSignal)),
      engine: 'legacy_js',
    };
  }
  return {
    output: '',
    pattern: typeof args.pattern === 'string' ? args.pattern : '',
    path: normalizeRipgrepSearchPaths(args).displayPath,
    error: UNAVAILABLE + failure,
    ...engine,
  };
}

function shouldAllowLegacyGrepFallback(): boolean {
  const value = process.env.ORVANTEEL_ALLOW_LEGACY_GREP_FALLBACK ?? '';
  return ['1', 'true', 'yes', 'on'].includes(value.trim().toLowerCase());
}
