/*
 * Checks how a project's path becomes its id and storage folder, and how a conversation's id
 * becomes a folder name. Most cases compare with fixed texts, so a change to the hashing or
 * shortening, which would give known projects and sessions other names, fails here. Only the case
 * with the symbolic link makes folders of its own.
 */
import { mkdir, symlink } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { expect, test } from 'vitest';
import { folderForTest } from '../../../testing/folderForTest.ts';
import {
  getWorkspaceSessionRoot,
  resolveWorkspaceIdentity,
  sanitizeStorageSegment,
  sanitizeWorkspacePath,
} from './identity.ts';

// Both "." and "_" become a dash in the folder's name, while the id is made from the hash of the
// unchanged path.
test('folders that differ only in symbols share a storage folder but not an id', async () => {
  const dotted = await resolveWorkspaceIdentity('/srv/a.b');
  const underscored = await resolveWorkspaceIdentity('/srv/a_b');
  expect([dotted, underscored].map(({ storageRoot }) => basename(storageRoot))).toEqual([
    'srv-a-b',
    'srv-a-b',
  ]);
  expect(dotted.projectId).toBe('93f5bb32-00c7-454a-c905-beb012d16601');
  expect(underscored.projectId).toBe('7daf2705-040f-4556-ee53-b4a0e4cb7d96');
});

test('a folder reached through a symbolic link has the identity of its target', async () => {
  const folder = await folderForTest();
  const target = join(folder, 'cafe\u0301');
  await mkdir(target);
  await symlink(target, join(folder, 'link'));
  const identity = await resolveWorkspaceIdentity(join(folder, 'link'));
  // Where the system finds it; composed letters would name another place.
  expect(identity.workspaceRoot).toBe(target);
  expect(identity).toEqual(await resolveWorkspaceIdentity(target));
  // Only the root differs, because the id and the storage folder both come from the composed form.
  const composed = await resolveWorkspaceIdentity(join(folder, 'caf\u00e9'));
  expect(composed).toEqual({ ...identity, workspaceRoot: join(folder, 'caf\u00e9') });
});

// A slug of 180 characters still fits. A longer one keeps 180 - 12 - 2 = 166, followed by two
// dashes and 12 digits of the path's hash.
test.each([
  ['/Users/me/My Project', 'Users-me-My-Project'],
  ['C:\\Users\\me\\proj', 'C-Users-me-proj'],
  ['/ _ /', 'workspace'],
  ['/' + 'a'.repeat(180), 'a'.repeat(180)],
  ['/' + 'a'.repeat(200), 'a'.repeat(166) + '--f7b36aaa140c'],
])('the storage folder of %s', (path, slug) => {
  expect(sanitizeWorkspacePath(path)).toBe(slug);
});

// Trimming alone adds no hash, but any other change does: "a/b" must stay apart from an id that
// really is "a-b". At 121 characters, 120 - 12 - 2 = 106 remain.
test.each([
  ['desktop-session-1700000000000-a1b2c3', 'desktop-session-1700000000000-a1b2c3'],
  ['  padded ', 'padded'],
  ['a/b', 'a-b--c14cddc033f6'],
  ['b'.repeat(120), 'b'.repeat(120)],
  ['b'.repeat(121), 'b'.repeat(106) + '--b3d4aa37fc3d'],
  ['', 'session--e3b0c44298fc'],
  ['..', '..--5ec1f7e700f3'],
  ['.', '.--cdb4ee2aea69'],
])('the folder name of the id "%s"', (id, segment) => {
  expect(sanitizeStorageSegment(id)).toBe(segment);
});

// The pattern allows a single name below "sessions", and it must end in a hash.
test('no conversation id leads out of the sessions folder', async () => {
  const identity = await resolveWorkspaceIdentity('/srv/app');
  for (const id of ['.', '..', '../..', '/', ' .. '])
    expect(getWorkspaceSessionRoot(identity, id)).toMatch(/[/\\]sessions[/\\][^/\\]+--[0-9a-f]{12}$/);
});
