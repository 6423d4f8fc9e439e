/** What the dashboard learns of a finished tool call. */
interface RemoteToolSummary {
  action?: string;
  error?: string;
  [field: string]: string | number | boolean | undefined;
}

/** Tells what a tool has done and how much, without its output: that stays on this machine. */
export function summarizeRemoteToolResult(tool: string, args: any, result: any): RemoteToolSummary {
  if (result?.error != null) return { error: result.error };
  const output = Object(result?.result);
  const error = textOf(output.error)?.trim();
  if (error) return { error, action: tool };
  return summarize(tool, Object(args), output);
}

function summarize(tool: string, args: any, output: any): RemoteToolSummary {
  const action = tool;
  switch (tool) {
    case 'read_file': {
      const content = textOf(output.content);
      const lineCount = content ? content.split(/\r?\n/).length : undefined;
      return { action, filePath: trimmed(args.target_file), lineCount };
    }
    case 'list_dir':
      return { action, path: trimmed(args.path) || '.', itemCount: lengthOf(output.files) };
    case 'glob_file_search':
      return {
        action,
        pattern: trimmed(args.glob_pattern),
        targetDirectory: trimmed(args.target_directory),
        fileCount: lengthOf(output.files),
      };
    case 'grep':
      return {
        action,
        pattern: trimmed(args.pattern),
        path: trimmed(args.path) || '.',
        matchCount: trimmed(output.output).split(/\r?\n/).filter(Boolean).length,
        engine: textOf(output.engine),
        rgSource: textOf(output.rg_source),
        appliedLimit: numberOf(output.applied_limit),
        truncated: output.truncated === true,
      };
    case 'write_file':
      return { filePath: trimmed(args.file_path || args.path), action };
    case 'search_replace':
      return {
        filePath: trimmed(args.file_path),
        action,
        replacements: Number(output.replacements) || 0,
      };
    case 'delete_file':
      return { filePath: trimmed(args.target_file), action };
    case 'run_terminal_cmd':
      return {
        action,
        command: trimmed(args.command),
        exitCode: numberOf(output.exitCode),
        timeoutMs: numberOf(args.timeout_ms),
        timedOut: output.timed_out === true,
      };
    case 'await_shell_task':
      return {
        action,
        status: textOf(output.status),
        outputLength: numberOf(output.output_length),
        exitCode: numberOf(output.exit_code),
      };
    default:
      return { action };
  }
}

const trimmed = (value: unknown) => String(value ?? '').trim();
const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined);
const numberOf = (value: unknown) => (typeof value === 'number' ? value : undefined);
const lengthOf = (value: unknown) => (Array.isArray(value) ? value.length : undefined);
