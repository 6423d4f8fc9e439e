// Opens the application. Without a service of the user's own, the stand-in service plays its part.
//   npm start
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { runInForeground } from './foreground.mjs';
import { prepare } from './prepare.mjs';

const dist = join(import.meta.dirname, '../dist');

await prepare();
const service = process.env.ORVANTEEL_BACKEND_URL ? null : await startStandInService();
process.exitCode = await runInForeground([join(dist, 'main/index.js'), ...process.argv.slice(2)], {
  ...service?.pluginEnv,
  ...process.env,
  ...service?.env,
});
service?.stop();

async function startStandInService() {
  // Ctrl+C must not reach it: the application still saves its last words there. It ends with its input.
  const child = spawn(process.execPath, [join(dist, 'testing/service.js')], {
    stdio: ['pipe', 'pipe', 'inherit'],
    detached: process.platform !== 'win32',
  });
  const [line] = await Promise.race([once(createInterface(child.stdout), 'line'), once(child, 'exit')]);
  if (typeof line !== 'string') {
    console.error('The stand-in service did not start.');
    process.exit(1);
  }
  const { url, accessToken, plugins } = JSON.parse(line);
  console.log(`Using the stand-in service at ${url}, signed in. Set ORVANTEEL_BACKEND_URL to use another.`);
  if (plugins) console.log(`Plugins are examples, too; add the marketplace ${plugins.marketplace} for more.`);
  // It plays OpenAI too, unless the user's own sign-in there is set up.
  const openAi = process.env.ORVANTEEL_OPENAI_AUTH_CLIENT_ID
    ? {}
    : {
        ORVANTEEL_OPENAI_AUTH_CLIENT_ID: 'stand-in',
        ORVANTEEL_OPENAI_AUTH_ISSUER: url,
        ORVANTEEL_CHATGPT_ORIGIN: url,
      };
  return {
    pluginEnv: plugins?.env,
    env: { ORVANTEEL_BACKEND_URL: url, ORVANTEEL_AUTH_TOKEN: accessToken, ...openAi },
    stop: () => child.stdin.end(),
  };
}
