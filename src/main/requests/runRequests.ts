import type { RunRequests } from '../../protocol/bridge/desktopApi.ts';
import { isObject } from '../../protocol/values/values.ts';
import type { Services } from '../services.ts';
import type { HandlersOf } from './requests.ts';

export function runRequests({
  engine,
  approvals,
  sideChats,
  completedTurns,
}: Services): HandlersOf<RunRequests> {
  return {
    cancelRun: sessionId => engine.cancelDesktopRun(sessionId),
    restoreRuns: () => {
      completedTurns.onListening();
      engine.restoreRuns();
      sideChats.retell();
    },
    cancelChatMcpAuth: approvalId => engine.cancelChatMcpAuth(approvalId),

    startChat: input => engine.startChat(input),
    retryChat: input => engine.startDetachedChatRun(input, true),
    answerApproval: ({ approvalId, approved, approvedForSession }) => {
      approvals.answerApproval(approvalId, Boolean(approved), Boolean(approvedForSession));
      return { ok: true };
    },
    answerQuestion: ({ approvalId, answers }) => {
      approvals.answerQuestion(approvalId, { answers: isObject(answers) ? answers : {} });
      return { ok: true };
    },

    listSideChats: parentId => sideChats.list(parentId),
    loadSideChat: (parentId, sideChatId) => sideChats.load(parentId, sideChatId),
    sendSideChat: (parentId, sideChatId, text, model, mode, retry, edit, attachments) =>
      sideChats.send({ parentId, sideChatId, text, model, mode, retry, edit, attachments }),
    stopSideChat: (parentId, sideChatId) => sideChats.stop(parentId, sideChatId),
    deleteSideChat: (parentId, sideChatId) => sideChats.delete(parentId, sideChatId),
  };
}
