import { AsyncLocalStorage } from 'node:async_hooks';
import { vi } from 'vitest';

/** The step of `inFileOrder` that the calling code belongs to. */
const currentStep = new AsyncLocalStorage<{ path: string | string[]; isOver: boolean }>();

// In every test, a step that starts another one and may wait for it fails at once, and not only when two of them happen to
// wait for each other.
vi.mock(import('../src/core/storage/files/fileOrder.ts'), async importOriginal => {
  const original = await importOriginal();
  const inFileOrder: typeof original.inFileOrder = async (path, step) => {
    const outer = currentStep.getStore();
    if (outer && !outer.isOver) {
      throw new Error(`The step for ${outer.path} must not start another one for ${path}.`);
    }
    return original.inFileOrder(path, async () => {
      const current = { path, isOver: false };
      try {
        return await currentStep.run(current, step);
      } finally {
        // What it has begun and left running may wait for others again.
        current.isOver = true;
      }
    });
  };
  return { ...original, inFileOrder };
});
