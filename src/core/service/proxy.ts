import { EnvHttpProxyAgent, setGlobalDispatcher } from 'undici';

const THIS_COMPUTER = ['localhost', '127.0.0.1', '[::1]'];

/** Sends requests as `HTTP_PROXY`, `HTTPS_PROXY` and `NO_PROXY` say; those to this computer always go straight there. */
export function agentOfEnvironment(options?: EnvHttpProxyAgent.Options): EnvHttpProxyAgent {
  const exceptions = (process.env.no_proxy ?? process.env.NO_PROXY ?? '').trim();
  const noProxy = exceptions === '*' ? exceptions : [exceptions, ...THIS_COMPUTER].join(',');
  return new EnvHttpProxyAgent({ ...options, noProxy });
}

/** For every `fetch` of this process that names no agent of its own. */
export function useProxyOfEnvironment(): void {
  setGlobalDispatcher(agentOfEnvironment());
}
