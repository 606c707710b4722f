// The values of one statement for many rows, on their way to the worker. Bytes change hands without a copy and are
// bound where they lie, and a value that is the same as in the row before takes one of them: most of a download does.
import type { SqlParams } from '../types.ts';
import { toBound } from './bound-value.ts';
import { writeText } from './write-text.ts';

export interface PackedRows {
  bytes: Uint8Array<ArrayBuffer>;
  count: number;
  /** Values a row. */
  width: number;
}

const [SAME, NULL, NUMBER, TEXT] = [0, 1, 2, 3] as const;

/** Before a text stands its length. */
const LENGTH_BYTES = 4;
const NUMBER_BYTES = 8;

const FIRST_ROOM_BYTES = 64 * 1024;

/** `room` is used for the bytes if it is large enough. */
export function packRows(rows: readonly SqlParams[], room = new ArrayBuffer(FIRST_ROOM_BYTES)): PackedRows {
  let bytes = new Uint8Array(room);
  let view = new DataView(room);
  let used = 0;

  function makeRoomFor(count: number): void {
    if (used + count <= bytes.length) return;
    const larger = new Uint8Array((used + count) * 2);
    larger.set(bytes.subarray(0, used));
    bytes = larger;
    view = new DataView(larger.buffer);
  }

  const width = rows[0]?.length ?? 0;
  let before: SqlParams | undefined;
  for (const row of rows) {
    makeRoomFor(width * (1 + NUMBER_BYTES));
    for (let place = 0; place < width; place++) {
      if (before && row[place] === before[place]) {
        bytes[used++] = SAME;
        continue;
      }
      const value = toBound(row[place]);
      if (value === null) bytes[used++] = NULL;
      else if (typeof value === 'number') {
        bytes[used++] = NUMBER;
        view.setFloat64(used, value);
        used += NUMBER_BYTES;
      } else {
        makeRoomFor(1 + LENGTH_BYTES + value.length * 3 + (width - place) * (1 + NUMBER_BYTES));
        bytes[used++] = TEXT;
        const length = writeText(value, bytes, used + LENGTH_BYTES);
        view.setUint32(used, length);
        used += LENGTH_BYTES + length;
      }
    }
    before = row;
  }
  return { bytes: bytes.subarray(0, used), count: rows.length, width };
}

export interface RowReader {
  value(place: number, value: number | null): void;
  /** Where its UTF-8 begins among the bytes. */
  text(place: number, from: number, length: number): void;
  rowEnd(): void;
}

/** Tells of each value that differs from the row before. */
export function readPackedRows({ bytes, count, width }: PackedRows, reader: RowReader): void {
  const view = new DataView(bytes.buffer, bytes.byteOffset);
  let at = 0;
  for (let row = 0; row < count; row++) {
    for (let place = 0; place < width; place++) {
      const kind = bytes[at++];
      if (kind === NULL) reader.value(place, null);
      else if (kind === NUMBER) {
        reader.value(place, view.getFloat64(at));
        at += NUMBER_BYTES;
      } else if (kind === TEXT) {
        const length = view.getUint32(at);
        at += LENGTH_BYTES;
        reader.text(place, at, length);
        at += length;
      }
    }
    reader.rowEnd();
  }
}
