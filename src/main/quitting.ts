import { setTimeout as sleep } from 'node:timers/promises';
import { allTokensStored, areTokensBeingRenewed } from '../core/storage/credentials/tokenRenewals.ts';
import type { App, Dialogs, Platform } from '../platform/platform.ts';
import type { Leaving } from './leaving.ts';
import type { MainWindow } from './mainWindow.ts';
import type { Services } from './services.ts';

/** A run ends at once, unless it is in the middle of a command. That goes on without us, for minutes perhaps. */
const RUN_PATIENCE_MS = 4000;
/** The old tokens are spent by the time the service answers. Until the end, a new start gets no window, so not for as long
 *  as a request may take. */
const TOKEN_PATIENCE_MS = 15_000;
/** By then the user wonders why the application isn't gone. */
const UNTOLD_CHANGES_MS = 10_000;

/**
 * Lets the application end only when nothing gets lost by it. A request to quit that finds work under way, or a window
 * whose page may still save something, is held: the windows close, that work is ended and waited for, and then we ask to
 * quit ourselves.
 */
export class Quitting {
  readonly #app: App;
  readonly #dialogs: Dialogs;
  readonly #services: Services;
  #state: 'not asked' | 'ending work' | 'work ended' = 'not asked';

  constructor({ app, dialogs }: Platform, services: Services, mainWindow: MainWindow, leaving: Leaving) {
    this.#app = app;
    this.#dialogs = dialogs;
    this.#services = services;
    app.onBeforeQuit(request => {
      // The user may still want to stay, with everything that runs.
      if (
        this.#state === 'not asked' &&
        leaving.asksFirst(request.repeat, { endsAlone: request.isFromSystem })
      )
        return request.cancel();
      for (const notifications of services.chat.state.shellNotifications.values()) notifications.cancel();
      const isDone = mainWindow.page === null && !this.#isWorkUnderWay();
      if (this.#state === 'work ended' || isDone) return this.#endTheRest();
      const isClosed = request.hold();
      if (this.#state === 'not asked') void this.#endWork(isClosed);
    });
  }

  get hasBegun(): boolean {
    return this.#state !== 'not asked';
  }

  async #endWork(isClosed: Promise<void>) {
    this.#state = 'ending work';
    // What its user still writes there would be lost, or go into a turn that is ending.
    await isClosed;
    const { remote, chat, sessions, serverProcesses, changesUnderWay } = this.#services;
    let isPatient = true;
    const patience = sleep(RUN_PATIENCE_MS).then(() => (isPatient = false));
    // What ends may begin something more, as may what the page sent last.
    while (isPatient && this.#isWorkUnderWay()) {
      const ends = [
        remote.closeAll(),
        endRuns(this.#services),
        serverProcesses.endAll(),
        allTokensStored(),
        chat.state.workspaceMutation,
        ...changesUnderWay,
      ];
      await Promise.race([Promise.allSettled(ends), patience]);
    }
    await this.#endChanges();
    const leftRuns = [...chat.state.activeRunTasks.keys()];
    await Promise.allSettled(leftRuns.map(sessionId => sessions.finishSessionTurn(sessionId, 'interrupted')));
    await Promise.allSettled(sessions.sessionTurnStartWrites.values());
    await sessions.writeAll();
    await Promise.race([allTokensStored(), sleep(TOKEN_PATIENCE_MS)]);
    this.#state = 'work ended';
    this.#app.quit();
  }

  /**
   * A commit whose hooks are cut off may leave the user's work in a place that nobody looks at, so only the user may end
   * the wait for it.
   */
  async #endChanges() {
    const { changesUnderWay } = this.#services;
    let isGivenUp = false;
    for (let untold = UNTOLD_CHANGES_MS; changesUnderWay.size > 0 && !isGivenUp; untold *= 6) {
      const ended = Promise.allSettled(changesUnderWay).then(() => false);
      const isSlow = await Promise.race([ended, sleep(untold, true)]);
      if (isSlow) isGivenUp = await Promise.race([ended, this.#asksToGiveUp()]);
    }
  }

  async #asksToGiveUp(): Promise<boolean> {
    const question = this.#dialogs.message({
      type: 'question',
      message: 'Orvanteel is still working on your files',
      detail:
        'It quits as soon as that is done. A download that is cut off is lost, and a commit may leave your files without your latest changes.',
      buttons: ['Wait', 'Quit now'],
      defaultId: 0,
      cancelId: 0,
    });
    return question.then(
      answer => answer === 1,
      error => {
        console.error('Nobody could be asked whether to wait:', error);
        return false;
      },
    );
  }

  #isWorkUnderWay(): boolean {
    const { chat, sessions, remote, sideChats, serverProcesses, changesUnderWay } = this.#services;
    return (
      changesUnderWay.size > 0 ||
      remote.isOpen ||
      chat.state.activeRunTasks.size > 0 ||
      chat.state.workspaceMutationPending ||
      sessions.sessionTurnStartWrites.size > 0 ||
      sessions.isBehind ||
      sideChats.isRunning ||
      serverProcesses.isAnyRunning ||
      areTokensBeingRenewed()
    );
  }

  #endTheRest() {
    const { chat, approvals, terminals, workspaceWatcher, fileSearch, serverProcesses } = this.#services;
    for (const client of chat.state.activeRuns.values()) client.abort();
    chat.state.activeRuns.clear();
    approvals.rejectAll();
    terminals.killAll();
    serverProcesses.killAll();
    workspaceWatcher.closeAll();
    fileSearch.dispose();
  }
}

/** Asks whether the application may restart now for an update, and ends the runs if so. */
export async function prepareRestart(
  dialogs: Dialogs,
  services: Services,
  leaving: Leaving,
): Promise<boolean> {
  const answer = await dialogs.message({
    type: 'question',
    message: 'Restart to update Orvanteel?',
    detail: 'Save any open files first. Running tasks and terminals will stop.',
    buttons: ['Restart and update', 'Cancel'],
    defaultId: 1,
    cancelId: 1,
  });
  if (answer !== 0) return false;
  // With unsaved text the user may still want to stay; then quitting ends the runs.
  if (!leaving.hasUnsavedFiles) await Promise.race([endRuns(services), sleep(RUN_PATIENCE_MS)]);
  return true;
}

/** Resolves when everything that the runs had to write is on disk. */
async function endRuns({ engine, sideChats, chat, sessions }: Services) {
  engine.abortAllRuns();
  await Promise.allSettled([
    sideChats.interruptAll(),
    ...chat.state.activeRunTasks.values(),
    ...sessions.sessionTurnStartWrites.values(),
  ]);
  await sessions.writeAll();
}
