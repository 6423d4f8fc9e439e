import { isObject } from '../../protocol/values.ts';
import type { Services } from '../services.ts';
import type { Requests } from './requests.ts';

/** Runs of conversations and side chats, and what they ask the user. */
export function answerRunRequests(
  requests: Requests,
  { engine, approvals, sideChats, completedTurns }: Services,
) {
  requests.answer({
    'desktop:cancel-run': sessionId => engine.cancelDesktopRun(sessionId),
    'desktop:restore-runs': () => {
      completedTurns.onListening();
      engine.restoreRuns();
    },
    'desktop:cancel-chat-mcp-auth': approvalId => engine.cancelChatMcpAuth(approvalId),
  });

  requests.answerRecords({
    'desktop:start-chat': input => engine.startChat(input),
    'desktop:retry-chat': input => engine.startDetachedChatRun(input, true),
    'desktop:answer-approval': ({ approvalId, approved, approvedForSession }) => {
      approvals.answerApproval(approvalId, Boolean(approved), Boolean(approvedForSession));
      return { ok: true };
    },
    'desktop:answer-question': ({ approvalId, answers }) => {
      approvals.answerQuestion(approvalId, { answers: isObject(answers) ? answers : {} });
      return { ok: true };
    },
  });

  requests.answer(
    {
      'desktop:side-chat-list': parentId => sideChats.list(parentId),
      'desktop:side-chat-load': (parentId, sideChatId) => sideChats.load(parentId, sideChatId),
      'desktop:side-chat-send': (...args: Parameters<typeof sideChats.send>) => sideChats.send(...args),
      'desktop:side-chat-stop': (parentId, sideChatId) => sideChats.stop(parentId, sideChatId),
      'desktop:side-chat-delete': (parentId, sideChatId) => sideChats.delete(parentId, sideChatId),
    },
    'Invalid side chat.',
  );
}
