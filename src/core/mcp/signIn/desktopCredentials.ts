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

const credentials: SavedSignIns = {
  has: name => getCredentialStore().has(name),
  askAgain: () => getCredentialStore().askAgain(),
  read: name => getCredentialStore().read(name),
  write: (name, value) => queuedCredential(name, () => getCredentialStore().write(name, value)),
  delete: name => queuedCredential(name, () => getCredentialStore().delete(name)),
};

/** Where MCP servers' secrets are saved. What is written last stays, even when it was quicker than what came before. */
export function desktopCredentials() {
  return credentials;
}
