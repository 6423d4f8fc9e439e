/*
 * Turns three kinds of browser events into one form of message and hands each to `emit` as it
 * arrives. Objects that the page logged are released in batches, and the function returned ends
 * the listening together with any release still waiting.
 */
import type { Session } from '../browser/connection.ts';
import type { ConsoleMessage, Off } from '../platform.ts';

/** What a page writes to its console, its uncaught errors, and what the browser reports about it. The session has
 *  its Runtime domain enabled. */
export function listenToConsole(session: Session, emit: (message: ConsoleMessage) => void): Off {
  let releasing: NodeJS.Timeout | undefined;
  const offs = [
    session.on('Runtime.consoleAPICalled', event => {
      const place = event.stackTrace?.callFrames[0];
      emit({
        level: levelOf(event.type),
        message: event.args.map(textOf).join(' '),
        source: place?.url || undefined,
        line: place && place.lineNumber + 1,
      });
      // The browser keeps every object that it names to us, until told that nobody needs it.
      if (!event.args.some((arg: { objectId?: string }) => arg.objectId)) return;
      // The first object starts the timer and later ones within that second share it, so a burst
      // of messages costs one release.
      releasing ??= setTimeout(() => {
        releasing = undefined;
        session.send('Runtime.releaseObjectGroup', { objectGroup: 'console' }).catch(() => {});
      }, 1000).unref();
    }),
    session.on('Runtime.exceptionThrown', ({ exceptionDetails: details }) => {
      const description = details.exception && textOf(details.exception);
      emit({
        level: 'error',
        message: description?.startsWith(details.text)
          ? description
          : `${details.text} ${description ?? ''}`.trim(),
        source: details.url || undefined,
        line: details.lineNumber + 1,
      });
    }),
    session.on('Log.entryAdded', ({ entry }) => {
      emit({
        level: entry.level === 'verbose' ? 'debug' : entry.level,
        message: entry.text,
        source: entry.url || undefined,
        line: entry.lineNumber === undefined ? undefined : entry.lineNumber + 1,
      });
    }),
  ];
  // Enabling also sends the entries collected so far, so the listeners must be in place first.
  session.send('Log.enable').catch(() => {});
  return () => {
    clearTimeout(releasing);
    offs.forEach(off => off());
  };
}

function levelOf(type: string): ConsoleMessage['level'] {
  if (type === 'error' || type === 'assert') return 'error';
  if (type === 'warning' || type === 'debug') return type;
  // Covers `log`, `info`, `table` and the remaining kinds.
  return 'info';
}

function textOf(value: {
  type: string;
  value?: unknown;
  description?: string;
  unserializableValue?: string;
}) {
  // Strings appear without quotes. Objects have a description, values such as `NaN` that JSON
  // cannot hold have their own field, and `undefined` has none of these and is spelled out by
  // `String`.
  if (value.type === 'string') return String(value.value);
  return value.description ?? value.unserializableValue ?? String(value.value);
}
