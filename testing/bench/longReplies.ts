/*
 * Finds out which kinds of long replies block the page when they are opened. For each text, the
 * service first answers with it in a new conversation, then an empty conversation takes its place,
 * and only the click that brings the reply back is recorded.
 */
import { limit } from '../bench.ts';
import type { RunningApp } from '../driver.ts';
import { openProject, sendMessage } from '../openProject.ts';
import { longestTask } from './longestTask.ts';
import { withService } from './withApp.ts';

/**
 * The count is rounded down: a part of 3 characters is repeated 33,333 times, which gives 99,999.
 */
const repeated = (part: string) => part.repeat(100_000 / part.length);
/**
 * Runs from 0xa1 to 0xc3f0 and so ends before the surrogates, which begin at 0xd800.
 */
const letters = Array.from({ length: 50_000 }, (_, index) => String.fromCodePoint(0xa1 + index)).join('');

for (const [name, text] of [
  ['paragraphs of one letter', repeated('a\n\n')],
  ['code blocks', repeated('```\na\n```\n')],
  ['tasks', repeated('- [ ] a\n')],
  ['tables of one cell', repeated('|a|\n|-|\n\n')],
  ['words of two directions', repeated('אa1-ב ')],
  ['different letters', letters],
  ['different letters of code', `\`\`\`\n${letters}\n\`\`\``],
] as const) {
  limit({
    name: `open a reply of 100 kB that holds only ${name}: the longest task on the page`,
    unit: 'ms of processor time',
    aim: 1000,
    rounds: 3,
    ours: () => openReply(text),
  });
}

const openReply = (text: string) =>
  withService(async (app, service) => {
    await openProject(app, 'project');
    // The last words mark the end of the text; untilShown waits for them.
    service.turn(turn => turn.reply(`${text}\n\nTheEnd`));
    await sendMessage(app, 'Long one');
    await untilShown(app);
    await app.press('Control+n');
    // The old reply must be gone first, or untilShown would find it and end before the click has
    // shown anything.
    await app.waitUntil(() => !document.querySelector('.reply'));
    return await longestTask(app, async () => {
      await app.evaluate(() => {
        const buttons = [...document.querySelectorAll<HTMLElement>('.sidebar button')];
        buttons.find(({ innerText }) => innerText.startsWith('Long one'))!.click();
      });
      await untilShown(app);
    });
  });

/** Asks the page's document: for the names and roles that the driver finds things by, all of the text is laid out. */
async function untilShown(app: RunningApp) {
  await app.waitUntil(() => document.querySelector('.reply')?.textContent.includes('TheEnd'));
  await app.evaluate(() => new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve, 500))));
}
