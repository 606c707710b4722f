import { expect, test } from 'vitest';
import type { SqlValue } from '../types.ts';
import { createTextReader } from './read-texts.ts';

/**
 * More than twice the 4096 texts that the reader gathers, so it empties its room twice on the way.
 */
const ids = Array.from({ length: 9000 }, (_, index) => `id-${index}`);
const bytesOf = (text: string) => [...new TextEncoder().encode(text)];

test.each<[string, number[][]]>([
  ['ids', ids.map(bytesOf)],
  ['names', ['Nescafé', '', 'Ɔdɔ 5 ₵', '🍞🥖', 'Rice'].map(bytesOf)],
  ['one longer than the room', ['before', 'é'.repeat(70_000), 'after é'].map(bytesOf)],
  ['a damaged one', [bytesOf('é'), [0xf0, 0x9f], [0x41, 0x80, 0x80], bytesOf('Rice ₵')]],
])('texts come out as each would by itself: %s', (_, texts) => {
  const memory = new Uint8Array(1_000_000);
  const reader = createTextReader(
    () => memory,
    (bytes) => memory.length - bytes,
  );
  const column: SqlValue[] = [];
  for (const bytes of texts) {
    // Each text overwrites the one before, so the reader must have copied it to its room at the
    // memory's end.
    memory.set(bytes);
    reader.read(0, bytes.length, column);
  }
  reader.finish();
  expect(column).toEqual(texts.map((bytes) => new TextDecoder().decode(new Uint8Array(bytes))));
});
