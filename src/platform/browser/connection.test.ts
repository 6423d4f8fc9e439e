import { PassThrough } from 'node:stream';
import { expect, test } from 'vitest';
import { Connection, ConnectionClosedError } from './connection.ts';

test('nobody waits for a page that went away before its session was in use', async () => {
  const [output, input] = [new PassThrough(), new PassThrough()];
  const connection = new Connection(output, input);
  output.on('data', text => {
    const { id } = JSON.parse(text.toString().slice(0, -1));
    // Without the session, as Chromium says it.
    const error = { code: -32001, message: 'Session with given id not found.' };
    setImmediate(() => input.write(`${JSON.stringify({ id, error })}\0`));
  });
  const session = connection.session('gone');
  await expect(session.send('Page.enable')).rejects.toThrow(ConnectionClosedError);
  expect(session.ended).toBe(true);
});
