import { queuedCredential } from '../../storage/credentials/credentialQueue.ts';
import { getCredentialStore, type CredentialStore } from '../../storage/credentials/credentials.ts';

export type SavedSignIns = Pick<CredentialStore, 'has' | 'read' | 'write' | 'delete' | 'askAgain'>;

/** By its name, what was written last and could not be saved, and why. What is stored there is from before. */
const unsavedByName = new Map<string, { value: unknown; problem: string }>();

const credentials: SavedSignIns = {
  async has(name) {
    if (unsavedByName.has(name)) await saveAgain();
    return !unsavedByName.has(name) && getCredentialStore().has(name);
  },
  askAgain: () => getCredentialStore().askAgain(),
  read: name => getCredentialStore().read(name),
  write: (name, value) => queuedCredential(name, () => writeInTurn(name, value)),
  delete: name =>
    queuedCredential(name, () => {
      unsavedByName.delete(name);
      return getCredentialStore().delete(name);
    }),
};

/** For whoever has the credential's turn already. */
export async function writeInTurn(name: string, value: unknown): Promise<void> {
  try {
    await getCredentialStore().write(name, value);
    unsavedByName.delete(name);
  } catch (error) {
    unsavedByName.set(name, { value, problem: (error as Error).message });
    throw error;
  }
}

/** What is stored does as well as what could not be saved. */
export function keepStored(name: string): void {
  unsavedByName.delete(name);
}

/** Deletes what has been replaced by something that could not be saved. */
export function deleteReplaced(name: string): Promise<void> {
  return queuedCredential(name, () => getCredentialStore().delete(name));
}

/** Everything, as a sign-in may need the details that it was made with. Nobody is asked for a password for this. */
async function saveAgain() {
  if (!(await getCredentialStore().isUnlocked())) return;
  const savings = [...unsavedByName.keys()].map(name =>
    queuedCredential(name, async () => {
      // The user may have signed out meanwhile.
      const unsaved = unsavedByName.get(name);
      if (unsaved) await writeInTurn(name, unsaved.value);
    }),
  );
  await Promise.allSettled(savings);
}

/** Where MCP servers' secrets are saved. What is written last stays, even when it was quicker than what came before. */
export function desktopCredentials() {
  return credentials;
}

/** With what the user can do about it, where that is known. */
export function unsavedSignIn(name: string): string {
  const problem = unsavedByName.get(name)?.problem;
  return `The sign-in could not be saved. It lasts until you quit.${problem ? ` ${problem}` : ''}`;
}

/** It counts as none, and its user is told why. */
export function unreadableSignIn(error: unknown): string {
  return `The saved sign-in can't be read. ${(error as Error).message}`;
}
