import { lookup as lookupCallback } from 'node:dns';
import { lookup } from 'node:dns/promises';
import { BlockList, isIP } from 'node:net';
import { fetch, getGlobalDispatcher } from 'undici';
import { isSoonDrawn } from '../../protocol/values/svgDrawing.ts';
import { agentOfEnvironment } from './proxy.ts';

const TIME_LIMIT = 15_000;
const SIZE_LIMIT = 20 * 1024 * 1024;

/** A picture in a model's answer may name any address, and others may lead to one: none on this machine or in its network
 *  is asked, but for the host that the user has chosen. */
export async function fetchPicture(
  url: string,
  chosenHost?: string,
  redirectsLeft = 5,
): Promise<{ type: string; bytes: Buffer }> {
  const { protocol, host, hostname } = new URL(url);
  const isChosen = host === chosenHost;
  const address = hostname.replace(/^\[|\]$/g, '');
  const isOfWeb = protocol === 'https:' || (protocol === 'http:' && chosenHost !== undefined);
  // Names are judged when they are looked up, below; an address never is.
  if (!isOfWeb || (!isChosen && isIP(address) && !isPublic(address))) {
    throw new Error(`No picture is taken from ${url}.`);
  }
  if (!isChosen) await refusePrivateName(address);
  const response = await fetch(url, {
    dispatcher: isChosen ? getGlobalDispatcher() : publicOnly,
    signal: AbortSignal.timeout(TIME_LIMIT),
    headers: { accept: 'image/*' },
    redirect: 'manual',
  });
  const next = response.status >= 300 && response.status < 400 && response.headers.get('location');
  if (next) {
    await response.body?.cancel();
    if (!redirectsLeft) throw new Error(`${url} leads on and on.`);
    return fetchPicture(new URL(next, url).href, chosenHost, redirectsLeft - 1);
  }
  const type = response.headers.get('content-type') ?? '';
  if (!response.ok || !response.body) throw new Error(`${url} answers ${response.status}.`);
  if (!/^image\//i.test(type)) {
    await response.body.cancel();
    throw new Error(`${url} is no picture but ${type || 'something unnamed'}.`);
  }
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body) {
    size += chunk.length;
    // Leaving the loop ends the download.
    if (size > SIZE_LIMIT) throw new Error(`${url} is larger than ${SIZE_LIMIT / 1024 / 1024} MB.`);
    chunks.push(chunk);
  }
  const bytes = Buffer.concat(chunks);
  if (/svg/i.test(type) && !isSoonDrawn(bytes.toString()))
    throw new Error(`${url} would take too long to draw.`);
  return { type, bytes };
}

const closedNetworks = new BlockList();
for (const [network, prefix] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 24],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['224.0.0.0', 3],
] as const) {
  closedNetworks.addSubnet(network, prefix, 'ipv4');
}
for (const [network, prefix] of [
  ['::', 127],
  ['fc00::', 7],
  ['fe80::', 10],
  ['ff00::', 8],
] as const) {
  closedNetworks.addSubnet(network, prefix, 'ipv6');
}

/** Written as IPv6, IPv4 addresses are still judged as what they are. */
export function isPublic(address: string) {
  return !closedNetworks.check(address, isIP(address) === 6 ? 'ipv6' : 'ipv4');
}

/** A proxy looks names up by itself, and may stand in a closed network. Behind one, a public name is often unknown here. */
async function refusePrivateName(hostname: string) {
  const addresses = isIP(hostname) ? [] : await lookup(hostname, { all: true }).catch(() => []);
  if (addresses.length > 0 && !addresses.some(({ address }) => isPublic(address)))
    throw new Error(`No picture is taken from ${hostname}, which has no public address.`);
}

/** Without a proxy, judges the address that is really connected to: a second look-up could give another. */
const publicOnly = agentOfEnvironment({
  connect: {
    lookup(hostname, options, callback) {
      lookupCallback(hostname, { ...options, all: true }, (error, addresses) => {
        if (error) return callback(error, []);
        const allowed = addresses.filter(({ address }) => isPublic(address));
        if (!allowed.length) return callback(new Error(`${hostname} has no public address.`), []);
        if (options.all) callback(null, allowed);
        else callback(null, allowed[0]!.address, allowed[0]!.family);
      });
    },
  },
});
