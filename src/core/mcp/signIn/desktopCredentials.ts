import { getCredentialStore, type CredentialStore } from '../../storage/credentials.ts';

/** The end of what is being done with each credential, by its name. */
const lastWorkByName = new Map<string, Promise<unknown>>();

/** Runs the work once all earlier work on this credential has ended, however it ended. */
export function queuedCredential<Result>(name: string, work: () => Promise<Result>): Promise<Result> {
  const result = (lastWorkByName.get(name) ?? Promise.resolve()).then(work);
  const end = result.then(
    () => {},
    () => {},
  );
  lastWorkByName.set(name, end);
  void end.then(() => {
    if (lastWorkByName.get(name) === end) lastWorkByName.delete(name);
  });
  return result;
}

export type SavedSignIns = Pick<CredentialStore, 'has' | 'read' | 'write' | 'delete' | 'askAgain'>;

/** By their names: what was written last could not be saved. What is stored there is from before. */
const unsavedNames = new Set<string>();

const credentials: SavedSignIns = {
  has: async name => !unsavedNames.has(name) && getCredentialStore().has(name),
  askAgain: () => getCredentialStore().askAgain(),
  read: name => getCredentialStore().read(name),
  write: (name, value) =>
    queuedCredential(name, async () => {
      try {
        await getCredentialStore().write(name, value);
        unsavedNames.delete(name);
      } catch (error) {
        unsavedNames.add(name);
        throw error;
      }
    }),
  delete: name =>
    queuedCredential(name, async () => {
      unsavedNames.delete(name);
      await getCredentialStore().delete(name);
    }),
};

/** Where MCP servers' secrets are saved. What is written last stays, even when it was quicker than what came before. */
export function desktopCredentials() {
  return credentials;
}

export const SIGN_IN_NOT_SAVED = 'The sign-in could not be saved. It lasts until you quit.';

/** It counts as none, and its user is told why. */
export function unreadableSignIn(error: unknown): string {
  return `The saved sign-in can't be read. ${(error as Error).message}`;
}
