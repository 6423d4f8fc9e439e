/*
 * Sets the duration of a page snapshot against that of fetching the accessibility tree alone. Both
 * go through the same helper, which opens a new browser for each measurement and answers its own
 * figure, so that opening browser and page stays out of it.
 */
import { compare } from '../bench.ts';
import { openPlainBrowser, type PlainPage } from '../plainBrowser.ts';

compare({
  name: 'snapshot of a page with 5,000 elements',
  yardstickName: 'its accessibility tree alone',
  aim: 1.5,
  ours: () => durationOnPage(page => page.snapshot()),
  yardstick: () => durationOnPage(page => page.run(debug => debug.send('Accessibility.getFullAXTree'))),
});

async function durationOnPage(work: (page: PlainPage) => Promise<unknown>) {
  // 1,667 rows of three elements each, `li`, `a` and `button`, make 5,001.
  const rows = '<li><a href="/row">Row</a> <button>Open</button></li>'.repeat(1667);
  const browser = await openPlainBrowser();
  try {
    const page = await browser.openPage(`data:text/html,<ul>${encodeURIComponent(rows)}</ul>`);
    // The browser takes longer for the first one.
    await work(page);
    const start = performance.now();
    await work(page);
    return performance.now() - start;
  } finally {
    await browser.close();
  }
}
