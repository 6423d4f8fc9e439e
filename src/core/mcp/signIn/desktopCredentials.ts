import { queuedCredential } from '../../storage/credentialQueue.ts';
import { getCredentialStore, type CredentialStore } from '../../storage/credentials.ts';

export type SavedSignIns = Pick<CredentialStore, 'has' | 'read' | 'write' | 'delete' | 'askAgain'>;

/** By its name, why what was written last could not be saved. What is stored there is from before. */
const problemByUnsavedName = new Map<string, string>();

const credentials: SavedSignIns = {
  has: async name => !problemByUnsavedName.has(name) && getCredentialStore().has(name),
  askAgain: () => getCredentialStore().askAgain(),
  read: name => getCredentialStore().read(name),
  write: (name, value) =>
    queuedCredential(name, async () => {
      try {
        await getCredentialStore().write(name, value);
        problemByUnsavedName.delete(name);
      } catch (error) {
        problemByUnsavedName.set(name, (error as Error).message);
        throw error;
      }
    }),
  delete: name => queuedCredential(name, () => getCredentialStore().delete(name)),
};

/** Where MCP servers' secrets are saved. What is written last stays, even when it was quicker than what came before. */
export function desktopCredentials() {
  return credentials;
}

/** With what the user can do about it, where that is known. */
export function unsavedSignIn(name: string): string {
  const problem = problemByUnsavedName.get(name);
  return `The sign-in could not be saved. It lasts until you quit.${problem ? ` ${problem}` : ''}`;
}

/** It counts as none, and its user is told why. */
export function unreadableSignIn(error: unknown): string {
  return `The saved sign-in can't be read. ${(error as Error).message}`;
}
