import type { LocalDb } from '#db/types.ts';
// What the till asks of the cloud about fiscal documents.

import * as v from 'valibot';
import { attempt } from '#lib/attempt.ts';
import { nowIso } from '#lib/time.ts';
import { type FiscalMode, normalizeFiscalMode } from '#lib/trade/money/fiscal-mode.ts';
import { asRecord, errorMessage, firstNumber } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { ApiError, hasApiStatus } from '#services/cloud/api-error.ts';
import { type ApiRequestOptions, apiPath } from '#services/cloud/api-request.ts';
import { checked, flag, listOf, textOrNull } from '#services/cloud/reply.ts';
import { type FiscalEvent, fiscalEventSchema, loadLocalFiscalEventsForSale, upsertLocalFiscalEvent } from './events.ts';
import { cacheOutletFiscalMode } from './outlet-mode.ts';

const eventsReply = v.looseObject({ events: listOf(fiscalEventSchema) });

async function fetchEventsOfSale(storeId: string, saleId: string, db?: LocalDb): Promise<FiscalEvent[]> {
  const { events } = await checked(eventsReply, apiClient.get(apiPath`/stores/${storeId}/fiscal/sales/${saleId}`));
  // The newest is written last, so that the device lists them as the cloud does.
  for (const event of events.toReversed()) await upsertLocalFiscalEvent({ ...event, store_id: storeId }, db);
  await tellOfPrints(events, await loadLocalFiscalEventsForSale(storeId, saleId, db), db);
  return events;
}

/** The cloud's list where it can be had, else the device's. */
export async function refreshFiscalEventsForSale(
  storeId: string,
  saleId: string,
  db?: LocalDb,
): Promise<FiscalEvent[]> {
  const fetched =
    (await isOnline()) && (await attempt('[Fiscal] Refresh failed:', () => fetchEventsOfSale(storeId, saleId, db)));
  return fetched && fetched.length > 0 ? fetched : loadLocalFiscalEventsForSale(storeId, saleId, db);
}

const eventReply = v.looseObject({ event: v.nullish(fiscalEventSchema, null) });

/** Answers the document as it stands afterwards, and writes nothing on the device. */
export async function actOnFiscalEvent(
  storeId: string,
  eventId: string,
  action: 'retry' | 'callback' | 'reprint-done',
  body: object = {},
  options?: ApiRequestOptions,
): Promise<FiscalEvent | null> {
  const path = apiPath`/stores/${storeId}/fiscal/events/${eventId}/${action}`;
  return (await checked(eventReply, apiClient.post(path, body, undefined, options))).event;
}

/** Whoever lacks the right may still reprint; the slip then stays on the list, with its time. */
export async function markFiscalReprintDone(
  storeId: string,
  eventId: string,
  printed_at = nowIso(),
  db?: LocalDb,
): Promise<void> {
  try {
    const quietly = { suppressPermissionDenied: true };
    const event = await actOnFiscalEvent(storeId, eventId, 'reprint-done', { printed_at }, quietly);
    if (event) await upsertLocalFiscalEvent({ ...event, store_id: storeId }, db);
  } catch (error) {
    if (!hasApiStatus(error, 403)) throw error;
  }
}

/** What was printed here while the cloud was out of reach. */
export async function tellOfPrints(
  fromCloud: readonly FiscalEvent[],
  held: readonly FiscalEvent[],
  db?: LocalDb,
): Promise<void> {
  for (const { id, store_id, reprinted_at } of held) {
    const isUntold = fromCloud.some((event) => event.id === id && !event.reprinted_at && event.reprint_needed);
    if (reprinted_at && isUntold)
      await attempt('[Fiscal] Could not mark the reprint:', () =>
        markFiscalReprintDone(store_id, id, reprinted_at, db),
      );
  }
}

interface NewCreditNote {
  storeId: string;
  saleId: string;
  amountCents: number;
  reason?: string;
  /** Kept while the form is open: another try after a lost answer must not make a second document. */
  idempotencyKey: string;
}

export async function createFiscalCreditNote(note: NewCreditNote): Promise<void> {
  await apiClient.post(
    apiPath`/stores/${note.storeId}/fiscal/credit-notes`,
    { sale_id: note.saleId, amount_cents: note.amountCents, reason: note.reason },
    { 'Idempotency-Key': note.idempotencyKey },
  );
}

const credentialsSchema = v.object({
  mode: v.pipe(v.optional(v.unknown(), null), v.transform(normalizeFiscalMode)),
  tin: textOrNull,
  branch: textOrNull,
  has_key: flag,
  enabled: flag,
});

export type FiscalCredentials = v.InferOutput<typeof credentialsSchema>;

export interface FiscalCredentialsBody {
  enabled: boolean;
  mode: FiscalMode;
  tin?: string | null;
  branch?: string | null;
  /** Switches off although documents are still open. */
  confirm_disable?: boolean;
  /** Goes to the cloud only, and never comes back. */
  security_key?: string;
}

async function readCredentials(storeId: string, reply: Promise<unknown>): Promise<FiscalCredentials | null> {
  const { credentials } = await checked(v.looseObject({ credentials: v.nullish(credentialsSchema, null) }), reply);
  await cacheOutletFiscalMode(storeId, credentials?.mode);
  return credentials;
}

const credentialsPath = (storeId: string) => apiPath`/stores/${storeId}/fiscal/credentials`;

export const getFiscalCredentials = (storeId: string) =>
  readCredentials(storeId, apiClient.get(credentialsPath(storeId)));

export const putFiscalCredentials = (storeId: string, body: FiscalCredentialsBody) =>
  readCredentials(storeId, apiClient.put(credentialsPath(storeId), body));

/** Callers react to the codes FISCAL_PENDING_EVENTS, which tells how many are `pending`, and VOID_WHOLE_SALE_FORBIDDEN. */
export function fiscalApiError(error: unknown): { code?: string; message: string; pending?: number } {
  const message = error instanceof Error ? errorMessage(error, 'Fiscal request failed') : 'Fiscal request failed';
  if (!(error instanceof ApiError)) return { message };
  return { message, code: error.code ?? undefined, pending: firstNumber(asRecord(error.payload).pending) ?? undefined };
}
