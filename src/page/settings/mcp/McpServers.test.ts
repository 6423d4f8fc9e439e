/*
 * Checks what McpServers shows when answers come late, out of order or after a change of project.
 * It runs against a real store with faked requests, which a test answers by their index in the
 * order they were asked. That order also matches the question numbers that McpServers counts from
 * 1, so answers[0] belongs to question 1 as long as no sign-in is cancelled.
 */
import { expect, test } from 'vitest';
import { Store } from '../../state/store/store.ts';
import type { SettingsOwner } from '../settingsState.ts';
import { McpServers } from './McpServers.ts';

/** Each request waits until the test answers it with the names of the servers that there are. */
async function createServers() {
  const answers: ((...names: string[]) => Promise<void>)[] = [];
  const asked: string[] = [];
  const screen: any = Object.assign(
    new Store(
      {
        workspaceRoot: '/a',
        mcpStatus: [] as unknown[],
        mcpServers: {},
        mcpActivities: [] as unknown[],
        draft: { mcp: { serverEnabled: { old: false, kept: false } } },
      },
      { nextFrame: () => {} },
    ),
    {
      // Takes over the change at once and ignores the options that McpServers passes along.
      edit(change: (draft: any) => any) {
        screen.set({ draft: change(screen.get().draft) });
      },
      request: (type: string) =>
        new Promise(resolve => {
          asked.push(type);
          answers.push(async (...names) => {
            const mcpServers = Object.fromEntries(names.map(name => [name, {}]));
            resolve({ status: names.map(name => ({ name })), mcpServers });
            // Lets the code that awaited the answer run on before the test looks at the result.
            await new Promise(done => setTimeout(done));
          });
        }),
    },
  );
  const servers = new McpServers(screen as unknown as SettingsOwner);
  const shown = () => [Object.keys(screen.get().mcpServers).join(), screen.get().mcpStatus.length];
  await new Promise(done => setTimeout(done));
  return { servers, screen, answers, asked, shown };
}

test('an answer that was overtaken by a later one tells how the servers are, and brings no removed one back', async () => {
  const { servers, screen, answers, shown } = await createServers();
  void servers.refresh();
  void servers.delete('old');
  void servers.refresh();
  await answers[1]!('kept');
  // Question 1 comes after question 2 is shown, so its statuses count, two of them, but its list
  // with 'slow' does not.
  await answers[0]!('slow', 'kept');
  expect(shown()).toEqual(['kept', 2]);
  // A server that is added by that name later isn't off from the start.
  expect(screen.get().draft.mcp.serverEnabled).toEqual({ old: true, kept: false });
  await answers[2]!('kept', 'new');
  expect(shown()).toEqual(['kept,new', 2]);
});

test('a sign-in tells how things are when it ends, whatever was asked meanwhile', async () => {
  const { servers, answers, shown } = await createServers();
  void servers.signIn('docs', 'https://docs.example');
  void servers.refresh();
  await answers[1]!('docs', 'new');
  // The sign-in's answer replaces the statuses, now one, and leaves the two servers that the
  // refresh listed.
  await answers[0]!('docs');
  expect(shown()).toEqual(['docs,new', 1]);
});

test('a server that is removed while its user signs in there takes the sign-in with it, and no other one', async () => {
  const { servers, answers, asked } = await createServers();
  void servers.signIn('docs', 'https://docs.example');
  void servers.delete('old');
  await answers[1]!('docs');
  void servers.delete('docs');
  await answers[2]!();
  // The first request, the sign-in itself, is cut off. Removing 'old' cancels nothing; removing
  // 'docs' does, as its sign-in is still unanswered.
  expect(asked.slice(1)).toEqual(['settings:mcpSave', 'settings:mcpSave', 'settings:mcpSignInCancel']);
});

test('a server that was switched since the question is shown as it is now, the others as they answer', async () => {
  const { servers, screen, answers } = await createServers();
  void servers.refresh();
  // Notes question 1 as the latest before the switch, so answer 1 is outdated for 'docs' but not
  // for 'new'. The next refresh is question 2 and counts for both.
  servers.setEnabled('docs', false);
  const disabled = { name: 'docs', status: 'disabled' };
  screen.set({ mcpStatus: [disabled] });
  await answers[0]!('docs', 'new');
  expect(screen.get().mcpStatus).toEqual([{ name: 'new' }, disabled]);
  void servers.refresh();
  await answers[1]!('docs');
  expect(screen.get().mcpStatus).toEqual([{ name: 'docs' }]);
});

test('answers about another project are dropped, also after coming back', async () => {
  const { servers, screen, answers, shown } = await createServers();
  void servers.refresh();
  void servers.signIn('docs', 'https://docs.example');
  // The wait after each change lets the store react to '/b' before '/a' is back; comparing just
  // the roots at the end would show no difference.
  for (const workspaceRoot of ['/b', '/a']) {
    screen.set({ workspaceRoot });
    await new Promise(done => setTimeout(done));
  }
  await answers[0]!('old');
  await answers[1]!('old');
  expect(shown()).toEqual(['', 0]);
  // Of the sign-in, what is shown here can't know.
  await answers[2]!('docs');
  expect(shown()).toEqual(['docs', 1]);
});
