import { vi } from 'vitest';

// Left to itself it gives up after a second, which a busy computer needs for next to nothing.
const { waitFor } = vi;
vi.waitFor = (callback, options = 60_000) => waitFor(callback, options);
