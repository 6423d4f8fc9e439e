import { onTestFinished } from 'vitest';
import { startStandInService, type StandInServiceOptions } from './standInService.ts';

/** A stand-in service that is gone when the running test has ended. */
export async function serviceForTest(options?: StandInServiceOptions) {
  const service = await startStandInService(options);
  onTestFinished(() => service.close());
  return service;
}
