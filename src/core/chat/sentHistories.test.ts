/*
 * Compares the requests built from a cache of earlier turns with a plain JSON.stringify of the
 * same conversation, and makes sure that the cache holds no pictures. The first test takes one
 * SentHistories through a row of changing conversations, so the order of its steps matters: each
 * meets what the steps before it have left behind. The second sends a picture, drops its own
 * references and collects the garbage.
 */
import { expect, test } from 'vitest';
import { collectGarbage } from '../../../testing/collectGarbage.ts';
import type { CanonicalMessage } from '../../protocol/conversation/messages.ts';
import type { ChatContext } from '../service/chatRequest.ts';
import { sanitizeMessagesForBackend } from './chatContext.ts';
import { SentHistories } from './sentHistories.ts';

const context = { mode: 'agent' } as ChatContext;

test('a request says all of the conversation, whatever has become of it since the last one', () => {
  const histories = new SentHistories();
  const own = { at: 'now' };
  const ask = (text: string): CanonicalMessage => ({ role: 'user', text, localMeta: own });
  const reply = (text: string): CanonicalMessage => ({ role: 'assistant', text, localMeta: own });
  const hidden: CanonicalMessage = { role: 'user', text: 'x', localMeta: { excludeFromBackend: true } };
  // The umlaut and the euro sign take more than one byte and the quotes are escaped, so joining
  // the pieces wrongly would show in the text.
  const [one, two, three] = [ask('Ein Käse, 1 "€"?'), reply('Ja.'), ask('Two')];
  const picture = { ...ask('See'), images: [{ data: 'data:image/png;base64,AA==', mimeType: 'image/png' }] };
  const steps: [string, CanonicalMessage[]][] = [
    ['a', [hidden]],
    ['a', [hidden, one]],
    ['a', [hidden, one, two, three]],
    ['b', [three]],
    // The same turn once more, with a step of it.
    ['a', [hidden, one, two, three, reply('Step')]],
    ['a', [hidden, one, two, { ...three }, reply('Step'), ask('Three')]],
    ['a', [hidden, one, reply('Nein.'), three, reply('Step'), ask('Three')]],
    ['a', [ask('Anew')]],
    ['a', []],
    ['a', [one, two, hidden]],
    ['a', [one, picture, two, three]],
    ['a', [one, { ...picture }, two, three, reply('Step'), ask('Three')]],
  ];
  for (const [id, messages] of steps) {
    // Lists of four are settled first without their last message, so both ways into the cache are
    // compared.
    if (messages.length === 4) histories.prepare(id, messages.slice(0, -1));
    const body = Buffer.from(histories.encode(id, { messages, context, model: 'm' })).toString();
    expect(body).toBe(
      JSON.stringify({ messages: sanitizeMessagesForBackend(messages), context, model: 'm' }),
    );
  }
});

test('pictures that have been sent do not stay in the memory', async () => {
  const histories = new SentHistories();
  const send = () => {
    const images = [{ data: 'data:image/png;base64,AA==', mimeType: 'image/png' }];
    const messages: CanonicalMessage[] = [
      { role: 'user', text: 'See', images },
      { role: 'assistant', text: 'Nice.' },
      { role: 'user', text: 'More' },
    ];
    // The picture is in the first message, so the count to settle is Math.min(2, 0), which is 0,
    // and nothing is stored.
    histories.prepare('a', messages.slice(0, 2));
    histories.encode('a', { messages, context, model: 'm' });
    return new WeakRef(images);
  };
  const images = send();
  await collectGarbage();
  expect(images.deref() === undefined).toBe(true);
  // What has kept them would still be there.
  expect(histories.encode('a', { messages: [], context, model: 'm' }).length).toBeGreaterThan(0);
});
