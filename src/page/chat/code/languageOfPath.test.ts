/*
 * Checks a mapped ending, an empty one, and names without a dot, which are their own language.
 */
import { expect, test } from 'vitest';
import { languageOfPath } from './languageOfPath.ts';

test.each([
  ['src/ship.hpp', 'cpp'],
  ['Dockerfile', 'dockerfile'],
  ['a/constructor', 'constructor'],
  ['trailing.', 'text'],
])('%s is highlighted as %s', (path, language) => expect(languageOfPath(path)).toBe(language));
