import { onTestFinished } from 'vitest';
import { startStandInService, type StandInServiceOptions } from './standInService.ts';

let expectedPort = 0;

/** From now on, the services of this file's tests come to this address, where an application that they share will look
 *  for them. */
export function expectServiceAt(url: string) {
  expectedPort = Number(new URL(url).port);
}

/** A stand-in service that is gone when the running test has ended. */
export async function serviceForTest(options?: StandInServiceOptions) {
  const service = await startStandInService({ ...options, port: expectedPort }).catch(error => {
    if (error.code !== 'EADDRINUSE') throw error;
    return startStandInService(options);
  });
  onTestFinished(() => service.close());
  return service;
}
