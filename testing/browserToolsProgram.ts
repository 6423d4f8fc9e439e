// The application, which measures its browser tools from within when it is asked to.
import { createServer } from 'node:http';
import { text } from 'node:stream/consumers';
import { startApplication } from '../src/main/application.ts';
import { createPlatform } from '../src/platform/index.ts';
import type { GuestPage } from '../src/platform/platform.ts';
import { runMcpOptions } from './runMcpOptions.ts';

const CLICKS = 100;

const platform = createPlatform();
// Set before the application starts below, and used again as the workspace of the measured tools.
platform.app.userDataDir = process.env.ORVANTEEL_DESKTOP_USER_DATA_DIR!;
platform.app.onAllWindowsClosed(() => platform.app.quit());
await platform.app.whenReady();
const { browser, chat } = await startApplication(platform);

// A request carries a session id and a page address as JSON. The answer comes once all rounds are
// done.
createServer((request, response) => {
  void text(request).then(async body => {
    const { sessionId, url } = JSON.parse(body);
    response.end(JSON.stringify(await measureClicks(sessionId, url)));
  });
}).listen(Number(process.env.BROWSER_TOOLS_PORT), '127.0.0.1');

/** Clicks the page's first button, by turns with the tool and with the protocol commands that it sent, alone. */
async function measureClicks(sessionId: string, url: string) {
  const workspaceRoot = platform.app.userDataDir;
  const tools = chat.createMcpManager({ ...runMcpOptions(workspaceRoot), runId: sessionId });
  // Tools answer with JSON as text in their first content part. A tool's error becomes an
  // exception, so a failed click can't count as a fast one.
  const run = async (tool: string, args: object = {}) => {
    const answer: any = await tools.callTool(workspaceRoot, 'orvanteel-browser', tool, { ...args });
    if (answer.isError) throw new Error(answer.content[0].text);
    return JSON.parse(answer.content[0].text);
  };
  const { viewId } = await run('browser_navigate', { url });
  await run('browser_lock', { action: 'acquire' });
  const { page } = browser.guest(viewId);

  const clicks: { tool: number; bare: number }[] = [];
  while (clicks.length < CLICKS) {
    // Each round takes the button's ref from a new snapshot instead of relying on an earlier one.
    const { snapshot } = await run('browser_snapshot', { interactiveOnly: true });
    // From a line such as `button "Add" [ref=e3]` this takes e3.
    const [, ref] = /button .*\[ref=([^\]]+)\]/.exec(snapshot)!;
    const { commands, stop } = recordCommands(page);
    const tool = await timeOf(() => run('browser_click', { ref }));
    // Recording must end before the replay: its own commands would otherwise be added to the list
    // it is walking through, and it would never finish.
    stop();
    const bare = await timeOf(() => replay(page, commands));
    clicks.push({ tool, bare });
  }
  // Each round clicks twice, so a page that counts its clicks should stand at 200 after 100
  // rounds.
  return { clicks, count: await page.run('count') };
}

interface SentCommand {
  method: string;
  params: object;
}

/**
 * Puts a recording function in place of the session's `send` that still passes everything on. Only
 * what goes through `send` is seen, so attaching and detaching are not in the list.
 */
function recordCommands({ debugger: session }: GuestPage) {
  const commands: SentCommand[] = [];
  const send = session.send.bind(session);
  session.send = (method, params = {}) => {
    commands.push({ method, params });
    return send(method, params);
  };
  return { commands, stop: () => void (session.send = send) };
}

async function replay({ debugger: session }: GuestPage, commands: SentCommand[]) {
  session.attach();
  // These are others each time.
  let context: number | undefined;
  let element: string | undefined;
  for (const { method, params } of commands) {
    // Only ids that the recorded command had are replaced, with the latest ones from this replay's
    // answers. The recorded ones belong to the click by the tool.
    const ids = {
      ...('contextId' in params && { contextId: context }),
      ...('executionContextId' in params && { executionContextId: context }),
      ...('objectId' in params && { objectId: element }),
    };
    const answer = await session.send(method, { ...params, ...ids });
    context = answer.executionContextId ?? context;
    element = answer.object?.objectId ?? element;
    // A script in the page reports failure in its value, not as a protocol error, so it has to be
    // looked for.
    if (answer.result?.value?.ok === false) throw new Error(answer.result.value.error);
  }
  session.detach();
}

async function timeOf(work: () => Promise<unknown>) {
  const start = performance.now();
  await work();
  return performance.now() - start;
}
