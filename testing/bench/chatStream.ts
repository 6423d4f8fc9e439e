/*
 * Measures how fast the client reads a long event stream, compared with merely splitting and
 * parsing the same bytes. The stream is built once, before any measurement, and the service sends
 * it raw, so formatting events costs neither side anything. Starting and closing the service lies
 * outside the measured time.
 */
import { BackendClient } from '../../src/core/service/backendClient.ts';
import type { ChatRequest } from '../../src/core/service/chatRequest.ts';
import { compare } from '../bench.ts';
import { startStandInService } from '../service/standInService.ts';
import { formatEvent } from '../service/turn.ts';

const tokenCount = 100_000;
const stream = Buffer.from(
  Array.from({ length: tokenCount }, (_, index) => formatEvent('token', { delta: ` word${index}` })).join(
    '',
  ) + formatEvent('complete', {}),
);

compare({
  name: 'read a stream of 100,000 small events',
  yardstickName: 'splitting and parsing its lines',
  aim: 3,
  rounds: 15,
  ours: async () => {
    const service = await startStandInService();
    service.turn(turn => turn.raw(stream));
    const client = new BackendClient(service.url, service.accessToken);
    let text = '';
    const start = performance.now();
    await client.streamChat({ messages: [] } as unknown as ChatRequest, {
      onToken: words => (text += words),
    });
    const duration = performance.now() - start;
    await service.close();
    // Each delta has one space, at its start, so splitting gives one piece more than there are
    // events: " word0 word1" gives three pieces for two.
    const received = text.split(' ').length - 1;
    if (received !== tokenCount) throw new Error(`Only ${received} of ${tokenCount} events arrived.`);
    return duration;
  },
  yardstick: () => {
    for (const line of stream.toString().split('\n')) {
      if (line.startsWith('data: ')) JSON.parse(line.slice('data: '.length));
    }
  },
});
