import { expect, test } from 'vitest';
import type { RepositoryGroup } from '../../protocol/settings/backend.ts';
import { projectPlaces } from './projectPlaces.ts';

test.each([
  [['/home/me/harbour', '/home/me/notes'], []],
  [
    ['/home/me/work/app', '/home/me/own/app', '/home/me/notes'],
    ['work', 'own'],
  ],
  [
    ['/srv/shop/app', '/home/shop/app', '/home/tools/app', '/app'],
    ['srv/shop', 'home/shop', 'tools', '/'],
  ],
  [
    ['C:\\work\\app', 'D:\\work\\app'],
    ['C:/work', 'D:/work'],
  ],
  [
    ['/home/me/B\u00fcro/B\u00fcro', '/mnt/mac/Bu\u0308ro/Bu\u0308ro'],
    ['me/B\u00fcro', 'mac/B\u00fcro'],
  ],
])('projects of the same name are told apart by the folders above: %j', (roots, places) => {
  const repositories = roots.map(
    root => ({ id: root, name: root.split(/[\\/]/).at(-1), workspaceRoot: root }) as RepositoryGroup,
  );
  expect([...projectPlaces(repositories).values()]).toEqual(places);
});
