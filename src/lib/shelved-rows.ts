// A long list of JSON rows, kept packed until it is read back a batch at a time. Half a year of sales as text or as
// objects would take more memory than a cheap laptop has.
import { decodeText, packText, unpackText } from './packed-text.ts';
import { asRecords, type JsonRecord } from './values.ts';

const BATCH_BYTES = 1024 * 1024;

/** A batch is parsed in parts of this length: a longer text needs fresh memory, which costs more than reading it. */
const PART_BYTES = 32 * 1024;

const [COMMA, SPACE] = [0x2c, 0x20];

/** Rows that may be too many to stand in memory together. */
export interface RowBatches {
  length: number;
  /** Can be read once: what was read gives its memory back. */
  takeBatches(): Iterable<JsonRecord[]>;
}

interface Batch {
  packed: Uint8Array<ArrayBuffer>;
  /** Where, among the unpacked bytes, its parts end. */
  partEnds: number[];
}

/** Takes a full batch at once, so that it need not be shelved. False leaves it to the shelf. */
export type TakeRows = (rows: JsonRecord[]) => boolean;

const parseParts = (bytes: Uint8Array, partEnds: readonly number[]): JsonRecord[] =>
  partEnds.flatMap((end, part) =>
    asRecords(JSON.parse(`[${decodeText(bytes.subarray(partEnds[part - 1] ?? 0, end))}]`)),
  );

export class ShelvedRows implements RowBatches {
  /** Of the rows on the shelf. */
  length = 0;
  readonly #batches: Batch[] = [];
  #isTaken = false;
  /** Takes one batch after the other: fresh memory for each would cost more than all that is done with it. */
  #room = new Uint8Array();
  #used = 0;
  #partEnds: number[] = [];
  #longest = 0;
  readonly #take?: TakeRows;
  #hasGivenAny = false;

  constructor(take?: TakeRows) {
    this.#take = take;
  }

  /** The next bytes between the list's brackets. */
  write(bytes: Uint8Array): void {
    const needed = this.#used + bytes.length;
    if (needed > this.#room.length) {
      const written = this.#room;
      this.#room = new Uint8Array(needed * 2);
      this.#room.set(written);
    }
    this.#room.set(bytes, this.#used);
    this.#used = needed;
  }

  /** `count` more rows are complete with what was written; the comma after them is not written. */
  rowsEnd(count: number): void {
    this.length += count;
    if (this.#used - (this.#partEnds.at(-1) ?? 0) < PART_BYTES) this.write(Uint8Array.of(COMMA));
    else if (this.#used < BATCH_BYTES) this.#partEnds.push(this.#used);
    else this.#endBatch(true);
  }

  listEnd(count: number): void {
    if (this.length === 0 && this.#room.subarray(0, this.#used).every((byte) => byte <= SPACE)) return;
    this.length += count;
    this.#endBatch(this.#hasGivenAny);
    this.#room = new Uint8Array();
  }

  #endBatch(mayBeTaken: boolean): void {
    this.#partEnds.push(this.#used);
    const bytes = this.#room.subarray(0, this.#used);
    if (!(mayBeTaken && this.#give(bytes))) {
      this.#batches.push({ packed: packText(bytes), partEnds: this.#partEnds });
      this.#longest = Math.max(this.#longest, this.#used);
    }
    this.#used = 0;
    this.#partEnds = [];
  }

  #give(bytes: Uint8Array): boolean {
    if (!this.#take) return false;
    const rows = parseParts(bytes, this.#partEnds);
    if (!this.#take(rows)) return false;
    this.length -= rows.length;
    this.#hasGivenAny = true;
    return true;
  }

  /** Throws at a row that is no JSON. */
  *batches(): Generator<JsonRecord[]> {
    if (this.#isTaken) throw new Error('The rows were taken already');
    const room = new Uint8Array(this.#longest);
    for (const { packed, partEnds } of this.#batches) {
      yield parseParts(unpackText(packed, room), partEnds);
    }
  }

  *takeBatches(): Generator<JsonRecord[]> {
    let taken = 0;
    for (const rows of this.batches()) {
      this.#isTaken = true;
      // What is merely dropped stays until the browser collects its garbage, long after the register opened.
      this.#batches[taken++]?.packed.buffer.transfer(0);
      yield rows;
    }
  }
}
