import { mkdir, mkdtemp, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { RunningApp } from './driver.ts';

/** A new folder with these files in the application's home, for a project. It goes before another test has the same start. */
export async function projectFolder(app: RunningApp, name: string, files: Record<string, string> = {}) {
  // The application may remember something of a project that another test has had at this place.
  const folder = join(await mkdtemp(join(app.home, 'projects-')), name);
  await mkdir(folder);
  for (const [file, text] of Object.entries(files)) await writeFile(join(folder, file), text);
  return folder;
}

/** Makes a folder with these files and opens it as a project, as the user does. Answers its path. */
export async function openProject(app: RunningApp, name: string, files?: Record<string, string>) {
  const folder = await projectFolder(app, name, files);
  await openFolder(app, folder);
  return folder;
}

export async function openFolder(app: RunningApp, folder: string) {
  await app.within('navigation').click('button', 'Open Folder');
  await app.fill('textbox', 'Path', folder);
  await app.press('Enter');
  await app.click('button', 'Open');
  await app.waitFor('heading', `What should we work on in ${basename(folder)}?`);
}

/** Writes a message into the open conversation and sends it. */
export async function sendMessage(app: RunningApp, text: string) {
  await app.type('textbox', /^Message/, text);
  await app.press('Enter');
}
