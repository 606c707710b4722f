// For answers that may take many minutes on a weak line: the request ends on silence, never on its total time.
import { combineAbortSignals, throwIfAborted } from '#lib/abort.ts';
import { JsonReader, type LongLists } from '#lib/json-reader.ts';
import { SECOND_MS } from '#lib/time.ts';
import { API_BASE_URL } from '#platform/api-base-url.ts';
import type { ScratchSpace } from '#platform/scratch-space.ts';
import { apiFetch, failureBelowHttp } from '#services/cloud/transport.ts';

export const MAX_SILENCE_MS = 45 * SECOND_MS;

export interface PatientOptions {
  signal?: AbortSignal;
  /** Called whenever a piece of the body arrives, with all that has come so far. */
  onBytes?(received: number): void;
  longLists?: LongLists & ScratchSpace;
}

export interface PatientAnswer {
  status: number;
  ok: boolean;
  /** Undefined where the answer is no JSON. */
  json: unknown;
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
  async function write(bytes: Uint8Array) {
    clearTimeout(timer);
    // A fast line must not outrun the disk.
    await longLists?.settled();
    timer = startTimer();
    reader.write(bytes);
    received += bytes.byteLength;
    onBytes?.(received);
  }

  try {
    const ended = combineAbortSignals(signal, silence.signal);
    const response = await apiFetch(API_BASE_URL + path, { method: 'GET', headers, signal: ended, cache: 'no-store' });
    await response.body?.pipeTo(new WritableStream({ write }), { signal: ended });
    return { status: response.status, ok: response.ok, json: received > 0 ? reader.end() : {} };
  } catch (error) {
    throwIfAborted(signal);
    throw await failureBelowHttp(error, { method: 'GET', path }, silence.signal.aborted);
  } finally {
    clearTimeout(timer);
  }
}
