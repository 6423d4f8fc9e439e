import { agentOfEnvironment } from './proxy.ts';

/** Waits as long as the other side works: the usual agent gives up after five silent minutes. */
export const patientAgent = agentOfEnvironment({ headersTimeout: 0, bodyTimeout: 0 });

/** For the platform's own `fetch`, whose types are those of another version. */
export const patiently = { dispatcher: patientAgent } as unknown as RequestInit;
