import { generateKeyPairSync, sign } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** Before the tests: a certificate for "localhost" that every test process trusts, as Node reads it only at its start. */
export default function trustLocalhost() {
  const folder = mkdtempSync(join(tmpdir(), 'https-'));
  const file = join(folder, 'localhost.pem');
  writeFileSync(file, createCertificate());
  process.env.NODE_EXTRA_CA_CERTS = file;
  return () => rmSync(folder, { recursive: true });
}

/** Signed by itself, with its key. Node can read certificates but not make them, and OpenSSL may be missing. */
function createCertificate() {
  const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const algorithm = sequence(objectId('2a8648ce3d040302'));
  const name = sequence(der(0x31, sequence(objectId('550403'), der(0x0c, Buffer.from('localhost')))));
  const day = 86_400_000;
  const time = (moment: number) =>
    der(0x18, Buffer.from(new Date(moment).toISOString().replace(/[-T:]|\.\d+/g, '')));
  const subjectAltName = sequence(
    objectId('551d11'),
    der(0x04, sequence(der(0x82, Buffer.from('localhost')), der(0x87, Buffer.from([127, 0, 0, 1])))),
  );
  const content = sequence(
    der(0xa0, der(0x02, Buffer.from([2]))),
    der(0x02, Buffer.from([1])),
    algorithm,
    name,
    sequence(time(Date.now() - day), time(Date.now() + day)),
    name,
    publicKey.export({ type: 'spki', format: 'der' }),
    der(0xa3, sequence(subjectAltName)),
  );
  const signature = Buffer.concat([Buffer.from([0]), sign('sha256', content, privateKey)]);
  const certificate = sequence(content, algorithm, der(0x03, signature));
  const text = certificate.toString('base64').replace(/.{64}/g, '$&\n');
  return `-----BEGIN CERTIFICATE-----\n${text}\n-----END CERTIFICATE-----\n${privateKey.export({ type: 'pkcs8', format: 'pem' })}`;
}

function der(tag: number, ...parts: Buffer[]) {
  const { length } = Buffer.concat(parts);
  // Browsers take none but the shortest form.
  const size = length < 128 ? [length] : length < 256 ? [0x81, length] : [0x82, length >> 8, length & 0xff];
  return Buffer.concat([Buffer.from([tag, ...size]), ...parts]);
}

function sequence(...parts: Buffer[]) {
  return der(0x30, ...parts);
}

function objectId(hex: string) {
  return der(0x06, Buffer.from(hex, 'hex'));
}
