import { expect, test } from 'vitest';
import { ServerSentEvents } from './serverSentEvents.ts';

test.each([['data: xxxxxxxxx'], ['data: xxxxxxxxx\n']])('an event without end is refused: %j', line => {
  const events = new ServerSentEvents(100);
  const bytes = new TextEncoder().encode(line);
  expect(() => {
    for (let count = 0; count < 20; count++) events.read(bytes);
  }).toThrow('too long to be read');
});
