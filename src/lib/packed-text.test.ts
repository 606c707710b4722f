/*
 * Sends texts of very different repetitiveness through packing, unpacking and decoding, and
 * expects them back unchanged.
 */
import { expect, test } from 'vitest';
import { decodeText, packText, unpackText } from './packed-text.ts';

/**
 * Storing in bytes drops the fraction, so values stay below `most`; 128 therefore keeps the text
 * within ASCII.
 */
const random = (length: number, most: number) => Uint8Array.from({ length }, () => Math.random() * most);

test.each<[string, Uint8Array]>([
  ['nothing', new Uint8Array()],
  ['one that repeats itself', new TextEncoder().encode('a'.repeat(100_000))],
  ['letters beyond ASCII', new TextEncoder().encode('"Ɔdɔ ₵5 🍚", '.repeat(3000))],
  ['chance repeats', random(300_000, 3)],
  ['hardly a repeat', random(300_000, 128)],
])('a text comes out as it went in: %s', (_, bytes) => {
  const text = new TextDecoder().decode(bytes);
  expect(decodeText(unpackText(packText(bytes), new Uint8Array(bytes.length))) === text).toBe(true);
});
