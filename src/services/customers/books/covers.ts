// Covers and transfers are the cloud's decisions: each is one call, and the device stores the answer.
import * as v from 'valibot';
import { getRow, insertRow, updateRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, firstText, pick } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath, withQuery } from '#services/cloud/api-request.ts';
import { checked, numericOrNull, textOrNull } from '#services/cloud/reply.ts';
import { uploadFirst } from '#services/outbox/upload-first.ts';
import { OPEN_COVER } from './cover-reads.ts';
import { hasErrorCode, refreshCustomerBookIfCoverRequired } from './refresh.ts';

export const START_COVER_FAILED = 'Failed to start cover.';
export const TRANSFER_FAILED = 'Failed to transfer ownership.';

/**
 * The id, rep and start must be present because storeCover has no fallback for them. It fills in a
 * missing store, customer, version or update time itself.
 */
const CoverRecord = v.looseObject({
  id: v.string(),
  store_id: textOrNull,
  customer_id: textOrNull,
  rep_user_id: v.string(),
  starts_at: v.string(),
  ends_at: textOrNull,
  reason: textOrNull,
  created_by: textOrNull,
  version: numericOrNull,
  deleted_at: textOrNull,
  updated_at: textOrNull,
});
type CoverRecord = v.InferOutput<typeof CoverRecord>;

/**
 * An empty reply becomes {}, so callers can destructure data and then throw their own message when
 * it is missing.
 */
const CoverReply = v.nullish(v.looseObject({ data: v.nullish(CoverRecord) }), {});

const OwnerHistoryEntry = v.looseObject({
  id: v.string(),
  customer_id: textOrNull,
  customer_name: v.optional(textOrNull),
  from_owner: textOrNull,
  to_owner: textOrNull,
  reason: textOrNull,
  created_at: v.string(),
});
export type OwnerHistoryEntry = v.InferOutput<typeof OwnerHistoryEntry>;

const customerPath = (storeId: string, customerId: string) => apiPath`/stores/${storeId}/customers/${customerId}`;

const writeBook = (reason: string, work: (db: LocalDb) => Promise<unknown>) => withDbTransaction(work, { reason });

/**
 * Stores a cover from the cloud's answer, as a new row or over the one with the same id. It takes
 * the caller's db so that the lookup and the write share one transaction.
 */
async function storeCover(cover: CoverRecord, storeId: string, customerId: string, db: LocalDb): Promise<void> {
  const { id, rep_user_id, starts_at, created_by, ends_at, reason, deleted_at } = cover;
  const now = nowIso();
  // The fields that may change during a cover's life, used by both the update and the insert. A
  // reply without a version counts as version 1, and synced is 1 because the cloud already has
  // this row.
  const state = {
    ends_at,
    reason,
    deleted_at,
    version: cover.version ?? 1,
    updated_at: cover.updated_at ?? now,
    synced: 1,
  };
  // For a known cover, the store, customer, rep and start stay as first stored.
  if (await getRow('customer_service_covers', id, db)) {
    await updateRow('customer_service_covers', id, state, db);
    return;
  }
  const place = { store_id: cover.store_id ?? storeId, customer_id: cover.customer_id ?? customerId };
  await insertRow(
    'customer_service_covers',
    { id, ...place, rep_user_id, starts_at, created_by, created_at: now, ...state },
    db,
  );
}

/**
 * The frame around each cover or transfer call: check the connection, upload the customer's local
 * edits, run the work, translate errors. The offline check is outside the try, so being offline
 * never starts a book refresh.
 */
async function askCloud<T>(
  customerId: string,
  texts: { offline: string; failed: string },
  work: () => Promise<T>,
): Promise<T> {
  if (!(await isOnline())) throw new UserError(texts.offline);
  try {
    await uploadFirst(['customers'], [customerId]);
    return await work();
  } catch (cause) {
    // Comes before the errors are translated, while the cloud's code can still be read from the
    // cause. Its result is ignored because the call has failed either way and the error must still
    // be thrown.
    refreshCustomerBookIfCoverRequired(cause);
    if (hasErrorCode(cause, 'OPEN_COVER_EXISTS')) {
      throw new UserError('That Sales Rep already has an open cover on this customer.', { cause });
    }
    // An Error keeps its own message, which includes the UserErrors thrown inside the work. Only a
    // thrown value that is not an Error gets the general text.
    throw cause instanceof Error ? cause : new UserError(texts.failed, { cause });
  }
}

export function createCover(storeId: string, customerId: string, repUserId: string, reason: string | null = null) {
  return askCloud(
    customerId,
    { offline: 'Cover while away needs a connection.', failed: START_COVER_FAILED },
    async () => {
      // The id is made here and sent along, so calling createCover again sends a different one.
      // The row is stored under the id in the reply.
      const body = { rep_user_id: repUserId, reason, id: newSyncUuid() };
      const { data } = await checked(CoverReply, apiClient.post(`${customerPath(storeId, customerId)}/covers`, body));
      if (!data) throw new UserError('Cover was not created.');
      await writeBook('cover-create', (db) => storeCover(data, storeId, customerId, db));
      return data;
    },
  );
}

export function endCover(storeId: string, customerId: string, coverId: string) {
  return askCloud(
    customerId,
    { offline: 'Ending cover needs a connection.', failed: 'Failed to end cover.' },
    async () => {
      const path = customerPath(storeId, customerId) + apiPath`/covers/${coverId}/end`;
      const { data } = await checked(CoverReply, apiClient.post(path, {}));
      if (!data) throw new UserError('Cover was not ended.');
      // OPEN_COVER wants both ends_at and deleted_at to be null, so both are filled in here. If
      // the reply has neither, both get the same current time; if it has only ends_at, deleted_at
      // copies it. The cover then drops out of the open lists even when the reply leaves these
      // out.
      const ends_at = data.ends_at ?? nowIso();
      const ended = { ...data, ends_at, deleted_at: data.deleted_at ?? ends_at };
      await writeBook('cover-end', (db) => storeCover(ended, storeId, customerId, db));
      // The cloud's reply as it came, without the end times filled in above for the local row.
      return data;
    },
  );
}

/** For good, to a rep or with null to the pool. It ends the customer's covers. */
export function transferOwnership(
  storeId: string,
  customerId: string,
  toOwnerId: string | null,
  reason: string | null = null,
): Promise<void> {
  return askCloud(
    customerId,
    { offline: 'Transfer ownership needs a connection.', failed: TRANSFER_FAILED },
    async () => {
      // Read after the upload and before the transfer, so that loaded names the owner this device
      // held until now. Without a local row it is undefined.
      const shown = await getRow('customers', customerId);
      const reply = await apiClient.post(`${customerPath(storeId, customerId)}/transfer`, {
        to_owner_id: toOwnerId,
        reason,
        loaded: shown ? pick(shown, ['primary_owner_id']) : undefined,
      });
      const answer = asRecord(asRecord(reply).data);
      // An owner of null in the answer means the pool, which differs from no owner field at all.
      // Asked for 'ama', an answer with null stores null, while an answer without the field stores
      // 'ama'. A plain ?? would mix up the two.
      const primary_owner_id = 'primary_owner_id' in answer ? firstText(answer.primary_owner_id) : toOwnerId;
      const now = nowIso();
      // One transaction for both writes, so the customer cannot show a new owner while the old
      // covers still stand open.
      await writeBook('transfer-ownership', async (db) => {
        await updateRow('customers', customerId, { primary_owner_id, updated_at: now }, db);
        // The alias is needed because OPEN_COVER names its columns through cover. Covers that had
        // already ended keep their own end times.
        await db.run(
          `UPDATE customer_service_covers AS cover SET ends_at = ?, deleted_at = ?
         WHERE store_id = ? AND customer_id = ? AND ${OPEN_COVER}`,
          [now, now, storeId, customerId],
        );
      });
    },
  );
}

/**
 * A reply without data reads as an empty history rather than an error.
 */
const readOwnerHistory = (path: string, limit: number) =>
  checked(
    v.array(OwnerHistoryEntry),
    apiClient.get(withQuery(`${path}/owner-history`, { limit })).then((reply) => asRecord(reply).data ?? []),
  );

export const listOwnerHistory = (storeId: string, customerId: string, limit = 20) =>
  readOwnerHistory(customerPath(storeId, customerId), limit);

/** Of all the outlet's customers, the latest transfer first. */
export const listOutletOwnerHistory = (storeId: string, limit: number) =>
  readOwnerHistory(apiPath`/stores/${storeId}/customers`, limit);
