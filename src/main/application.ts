import { join } from 'node:path';
import { setReviewedServerHost } from '../core/mcp/reviewedPackage.ts';
import { configurePluginCatalog } from '../core/plugins/catalog/catalogState.ts';
import { DEFAULT_BACKEND_URL, missingServiceNotice } from '../core/storage/settings/config.ts';
import { useProxyOfEnvironment } from '../core/service/proxy.ts';
import { getOrvanteelHomeDir } from '../core/storage/identity.ts';
import { addOvsearchSearchRoot, setOvsearchInstallation } from '../core/tools/search/ovsearchProgram.ts';
import { limitEarlierOutputs } from '../core/tools/shell/shellTask.ts';
import { protectWindowData } from '../core/tools/consent/protectedFiles.ts';
import type { Platform } from '../platform/platform.ts';
import { makePrivateFolder } from '../platform/browser/privateFolder.ts';
import { holdInstalledFiles } from './installedFiles.ts';
import { Leaving } from './leaving.ts';
import { MainWindow } from './mainWindow.ts';
import { installApplicationMenu, sendToFocusedWindow } from './menu.ts';
import { prepareRestart, Quitting } from './quitting.ts';
import { accountRequests } from './requests/accountRequests.ts';
import { browserRequests } from './requests/browserRequests.ts';
import { conversationRequests } from './requests/conversationRequests.ts';
import { pluginRequests } from './requests/pluginRequests.ts';
import { referenceRequests } from './requests/referenceRequests.ts';
import { answerRequests, joinHandlers } from './requests/requests.ts';
import { runRequests } from './requests/runRequests.ts';
import { terminalRequests } from './requests/terminalRequests.ts';
import { receiveMessages, windowRequests } from './requests/windowRequests.ts';
import { workspaceRequests } from './requests/workspaceRequests.ts';
import { createServices, type Services } from './services.ts';
import { DesktopUpdater } from './updater.ts';

/** Puts everything together and opens the window. The platform is ready. */
export async function startApplication(platform: Platform, shellProblem?: string): Promise<Services> {
  useProxyOfEnvironment();
  const { app, channels, dialogs, system } = platform;
  await makePrivateFolder(getOrvanteelHomeDir()).catch(error => console.warn(error.message));
  const mainWindow = new MainWindow(platform);
  const isQuitting = () => quitting.hasBegun;
  const services = await createServices(platform, mainWindow, isQuitting, shellProblem);
  const leaving = new Leaving(mainWindow);
  const quitting = new Quitting(platform, services, mainWindow, leaving);
  void services.serverProcesses.endLeftovers();
  const updater = new DesktopUpdater(platform, () => prepareRestart(dialogs, services, leaving));

  app.onSecondInstance(() => mainWindow.show());

  const hasOwnProfile = process.env.ORVANTEEL_DESKTOP_ALLOW_MULTI === '1';
  // Each of several that run side by side looks after its own commands.
  if (!hasOwnProfile) void limitEarlierOutputs();
  configurePluginCatalog({
    packaged: app.packaged,
    // Applications that run side by side would change each other's copies.
    ...(!hasOwnProfile && { cacheFolder: join(app.userDataDir, 'plugin-catalog') }),
    siblingFolder: join(app.appDir, '..', 'orvanteel-plugins'),
    activated: () => mainWindow.push('desktop:plugin-catalog-changed'),
  });

  const problem = missingServiceNotice(DEFAULT_BACKEND_URL);
  if (problem) services.authNotices.show(problem);

  // Every channel has its handler before any page can call it.
  receiveMessages(channels, services, mainWindow);
  answerRequests(
    channels,
    mainWindow,
    joinHandlers(
      windowRequests(services, platform, mainWindow, updater, leaving),
      accountRequests(services, platform, mainWindow),
      conversationRequests(services, dialogs, mainWindow),
      runRequests(services),
      workspaceRequests(services, system),
      terminalRequests(services),
      referenceRequests(services, platform),
      pluginRequests(services),
      browserRequests(services),
    ),
  );

  protectWindowData(app.userDataDir, ...app.profileDirs);
  setOvsearchInstallation(app);
  setReviewedServerHost(app);
  addOvsearchSearchRoot(app.appDir);
  installApplicationMenu(
    platform,
    (kind, action) =>
      sendToFocusedWindow(
        platform,
        kind === 'pane' ? 'desktop:pane-shortcut' : 'desktop:menu-action',
        action,
      ),
    () => void updater.check(true).catch(error => console.error('The update could not be installed:', error)),
  );
  updater.start().catch(error => console.error('The updater could not start:', error));

  // The keyring takes a moment to answer, and the window will ask for the sign-in first.
  void services.signIn.getStoredAccessToken(DEFAULT_BACKEND_URL);
  const openWindow = () => mainWindow.open(services).catch((error: Error) => app.tellStartFailure(error));
  await openWindow();
  if (app.packaged) void holdInstalledFiles(platform);
  app.onActivate(() => {
    if (!mainWindow.current) void openWindow();
  });
  return services;
}
