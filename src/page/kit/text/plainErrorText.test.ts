/*
 * Passes errors worded like those of a failed remote call through invokeErrorMessage and compares
 * the sentence a user gets. The rows cover system codes, broken connections, faults of the
 * language, messages that are shown as they are, and an empty one, which falls back to the text of
 * the caller.
 */
import { expect, test, vi } from 'vitest';
import { invokeErrorMessage } from '../requests/invokeErrorMessage.ts';

const somethingWrong = 'Something went wrong in Orvanteel. Try again, and restart it if this comes back.';

// The apostrophe in "Anna's notes" doesn't end the path: the pattern accepts a closing quote there
// only before " -> '...'" or the end of the line.
test.each([
  ['Error: ENOSPC: no space left on device, write', 'The disk is full. Free some space and try again.'],
  [
    "Error: EACCES: permission denied, open '/home/me/a.txt'",
    'You have no permission for /home/me/a.txt. Change its permissions and try again.',
  ],
  [
    "Error: EEXIST: file already exists, link '/home/me/Anna's notes' -> '/home/me/b'",
    "There is something at /home/me/Anna's notes already. Choose another name.",
  ],
  [
    'Error: fetch failed: getaddrinfo ENOTFOUND mcp.example.com',
    'Could not find the server. Check its address and your connection, and try again.',
  ],
  ['Error: connect ECONNREFUSED 127.0.0.1:1', 'Nothing answers there. Check your connection and try again.'],
  ['TypeError: fetch failed', 'The connection was interrupted. Try again in a moment.'],
  [`SyntaxError: Unexpected token '<', "<html>" is not valid JSON`, somethingWrong],
  ["TypeError: Cannot read properties of undefined (reading 'id')", somethingWrong],
  ['Error: Session not found: abc', 'Session not found: abc'],
  ['GitError: Busy', 'Busy'],
  ['Error: ', 'It failed.'],
])('for %s the window says: %s', (said, shown) => {
  // plainErrorText writes faults of the language to the console, which would clutter the output of
  // the tests.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const error = new Error(`Error invoking remote method 'desktop:load-session': ${said}`);
  expect(invokeErrorMessage(error, 'It failed.')).toBe(shown);
});
