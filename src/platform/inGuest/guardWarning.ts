import { WARNING_PASSED } from '../line/worlds.ts';

interface WarningController {
  proceed(): void;
}

const { apply } = Reflect;
const { stopImmediatePropagation } = Event.prototype;
const detailOf = Object.getOwnPropertyDescriptor(CustomEvent.prototype, 'detail')!.get!;

/** In place of a page that it can't trust, the browser shows a warning of its own, whose scripts may go on to the page.
 *  Other scripts run there too, and an agent's could click on the warning away: only who knows the secret passes. */
export function guardWarning(secret: string) {
  let controller: WarningController | undefined;
  // The browser sets it once the warning has loaded.
  Object.defineProperty(globalThis, 'certificateErrorPageController', {
    get: () => undefined,
    set: given => (controller ??= given),
  });
  addEventListener(WARNING_PASSED, event => {
    // Whoever listens after us must not learn the secret.
    apply(stopImmediatePropagation, event, []);
    if (apply(detailOf, event, []) === secret) controller?.proceed();
  });
}
