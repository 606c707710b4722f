// A long list of JSON rows, put away as text until it is read back a batch at a time. Half a year of sales as objects
// would take more memory than a cheap laptop has.
import { asRecords, type JsonRecord, sumBy } from './values.ts';

const BATCH_BYTES = 4 * 1024 * 1024;
const COMMA = Uint8Array.of(0x2c);
const SPACE = 0x20;

/** Puts a text away, and returns how to get it back. */
export type Shelve = (text: Blob) => () => Promise<string>;

/** Rows that may be too many to stand in memory together. */
export interface RowBatches {
  length: number;
  batches(): AsyncIterable<JsonRecord[]>;
}

export class ShelvedRows implements RowBatches {
  length = 0;
  readonly #shelve: Shelve;
  readonly #shelved: ReturnType<Shelve>[] = [];
  readonly #open: Uint8Array[] = [];

  constructor(shelve: Shelve) {
    this.#shelve = shelve;
  }

  /** The next bytes between the list's brackets. */
  write(bytes: Uint8Array): void {
    this.#open.push(bytes);
  }

  /** `count` more rows are complete with what was written; the comma after them is not written. */
  rowsEnd(count: number): void {
    this.length += count;
    if (sumBy(this.#open, ({ length }) => length) < BATCH_BYTES) this.write(COMMA);
    else this.#shelveOpen();
  }

  listEnd(count: number): void {
    if (this.length === 0 && this.#open.every((bytes) => bytes.every((byte) => byte <= SPACE))) return;
    this.length += count;
    this.#shelveOpen();
  }

  #shelveOpen(): void {
    this.#shelved.push(this.#shelve(new Blob(['[', ...(this.#open.splice(0) as BlobPart[]), ']'])));
  }

  /** Throws at a row that is no JSON. */
  async *batches(): AsyncGenerator<JsonRecord[]> {
    // The next batch is read while the caller saves this one.
    const open = async (index: number) => asRecords(JSON.parse((await this.#shelved[index]?.()) ?? '[]'));
    for (let index = 0, next = open(0); index < this.#shelved.length; index++) {
      const rows = await next;
      next = open(index + 1);
      // Its failure is thrown at its turn, if that comes.
      next.catch(() => {});
      yield rows;
    }
  }
}
