// For answers that may take many minutes on a weak line: the request ends on silence, never on its total time.
import { combineAbortSignals, throwIfAborted } from '#lib/abort.ts';
import { JsonReader } from '#lib/json-reader.ts';
import { SECOND_MS } from '#lib/time.ts';
import { API_BASE_URL } from '#platform/api-base-url.ts';
import { httpExchanged } from '#services/cloud/signals.ts';
import { apiFetch, failureBelowHttp } from '#services/cloud/transport.ts';

export const MAX_SILENCE_MS = 45 * SECOND_MS;

const PIECE_BYTES = 256 * 1024;

export interface PatientOptions {
  signal?: AbortSignal;
  /** Called whenever a piece of the body arrives, with all that has come so far. */
  onBytes?(received: number): void;
  /** The lists that come back as `ShelvedRows`. */
  longLists?: readonly string[];
}

export interface PatientAnswer {
  status: number;
  ok: boolean;
  /** Undefined where the answer is no JSON. */
  json: unknown;
}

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

export async function fetchPatiently(
  path: string,
  headers: Record<string, string>,
  { signal, onBytes, longLists }: PatientOptions,
): Promise<PatientAnswer> {
  const silence = new AbortController();
  const startTimer = () => setTimeout(() => silence.abort(), MAX_SILENCE_MS);
  let timer = startTimer();
  let received = 0;
  const reader = new JsonReader(longLists);
  function write(bytes: Uint8Array) {
    clearTimeout(timer);
    reader.write(bytes);
    timer = startTimer();
    received += bytes.byteLength;
    onBytes?.(received);
  }

  try {
    const ended = combineAbortSignals(signal, silence.signal);
    const response = await apiFetch(API_BASE_URL + path, { method: 'GET', headers, signal: ended, cache: 'no-store' });
    if (response.body) await reusingMemory(response.body).pipeTo(new WritableStream({ write }), { signal: ended });
    return { status: response.status, ok: response.ok, json: received > 0 ? reader.end() : {} };
  } catch (error) {
    throwIfAborted(signal);
    throw await failureBelowHttp(error, { method: 'GET', path }, silence.signal.aborted);
  } finally {
    clearTimeout(timer);
    httpExchanged.emit({ path, sent: 0, received });
  }
}
