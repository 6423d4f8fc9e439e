/*
 * Checks in which order withheld keys are pressed again, and when they are dropped instead. The
 * frames and the question of where the keyboard is are replaced by scripted answers. Both those
 * answers and the pressed keys go into one list, so each expectation shows which answer came
 * before which key.
 */
import { expect, test } from 'vitest';
import type { WithheldKey } from '../line/guestMessage.ts';
import type { GuestFrames } from './guestFrames.ts';
import { KeysLeadingOut } from './keysLeadingOut.ts';

let time = 0;
/**
 * The stamp rises with each key made, so creation order can differ from the order of adding.
 */
const keyOf = (key: string, at = ++time) => ({ key, at, isUp: false }) as WithheldKey;

/** `places` answers, one after the other, whether the keyboard is in the page. */
function startKeys(...places: (boolean | Error)[]) {
  const pressed: string[] = [];
  const stopWithholding: (() => Promise<boolean>)[] = [];
  const keys = new KeysLeadingOut({
    frames: {
      withhold: async () => {},
      // Each queued function serves one call; once none is left, the answer is true.
      stopWithholding: async () => stopWithholding.shift()?.() ?? true,
    } as unknown as GuestFrames,
    isKeyboardInPage: async () => {
      const place = places.shift() ?? false;
      // Thrown before the push, so a failed question leaves no trace in `pressed`.
      if (place instanceof Error) throw place;
      pressed.push(place ? 'page:' : 'elsewhere:');
      return place;
    },
    pressAgain: async ({ key }) => pressed.push(key),
  });
  return { keys, pressed, stopWithholding };
}

test('what is typed behind a key that leads out is pressed in its order, and asks anew where it goes after each that may lead on', async () => {
  const { keys, pressed } = startKeys(false, true);
  const following = keys.follow();
  const [a, b] = [keyOf('a'), keyOf('b')];
  // b is added first but stamped after a, and a is still pressed first.
  for (const key of [b, a, keyOf('Escape'), keyOf('c')]) keys.add(key);
  await following;
  expect(pressed).toEqual(['elsewhere:', 'a', 'b', 'Escape', 'page:', 'c']);
});

test('a key that comes while the frames are asked is pressed, too', async () => {
  const { keys, pressed, stopWithholding } = startKeys();
  stopWithholding.push(async () => {
    keys.add(keyOf('a'));
    // After false the place is asked again, hence the second 'elsewhere:' before a.
    return false;
  });
  await keys.follow();
  expect(pressed).toEqual(['elsewhere:', 'elsewhere:', 'a']);
});

test('keys that a stuck page tells of too late aren’t pressed behind the next one that leads out', async () => {
  const { keys, pressed, stopWithholding } = startKeys();
  stopWithholding.push(() => Promise.reject(new Error('The frame is stuck.')));
  await keys.follow();
  keys.add(keyOf('rm'));
  keys.add(keyOf('Enter'));
  const following = keys.follow();
  // Added after `follow` was called, unlike the two keys before it, so it alone is pressed.
  keys.add(keyOf('a'));
  await following;
  expect(pressed).toEqual(['elsewhere:', 'elsewhere:', 'a']);
});

test('without a word of where the keyboard is, nothing is pressed', async () => {
  const { keys, pressed } = startKeys(new Error('The page has gone.'));
  const following = keys.follow();
  keys.add(keyOf('Enter'));
  keys.add(keyOf('a'));
  await following;
  expect(pressed).toEqual([]);
});
