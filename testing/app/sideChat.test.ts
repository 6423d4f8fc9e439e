import { execFileSync } from 'node:child_process';
import { access, readdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { sharedApp } from '../appForTest.ts';
import type { RunningApp } from '../driver.ts';
import { openProject, sendMessage } from '../openProject.ts';
import { failure } from '../service/http.ts';
import { serviceForTest } from '../service/forTests.ts';
import type { Turn } from '../service/turn.ts';

const MESSAGE = /^Message…/;

test('asks beside a running conversation: live reply, consent, questions, stop and edit', async () => {
  const { app, service, project, sideChat } = await openSideChat();

  let finish = () => {};
  const finished = new Promise<void>(resolve => (finish = resolve));
  service.turn(async turn => {
    turn.token('The first half');
    await finished;
    await turn.tool('run_terminal_cmd', { command: 'touch side.txt' });
    await turn.say(' Made it.');
    turn.reply();
  });
  await ask(sideChat, 'Make a file');
  await expect.poll(() => transcript(sideChat)).toMatch(/Make a file[^]*The first half/);
  finish();
  await sideChat.waitFor('button', 'Run');
  await expect(access(join(project, 'side.txt'))).rejects.toThrow();
  await sideChat.click('button', 'Run');
  await expect.poll(() => transcript(sideChat)).toMatch(/The first half[^]*touch side\.txt[^]*Made it\./);
  await access(join(project, 'side.txt'));
  await sideChat.waitFor('button', 'Send message');

  service.turn(async turn => {
    await turn.say('Let me ask.');
    const options = [{ id: 'red', label: 'Red' }];
    const { answers } = await turn.tool('AskQuestions', {
      title: 'Colour',
      questions: [{ id: 'colour', prompt: 'Which colour?', options }],
    });
    await turn.say(`You chose ${answers.colour.selected_labels}.`);
    await untilLeft(turn);
  });
  await ask(sideChat, 'Ask me');
  await sideChat.click('button', /Red/);
  await sideChat.click('button', /^Continue/);
  await expect
    .poll(() => transcript(sideChat))
    .toMatch(/Ask me[^]*Let me ask\.[^]*Which colour\?[^]*You chose Red\./);

  await sideChat.click('button', 'Stop response');
  await sideChat.waitFor('button', 'Send message');
  await expect.poll(() => transcript(sideChat)).toMatch(/You chose Red\.[^]*Stopped/);

  service.turn(turn => turn.reply('Another answer.'));
  await app.evaluate(() => {
    const edits = document.querySelectorAll<HTMLElement>('.side-chat [aria-label="Edit message"]');
    [...edits].at(-1)!.click();
  });
  await sideChat.fill('textbox', /^Edit message/, 'Tell me');
  // What was written there waits while the user looks at another tab.
  await app.click('tab', 'Open file');
  await app.waitForGone('region', 'Side chat');
  await app.click('tab', 'What is this');
  await sideChat.waitFor('textbox', /^Edit message/);
  expect(await sideChat.text('textbox', /^Edit message/)).toBe('Tell me');
  await sideChat.click('textbox', /^Edit message/);
  await app.press('Enter');
  await expect.poll(() => transcript(sideChat)).toMatch(/Made it\.[^]*Tell me[^]*Another answer\./);
  await expect.poll(() => transcript(sideChat)).not.toContain('Ask me');

  // All the while the conversation itself goes on.
  await app.within('main').waitFor('button', 'Stop response');
  expect(await app.within('main').text('log', 'Conversation')).not.toContain('Made it.');
});

test('whoever wrote a message before goes on there when the panel closes after its side chat', async () => {
  const { app, sideChat } = await openSideChat();
  const isInMain = () => app.evaluate(() => document.activeElement!.matches('main .chat-input'));
  await app.within('main').click('textbox', MESSAGE);
  await sideChat.click('textbox', MESSAGE);
  expect(await isInMain()).toBe(false);
  await app.press('Control+w');
  await app.waitForGone('region', 'Side chat');
  await app.click('button', 'Hide panel');
  await expect.poll(isInMain).toBe(true);
});

test('a question that the service refused stands there with its file, and can be tried again', async () => {
  const { app, service, sideChat } = await openSideChat();
  service.turn(failure(400, 'Not today.'));
  await sideChat.type('textbox', MESSAGE, '@README');
  await sideChat.waitFor('option', /README\.md/);
  await app.press('Enter');
  await sideChat.type('textbox', MESSAGE, 'please');
  await app.press('Enter');

  expect(await sideChat.text('alert')).toContain('Not today.');
  expect(await transcript(sideChat)).toMatch(/README\.md[^]*please/);
  expect((await sideChat.text('textbox', MESSAGE)).trim()).toBe('');

  service.turn(turn => turn.reply('Now it works.'));
  await sideChat.click('button', 'Retry');
  await expect.poll(() => transcript(sideChat)).toMatch(/Now it works\./);
  await sideChat.waitForGone('alert');
  const sent = service.requests.filter(({ path }) => path === '/api/chat/stream').at(-1)!.body as any;
  expect(sent.messages.at(-1).text).toMatch(/@README\.md please[^]*<file_ref path="README\.md">/);
});

test('a turn that the service broke off is answered again', async () => {
  const { service, sideChat } = await openSideChat();
  service.turn(async turn => {
    await turn.say('I begin.');
    turn.event('error', { message: 'Too busy.', retryable: true, statusCode: 529 });
  });
  await ask(sideChat, 'Two');
  await sideChat.waitFor('button', 'Retry');
  service.turn(turn => turn.reply('Here you are.'));
  await sideChat.click('button', 'Retry');
  await expect.poll(() => transcript(sideChat)).toMatch(/Two[^]*Here you are\./);
  await expect.poll(async () => (await transcript(sideChat)).split('Two')).toHaveLength(2);
  await expect.poll(async () => (await sideChat.text('textbox', MESSAGE)).trim()).toBe('');
});

test('a plan that was edited is shown and approved as its file says it now', async () => {
  const { app, service, project, sideChat } = await openSideChat();
  service.turn(turn => turn.tool('CreatePlan', { name: 'Sail', plan: '# Sail\n\nHead east.' }));
  await ask(sideChat, 'Plan it');
  await sideChat.waitFor('button', 'Implement');
  const folder = join(project, '.orvanteel/plans');
  const [name] = await readdir(folder);
  await writeFile(join(folder, name!), '# Sail\n\nHead west.');
  await expect.poll(() => transcript(sideChat)).toContain('Head west.');
  expect(await transcript(sideChat)).not.toContain('Head east.');

  // What isn't saved yet, the agent would not read.
  await sideChat.click('button', 'Open');
  await app.click('button', 'Source');
  await app.click('textbox', /plan\.md$/);
  await app.press('Control+End');
  await app.press('!');
  await app.click('tab', 'What is this');
  await sideChat.click('button', 'Implement');
  expect(await sideChat.text('alert')).toBe('Save or discard your changes to the plan first.');
  await app.click('tab', name!);
  await app.click('button', 'Save');
  await app.click('tab', 'What is this');

  service.turn(turn => turn.reply('We sail.'));
  await sideChat.click('button', 'Implement');
  await expect.poll(() => transcript(sideChat)).toMatch(/Head west\.![^]*Plan approved[^]*We sail\./);
  const sent = service.requests.filter(({ path }) => path === '/api/chat/stream').at(-1)!.body as any;
  expect(sent.messages.at(-1).text).toContain('Head west.!');
});

test('what comes back into the side chat leaves the focus with whoever writes elsewhere', async () => {
  const { app, service, sideChat } = await openSideChat();
  service.turn(turn => turn.reply('Low.'));
  await ask(sideChat, 'And the tide');
  await expect.poll(() => transcript(sideChat)).toContain('Low.');
  await sideChat.waitFor('button', 'Send message');
  const write = async (question: number, text: string) => {
    await app.evaluate(index => {
      const edits = document.querySelectorAll<HTMLElement>('.side-chat [aria-label="Edit message"]');
      edits[index]!.click();
    }, question);
    await sideChat.type('textbox', /^Edit message/, text);
  };
  await write(1, '?');
  let finish = () => {};
  const finished = new Promise<void>(resolve => (finish = resolve));
  service.turn(async turn => {
    await finished;
    turn.reply('Another answer.');
  });
  // This takes the other one away.
  await write(0, ' Tell me.');
  await app.press('Enter');
  await sideChat.waitFor('button', 'Stop response');
  await app.within('main').type('textbox', MESSAGE, 'First');
  await app.press('Enter');
  finish();
  await expect.poll(async () => (await sideChat.text('textbox', MESSAGE)).trim()).toBe('And the tide?');
  for (const key of 'Next') await app.press(key);
  expect((await app.within('main').text('textbox', MESSAGE)).trim()).toBe('Next');
});

test('a side chat that comes back with a half-written change leaves the focus to the main composer', async () => {
  const { app, sideChat } = await openSideChat();
  await app.evaluate(() =>
    document.querySelector<HTMLElement>('.side-chat [aria-label="Edit message"]')!.click(),
  );
  await sideChat.type('textbox', /^Edit message/, ' And why?');
  await app.reload();
  await expect.poll(() => sideChat.text('textbox', /^Edit message/)).toContain('And why?');
  for (const key of 'Next') await app.press(key);
  expect((await app.within('main').text('textbox', MESSAGE)).trim()).toBe('Next');
});

test('a page that is loaded anew still asks for consent', async () => {
  const { app, service, sideChat } = await openSideChat();
  service.turn(async turn => {
    const { error } = await turn.tool('run_terminal_cmd', { command: 'touch side.txt' });
    turn.reply(error ? 'As you wish.' : 'Made it.');
  });
  await ask(sideChat, 'Make a file');
  await sideChat.waitFor('button', 'Run');
  await app.evaluate(() => location.reload());
  // The panel opens once the conversation is there, and a moment later it has taken the room of the overview.
  await app.waitFor('button', 'Show overview');
  await openFromOverview(app);
  await sideChat.click('button', 'Skip');
  await expect.poll(() => transcript(sideChat)).toMatch(/Make a file[^]*As you wish\./);
});

test('a side chat that waits for a yes is seen in the sidebar and where one chooses a branch, and isn’t deleted unseen', async () => {
  const { app, service, project, sideChat } = await openSideChat();
  await app.within('main').click('button', 'Stop response');
  await app.within('main').waitForGone('button', 'Stop response');
  const isRunning = () =>
    app.evaluate(() =>
      document.querySelector('.sidebar-row-main[aria-label="Begin"]')?.ariaDescription?.includes('Running'),
    );
  await expect.poll(isRunning).toBe(false);
  service.turn(async turn => {
    await turn.tool('run_terminal_cmd', { command: 'touch side.txt' });
    turn.reply('Made it.');
  });
  await ask(sideChat, 'Make a file');
  await sideChat.waitFor('button', 'Run');
  await expect.poll(isRunning).toBe(true);
  execFileSync('git', ['init', '-q', '-b', 'main'], { cwd: project });
  await app.within('navigation').click('button', 'New Agent');
  await app.waitFor('heading', /^What should we work on/);
  await app.reload();
  await expect.poll(isRunning).toBe(true);
  await app.click('button', /^Work in/);
  await app.waitFor('StaticText', 'Wait for current operations to finish: a side chat of “Begin”.');
  await app.press('Escape');

  await app.evaluate(() => {
    const row = document.querySelector('.sidebar-row-main[aria-label="Begin"]')!;
    row.parentElement!.querySelector<HTMLElement>('[aria-label="Conversation actions"]')!.click();
  });
  await app.click('menuitem', 'Delete permanently');
  await app.within('alertdialog').click('button', /^Delete/);
  await expect.poll(() => app.text('alertdialog')).toContain('The agent still works in a side chat');
  await app.press('Escape');
  await app.waitFor('StaticText', /^“Begin”: The agent still works in a side chat/);
  await app.click('button', 'Begin');
  await openFromOverview(app);
  await sideChat.click('button', 'Skip');
  await expect.poll(isRunning).toBe(false);
});

/** A side chat of a conversation whose agent is still at work. */
async function openSideChat() {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  const project = await openProject(app, 'harbour', { 'README.md': '# Harbour\n' });
  service.turn(async turn => {
    turn.token('Working.');
    await untilLeft(turn);
  });
  await sendMessage(app, 'Begin');
  await expect.poll(() => app.text('log', 'Conversation')).toContain('Working.');

  service.turn(turn => turn.reply('A harbour.'));
  await app.evaluate(() => {
    const { previewSession } = document.querySelector('main')!.dataset;
    const desktop = (globalThis as any).orvanteelDesktop;
    return desktop.sendSideChat(previewSession, 'side-chat', 'What is this?', 'auto', 'agent');
  });
  await openFromOverview(app);
  const sideChat = app.within('region', 'Side chat');
  await expect.poll(() => transcript(sideChat)).toMatch(/What is this\?[^]*A harbour\./);
  return { app, service, project, sideChat };
}

async function openFromOverview(app: RunningApp) {
  await app.waitFor('button', /^(Show|Hide) overview/);
  if ((await app.findAll('button', 'Show overview')).length > 0) await app.click('button', 'Show overview');
  await app.within('complementary', 'Overview').click('button', /^What is this/);
}

type SideChat = ReturnType<RunningApp['within']>;

const transcript = (sideChat: SideChat) => sideChat.text('log', 'Conversation');

async function ask(sideChat: SideChat, text: string) {
  await sideChat.type('textbox', MESSAGE, text);
  await sideChat.click('button', 'Send message');
}

const untilLeft = ({ signal }: Turn) => new Promise(resolve => signal.addEventListener('abort', resolve));
