import { rmSync } from 'node:fs';
import { connect, type Socket } from 'node:net';
import { text } from 'node:stream/consumers';
import type { Answer, Request } from './answer.ts';

/** In the folder of the index. By its bare name, since the whole path may be longer than a socket's may be. */
export const SOCKET = 'socket';
/** The server itself takes half of it at most, and a tenth for most searches. */
const SILENCE_LIMIT_MS = 4000;

/** Asks the server whose index lies in the working folder. Null when there is none, or it has no answer yet. */
export async function askServer(request: Request, path = SOCKET): Promise<Answer | null> {
  const socket = await connectToServer(path);
  if (!socket) return null;
  socket.setTimeout(SILENCE_LIMIT_MS, () => {
    // Nobody else shall wait for it. Should it come to itself, it notices and ends.
    rmSync(path, { force: true });
    socket.destroy(new Error('The server does not answer.'));
  });
  socket.end(JSON.stringify(request));
  // An answer that was cut off is no JSON.
  return JSON.parse(await text(socket));
}

function connectToServer(path: string): Promise<Socket | null> {
  return new Promise(resolve => {
    const socket = connect(path);
    socket.once('connect', () => resolve(socket)).once('error', () => resolve(null));
  });
}
