import { readFileSync, readlinkSync } from 'node:fs';
import { hostname } from 'node:os';
import { hashText } from '../identity.ts';

let name: string | undefined;

/**
 * Goes with the number of a process wherever that is noted in a file: on another machine that shares the home folder, or
 * in another container, the same number means another process or none. It stays the same after a restart.
 */
export function thisMachine(): string {
  // Many machines have the same name, and those set up as copies of one disk the same id.
  return (name ??= hashText(
    [
      hostname(),
      textOf(() => readFileSync('/etc/machine-id', 'utf8')),
      textOf(() => readlinkSync('/proc/self/ns/pid')),
    ].join(),
  ).slice(0, 16));
}

/** Not every system has it. */
function textOf(read: () => string) {
  try {
    return read();
  } catch {
    return '';
  }
}
