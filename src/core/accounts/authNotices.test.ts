/*
 * Follows the notices through a window that is missing, then open, then has a destroyed page, with
 * a guest page beside it that must receive none.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { AuthNotices } from './authNotices.ts';

test('notices reach the page at once, and again whenever the page itself asks', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  const page = { destroyed: false, send: vi.fn() };
  const guest = { destroyed: false, send: vi.fn() };
  let window: { destroyed: boolean; page: typeof page } | null = null;
  const { report, replay } = new AuthNotices(() => window);
  // Empties the record as it reads it, so each expectation sees only what was sent since the
  // previous one.
  const sent = () => page.send.mock.calls.splice(0).map(([, notice]) => notice);

  report('before the window');
  window = { destroyed: false, page };
  report('live');
  expect(sent()).toEqual(['live']);
  replay({ page: guest });
  expect(sent()).toEqual([]);
  replay({ page });
  expect(sent()).toEqual(['before the window', 'live']);
  expect(guest.send).not.toHaveBeenCalled();

  page.destroyed = true;
  report('late');
  expect(sent()).toEqual([]);
  expect(warn).toHaveBeenLastCalledWith('[Auth] late');
});
