import { execFile } from 'node:child_process';

const PATIENCE_MS = 1000;

/**
 * Whether the system's keyring service is there, but holds no keyring. A browser that starts then has the system ask for
 * the password of a "new keyring", and nobody knows what for.
 */
export async function isKeyringMissing(): Promise<boolean> {
  // Without an address the program would start a session bus.
  if (process.platform !== 'linux' || !process.env.DBUS_SESSION_BUS_ADDRESS) return false;
  const question = [
    '--session',
    '--print-reply=literal',
    '--dest=org.freedesktop.secrets',
    '/org/freedesktop/secrets',
    'org.freedesktop.Secret.Service.ReadAlias',
    'string:default',
  ];
  return new Promise(resolve => {
    // Without an answer, the browser may find one.
    execFile('dbus-send', question, { timeout: PATIENCE_MS }, (error, answer) =>
      resolve(!error && answer.trim() === '/'),
    );
  });
}
