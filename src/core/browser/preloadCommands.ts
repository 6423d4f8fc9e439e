import { randomUUID } from 'node:crypto';
import { parseAuthorizedOrigin } from './cdpArguments.ts';
import type { DebuggerHandle } from './debuggerHandle.ts';

const MOST_SCRIPTS = 8;

/** Lets the agent's script run in every new document of the origins that it names, and in no other. */
export async function addPreloadScript(debug: DebuggerHandle, args: Record<string, any>) {
  if (debug.scripts.size >= MOST_SCRIPTS) {
    throw new Error(`At most ${MOST_SCRIPTS} pre-load scripts can be registered on this guest.`);
  }
  const origins: string[] = args.authorizedOrigins.map(parseAuthorizedOrigin);
  const source = gated(args.source, origins);
  await debug.enable('Page');
  await debug.enable('Runtime');
  // A source like `} steal(); {` would close the gate around it and run everywhere. It is no script by itself.
  await assertCompiles(debug, args.source);
  // Some are scripts only by themselves, and would be registered without ever running.
  await assertCompiles(debug, source);
  const scriptId = `script:${debug.guest.id}:${debug.generation}:${randomUUID()}`;
  const runImmediately = args.runImmediately === true;
  await debug.addPreloadScript(scriptId, {
    source,
    origins,
    ...(runImmediately ? { runImmediately } : {}),
  });
  return {
    scriptId,
    runImmediately,
    authorizedOrigins: origins,
    frames:
      'Injects into every new document in this guest, including subframes, before page scripts run. The origin gate skips unauthorized frames, including redirect targets whose origin is not listed. Main-world only; assign APIs on globalThis/window. A returned scriptId or runImmediately success does not prove future-document injection: navigate or reload an authorized origin and observe that the app consumed the mock at startup.',
    notice:
      'Removing a registration does not undo effects already present in the current document. Registrations last until explicit removal or debugging-session cleanup, including same-origin navigation and reload while this session owns the debugger.',
  };
}

export async function removePreloadScript(debug: DebuggerHandle, scriptId: string) {
  if (!debug.scripts.has(scriptId)) {
    throw new Error('Unknown pre-load scriptId for this debugging session.');
  }
  await debug.removePreloadScript(scriptId);
  return {
    removed: true,
    scriptId,
    notice:
      'The registration will not inject into future documents. JavaScript already executed in the current page is unchanged.',
  };
}

/** Frames at about:blank inherit `self.origin` from their page, but not `location.origin`. There are no array
 *  methods here, since they may be the page's own by the time that the script runs. */
function gated(source: string, origins: string[]) {
  const aboutBlank = origins.includes('about:blank');
  const sites = origins.filter(origin => origin !== 'about:blank');
  return `{
const __orvanteelOrigins = ${JSON.stringify(sites)};
const __orvanteelAboutBlank = ${aboutBlank};
let __orvanteelAllowed = __orvanteelAboutBlank && location.href === 'about:blank';
for (let index = 0; index < ${sites.length}; index++) {
  if (__orvanteelOrigins[index] === location.origin) __orvanteelAllowed = true;
}
if (__orvanteelAllowed) {
${source}
}
}`;
}

async function assertCompiles(debug: DebuggerHandle, expression: string) {
  const { exceptionDetails } = await debug.send('Runtime.compileScript', {
    expression,
    sourceURL: '',
    persistScript: false,
  });
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
}
