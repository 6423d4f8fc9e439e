/*
 * Runs an HTTPS server on the loopback address, at a port the system picks, and answers each
 * request with what the caller's function returns.
 */
import { readFileSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { receiveRequest, sendAnswer, type Answer, type ReceivedRequest } from './service/http.ts';

/** Serves "localhost" until the test process ends, with a certificate that it trusts. */
export async function startHttpsServer(answer: (request: ReceivedRequest) => Answer): Promise<string> {
  // This one file holds both the certificate and its private key.
  const pem = readFileSync(process.env.NODE_EXTRA_CA_CERTS!);
  const server = createServer({ key: pem, cert: pem }, (incoming, response) => {
    void receiveRequest(incoming).then(request => sendAnswer(response, answer(request)));
  });
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  server.unref();
  return `https://localhost:${(server.address() as AddressInfo).port}`;
}
