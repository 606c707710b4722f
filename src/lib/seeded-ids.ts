// Apart from `ids.ts`, because the sign-in needs no MD5.
import { md5 } from '@noble/hashes/legacy.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { uuidFromHex } from './ids.ts';

export const md5Hex = (text: string): string => bytesToHex(md5(utf8ToBytes(text)));

/** The id that every device and the cloud make alike from the same seed. */
export const seededUuid = (seed: string): string => uuidFromHex(md5Hex(seed));
