import { useEffect } from 'react';
import { isObject, textOf } from '../../../protocol/values/values.ts';
import { handlePageActions, type PageAction } from '../../kit/requests/pageActions.ts';
import type { AppStore } from '../../state/app/appStore.ts';

type Act = (app: AppStore, message: Record<string, unknown>) => void;

const answerApproval: Act = (app, { id, decision }) => {
  const approvalId = textOf(id);
  if (approvalId && (decision === 'allow' || decision === 'reject')) {
    void app.prompts.answerApprovalById({ approvalId, approved: decision === 'allow' });
  }
};

const approveForSession: Act = (app, { id }) => {
  const approvalId = textOf(id);
  if (approvalId)
    void app.prompts.answerApprovalById({ approvalId, approved: true, approvedForSession: true });
};

const actByType: Record<PageAction['type'], Act> = {
  openFile: (app, message) => {
    const path = textOf(message.path);
    if (path) app.workbench.openFileInWorkbench(path);
  },
  openCommand: (app, message) => {
    const slug = textOf(message.slug);
    if (slug) void app.workbench.openReferenceSourceFile({ kind: 'command', slug });
  },
  openSkill: (app, message) => {
    const id = textOf(message.id);
    if (id) void app.workbench.openReferenceSourceFile({ kind: 'skill', id });
  },
  openSettings: (app, { tab }) => app.panels.openSettings(textOf(tab)),
  refreshCommands: app => void app.selection.refreshSlashCatalog(),
  signIn: app => void app.account.signInFromPage(),
  openBilling: app => void app.account.openDashboardPage('/billing'),
  openPricing: app => void app.account.openDashboardPage('/pricing'),
  terminalCommandResponse: answerApproval,
  mcpToolResponse: answerApproval,
  terminalCommandAllowList: approveForSession,
  mcpToolAllowSession: approveForSession,
};

/** Carries out what composer, transcript and settings have posted to their host. False for what isn't meant for the
 *  shell, such as the messages of the settings screens among themselves. */
export function dispatchHostMessageAction(app: AppStore, message: unknown): boolean {
  if (!isObject(message)) return false;
  const type = textOf(message.type);
  if (!Object.hasOwn(actByType, type)) return false;
  actByType[type as PageAction['type']](app, message);
  return true;
}

/** The page's own parts ask for these directly. The main process sends back what was posted to it, to the same effect. */
export function useHostMessageActions(app: AppStore) {
  useEffect(() => {
    const act = (message: unknown) => void dispatchHostMessageAction(app, message);
    const stops = [handlePageActions(act), app.window.onMessage(act)];
    return () => stops.forEach(stop => stop());
  }, [app]);
}
