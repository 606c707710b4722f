// Texts on their way out of SQLite's memory. To decode each by itself costs many times what the query does, so they are
// gathered there, decoded together, and cut apart again.
import type { SqlValue } from '../types.ts';

const ROOM_BYTES = 64 * 1024;
const MOST_TEXTS = 4096;

const decoder = new TextDecoder('utf-8', { ignoreBOM: true });

/** As JavaScript counts a text's length. */
function lengthOf(utf8: Uint8Array, start: number, end: number): number {
  let length = 0;
  for (let at = start; at < end; at++) {
    const byte = utf8[at] as number;
    if ((byte & 0xc0) !== 0x80) length += byte < 0xf0 ? 1 : 2;
  }
  return length;
}

/** `memory` is asked for anew each time, since it moves when it grows. */
export function createTextReader(memory: () => Uint8Array, alloc: (bytes: number) => number) {
  const room = alloc(ROOM_BYTES);
  const columns: SqlValue[][] = [];
  const [places, ends] = [new Int32Array(MOST_TEXTS), new Int32Array(MOST_TEXTS)];
  let used = 0;

  /** Only now do the texts stand in their columns. */
  function finish(): void {
    if (columns.length === 0) return;
    const bytes = memory().subarray(room, room + used);
    const all = decoder.decode(bytes);
    const isAscii = all.length === used;
    // A damaged text may be decoded to any length, and would shift all that follow it.
    const isSound = isAscii || lengthOf(bytes, 0, used) === all.length;
    let start = 0;
    let from = 0;
    for (let text = 0; text < columns.length; text++) {
      const end = ends[text] as number;
      const to = isAscii ? end : from + lengthOf(bytes, start, end);
      const value = isSound ? all.slice(from, to) : decoder.decode(bytes.subarray(start, end));
      (columns[text] as SqlValue[])[places[text] as number] = value;
      [start, from] = [end, to];
    }
    columns.length = used = 0;
  }

  /** Adds the text to the end of `column`. */
  function read(start: number, length: number, column: SqlValue[]): void {
    if (length > ROOM_BYTES) {
      column.push(decoder.decode(memory().subarray(start, start + length)));
      return;
    }
    if (used + length > ROOM_BYTES || columns.length === MOST_TEXTS) finish();
    memory().copyWithin(room + used, start, start + length);
    used += length;
    ends[columns.length] = used;
    places[columns.length] = column.push('') - 1;
    columns.push(column);
  }

  return { read, finish, room };
}
