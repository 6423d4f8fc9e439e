import { expect, test } from 'vitest';
import { parsePluginCommand } from './pluginCommands.ts';

test.each([
  ['', { search: '' }],
  ['/plugins  issue   tracker ', { search: 'issue tracker' }],
  ['install notes@team', { install: 'notes@team' }],
  [
    'marketplace add some/where\n/plugin install notes@team -- quietly\n/reload-plugins\n\nNow list my notes.\n',
    { add: 'some/where', install: 'notes@team', rest: 'Now list my notes.' },
  ],
  ['market add a/b /plugin i notes', { add: 'a/b', install: 'notes' }],
  ['install one\n/plugin install two', { install: 'one', rest: '/plugin install two' }],
])('after "/plugins", %j asks the plugins page for %j', (text, request) => {
  expect(parsePluginCommand(text)).toEqual(request);
});
