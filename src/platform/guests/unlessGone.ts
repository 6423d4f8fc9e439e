import { ConnectionClosedError } from '../connection.ts';

/** For requests whose answer nobody needs. A page, frame or request may go away at any moment, which is no fault;
 *  everything else is reported. */
export function unlessGone(work: Promise<unknown>) {
  work.catch(error => {
    const isGone =
      error instanceof ConnectionClosedError ||
      /target (crashed|closed)|navigated or closed|InterceptionId|not attached to an active|session with given id|context/i.test(
        error.message,
      );
    if (!isGone) console.error('A page of the built-in browser did not obey:', error);
  });
}
