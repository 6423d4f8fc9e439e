import { leaveKnownProjects } from '../core/storage/conversations/repositories.ts';
import { createPlatform } from '../platform/index.ts';
import {
  adoptShellEnvironment,
  isStartedInTerminal,
  leaveStartFolder,
  leaveStartersVariables,
  leaveUnusableTemporaryFolders,
} from './shellEnvironment.ts';

// A terminal that was closed takes no more output. Without a listener each report of that would cause the next one.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {});

// What nobody has looked after belongs into the log. It is no reason to end everybody's conversations.
process.on('unhandledRejection', error => console.error('Unexpected failure:', error));

const platform = createPlatform();
const { app } = platform;
app.setName('Orvanteel');
const dataFolder = process.env.ORVANTEEL_DESKTOP_USER_DATA_DIR;
if (dataFolder) app.userDataDir = dataFolder;
await leaveStartFolder();
// First, as the lock may lie there.
leaveUnusableTemporaryFolders();
let shellProblem: string | undefined;
const mayRun = process.env.ORVANTEEL_DESKTOP_ALLOW_MULTI === '1' || (await app.lock());
if (!mayRun) {
  console.log('The window of Orvanteel is open already.');
  app.quit();
} else {
  // The window's browser gets what the user's shell sets up, as does every program after that.
  leaveStartersVariables();
  if (app.packaged && !isStartedInTerminal()) shellProblem = await adoptShellEnvironment(app.scriptMode);
  await leaveKnownProjects().catch(error => console.error('The list of projects could not be read:', error));
}
app.onAllWindowsClosed(() => {
  if (process.platform !== 'darwin') app.quit();
});

// Starts the browser; the application itself is loaded meanwhile. Another instance that holds the lock ends us here.
await app.whenReady();
const { startApplication } = await import('./application.ts');
try {
  await startApplication(platform, shellProblem);
} catch (error) {
  await app.tellStartFailure(error as Error);
  app.quit();
}
process.on('uncaughtException', error => console.error('Unexpected failure:', error));
