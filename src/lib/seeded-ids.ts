// Apart from `ids.ts`, because the sign-in needs no MD5.
import { md5 } from '@noble/hashes/legacy.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { uuidFromHex } from './ids.ts';

export const md5Hex = (text: string): string => bytesToHex(md5(utf8ToBytes(text)));

const MOST_KNOWN = 100;

/** Whoever works on a sale asks for the same few again and again. */
const known = new Map<string, string>();

/** The id that every device and the cloud make alike from the same seed. */
export function seededUuid(seed: string): string {
  const id = known.get(seed) ?? uuidFromHex(md5Hex(seed));
  if (known.size >= MOST_KNOWN) known.clear();
  known.set(seed, id);
  return id;
}
