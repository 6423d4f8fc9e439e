import type { Socket } from 'node:net';
import { buildConnector, Dispatcher, EnvHttpProxyAgent, ProxyAgent, setGlobalDispatcher } from 'undici';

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

/** Connects to where a request to this address would go, and on the same way: for what isn't sent as a request. */
export function connectLikeRequests({ origin }: URL, signal: AbortSignal): Promise<Socket> {
  return new Promise((resolve, reject) => {
    const agent = agentOfEnvironment({
      // Called with how the way that was chosen makes its connections.
      factory: (_origin, { connect }: { connect?: unknown }) =>
        new Connecting(typeof connect === 'function' ? (connect as Connect) : buildConnector({})),
    });
    class Connecting extends Dispatcher {
      readonly #connect: Connect;

      constructor(connect: Connect) {
        super();
        this.#connect = connect;
      }

      override dispatch() {
        const { protocol, host, hostname, port } = new URL(origin);
        signal.addEventListener('abort', () => reject(signal.reason as Error), { once: true });
        this.#connect({ protocol, host, hostname, port, signal }, (error, socket) => {
          if (error) reject(error);
          else if (signal.aborted) socket.destroy();
          else resolve(socket);
        });
        return true;
      }
    }
    agent.dispatch({ origin, path: '/', method: 'GET' }, {});
  });
}

type Connect = (
  options: buildConnector.Options & { signal: AbortSignal },
  callback: buildConnector.Callback,
) => void;
