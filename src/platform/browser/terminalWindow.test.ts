/*
 * Opens real devices to check that isTerminalWindow accepts a pseudoterminal, but neither a
 * numbered console nor a device that is no terminal.
 */
import { closeSync, constants, openSync } from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';
import { isTerminalWindow } from './terminalWindow.ts';

function open(device: string): number | undefined {
  try {
    // O_NOCTTY keeps the opened device from becoming the controlling terminal of the test process.
    return openSync(device, constants.O_RDONLY | constants.O_NOCTTY);
  } catch {
    return undefined;
  }
}

test.for([
  ['/dev/tty9', false],
  ['/dev/ptmx', true],
  ['/dev/null', false],
] as const)('whether its user sees what a program writes to %s: %s', ([device, expected], { skip }) => {
  const descriptor = open(device);
  // Not everybody may open a console, and not every system has these.
  if (descriptor === undefined) return skip();
  onTestFinished(() => closeSync(descriptor));
  expect(isTerminalWindow(descriptor)).toBe(expected);
});
