/*
 * Drives the store of a whole page through a failing save: a draft is written in one conversation,
 * the user goes on to another, and the draft must still arrive once saving works again. Both cases
 * are tried, a retry by time and one as the page is hidden.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openPage, settled } from '../../../testing/pageStore.ts';
import { selectedRepository } from './selectors.ts';

// Only these clocks stand still, so promises still settle by themselves between the steps.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] }));
afterEach(() => void vi.useRealTimers());

test.each(['after a while', 'as the window closes'])(
  'what a full disk had no room for is stored %s, though its conversation was left',
  async when => {
    const { app, desktop, window } = await openPage([{ id: 'a' }, { id: 'b' }]);
    const save = desktop.requests.saveSessionUiState!;
    desktop.requests.saveSessionUiState = () => {
      throw new Error('The disk is full.');
    };
    app.composer.onDraftChange('long thoughts', [], 'a');
    app.selection.selectSession(selectedRepository(app.get())!, app.conversations.findSessionSummary('b')!);
    await settled();
    await vi.advanceTimersByTimeAsync(30_000);
    expect(app.get().errorText).toBe('The disk is full.');

    desktop.requests.saveSessionUiState = save;
    if (when === 'after a while') await vi.advanceTimersByTimeAsync(60_000);
    else window.tell.pageHide!();
    await settled();
    expect(desktop.sessions.get('a')?.composerDraftText).toBe('long thoughts');
    if (when === 'after a while') expect(app.get().errorText).toBe('');
    const count = desktop.calls.length;
    // Five more minutes without a request show that no retry goes on after the success.
    await vi.advanceTimersByTimeAsync(300_000);
    expect(desktop.calls).toHaveLength(count);
  },
);
