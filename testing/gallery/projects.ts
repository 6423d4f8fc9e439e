/*
 * Makes projects with conversations for lists that show them, one set with the states that look
 * different and one that is merely large. Both sets are functions built from the same two helpers,
 * so the times are counted back from the moment of the call and ages such as "two hours ago" stay
 * right however long the gallery runs.
 */
import type { RepositoryGroup } from '../../src/protocol/settings/backend.ts';
import type { DesktopSessionSummary } from '../../src/protocol/conversation/conversation.ts';

const HOUR_MS = 3_600_000;

/**
 * The name serves as id and slug too, so it has to differ between projects.
 */
function project(name: string, sessions: DesktopSessionSummary[]): RepositoryGroup {
  const at = new Date().toISOString();
  const workspaceRoot = `/home/me/${name}`;
  return {
    id: name,
    name,
    slug: name,
    workspaceRoot,
    createdAt: at,
    updatedAt: at,
    lastOpenedAt: at,
    sessions,
  };
}

/**
 * Describes an ordinary conversation that has been written in, and lets the fields replace any
 * part of it. All three times are the same, so 0.1 hours ago means six minutes for each of them.
 */
function conversation(
  id: string,
  title: string,
  hoursAgo: number,
  fields: Partial<DesktopSessionSummary> = {},
): DesktopSessionSummary {
  const at = new Date(Date.now() - hoursAgo * HOUR_MS).toISOString();
  return {
    id,
    title,
    workspaceRoot: '',
    projectRoot: '',
    workspaceKind: 'local',
    model: 'auto',
    mode: 'agent',
    yolo: false,
    pinned: false,
    archived: false,
    unread: false,
    empty: false,
    createdAt: at,
    updatedAt: at,
    lastSubmittedAt: at,
    messageCount: 4,
    ...fields,
  };
}

/**
 * The undefined is needed: spread over the defaults, it takes away the time that conversation
 * fills in.
 */
const unsent = { lastSubmittedAt: undefined, messageCount: 0, empty: true };

/**
 * The harbour project holds eight special cases and twelve plain ones, aged from 60 to 390 hours.
 * The project "notes" is there for having no conversations.
 */
export const sampleProjects = () => [
  project('harbour', [
    conversation('retry', 'Retry uploads after a lost connection', 0.1),
    conversation('import', 'Why does the nightly import stop?', 2, { unread: true }),
    conversation('draft', 'New chat', 1, { ...unsent, draft: true, draftPreview: 'Compare both queues' }),
    conversation('blank', 'New chat', 1, unsent),
    conversation('forms', 'Move the settings page to forms, with all fields that the old one had', 26),
    conversation('tree', 'Resume downloads too', 30, { workspaceKind: 'worktree', workspaceName: 'uploads' }),
    conversation('pinned', 'Release notes for 2.4', 50, { pinned: true }),
    conversation('old', 'First steps', 9000, { archived: true }),
    ...Array.from({ length: 12 }, (_, index) =>
      conversation(`more-${index}`, `Look into report ${index + 1}`, 60 + index * 30),
    ),
  ]),
  project('field-notes', [
    conversation('field', 'Sort the notes by place', 5, { unread: true, pinned: true }),
  ]),
  project('notes', []),
  project('a-project-with-quite-a-long-name-for-a-folder', [conversation('long', 'Hello', 3)]),
];

/** 500 conversations in 20 projects. */
export const manyProjects = () =>
  Array.from({ length: 20 }, (_, index) =>
    project(
      `project-${index}`,
      Array.from({ length: 25 }, (_, position) =>
        conversation(`${index}-${position}`, `Conversation ${position} of project ${index}`, position, {
          unread: position % 3 === 0,
          pinned: false,
          workspaceKind: position % 4 === 0 ? 'worktree' : 'local',
        }),
      ),
    ),
  );
