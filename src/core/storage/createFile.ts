import { open, rm } from 'node:fs/promises';

/** Writes a new file. Answers false, and changes nothing, when the name is taken. */
export async function createFile(path: string, data: string | Uint8Array, mode?: number): Promise<boolean> {
  const file = await open(path, 'wx', mode).catch(error => {
    if (error.code === 'EEXIST') return null;
    throw error;
  });
  if (!file) return false;
  try {
    await file.writeFile(data);
  } catch (error) {
    await rm(path, { force: true }).catch(() => {});
    throw error;
  } finally {
    await file.close();
  }
  return true;
}
