// A long list of JSON rows, kept compressed until it is read back a batch at a time. Half a year of sales as text or as
// objects would take more memory than a cheap laptop has.
import { asRecords, type JsonRecord } from './values.ts';

const BLOCK_BYTES = 1024 * 1024;
const BLOCKS_PER_BATCH = 4;
const FORMAT = 'deflate-raw';

const [COMMA, SPACE] = [0x2c, 0x20];

/** Rows that may be too many to stand in memory together. */
export interface RowBatches {
  length: number;
  batches(): AsyncIterable<JsonRecord[]>;
}

function through(bytes: Uint8Array, transform: ReadableWritablePair): ReadableStream<Uint8Array<ArrayBuffer>> {
  const source = new ReadableStream({
    start(stream) {
      stream.enqueue(bytes);
      stream.close();
    },
  });
  return source.pipeThrough(transform);
}

const parseRows = (text: string) => asRecords(JSON.parse(`[${text}]`));

async function readBlock(block: ArrayBuffer): Promise<JsonRecord[]> {
  const decoder = new TextDecoder();
  let text = '';
  const write = (bytes: Uint8Array) => {
    text += decoder.decode(bytes, { stream: true });
  };
  await through(new Uint8Array(block), new DecompressionStream(FORMAT)).pipeTo(new WritableStream({ write }));
  return parseRows(text);
}

export class ShelvedRows implements RowBatches {
  length = 0;
  readonly #blocks: ArrayBuffer[] = [];
  /** The rows after the last whole block: all of them in a small shop, which then waits for no compression. */
  #rest = '';
  /** The two take turns: fresh memory for each block would cost more than all that is done with it. */
  #open = new Uint8Array(BLOCK_BYTES * 1.25);
  #resting = new Uint8Array(BLOCK_BYTES * 1.25);
  #used = 0;

  /** The next bytes between the list's brackets. */
  write(bytes: Uint8Array): void {
    const needed = this.#used + bytes.length;
    if (needed > this.#open.length) {
      const written = this.#open;
      this.#open = new Uint8Array(needed * 2);
      this.#open.set(written);
    }
    this.#open.set(bytes, this.#used);
    this.#used = needed;
  }

  /**
   * `count` more rows are complete with what was written; the comma after them is not written. While this settles,
   * `write` may go on, but no further rows may end.
   */
  async rowsEnd(count: number): Promise<void> {
    this.length += count;
    if (this.#used < BLOCK_BYTES) this.write(Uint8Array.of(COMMA));
    else await this.#shelve();
  }

  listEnd(count: number): void {
    const rest = this.#open.subarray(0, this.#used);
    if (this.length === 0 && rest.every((byte) => byte <= SPACE)) return;
    this.length += count;
    this.#rest = new TextDecoder().decode(rest);
  }

  async #shelve(): Promise<void> {
    const text = this.#open.subarray(0, this.#used);
    [this.#open, this.#resting, this.#used] = [this.#resting, this.#open, 0];
    this.#blocks.push(await new Response(through(text, new CompressionStream(FORMAT))).arrayBuffer());
  }

  /** Throws at a row that is no JSON. */
  async *batches(): AsyncGenerator<JsonRecord[]> {
    const read = async (from: number) =>
      (await Promise.all(this.#blocks.slice(from, from + BLOCKS_PER_BATCH).map(readBlock))).flat();
    // The next batch is read while the caller saves this one.
    for (let at = 0, next = read(0); at < this.#blocks.length; at += BLOCKS_PER_BATCH) {
      const rows = await next;
      next = read(at + BLOCKS_PER_BATCH);
      // Its failure is thrown at its turn, if that comes.
      next.catch(() => {});
      yield rows;
    }
    if (this.#rest) yield parseRows(this.#rest);
  }
}
