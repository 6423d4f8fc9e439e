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
