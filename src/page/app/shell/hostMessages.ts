import { useEffect } from 'react';
import { isObject, textOf } from '../../../protocol/values.ts';
import { handlePageActions } from '../../kit/pageActions.ts';
import type { AppStore } from '../../state/appStore.ts';

/** Carries out what composer, transcript and settings have posted to their host. False for what isn't meant for the
 *  shell, such as the messages of the settings screens among themselves. */
export function dispatchHostMessageAction(app: AppStore, message: unknown): boolean {
  if (!isObject(message)) return false;
  const id = textOf(message.id);
  switch (message.type) {
    case 'openFile': {
      const path = textOf(message.path);
      if (path) app.workbench.openFileInWorkbench(path);
      return true;
    }
    case 'openCommand': {
      const slug = textOf(message.slug);
      if (slug) void app.workbench.openReferenceSourceFile({ kind: 'command', slug });
      return true;
    }
    case 'openSkill':
      if (id) void app.workbench.openReferenceSourceFile({ kind: 'skill', id });
      return true;
    case 'openSettings':
      app.panels.openSettings(textOf(message.tab));
      return true;
    case 'refreshFileList':
      void app.selection.refreshWorkspaceFilePaths();
      return true;
    case 'refreshCommands':
      void app.selection.refreshSlashCatalog();
      return true;
    case 'signIn':
      void app.account.signInFromPage();
      return true;
    case 'openBilling':
      void app.account.openDashboardPage('/billing');
      return true;
    case 'openPricing':
      void app.account.openDashboardPage('/pricing');
      return true;
    case 'terminalCommandResponse':
    case 'mcpToolResponse': {
      const { decision } = message;
      if (id && (decision === 'allow' || decision === 'reject')) {
        void app.prompts.answerApprovalById({ approvalId: id, approved: decision === 'allow' });
      }
      return true;
    }
    case 'terminalCommandAllowList':
    case 'mcpToolAllowSession':
      if (id) {
        void app.prompts.answerApprovalById({ approvalId: id, approved: true, approvedForSession: true });
      }
      return true;
    default:
      return false;
  }
}

/** The page's own parts ask for these directly. The main process sends back what was posted to it, to the same effect. */
export function useHostMessageActions(app: AppStore) {
  useEffect(() => {
    const act = (message: unknown) => void dispatchHostMessageAction(app, message);
    const stops = [handlePageActions(act), app.window.onMessage(act)];
    return () => stops.forEach(stop => stop());
  }, [app]);
}
