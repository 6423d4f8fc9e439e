import { createHash, randomBytes } from 'node:crypto';

/** Proves, when the code is exchanged, that this is who sent the browser to the sign-in page. */
export function createPkcePair(verifierBytes: number) {
  const codeVerifier = randomBytes(verifierBytes).toString('base64url');
  const codeChallenge = createHash('sha256').update(codeVerifier).digest('base64url');
  return { codeVerifier, codeChallenge };
}
