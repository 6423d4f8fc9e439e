import { cutText } from '../../protocol/values/values.ts';
import { bound } from './bound.ts';
import type { BrowserCdpMethod } from './cdpArguments.ts';
import type { DebuggerHandle, EmulatedMedia } from './debuggerHandle.ts';
import { inspectDomCss } from './inspectDomCss.ts';
import { addPreloadScript, removePreloadScript } from './preloadCommands.ts';

export interface CdpCommandOptions {
  /** Of the whole operation. */
  remainingMs: number;
  signal: AbortSignal;
  /** Resolves once the main frame has loaded and its address is an allowed one. */
  waitForLoad(): Promise<unknown>;
}

/** Carries out one method of `browser_cdp` whose arguments were checked. What the viewport methods ask for, the
 *  caller does afterwards: the window gives the page its size. */
export async function runBrowserCdpCommand(
  debug: DebuggerHandle,
  method: BrowserCdpMethod,
  args: Record<string, any>,
  options: CdpCommandOptions,
): Promise<Record<string, unknown>> {
  switch (method) {
    case 'Runtime.evaluate':
      return evaluatePage(debug, args, options.remainingMs);
    case 'Performance.getMetrics':
      await debug.enable('Performance');
      return bound({ result: await debug.send(method) });
    case 'Page.getLayoutMetrics':
      return bound({ result: await debug.send(method) });
    case 'Page.addScriptToEvaluateOnNewDocument':
      return addPreloadScript(debug, args);
    case 'Page.removeScriptToEvaluateOnNewDocument':
      return removePreloadScript(debug, args.scriptId);
    case 'Page.reload':
      return reload(debug, args.ignoreCache === true, options);
    case 'Emulation.setDeviceMetricsOverride':
      return {
        overridden: true,
        metrics: { width: args.width, height: args.height },
        notice:
          'The guest webview is resized to this CSS viewport. innerWidth/innerHeight follow width×height. Screenshots capture those guest pixels, which may be letterboxed in the pane.',
      };
    case 'Emulation.clearDeviceMetricsOverride':
      return { cleared: true };
    case 'Emulation.setEmulatedMedia':
      return emulateMedia(debug, args);
    default:
      return inspectDomCss(debug, method, args);
  }
}

async function evaluatePage(debug: DebuggerHandle, args: Record<string, any>, remainingMs: number) {
  const awaitPromise = args.awaitPromise === true;
  const { result, exceptionDetails } = await debug.send('Runtime.evaluate', {
    expression: args.expression,
    awaitPromise,
    returnByValue: true,
    userGesture: false,
    // Otherwise the page's own policy against `eval` would be off while the expression runs.
    allowUnsafeEvalBlockedByCSP: false,
    timeout: Math.max(1, Math.min(awaitPromise ? 15_000 : 2000, remainingMs)),
  });
  if (exceptionDetails) {
    const reason = cutText(String(exceptionDetails.exception?.description ?? exceptionDetails.text), 2000);
    throw new Error(
      `Page evaluation failed: ${reason}. Effects may already have occurred. Cancellation cannot undo them or reliably cancel timers, requests, or other page work.`,
    );
  }
  const { type, subtype, value, unserializableValue, description } = result;
  return bound({
    result: {
      type,
      subtype,
      value,
      unserializableValue,
      description: description && cutText(description, 2000),
    },
    awaitPromise,
    notice: awaitPromise
      ? 'Untrusted page output. Evaluation is privileged main-world JavaScript, not read-only. Promises were awaited under the command deadline. Cancellation cannot undo effects or reliably cancel scheduled page work. Refresh the snapshot after evaluation.'
      : 'Untrusted page output. Evaluation is privileged main-world JavaScript, not read-only; promises are not awaited unless awaitPromise is true. Cancellation cannot undo effects or reliably cancel scheduled page work. Refresh the snapshot after evaluation.',
  });
}

async function reload(debug: DebuggerHandle, ignoreCache: boolean, options: CdpCommandOptions) {
  await debug.enable('Page');
  debug.assertCurrent();
  if (debug.guest.posted()) {
    // Its user is asked first, and may be away.
    debug.guest.reload({ ignoreCache });
    return {
      reloaded: false,
      notice:
        'This page answers a form, and reloading it would send that again. The user is asked about it in the browser tab: take a fresh snapshot once they have answered, or open the address without the form by browser_navigate.',
    };
  }
  const loaded = debug.waitForPageLoad(options.signal);
  debug.guest.reload({ ignoreCache });
  debug.invalidateDocument();
  await loaded;
  await options.waitForLoad();
  if (debug.guest.destroyed || !debug.guest.debugger.attached()) {
    throw new Error(
      'The browser tab closed or the debugger disconnected during reload. Inspect the tab before retrying.',
    );
  }
  return {
    reloaded: true,
    notice:
      "Reload requested. Document-scoped DOM identifiers and snapshot refs are invalid. Pre-load scripts remain registered for this debugging session and inject into new documents of authorized origins. This reload is the application's own and waits for the main frame; it is not the plain protocol command.",
  };
}

async function emulateMedia(debug: DebuggerHandle, args: Record<string, any>) {
  // One of them can change alone, while the protocol always sets both.
  const media: EmulatedMedia = {
    media: args.media ?? debug.media?.media ?? '',
    features: args.features ?? debug.media?.features ?? [],
  };
  await debug.send('Emulation.setEmulatedMedia', media);
  debug.media = media;
  const isReset = media.media === '' && media.features.length === 0;
  return {
    emulated: true,
    ...media,
    notice: isReset
      ? 'Media type and media-feature overrides were reset.'
      : 'Pass media:"" and features:[] together to reset both media type and media-feature overrides.',
  };
}
