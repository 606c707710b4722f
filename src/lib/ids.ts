import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';

const secureBytes = (count: number): Uint8Array => crypto.getRandomValues(new Uint8Array(count));
let randomBytes = secureBytes;

/** Replaces the source of all randomness, for tests; without an argument the secure one is back. */
export function setRandomSource(next: (count: number) => Uint8Array = secureBytes): void {
  randomBytes = next;
}

export const randomHex = (byteCount: number): string => bytesToHex(randomBytes(byteCount));

/** From 0 up to, but not including, 1. */
export const randomFraction = (): number => Number.parseInt(randomHex(4), 16) / 2 ** 32;

export const randomBase36 = (length: number): string =>
  Array.from({ length }, () => Math.floor(randomFraction() * 36).toString(36)).join('');

/** Puts the hyphens of a UUID into 32 hexadecimal digits. */
export const hyphenateUuid = (hex: string): string =>
  [hex.slice(0, 8), hex.slice(8, 12), hex.slice(12, 16), hex.slice(16, 20), hex.slice(20)].join('-');

/** The first 32 of these hexadecimal digits, with a UUID's version and variant set in them. */
export function uuidFromHex(hex: string, version: 4 | 5 | 8 = 4): string {
  const variant = '89ab'.charAt(Number.parseInt(hex.charAt(16), 16) % 4);
  return hyphenateUuid(`${hex.slice(0, 12)}${version}${hex.slice(13, 16)}${variant}${hex.slice(17, 32)}`);
}

/** A random version-4 UUID: the id of every new record. */
export const newSyncUuid = (): string => uuidFromHex(randomHex(16));

export const isSyncUuid = (value: unknown): value is string =>
  typeof value === 'string' && /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i.test(value);

export const sha256Hex = (text: string): string => bytesToHex(sha256(utf8ToBytes(text)));
