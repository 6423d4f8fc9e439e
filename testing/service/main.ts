// The stand-in service as a program of its own: node dist/testing/service.js [--pace <milliseconds>]
// Prints one line {"url", "accessToken", "plugins"} once it listens; "plugins" has the variables that lead the
// application to example plugins, and the name of a marketplace with more of them. Ends when its standard input does,
// so that it never outlives whoever started it.
import { parseArgs } from 'node:util';
import { startExamplePlugins } from './examplePlugins.ts';
import { startStandInService } from './standInService.ts';

const { values } = parseArgs({ options: { pace: { type: 'string', default: '24' } } });
const service = await startStandInService({ pace: Number(values.pace) });
const examples = await startExamplePlugins().catch(error => {
  // Without git there is only the service.
  console.error(`There are no example plugins: ${error.message}`);
  return undefined;
});
const plugins = examples && { env: examples.env, marketplace: examples.marketplace };
console.log(JSON.stringify({ url: service.url, accessToken: service.accessToken, plugins }));

process.stdin.on('close', () => {
  void service.close();
  void examples?.close();
});
process.stdin.resume();
