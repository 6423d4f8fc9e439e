import { BackendClient } from '../service/backendClient.ts';
import type { ChatHost } from './chatHost.ts';

/** For single questions in the user's name. An access token that the service refuses is renewed. */
export async function openSignedInClient(
  signIn: ChatHost['signIn'],
  backendUrl: string,
): Promise<BackendClient> {
  return new BackendClient(backendUrl, await signIn.getAccessToken(backendUrl), {
    async recoverAuth(rejectedToken = '') {
      const token = await signIn.refreshAccessToken(backendUrl, rejectedToken);
      return token ? { token } : { failure: 'rejected' };
    },
  });
}
