// The stand-in service as a program of its own: node dist/testing/service.js [--pace <milliseconds>]
// Prints one line {"url", "accessToken"} once it listens, and ends when its standard input does, so that it never
// outlives whoever started it.
import { parseArgs } from 'node:util';
import { startStandInService } from './standInService.ts';

const { values } = parseArgs({ options: { pace: { type: 'string', default: '24' } } });
const service = await startStandInService({ pace: Number(values.pace) });
console.log(JSON.stringify({ url: service.url, accessToken: service.accessToken }));

process.stdin.on('close', () => void service.close());
process.stdin.resume();
