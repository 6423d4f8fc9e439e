import { basename, join } from 'node:path';
import type { Off } from '../../protocol/values/off.ts';
import type { ProjectMcpServer } from '../../protocol/settings/settingsRequests.ts';
import { writeRenewableJson } from '../storage/files/atomicWrites.ts';
import { createFolder } from '../storage/files/folders.ts';
import { getOrvanteelHomeDir, hashText, resolveWorkspaceIdentity } from '../storage/identity.ts';
import { readJsonFile } from '../storage/files/jsonFile.ts';
import { changeInOrder } from '../storage/files/processOrder.ts';
import { isSecretName } from './hiddenSecrets.ts';
import type { ApprovalForm } from './mcpManager.ts';
import {
  normalizeServerConfig,
  sortedConfig,
  type McpConfigSource,
  type ServerConfig,
} from './serverConfig.ts';

/** Servers that the user doesn't want started; asked again after the next start of the application. */
const declined = new Set<string>();
const openQuestions = new Set<{ keys: string[]; withdrawal: AbortController }>();
const decisionListeners = new Set<() => void>();
/** Whoever may have such a server running. */
const withdrawalListeners = new Set<(name: string, server: ServerConfig) => void>();

/**
 * A project's file comes with its repository, and may have been changed by a pull or by the agent. So each of its
 * servers is approved once, exactly as it stands there; what isn't approved counts as absent, and the user's server of
 * the same name stays in force.
 */
export async function withoutUnapproved(
  source: McpConfigSource,
  projectRoot: string,
): Promise<McpConfigSource> {
  const names = Object.keys(source.config);
  if (names.length === 0) return source;
  const [project, approved] = await Promise.all([projectKeyOf(projectRoot), readApproved('load')]);
  const config = Object.fromEntries(
    Object.entries(source.config).filter(([name, entry]) => {
      const server = normalizeServerConfig(entry);
      return server && approved.has(approvalKey(project, name, server));
    }),
  );
  return { ...source, config };
}

/** All servers of the project's own file, with what the user has decided. */
export async function listProjectServers(
  source: McpConfigSource,
  projectRoot: string,
): Promise<ProjectMcpServer[]> {
  const [project, approved] = await Promise.all([projectKeyOf(projectRoot), readApproved('load')]);
  return Object.entries(source.config).flatMap(([name, entry]) => {
    const server = normalizeServerConfig(entry);
    if (!server) return [];
    const id = approvalKey(project, name, server);
    return { id, name, summary: describe(server), approved: approved.has(id) };
  });
}

/** Lets one of them start from now on, or ends it and has the next conversation ask. Answers its name. */
export async function decideProjectServer(
  source: McpConfigSource,
  projectRoot: string,
  id: unknown,
  isApproved: boolean,
): Promise<string> {
  const project = await projectKeyOf(projectRoot);
  for (const [name, entry] of Object.entries(source.config)) {
    const server = normalizeServerConfig(entry);
    if (!server || approvalKey(project, name, server) !== id) continue;
    declined.delete(id);
    await changeApproved(approved => {
      if (isApproved) approved.add(id);
      else approved.delete(id);
    });
    withdrawQuestions([id]);
    if (!isApproved) for (const listener of withdrawalListeners) listener(name, server);
    return name;
  }
  // The user has decided about the command that was shown, and no other.
  throw new Error('The MCP configuration changed. Refresh Settings and try again.');
}

/** Hears of every decision, wherever the user makes it. */
export function onProjectServerDecided(listener: () => void): Off {
  decisionListeners.add(listener);
  return () => void decisionListeners.delete(listener);
}

/** Hears of servers that may not run any more. */
export function onWithdrawnServer(listener: (name: string, server: ServerConfig) => void): Off {
  withdrawalListeners.add(listener);
  return () => void withdrawalListeners.delete(listener);
}

/**
 * Asks once for all servers that need it, in every conversation that waits for them: the first answer withdraws the
 * other questions. `ask` answers undefined when nobody could decide.
 */
export async function askToApprove(
  source: McpConfigSource,
  projectRoot: string,
  isEnabled: (name: string) => boolean,
  ask: (form: ApprovalForm, withdrawn: AbortSignal) => Promise<boolean | undefined>,
): Promise<void> {
  const project = await projectKeyOf(projectRoot);
  for (;;) {
    const approved = await readApproved('load');
    const undecided = Object.entries(source.config).flatMap(([name, entry]) => {
      const server = isEnabled(name) && normalizeServerConfig(entry);
      const key = server && approvalKey(project, name, server);
      return key && !approved.has(key) && !declined.has(key)
        ? [{ key, line: `${visible(name)}: ${describe(server)}` }]
        : [];
    });
    if (undecided.length === 0) return;
    const keys = undecided.map(({ key }) => key);
    const form = {
      product: basename(project) || project,
      tool: 'MCP servers',
      question: "Start this project's MCP servers?",
      message: undecided.map(({ line }) => line).join('\n'),
      labels: ['Start', 'Not now'],
    };
    const question = { keys, withdrawal: new AbortController() };
    openQuestions.add(question);
    const answer = await ask(form, question.withdrawal.signal).finally(() => openQuestions.delete(question));
    // Some of them were decided about elsewhere.
    if (question.withdrawal.signal.aborted) continue;
    if (answer) await changeApproved(approved => keys.forEach(key => approved.add(key)));
    else if (answer === false) for (const key of keys) declined.add(key);
    if (answer !== undefined) withdrawQuestions(keys);
    return;
  }
}

function withdrawQuestions(decided: string[]) {
  for (const { keys, withdrawal } of openQuestions)
    if (keys.some(key => decided.includes(key))) withdrawal.abort();
}

async function projectKeyOf(projectRoot: string) {
  return (await resolveWorkspaceIdentity(projectRoot)).workspaceRoot;
}

function approvalKey(project: string, name: string, server: ServerConfig) {
  return hashText(JSON.stringify([project, name, sortedConfig(server)]));
}

/** Signs that turn the direction of writing, or that can't be seen, would show another command than the one that runs. */
function visible(text: string) {
  return text.replace(
    /[\p{Cc}\p{Cf}\p{Default_Ignorable_Code_Point}\p{Zl}\p{Zp}]/gu,
    sign => `\\u${sign.codePointAt(0)!.toString(16).padStart(4, '0')}`,
  );
}

function describe(server: ServerConfig) {
  if ('url' in server) return visible(server.url);
  // In quotes where one couldn't tell otherwise where an argument ends.
  const quoted = (word: string) => (/^[\w@%+=:,./~-]+$/.test(word) ? word : JSON.stringify(word));
  const words = [server.command, ...server.args].map(quoted);
  const variables = Object.entries(server.env ?? {}).map(([name, value]) =>
    isSecret(name, value) ? quoted(name) : `${quoted(name)}=${quoted(value)}`,
  );
  return visible(`${words.join(' ')}${variables.length ? ` (sets ${variables.join(', ')})` : ''}`);
}

/** A variable can decide what runs as much as the command does, and nobody knows all that do. So only what can be nothing
 *  but a key is left out: not a path, nor words. */
const isSecret = (name: string, value: string) =>
  isSecretName(name) && !/askpass/i.test(name) && /^[\w+=:-][\w+/=.:-]*$/.test(value);

const approvalsPath = () => join(getOrvanteelHomeDir(), 'desktop', 'mcp-approvals.json');

async function readApproved(purpose: 'load' | 'change'): Promise<Set<unknown>> {
  const keys = await readJsonFile(
    approvalsPath(),
    purpose,
    '[MCP] Cannot read the approved project servers:',
  );
  return new Set(Array.isArray(keys) ? keys : []);
}

function changeApproved(change: (approved: Set<unknown>) => void): Promise<void> {
  return changeInOrder(approvalsPath(), async () => {
    const approved = await readApproved('change');
    await createFolder(join(getOrvanteelHomeDir(), 'desktop'));
    change(approved);
    await writeRenewableJson(approvalsPath(), [...approved]);
    for (const listener of decisionListeners) listener();
  });
}
