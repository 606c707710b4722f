// Receives a long answer and reads it while it arrives, on the page or in a worker.
import { combineAbortSignals } from '#lib/abort.ts';
import { JsonReader } from '#lib/json-reader.ts';
import type { TakeRows } from '#lib/shelved-rows.ts';
import { SECOND_MS } from '#lib/time.ts';
import type { Fetch } from '#services/cloud/transport.ts';

export const MAX_SILENCE_MS = 45 * SECOND_MS;

const PROGRESS_INTERVAL_MS = 100;

const PIECE_BYTES = 256 * 1024;

export interface ReceiveOptions {
  signal?: AbortSignal;
  /** Called several times a second while the body arrives, with all that has come so far. */
  onBytes?(received: number): void;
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
  async (url, headers, { signal, onBytes, rows }) => {
    const silence = new AbortController();
    const startTimer = () => setTimeout(() => silence.abort(), MAX_SILENCE_MS);
    let timer = startTimer();
    let received = 0;
    let toldAt = -Infinity;
    const reader = new JsonReader(longLists, rows?.takers);
    async function write(bytes: Uint8Array) {
      clearTimeout(timer);
      reader.write(bytes);
      await rows?.hasRoom();
      timer = startTimer();
      received += bytes.byteLength;
      if (performance.now() - toldAt < PROGRESS_INTERVAL_MS) return;
      toldAt = performance.now();
      onBytes?.(received);
    }

    try {
      const ended = combineAbortSignals(signal, silence.signal);
      const response = await send(url, { method: 'GET', headers, signal: ended, cache: 'no-store' });
      if (response.body) await reusingMemory(response.body).pipeTo(new WritableStream({ write }), { signal: ended });
      return { status: response.status, ok: response.ok, json: received > 0 ? reader.end() : {}, received };
    } finally {
      clearTimeout(timer);
    }
  };
