/** Enough to keep the disk busy, and few enough that everybody else can still open files. */
const FILES_AT_ONCE = 32;

/** What the work on each file gives, in their order. However many there are, only some are open at the same time. */
export async function someAtOnce<File, Result>(
  files: File[],
  work: (file: File) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  const waiting = files.entries();
  const workOnNext = async () => {
    for (const [index, file] of waiting) results[index] = await work(file);
  };
  await Promise.all(Array.from({ length: FILES_AT_ONCE }, workOnNext));
  return results;
}
