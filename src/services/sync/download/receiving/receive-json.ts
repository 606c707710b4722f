// Receives a long answer and reads it while it arrives, on the page or in a worker.
import { combineAbortSignals, delayWithAbort } from '#lib/abort.ts';
import { JsonReader } from '#lib/json-reader.ts';
import type { TakeRows } from '#lib/shelved-rows.ts';
import { SECOND_MS } from '#lib/time.ts';
import type { Fetch } from '#services/cloud/transport.ts';

export const MAX_SILENCE_MS = 45 * SECOND_MS;

/** Between the tries to go on. They begin anew whenever something has come. */
const REST_WAITS_MS = [1, 2, 4, 8, 15].map((seconds) => seconds * SECOND_MS);

const PROGRESS_INTERVAL_MS = 100;

const PIECE_BYTES = 256 * 1024;

export interface ReceiveOptions {
  signal?: AbortSignal;
  /** Called several times a second while the body arrives, with all that has come so far. */
  onBytes?(received: number): void;
  /** Called each time the line has broken, and the rest is asked for. */
  onRetry?(): void;
  /** Gives the rest of the answer, with `after` added for how many bytes of it have come. */
  restUrl?: string;
}

/** Takes rows of the long lists while they arrive. */
export interface RowTaker {
  takers: Record<string, TakeRows>;
  /** Resolves when more may come. */
  hasRoom(): Promise<void>;
}

export interface ReceivedJson {
  status: number;
  ok: boolean;
  /** Undefined where the answer is no JSON. */
  json: unknown;
  /** In bytes. */
  received: number;
}

export type Receive<Options = ReceiveOptions> = (
  url: string,
  headers: Record<string, string>,
  options: Options,
) => Promise<ReceivedJson>;

/**
 * The same bytes, each piece in the memory of the last where the browser can: fresh memory costs more than the reading.
 * Its reader must be done with a piece before it asks for the next, as a pipe is.
 */
function reusingMemory(body: ReadableStream<Uint8Array<ArrayBuffer>>): typeof body {
  let reader: ReadableStreamBYOBReader;
  try {
    reader = body.getReader({ mode: 'byob' });
  } catch {
    return body;
  }
  let memory = new ArrayBuffer(PIECE_BYTES);
  const source: UnderlyingDefaultSource<Uint8Array<ArrayBuffer>> = {
    async pull(stream) {
      const { value, done } = await reader.read(new Uint8Array(memory));
      if (done || !value) return stream.close();
      memory = value.buffer;
      stream.enqueue(value);
    },
    cancel: (reason) => reader.cancel(reason),
  };
  return new ReadableStream(source, { highWaterMark: 0 });
}

/** The lists of the names `longLists` come back as `ShelvedRows`. */
export const receiveWith =
  (send: Fetch, longLists?: readonly string[]): Receive<ReceiveOptions & { rows?: RowTaker }> =>
  async (url, headers, { signal, onBytes, onRetry, restUrl, rows }) => {
    const reader = new JsonReader(longLists, rows?.takers);
    let received = 0;
    let toldAt = -Infinity;
    let answer: Response | undefined;
    /** The answer could not be read or saved, for which the line is not to blame. */
    let isUseless = false;

    async function take(bytes: Uint8Array): Promise<void> {
      isUseless = true;
      reader.write(bytes);
      received += bytes.byteLength;
      await rows?.hasRoom();
      isUseless = false;
      if (performance.now() - toldAt < PROGRESS_INTERVAL_MS) return;
      toldAt = performance.now();
      onBytes?.(received);
    }

    /** False when the cloud has no rest of it. */
    async function receiveFrom(address: string): Promise<boolean> {
      const silence = new AbortController();
      const startTimer = () => setTimeout(() => silence.abort(), MAX_SILENCE_MS);
      let timer = startTimer();
      async function write(bytes: Uint8Array) {
        clearTimeout(timer);
        await take(bytes);
        timer = startTimer();
      }
      try {
        const ended = combineAbortSignals(signal, silence.signal);
        const response = await send(address, { method: 'GET', headers, signal: ended, cache: 'no-store' });
        if (answer && !response.ok) return false;
        answer ??= response;
        if (response.body) await reusingMemory(response.body).pipeTo(new WritableStream({ write }), { signal: ended });
        return true;
      } finally {
        clearTimeout(timer);
      }
    }

    let [address, waits, broken] = [url, REST_WAITS_MS, undefined as unknown];
    for (;;) {
      const before = received;
      try {
        if (await receiveFrom(address)) break;
      } catch (error) {
        broken = error;
        if (received > before) waits = REST_WAITS_MS;
        const [wait, ...later] = waits;
        if (restUrl && answer?.ok && received > 0 && !isUseless && !signal?.aborted && wait !== undefined) {
          onRetry?.();
          await delayWithAbort(wait, signal);
          [address, waits] = [`${restUrl}&after=${received}`, later];
          continue;
        }
      }
      throw broken;
    }
    const { status = 0, ok = false } = answer ?? {};
    return { status, ok, json: received > 0 ? reader.end() : {}, received };
  };
