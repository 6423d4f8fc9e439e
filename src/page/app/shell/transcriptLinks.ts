import type { MouseEvent } from 'react';
import { parseResponseFileLink } from '../../../protocol/conversation/responseFileLink.ts';
import { isWebAddress, openExternal } from '../../kit/requests/openExternal.ts';
import type { AppStore } from '../../state/app/appStore.ts';
import { fileList, workspaceRoot } from '../../state/data/selectors.ts';
import { workspaceRelativeLinkPath } from '../../state/data/workspacePaths.ts';

/** Follows the links that the agent has put into its replies, here and in side chats. */
export function handleTranscriptClick(app: AppStore, event: MouseEvent) {
  const { target } = event;
  if (!(target instanceof Element) || !target.closest('.center-pane :is(.prose, a.chat-card-head)')) return;
  // A picture in a link that waits to be asked for.
  if (target.closest('button.missing-picture')) return;
  const href = target.closest('a[href]')?.getAttribute('href');
  if (href === undefined || href === null) {
    const code = target.closest('.side-chat code');
    if (code && !code.closest('pre')) void openNamedFile(app, code.textContent);
    return;
  }
  const isWeb = isWebAddress(href);
  const file = isWeb ? undefined : parseResponseFileLink(href);
  if (!isWeb && !file) return;
  event.preventDefault();
  event.stopPropagation();
  if (file) app.workbench.openFileInWorkbench(file.path, file);
  else void openExternal(href);
}

/** Words set as code may be anything, so only a file that exists is opened. */
async function openNamedFile(app: AppStore, text: string) {
  const file = parseResponseFileLink(text);
  if (!file || !/\.[\w-]+$/.test(file.path)) return;
  const state = app.get();
  const root = workspaceRoot(state);
  const path = workspaceRelativeLinkPath(file.path, root);
  if (!fileList(state).includes(path)) {
    const paths = root ? await app.desktop.listWorkspaceFilePaths(root).catch(() => []) : [];
    const isSameConversation = app.get().currentConversation?.id === state.currentConversation?.id;
    if (!isSameConversation || !paths.includes(path)) return;
  }
  app.workbench.openFileInWorkbench(path, file);
}
