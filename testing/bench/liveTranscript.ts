/*
 * Measures, without a browser, what the rows of a long conversation cost: a token after a long
 * history, a token within an equally long turn, and making the rows from the messages. The history
 * is made once as the module loads, outside the measured times of the first two, and all three
 * work on it.
 */
import type { ChatEvent } from '../../src/protocol/conversation/chatEvent.ts';
import type { CanonicalMessage } from '../../src/protocol/conversation/messages.ts';
import { historyToRows } from '../../src/page/rows/historyRows.ts';
import { applyChatEvent } from '../../src/page/rows/liveTranscript.ts';
import {
  attachReplyFooters,
  finalRepliesByTurn,
  type FooterCache,
} from '../../src/page/rows/replyFooters.ts';
import { settleConnectCards } from '../../src/page/rows/connectCards.ts';
import type { LiveTranscript } from '../../src/page/rows/types.ts';
import { limit } from '../bench.ts';

/**
 * At four rows each, 1,250 turns make the 5,000 rows that the names below state.
 */
const turnCount = 1250;
const tokenCount = 1000;
const sessionId = 'conversation';

/** Four rows each: what was asked, a command, another one and the reply. */
const messages = Array.from({ length: turnCount }, (_, turn) => turnMessages(turn)).flat();
const rows = historyToRows(messages, sessionId, 'demo');
const replies = finalRepliesByTurn(messages);

limit({
  name: 'a token in a conversation of 5,000 rows',
  aim: 0.5,
  ours: () => {
    // Guards the benchmark's name: if messages came to be grouped into rows differently, the time
    // would belong to another size.
    if (rows.length !== 4 * turnCount) throw new Error(`There are ${rows.length} rows.`);
    // One cache serves all tokens of a run, and the next run begins with an empty one.
    const cache: FooterCache = new WeakMap();
    const running = { lastTurnRunning: true, forkBlocked: true };
    let live: LiveTranscript = { rows: [] };
    const start = performance.now();
    for (let token = 0; token < tokenCount; token++) {
      live = applyChatEvent(live, { type: 'token', sessionId, delta: ' word' }, 'demo');
      // The list is put together anew for each token, so copying 5,000 rows is part of the
      // measured time.
      const shown = settleConnectCards([...rows, ...live.rows], live.rows);
      attachReplyFooters(shown, replies, sessionId, running, cache);
    }
    return (performance.now() - start) / tokenCount;
  },
});

limit({
  name: 'a token in a turn of 5,000 rows',
  aim: 0.5,
  ours: () => {
    const token: ChatEvent = { type: 'token', sessionId, delta: ' word' };
    // The first token is applied before the clock starts, so the measured ones continue a
    // transcript that has already taken one.
    let live = applyChatEvent({ rows }, token, 'demo');
    const start = performance.now();
    for (let count = 0; count < tokenCount; count++) live = applyChatEvent(live, token, 'demo');
    return (performance.now() - start) / tokenCount;
  },
});

limit({
  name: 'make the rows of a history of 5,000',
  aim: 100,
  ours: () => void historyToRows(messages, sessionId, 'demo'),
});

function turnMessages(turn: number): CanonicalMessage[] {
  // Each command is two messages, a call and its result, tied together by an id such as build-7.
  // With the question and the reply that makes six messages a turn, from which four rows are
  // expected.
  const commands = ['build', 'test'].flatMap((name): CanonicalMessage[] => {
    const id = `${name}-${turn}`;
    const call = { name: 'run_terminal_cmd', arguments: JSON.stringify({ command: `make ${name}` }) };
    return [
      { role: 'assistant', toolCalls: [{ id, type: 'function', function: call }] },
      {
        role: 'tool',
        toolCallId: id,
        toolName: call.name,
        text: JSON.stringify({ exitCode: 0, stdout: 'ok' }),
      },
    ];
  });
  const text = `Reply ${turn}. `.repeat(50);
  return [{ role: 'user', text: `Question ${turn}` }, ...commands, { role: 'assistant', text }];
}
