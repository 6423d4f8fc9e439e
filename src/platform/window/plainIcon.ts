import { crc32, deflateSync } from 'node:zlib';

/** A PNG picture of 512 by 512 points in one colour ("#rrggbb"), for a window without an icon of its own. */
export function plainIcon(color: string): Buffer {
  const size = 512;
  const point = Buffer.from(color.slice(1, 7), 'hex');
  const row = Buffer.concat([Buffer.of(0), ...Array<Buffer>(size).fill(point)]);
  const header = Buffer.from('00000200000002000802000000', 'hex');
  return Buffer.concat([
    Buffer.from('89504e470d0a1a0a', 'hex'),
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(Buffer.concat(Array<Buffer>(size).fill(row)))),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

function chunk(type: string, data: Buffer) {
  const body = Buffer.concat([Buffer.from(type), data]);
  const numbers = Buffer.alloc(8);
  numbers.writeUInt32BE(data.length);
  numbers.writeUInt32BE(crc32(body), 4);
  return Buffer.concat([numbers.subarray(0, 4), body, numbers.subarray(4)]);
}
