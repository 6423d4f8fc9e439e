import type { Off } from '../../protocol/values/off.ts';

/** One end of the layer's own line between the main process and the application's page. Both ends look the
 *  same. The layer's parts in the page (menus, message boxes, folder picker, guest elements) talk through it;
 *  the application's page can never reach it. Messages arrive in the order sent. */
export interface Link {
  /** Rejects with the other side's message, and when the other side goes away. */
  call(method: string, ...args: unknown[]): Promise<any>;
  /** One handler per method; what it returns or resolves with is the answer. */
  handle(method: string, fn: (...args: any[]) => unknown): Off;
}
