// Ctrl+C ends Vitest, but a test that waits for something would wait on, for minutes, with all that it has started. Vitest
// ends a process of tests that can't reach it any more as soon as that says something.
process.once('disconnect', () => process.send!('Is anybody there?'));
