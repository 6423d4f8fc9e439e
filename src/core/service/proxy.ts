import { EnvHttpProxyAgent, ProxyAgent, setGlobalDispatcher } from 'undici';

const THIS_COMPUTER = ['localhost', '127.0.0.1', '[::1]'];

/** Sends requests as `HTTP_PROXY`, `HTTPS_PROXY` and `NO_PROXY` say; those to this computer always go straight there. */
export function agentOfEnvironment(options?: EnvHttpProxyAgent.Options): EnvHttpProxyAgent {
  const exceptions = (process.env.no_proxy ?? process.env.NO_PROXY ?? '').trim();
  const noProxy = exceptions === '*' ? exceptions : [exceptions, ...THIS_COMPUTER].join(',');
  const proxies = { httpProxy: proxyIn('http_proxy'), httpsProxy: proxyIn('https_proxy') };
  return new EnvHttpProxyAgent({ ...options, ...proxies, noProxy });
}

/** Most programs also take "host:port". One that can't be used must not keep the application from starting. */
function proxyIn(name: string): string | undefined {
  const value = (process.env[name] ?? process.env[name.toUpperCase()])?.trim();
  if (!value) return value;
  const url = value.includes('://') ? value : `http://${value}`;
  try {
    void new ProxyAgent(url).close();
    return url;
  } catch {
    // Its address may hold a password.
    console.warn(`[Desktop] The proxy in ${name.toUpperCase()} can't be used.`);
    return '';
  }
}

/** For every `fetch` of this process that names no agent of its own. */
export function useProxyOfEnvironment(): void {
  setGlobalDispatcher(agentOfEnvironment());
}
