// How many rows travel together, and how one bad row is kept from stopping its neighbours.
import { reportOf } from '#lib/attempt.ts';
import { SECOND_MS } from '#lib/time.ts';
import { ApiError, hasApiStatus } from '#services/cloud/api-error.ts';
import type { PushResponse, PushResult } from './types.ts';

const MAX_BATCH_ROWS = 100;
const MAX_BATCH_BYTES = 512 * 1024;
const ENVELOPE_BYTES = 64;
const MIN_ROW_BYTES = 256;
const MIN_TIMEOUT_MS = 15 * SECOND_MS;
const WEAK_LINE_BYTES_PER_SECOND = 4000;

const encodedSize = (value: unknown) => new TextEncoder().encode(JSON.stringify(value)).length;

/** The timeout grows with the batch: with a fixed one, a day's backlog would never get through a weak line. */
export const pushTimeoutMs = (batch: readonly unknown[]): number =>
  Math.max(MIN_TIMEOUT_MS, Math.ceil(encodedSize(batch) / WEAK_LINE_BYTES_PER_SECOND) * SECOND_MS);

/** An operation above the byte limit travels alone. */
export function splitPushBatches<T>(operations: readonly T[]): T[][] {
  const batches: T[][] = [];
  let bytes = 0;
  for (const operation of operations) {
    const size = Math.max(MIN_ROW_BYTES, encodedSize(operation));
    const batch = batches.at(-1);
    if (batch && batch.length < MAX_BATCH_ROWS && bytes + size <= MAX_BATCH_BYTES) {
      batch.push(operation);
      bytes += size;
    } else {
      batches.push([operation]);
      bytes = ENVELOPE_BYTES + size;
    }
  }
  return batches;
}

const statusOf = (error: unknown) => (error instanceof ApiError ? error.statusCode : undefined);

export function isEntityTooLargeError(error: unknown): boolean {
  const text = reportOf(error);
  if (/(entity|payload) too large/i.test(text)) return true;
  return error instanceof ApiError ? error.statusCode === 413 : text.includes('413');
}

export const isRowAttributablePushError = (error: unknown): boolean => hasApiStatus(error, 400, 500);

export const requestRejectedResult = (id: string, error: unknown): PushResult => ({
  id,
  success: false,
  error: `Server refused this change (HTTP ${statusOf(error) ?? '?'}): ${reportOf(error) || 'request failed'}`,
  code: 'PUSH_REQUEST_REJECTED',
  request_status: statusOf(error),
});

/**
 * Sends the batches one after the other, and halves a refused one until single rows carry the refusal. Only one batch
 * of a push is searched for a 400 or 500: when the next fails too, the fault is hardly a row's. Throws when nothing landed.
 */
export async function pushBatchesIsolatingFailures<T extends { id: string }>(
  batches: readonly T[][],
  send: (batch: T[]) => Promise<{ results?: PushResult[] } | null>,
): Promise<PushResponse> {
  let searchedForBadRow = false;

  async function sendHalving(batch: T[], maySearch: boolean): Promise<PushResult[]> {
    try {
      const results = (await send(batch))?.results;
      return Array.isArray(results) ? results : [];
    } catch (error) {
      const tooLarge = isEntityTooLargeError(error);
      if (!tooLarge && !(maySearch && isRowAttributablePushError(error))) throw error;
      if (batch.length === 1) return batch.map(({ id }) => requestRejectedResult(id, error));
      searchedForBadRow ||= !tooLarge;
      console.warn('[pushBatchIsolation] Splitting a refused batch', { size: batch.length, status: statusOf(error) });
      const middle = Math.ceil(batch.length / 2);
      const firstHalf = await sendHalving(batch.slice(0, middle), maySearch);
      return [...firstHalf, ...(await sendHalving(batch.slice(middle), maySearch))];
    }
  }

  const results: PushResult[] = [];
  for (const [index, batch] of batches.entries()) {
    try {
      results.push(...(await sendHalving(batch, !searchedForBadRow)));
    } catch (cause) {
      if (results.length === 0) throw cause;
      const ids = batches.slice(index).flatMap((rest) => rest.map(({ id }) => id));
      console.warn('[pushBatchIsolation] A later batch failed', { landed: results.length, unsent: ids.length });
      return { results, unsent: { ids, error: reportOf(cause) || 'Push request failed', cause } };
    }
  }
  return { results };
}
