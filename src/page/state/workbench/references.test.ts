/*
 * Puts quotes, picked elements and screenshots into a page opened with one conversation, then
 * reads back what its state holds. The second test also looks at the session on the desktop side
 * after the page is hidden.
 */
import { expect, test } from 'vitest';
import { openPage } from '../../../../testing/pageStore.ts';

const selection = (text: string) => ({
  text,
  messageId: 'm',
  role: 'assistant' as const,
});

test('a passage joins the message once, and four at most', async () => {
  const { app } = await openPage([{ id: 'a' }]);
  // The second 'one' is dropped as a repeat, so 'four' still fits and only 'five' meets the limit
  // and sets the error.
  for (const text of ['one', 'one', 'two', 'three', 'four', 'five'])
    app.references.addQuoteToComposer(selection(text), 'a');
  app.references.addQuoteToComposer(selection('elsewhere'), 'b');
  const { composerDraftReferences } = app.get().currentConversation!;
  expect(composerDraftReferences.map(({ label }) => label)).toEqual(['one', 'two', 'three', 'four']);
  expect(app.recordOf('a').error?.message).toBe('Add up to 4 quotes to one message.');
});

test('a picked element comes with its comment and, where the model takes pictures, its picture', async () => {
  const { app, desktop, window } = await openPage([{ id: 'a' }]);
  const screenshot = (data: string) => ({ data, mimeType: 'image/png' });
  const pick = {
    sessionId: 'a',
    element: { tag: 'My Button!' },
    pageUrl: 'https://a.test/',
    comment: 'Bigger',
  };
  app.references.attachBrowserElement(pick);
  app.references.attachBrowserElement({ ...pick, screenshot: screenshot('1') });
  const [request] = app.get().composerInsertRequests;
  expect(request).toMatchObject({
    text: 'Bigger',
    reference: { kind: 'element', slug: 'my-button', element: { pageUrl: 'https://a.test/' } },
  });
  // '1' came with the second pick, so it counts as attached without another copy; '2' takes the
  // last room and '3' is refused.
  const attached = ['1', '2', '3'].map(data =>
    app.references.attachScreenshotIfCurrent(screenshot(data), 'a'),
  );
  expect([attached, app.get().composerImages.length]).toEqual([[true, true, false], 2]);

  // The composer has seen none of it yet.
  window.tell.pageHide!();
  // Both picks have the same slug, so their occurrence, counted from 0, tells them apart.
  expect(desktop.sessions.get('a')).toMatchObject({
    composerDraftText: '/my-button Bigger /my-button Bigger',
    composerDraftReferences: [{ occurrence: 0 }, { occurrence: 1 }],
  });
});
