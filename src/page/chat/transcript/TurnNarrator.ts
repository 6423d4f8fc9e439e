import { lineOf } from '../../kit/text/lineOf.ts';
import type { AskRow, ReplyRow, TranscriptRow } from '../../rows/types.ts';

/** Who opens a conversation in the middle of a turn that is older has its text in the transcript. */
const JUST_SENT_MS = 3000;

/** Finds what a running turn has to say to somebody who listens instead of looking: each paragraph once it is finished,
 *  each question that waits for an answer, and the end. */
export class TurnNarrator {
  /** Undefined until the rows have been read once. */
  #wasRunning: boolean | undefined;
  /** For each reply of the turn, in their order: the rows get other ids once the turn is over. */
  #readers: ParagraphReader[] = [];
  #turnId: string | undefined;
  readonly #asked = new Set<string>();

  /** Answers what is new since the last time. */
  read(rows: readonly TranscriptRow[], isRunning: boolean, hasFailed = false): string[] {
    const isFirst = this.#wasRunning === undefined;
    const hasEnded = this.#wasRunning === true && !isRunning;
    this.#wasRunning = isRunning;
    if (!isRunning && !hasEnded) return [];

    const askIndex = rows.findLastIndex(({ type }) => type === 'ask');
    const ask = rows[askIndex] as AskRow | undefined;
    const turnId = ask?.turnId ?? ask?.id;
    if (turnId !== this.#turnId) this.#readers = [];
    this.#turnId = turnId;
    const isOld = isFirst && !(Date.now() - Date.parse(ask?.sentAt ?? '') < JUST_SENT_MS);

    const said: string[] = [];
    let count = 0;
    for (let index = askIndex + 1; index < rows.length; index++) {
      const row = rows[index]!;
      if (isReply(row)) {
        const reader = (this.#readers[count++] ??= new ParagraphReader());
        const isComplete = hasEnded || !row.streaming || index < rows.length - 1;
        const paragraphs = reader.read(row.text, isComplete);
        if (!isOld) said.push(...paragraphs);
      } else if (isRunning) {
        const question = openQuestion(row);
        const key = `${turnId} ${row.id ?? index}`;
        if (!question || this.#asked.has(key)) continue;
        this.#asked.add(key);
        said.push(question);
      }
    }
    // A step that begins again says it once more.
    this.#readers.length = count;
    if (hasEnded && !hasFailed) said.push('Response ended.');
    return said;
  }
}

const isReply = (row: TranscriptRow): row is ReplyRow => row.type === 'llm_message' && row.text.trim() !== '';

/** What somebody who doesn't see the card has to know of it. */
function openQuestion(row: TranscriptRow): string | undefined {
  const waiting = (text: string) => `Waiting for approval: ${lineOf(text)}`;
  switch (row.type) {
    case 'plan_question': {
      if (row.submittedAnswers || row.authPhase) return undefined;
      const prompt = row.questions?.[0]?.prompt ?? row.title ?? '';
      return `Question: ${lineOf(prompt)}`;
    }
    case 'terminal_command':
      return row.status === 'pending'
        ? waiting([row.explanation, row.command].filter(Boolean).join(': '))
        : undefined;
    case 'tool_card':
      return row.tool === 'mcp_tool' && row.status === 'pending'
        ? waiting(`MCP ${row.server}:${row.toolName}`)
        : undefined;
    case 'plan_created':
      return row.approvalStatus === 'pending' ? waiting('Plan') : undefined;
    case 'limit_card':
    case 'auth_card':
      return lineOf(row.text);
    case 'ask':
    case 'llm_message':
    case 'summary':
    case 'reasoning':
    case 'plan_stream':
    case 'tool_activity':
    case 'file_edit_progress':
    case 'diff':
    case 'status':
    case 'notice':
      return undefined;
    default:
      // Stored lists may hold anything.
      row satisfies never;
      return undefined;
  }
}

/** Reads a Markdown text that grows at its end, each line once. */
class ParagraphReader {
  #end = 0;
  #text = '';
  #lines: string[] = [];
  /** What ends the code block that is open. */
  #fence = '';
  #codeLines = 0;

  /** Answers the paragraphs that have been finished since the last time, as they are spoken. */
  read(text: string, isComplete: boolean): string[] {
    const paragraphs: string[] = [];
    const endParagraph = () => {
      if (this.#lines.length > 0) paragraphs.push(this.#lines.join('\n'));
      this.#lines = [];
    };
    if (!text.startsWith(this.#text)) {
      // It was written anew.
      this.#end = 0;
      this.#lines = [];
      this.#fence = '';
      this.#codeLines = 0;
    }
    this.#text = text;
    while (this.#end < text.length) {
      const lineEnd = text.indexOf('\n', this.#end);
      if (lineEnd === -1 && !isComplete) break;
      const line = text.slice(this.#end, lineEnd === -1 ? undefined : lineEnd).trim();
      this.#end = lineEnd === -1 ? text.length : lineEnd + 1;
      const [fence = ''] = /^(?:`{3,}|~{3,})/.exec(line) ?? [];
      if (this.#fence) {
        if (!fence.startsWith(this.#fence) || fence !== line) this.#codeLines++;
        else this.#endCode();
      } else if (fence) this.#fence = fence;
      else if (line === '') endParagraph();
      else if (!/^[-|:=\s]+$/.test(line)) this.#lines.push(spokenLine(line));
    }
    if (isComplete) {
      if (this.#fence) this.#endCode();
      endParagraph();
    }
    return paragraphs;
  }

  /** Nobody wants to hear all of it at once. */
  #endCode() {
    this.#lines.push(`Code, ${this.#codeLines} ${this.#codeLines === 1 ? 'line' : 'lines'}.`);
    this.#fence = '';
    this.#codeLines = 0;
  }
}

const MARKUP =
  /(`+)(.+?)\1|!?\[([^\]]*)\]\([^)]*\)|(?<![\p{L}\p{N}])(?:[*_]+|~~)(?=[\p{L}\p{N}"'([`])|(?<=[\p{L}\p{N}"')\].,:;!?`])(?:[*_]+|~~)(?![\p{L}\p{N}])/gu;

/** Without the signs that are only seen as markup. */
function spokenLine(line: string): string {
  const text = line
    .replace(/^(?:>\s*)*(?:#{1,6}\s+)?/, '')
    .replace(MARKUP, (_, _ticks, code?: string, label?: string) => code ?? label ?? '');
  if (!text.startsWith('|')) return text;
  const cells = text.split('|').map(cell => cell.trim());
  return cells.filter(Boolean).join(', ');
}
