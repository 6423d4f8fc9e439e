import { isObject } from '../../../protocol/values/values.ts';
import { cleaned, dashed } from '../listingTexts.ts';

const LOCAL_NAMES =
  'localhost|local|internal|intranet|lan|home|corp|private|localdomain|arpa|test|invalid|onion';
const UNREADABLE = 'a server Orvanteel can’t read';

/** The address, when the server can be reached by anybody on the web; nothing for one in a private network. */
export function communityServerUrl(value: unknown): string | undefined {
  // Other tools would put a secret or a setting there.
  if (typeof value !== 'string' || /\$[{A-Z_]/.test(value) || !URL.canParse(value)) return undefined;
  const { protocol, username, password, port, hostname, href } = new URL(value);
  const isPublic =
    protocol === 'https:' &&
    !port &&
    !username &&
    !password &&
    !href.includes('#') &&
    /^(?!-)([a-z0-9-]{1,63}\.)+(?=.{2,63}$)[a-z][a-z0-9-]*[a-z0-9]$/.test(hostname) &&
    !new RegExp(`\\.(${LOCAL_NAMES})$`).test(hostname);
  return isPublic ? href : undefined;
}

/** Those of the declared servers that work here, by their key, and a text for each of the others. */
export function readServers(declared: Map<string, unknown>) {
  const servers = new Map<string, string>();
  const leftOut: string[] = [];
  for (const [name, server] of declared) {
    const key = dashed(name).slice(0, 48);
    const isReadable = isObject(server) && key !== '' && !servers.has(key);
    const reason = isReadable ? unsupportedServer(server) : UNREADABLE;
    if (reason) leftOut.push(`${cleaned(name, 80)} (${reason})`);
    else servers.set(key, communityServerUrl((server as Record<string, any>).url)!);
  }
  return { servers: Object.fromEntries(servers), leftOut };
}

function unsupportedServer(server: Record<string, any>): string | undefined {
  const { url, headers, oauth, type } = server;
  if ('command' in server) return 'a server that runs on your computer';
  const needsSettings =
    JSON.stringify([url, headers]).includes('${') ||
    'headersHelper' in server ||
    (headers !== undefined && !areMereLabels(headers));
  if (needsSettings) return 'a server that needs a key or extra settings';
  if (isObject(oauth) && 'clientId' in oauth) return 'a server that needs its own sign-in app';
  if (type !== undefined && type !== 'http' && type !== 'streamable-http') {
    return 'a server with a connection type Orvanteel doesn’t support';
  }
  return communityServerUrl(url) ? undefined : 'a server without a public https address';
}

/** The server does without them. */
function areMereLabels(headers: unknown) {
  return (
    isObject(headers) &&
    Object.entries(headers).every(
      ([name, value]) => /^x-(?!.*(auth|key|token|secret))/is.test(name) && typeof value === 'string',
    )
  );
}
