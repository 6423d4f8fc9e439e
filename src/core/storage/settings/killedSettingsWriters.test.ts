/*
 * Lets two child processes save rising numbers at the same time, each into its own field, and
 * kills both after a random delay. After each round both stored files must parse, and each field
 * must hold the last number its process printed or the one after it. The numbers carry over from
 * round to round, so a lost save shows as a number that is too small.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { scratchHome } from '../../../../testing/scratchHome.ts';
import { programForTest } from '../../../../testing/programForTest.ts';

const ROUNDS = 10;

/** Saves numbers into a setting of its own, and prints each one once it is saved. */
const WRITER = `
  import { writeSync } from 'node:fs';
  import { saveGlobalSettings } from './settingsFiles.ts';
  const [field, first] = process.argv.slice(2);
  for (let number = Number(first); ; number++) {
    // Of changing length, so that the ends of old texts would show.
    const thirdPartyDiscovery = { [field]: number + '.'.repeat((number * 37) % 200) };
    await saveGlobalSettings({ rulesSkillsCommands: { thirdPartyDiscovery } });
    writeSync(1, number + '\\n');
  }
`;

test('two processes that change settings and are killed leave whole files with all that they have saved', async () => {
  const home = await scratchHome();
  const program = await programForTest(import.meta.dirname, WRITER);
  const saved = { codexPath: 0, claudePath: 0 };
  const fields = Object.keys(saved) as (keyof typeof saved)[];
  for (let round = 0; round < ROUNDS; round++) {
    await Promise.all(
      fields.map(async field => {
        const writer = spawn(process.execPath, [program, field, `${saved[field] + 1}`], {
          stdio: ['ignore', 'pipe', 'inherit'],
        });
        let output = '';
        writer.stdout.on('data', data => (output += data));
        const closed = once(writer, 'close');
        // The kill waits for a first printed number, so there is one to compare; a writer that
        // ends early doesn't hang the test.
        await Promise.race([once(writer.stdout, 'data'), closed]);
        await delay(Math.random() * 100);
        writer.kill('SIGKILL');
        await closed;
        expect(writer.signalCode).toBe('SIGKILL');
        // Output of "4\n5\n" gives 5.
        saved[field] = Number(output.trim().split('\n').at(-1));
      }),
    );
    for (const file of ['settings.json', 'config.json']) {
      const { rulesSkillsCommands } = JSON.parse(await readFile(join(home, '.orvanteel', file), 'utf8'));
      for (const field of fields) {
        // parseInt stops at the filler: number 12 is stored with 12 * 37 % 200 = 44 dots, which
        // Number would turn into NaN.
        const stored = parseInt(rulesSkillsCommands.thirdPartyDiscovery[field]);
        // The last one may have been saved without having been told.
        expect([saved[field], saved[field] + 1]).toContain(stored);
      }
    }
  }
});
