// Plays the street map's tile server with one pale sheet, so that the map needs no internet.
import { crc32, deflateSync } from 'node:zlib';
import { described, open } from '../core/call.ts';
import { tileCalls } from './calls.ts';

const SIZE = 256;
const RULE_EVERY = 64;
const [PAPER, RULE] = [0xf1, 0xe2];

/**
 * Frames one PNG chunk: the length counts the data alone, while the checksum covers type and data.
 * The 8 extra bytes are those two numbers, so an empty chunk takes 12.
 */
function chunk(type: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type), data]);
  const framed = Buffer.alloc(body.length + 8);
  framed.writeUInt32BE(data.length);
  body.copy(framed, 4);
  framed.writeUInt32BE(crc32(body), body.length + 4);
  return framed;
}

function ruledSheet() {
  const header = Buffer.alloc(13);
  header.writeUInt32BE(SIZE, 0);
  header.writeUInt32BE(SIZE, 4);
  header[8] = 8; // bits of grey
  // The remainder is 0 at 0, 64, 128 and 192, which draws the darker lines there. Each row is 257
  // bytes, the filter byte included.
  const rows = Array.from({ length: SIZE }, (_, y) => [
    0, // no filter
    ...Array.from({ length: SIZE }, (_, x) => (x % RULE_EVERY && y % RULE_EVERY ? PAPER : RULE)),
  ]);
  return Buffer.concat([
    Buffer.from('89504e470d0a1a0a', 'hex'),
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(Buffer.from(rows.flat()))),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

/**
 * Built once on loading and sent for every tile, whatever its place or zoom.
 */
const TILE = ruledSheet();

const HEADERS = {
  'Content-Type': 'image/png',
  'Cache-Control': 'public, max-age=86400',
  'Cross-Origin-Resource-Policy': 'cross-origin',
};

export const tileRoutes = described(tileCalls, {
  'GET /tiles/:z/:x/:file': open(() => new Response(TILE, { headers: HEADERS })),
});
