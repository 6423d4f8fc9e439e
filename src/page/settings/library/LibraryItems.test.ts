import { beforeEach, expect, test, vi } from 'vitest';
import type { ScopedItem } from '../../../protocol/settings/settingsRequests.ts';
import { LibraryItems } from './LibraryItems.ts';

const rule: ScopedItem = {
  id: 'user:rules:/brief.md',
  name: 'brief',
  enabled: true,
  kind: 'rules',
  scope: 'user',
  path: '/brief.md',
  content: 'Be brief.',
};
/** What the files hold. */
let files: ScopedItem[];
/** Runs before a request is answered. */
let beforeAnswer: (type: string, payload: any) => Promise<void> | void;
let items: LibraryItems;
let stored: Map<string, string>;

// The store is loaded before each test, so `listed()` holds the rule as it was then, even after a
// test has changed `files`.
beforeEach(async () => {
  files = [rule];
  beforeAnswer = () => {};
  stored = new Map();
  items = openItems();
  await items.load();
});

/**
 * Can be called again within a test: the new store shares `files` and `stored` with the old one
 * but none of its memory, as after a restart.
 */
function openItems() {
  const request = async (type: string, payload: any): Promise<any> => {
    // Awaited before `files` is looked at, so a delayed request answers with what the files hold
    // at the end of the delay.
    await beforeAnswer(type, payload);
    if (type === 'settings:listScopedItems')
      return { items: files.filter(({ kind }) => kind === payload.kind) };
    if (type === 'settings:deleteScopedItem') files = files.filter(({ path }) => path !== payload.path);
    // Id and path are fixed, so a second creation would show up as a second entry with the same
    // id.
    if (type === 'settings:createScopedItem') files = [...files, { ...payload, id: 'new', path: '/new.md' }];
    // Only the fields that were sent are replaced, so a test can tell whether an update carried an
    // outdated one.
    if (type === 'settings:updateScopedItem')
      files = files.map(file => (file.path === payload.path ? { ...file, ...payload } : file));
    // Undefined after a deletion, or when the path is not known.
    return { item: files.find(({ path }) => path === payload.path) };
  };
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
    removeItem: (key: string) => void stored.delete(key),
  };
  return new LibraryItems(request, 'all', { key: 'typed', storage });
}
const listed = () => items.get().itemsByKind.rules;

test('only the latest of several loads is shown', async () => {
  let answer = () => {};
  const answered = new Promise<void>(resolve => (answer = resolve));
  // Holds back just the request for 'project'; the one for 'user' is answered without delay.
  beforeAnswer = (_type, { scope }) => (scope === 'project' ? answered : undefined);
  items.setScope('project');
  files = [{ ...rule, name: 'newer' }];
  items.setScope('user');
  await vi.waitFor(() => expect(listed()).toMatchObject([{ name: 'newer' }]));
  // Emptied before the held request goes on, so it would visibly clear the list if its answer were
  // still used.
  files = [];
  answer();
  // A timer runs after the pending promise steps, so the late answer has had its chance by then.
  await new Promise(resolve => setTimeout(resolve));
  expect(listed()).toMatchObject([{ name: 'newer' }]);
  expect(items.get().isLoading).toBe(false);
});

test('fast clicks on a switch end with the last one, and keep what the file has got meanwhile', async () => {
  // The listed row still has the one-line text. Writing that back along with the switch would lose
  // the second line.
  files = [{ ...rule, content: 'Be brief.\nsecond line' }];
  // Not awaited yet, so the next two clicks fall into the time of the first request.
  const first = items.switch(listed()[0]!, false);
  void items.switch(listed()[0]!, true);
  void items.switch(listed()[0]!, false);
  // Checked before anything is awaited: the last click shows at once.
  expect(items.get().switchedById).toEqual({ [rule.id]: false });
  // The first call's promise is enough to wait for, as it settles only when the later clicks are
  // written too.
  await first;
  expect(files).toMatchObject([{ enabled: false, content: 'Be brief.\nsecond line' }]);
  expect(items.get().switchedById).toEqual({});
});

test('an item that is gone is neither switched nor opened, only no longer listed', async () => {
  const written = vi.fn();
  // Counts updates alone, since the requests that look for the item are expected.
  beforeAnswer = type => void (type === 'settings:updateScopedItem' && written());
  files = [];
  await items.switch(rule, false);
  await items.edit(rule);
  expect(written).not.toHaveBeenCalled();
  expect(items.get()).toMatchObject({ edited: null, itemsByKind: { rules: [] } });
});

test('nothing that was typed is lost when saving or listing fails', async () => {
  await items.edit(rule);
  items.changeEdited({ content: 'Typed' });
  // Refuses every kind of request, so both the saving and the listing below fail.
  beforeAnswer = () => Promise.reject(new Error('Request timed out.'));
  await items.saveEdited();
  expect(items.get().errorByKind.rules).toEqual({ text: 'Request timed out.', itemId: rule.id });
  // Even a load that asks for the editor to be reset keeps the typed text.
  await items.load({ resetsEditor: true });
  expect(items.get().errorByKind.rules).toMatchObject({ isListFailure: true });
  expect(items.get().edited?.content).toBe('Typed');

  beforeAnswer = () => {};
  await items.saveEdited();
  expect(files[0]).toMatchObject({ name: 'brief', content: 'Typed' });
  expect(items.get().edited).toBeNull();
});

test('what was written into a file while it was edited here is replaced only on demand', async () => {
  await items.edit(rule);
  items.changeEdited({ content: 'Typed' });
  // The switch differs as well as the text. The forced save below has to replace the text and
  // still leave the item off.
  files = [{ ...rule, enabled: false, content: 'Written elsewhere' }];
  await items.saveEdited();
  expect(files[0]!.content).toBe('Written elsewhere');
  expect(items.get().errorByKind.rules?.text).toMatch(/changed elsewhere/);
  // Saving a second time, after the message, is the user's consent to replace the other text.
  await items.saveEdited();
  expect(files).toMatchObject([{ enabled: false, content: 'Typed' }]);
});

test('what was typed waits when another item is opened or the tab is left, and goes when it is given up', async () => {
  // Has the same text as the rule, so the check below would notice if 'Typed' were carried over to
  // it.
  const other = { ...rule, id: 'other', path: '/other.md' };
  files = [rule, other];
  await items.edit(rule);
  items.changeEdited({ content: 'Typed' });
  await items.edit(other);
  expect(items.get().edited).toMatchObject({ item: other, content: 'Be brief.' });
  await items.edit(rule);
  // This new skill is left untouched and is gone after `leave`, while the command below has a name
  // and is kept.
  items.startNew('skills', 'user', false);
  items.startNew('commands', 'user', false);
  items.setNew('commands', { scope: 'user', name: 'ship', content: '' });
  items.leave();
  expect(items.get().edited?.content).toBe('Typed');
  expect(items.get().newItemByKind).toMatchObject({ skills: null, commands: { name: 'ship' } });

  // The window closes and opens again.
  await Promise.resolve();
  // A new store over the same storage: whatever it knows of the typed text can have come only from
  // there.
  items = openItems();
  await items.load();
  expect(items.get().edited?.content).toBe('Typed');
  expect(items.get().newItemByKind.commands).toMatchObject({ name: 'ship' });

  items.cancelEdit();
  items.setNew('commands', null);
  // Gives the store a turn to bring its storage up to date before it is looked at.
  await Promise.resolve();
  expect(stored.size).toBe(0);
  await items.edit(rule);
  expect(items.get().edited?.content).toBe('Be brief.');
  // The text was opened but not changed, so there is nothing to keep and the editor closes.
  items.leave();
  expect(items.get().edited).toBeNull();
});

test('reading the lists again shows what the file holds now, but never in place of what was typed', async () => {
  await items.edit(rule);
  files = [{ ...rule, content: 'Newer' }];
  await items.load({ resetsEditor: true });
  expect(items.get().edited).toMatchObject({ content: 'Newer' });
  items.changeEdited({ content: 'Typed' });
  // The file is gone altogether now, and the typed text still stays.
  files = [];
  await items.load({ resetsEditor: true });
  expect(items.get().edited).toMatchObject({ content: 'Typed' });
});

test('a new item that is half written changes only its scope, and is created once, with its text', async () => {
  items.startNew('rules', 'user', true);
  // A single space counts as no content.
  items.setNew('rules', { scope: 'user', name: 'kind', content: ' ' });
  await items.create('rules', true);
  expect(items.get().errorByKind.rules?.text).toBe('Content is required.');
  items.setNew('rules', { scope: 'user', name: 'kind', content: 'Be kind.' });
  // Starting again in another scope takes the name and text along.
  items.startNew('rules', 'project', true);
  expect(items.get().newItemByKind.rules).toEqual({ scope: 'project', name: 'kind', content: 'Be kind.' });
  // Plays a click on "New" while the item is being created. It must neither create a second one
  // nor leave the finished one open as a draft.
  beforeAnswer = type => {
    if (type === 'settings:createScopedItem') items.startNew('rules', 'user', true);
  };
  await items.create('rules', true);
  expect(files).toMatchObject([rule, { name: 'kind', scope: 'project', content: 'Be kind.' }]);
  expect(items.get().newItemByKind.rules).toBeNull();
});

const skillText = (...lines: string[]) => `---\nname: pdf\n${lines.join('\n')}\n---\n\nRead it.`;
const skill: ScopedItem = {
  ...rule,
  id: 'skill',
  kind: 'skills',
  path: '/pdf/SKILL.md',
  content: skillText('enabled: true'),
};

// A typed switch wins only when it differs from the text that was opened; otherwise the file's
// present state does. In the first row true was opened and true typed, so the file's false stays.
// In the third true was opened and false typed, so false is saved.
test.each([
  // Told by its text, in the file now, typed, saved.
  ['stays off when it was switched off meanwhile', true, false, true, false],
  ['stays on when it was switched on meanwhile', false, true, false, true],
  ['is switched off when that was typed', true, true, false, false],
  ['is switched on when that was typed', false, false, true, true],
])('a skill saved from an older text %s', async (_what, before, now, typed, saved) => {
  const skillThatIs = (enabled: boolean): ScopedItem => ({
    ...skill,
    enabled,
    content: skillText(`enabled: ${enabled}`),
  });
  files = [skillThatIs(before)];
  await items.edit(skill);
  // The version line makes the text differ from the opened one in each row, even where the switch
  // was not typed over.
  const content = skillText(`enabled: ${typed}`, 'version: 2');
  items.changeEdited({ content });
  files = [skillThatIs(now)];
  await items.saveEdited();
  // The text is kept as typed, even where its `enabled` line says something else than the saved
  // switch.
  expect(files).toMatchObject([{ enabled: saved, content }]);

  // The same when other words were changed, too, and the user replaces them.
  files = [skillThatIs(before)];
  await items.edit(skill);
  items.changeEdited({ content });
  // A change beyond the switch is a conflict and needs the second save; a changed switch alone, as
  // above, does not.
  files = [{ ...skillThatIs(now), content: `${skillThatIs(now).content} Twice.` }];
  await items.saveEdited();
  expect(items.get().errorByKind.skills?.text).toMatch(/changed elsewhere/);
  await items.saveEdited();
  expect(files).toMatchObject([{ enabled: saved, content }]);
});

test('a text that was saved while another item was opened is not offered as unsaved', async () => {
  const other = { ...rule, id: 'other', path: '/other.md' };
  files = [rule, other];
  await items.edit(rule);
  items.changeEdited({ content: 'Typed' });
  // Opens the other item in the middle of the update. Opening sends no update itself, so this does
  // not call itself again.
  beforeAnswer = async type => {
    if (type === 'settings:updateScopedItem') await items.edit(other);
  };
  await items.saveEdited();
  expect(items.get().edited).toMatchObject({ item: other });
  // Had the saved text stayed in storage, it would come back in place of 'Written later' below.
  expect(stored.size).toBe(0);
  files = [{ ...rule, content: 'Written later' }];
  await items.edit(rule);
  expect(items.get().edited).toMatchObject({ content: 'Written later' });
});

test('a text that could not be saved does not take the place of an item that was opened meanwhile', async () => {
  const other = { ...rule, id: 'other', path: '/other.md' };
  files = [rule, other];
  await items.edit(rule);
  items.changeEdited({ content: 'Typed' });
  files = [{ ...rule, content: 'Written elsewhere' }, other];
  beforeAnswer = async () => {
    // Taken away first, or the requests made by `edit` would land here again.
    beforeAnswer = () => {};
    await items.edit(other);
    items.changeEdited({ content: 'Typed, too' });
  };
  await items.saveEdited();
  expect(items.get().edited).toMatchObject({ item: other, content: 'Typed, too' });
  // The refused text was set aside for its own item and returns when that is opened.
  await items.edit(rule);
  expect(items.get().edited).toMatchObject({ item: rule, content: 'Typed' });
});
