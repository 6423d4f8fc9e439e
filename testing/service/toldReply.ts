import type { Message } from './contract.ts';
import type { Turn } from './turn.ts';

const summary: Message = { role: 'system', text: 'Sum', meta: { kind: 'conversation_summary' } };

/**
 * Plays a turn that is written down as what the service does, such as "say Look. | call | say Fine. | add Fine. | end":
 * services differ in how they tell their reply.
 *
 * - `say`, `call`: streams words; has the client run a tool, and adds that to the history
 * - `use`: runs a tool of its own, which it tells of with these words; without any, with those that it has streamed
 * - `run`: the same with those that it has streamed, but it doesn't say that it has
 * - `keep`, `tell`: keeps all steps from now on to itself; adds them to the history
 * - `ask`, `add`: adds the question or these words to the history
 * - `replace`, `sum up`: replaces the history by all up to the last tool, or by a summary and the question; the words behind
 *   it, if any, are added as the reply
 * - `close`: replaces the history by the question and these words, with the summary behind them
 * - `end`: completes the turn, and repeats these words
 */
export async function playTurn(turn: Turn, events: string) {
  const question = turn.history.findLast(({ role }) => role === 'user')!;
  // The service needs its reasoning back with the reply.
  const saying = (text: string): Message => ({ role: 'assistant', text, reasoningItems: [{}] });
  const replace = (messages: Message[], text: string, ...behind: Message[]) =>
    turn.event('history_replace', { messages: [...messages, ...(text ? [saying(text)] : []), ...behind] });
  const added: Message[] = [];
  for (const event of events.split(' | ')) {
    const [, verb, text = ''] = /^(sum up|\w+) ?(.*)$/.exec(event)!;
    switch (verb) {
      case 'say':
        turn.token(text);
        break;
      case 'call':
        turn.history.push(...added.splice(0));
        await turn.tool('read_file', { target_file: 'README.md' });
        break;
      case 'use':
        turn.ownTool('web_fetch', { url: 'https://example.com/' }, { status: 200 }, text);
        break;
      case 'run':
        turn.ownTool('web_fetch', { url: 'https://example.com/' }, { status: 200 }, '', { isSaid: false });
        break;
      case 'keep':
        turn.untold = [];
        break;
      case 'tell':
        for (const message of turn.untold ?? []) turn.event('history_append', { message });
        turn.untold = undefined;
        break;
      case 'ask':
        turn.event('history_append', { message: { role: 'user', text: question.text } });
        break;
      case 'add':
        added.push(saying(text));
        turn.event('history_append', { message: saying(text) });
        break;
      case 'replace':
        replace(turn.history, text);
        break;
      case 'sum up':
        replace([summary, question], text);
        break;
      case 'close':
        replace([question], text, summary);
        break;
      case 'end': {
        const figures = { usage: turn.usage(), model: 'auto' };
        turn.event('complete', { full_response: text, parsed: null, ...figures });
        break;
      }
      default:
        throw new Error(`"${event}" is nothing that a service does.`);
    }
  }
}
