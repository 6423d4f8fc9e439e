/*
 * Measures how much longer a conversation of 2,000 rows takes to appear than an empty one, once
 * within a running application and once right after a start. Both use a home folder in which the
 * long conversation was held beforehand. The time of the empty one is subtracted, so what any
 * selection costs drops out.
 */
import { limit, median } from '../bench.ts';
import type { RunningApp } from '../driver.ts';
import { createScratchHome } from '../driver/scratchHome.ts';
import { openProject, sendMessage } from '../openProject.ts';
import type { StandInService } from '../service/standInService.ts';
import { withApp, withService } from './withApp.ts';

const ROUNDS = 9;
/** Three frames. */
const AIM = 50;

/**
 * Shared by both benchmarks, because a conversation of a thousand steps takes long to create.
 */
let homeWithConversation: Promise<string> | undefined;

limit({
  name: 'select a conversation of 2,000 rows: longer than an empty one',
  aim: AIM,
  rounds: 1,
  ours: () =>
    withConversation(async app => {
      const differences: number[] = [];
      // The first of the ten rounds isn't counted.
      for (let round = 0; round <= ROUNDS; round++) {
        const long = await selectLong(app);
        // Also prepares the next round: the long conversation has to be closed before it can be
        // opened again.
        const empty = await selectEmpty(app);
        if (round > 0) differences.push(long - empty);
      }
      return median(differences);
    }),
});

limit({
  name: 'open a conversation of 2,000 rows as the first after a start: longer than an empty one',
  aim: AIM,
  rounds: ROUNDS,
  ours: async () => {
    // Each of the two gets a start of its own, so that neither profits from what the other has
    // loaded.
    const long = await withConversation(selectLong);
    // It begins with the long one, which was open last.
    const empty = await withConversation(async app => {
      await app.waitFor('log', 'Conversation');
      return selectEmpty(app);
    });
    return long - empty;
  },
});

async function withConversation(measure: (app: RunningApp) => Promise<number>) {
  const home = await (homeWithConversation ??= createConversation());
  const measureOnceListed = async (app: RunningApp) => {
    // select expects to find its button at once, so the list has to be there before.
    await app.waitFor('button', 'Long one');
    return measure(app);
  };
  return withApp(measureOnceListed, { home });
}

/** Leaves the application on an empty conversation. */
async function createConversation() {
  const home = await createScratchHome();
  const converse = async (app: RunningApp, service: StandInService) => {
    await openProject(app, 'project', { 'a.txt': 'One line.\n' });
    service.turn(async turn => {
      // Each step adds a text and a tool call, so 1,000 steps make 2,000 rows.
      for (let step = 1; step <= 1000; step++) {
        turn.token(`Step ${step} reads the file again.`);
        await turn.tool('read_file', { target_file: 'a.txt' });
      }
      turn.reply();
    });
    await sendMessage(app, 'Long one');
    // Waits for the turn to begin. Without this, the next wait could be met by the button as it
    // was before the turn.
    await app.waitFor('button', 'Stop response');
    await app.waitFor('button', 'Send message', { timeout: 120_000 });
    await app.click('button', 'New Agent');
    await app.waitFor('heading', 'What should we work on in project?');
  };
  await withService(converse, { home });
  return home;
}

/**
 * The first element of this kind ends the wait, whether or not more rows follow.
 */
const selectLong = (app: RunningApp) => select(app, 'Long one', '.transcript-row');
const selectEmpty = (app: RunningApp) => select(app, 'New Agent', '.welcome-composer');

/** Milliseconds from the click until what it opens has been painted. */
function select(app: RunningApp, button: string, shown: string) {
  // The function runs in the page, where nothing of this module exists, so both texts are passed
  // as arguments.
  return app.evaluate(
    async (button, shown) => {
      const nextFrame = () => new Promise(resolve => requestAnimationFrame(resolve));
      const buttons = [...document.querySelectorAll<HTMLElement>('.sidebar button')];
      const opening = buttons.find(({ innerText }) => innerText.startsWith(button))!;
      // What the conversation before it still has to do isn't this one's.
      await new Promise(resolve => setTimeout(resolve, 500));
      await nextFrame();
      const start = performance.now();
      opening.click();
      // Lets a frame pass before the first look, so even an immediate change counts as one frame.
      do await nextFrame();
      while (!document.querySelector(shown));
      // By the next frame this one is on the screen.
      await nextFrame();
      return performance.now() - start;
    },
    button,
    shown,
  );
}
