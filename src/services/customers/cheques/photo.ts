// A cheque's photo travels inside its ledger row, as a data address, until it can be put on the CDN.
import { withLocalDb } from '#db/connection.ts';
import { jsonOrEmpty } from '#db/json-sql.ts';
import { getRow, updateRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { singleFlight } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { MINUTE_MS, nowIso, nowMs } from '#lib/time.ts';
import { BUILD_SETTINGS } from '#platform/deployment.ts';
import { isOnline } from '#platform/network.ts';
import { activeStoreId, useAuthStore } from '#state/auth-store.ts';
import { uploadProductImage } from '../../catalog/images/cdn-upload.ts';
import { enqueue } from '../../outbox/enqueue.ts';
import { hasPending } from '../../outbox/queries.ts';
import { requestSync } from '../../outbox/triggers.ts';
import { parseChequeDetails, serializeChequeDetails } from './details.ts';

const LEDGER = 'credit_transactions';
/** A photo that the CDN keeps refusing must not use up somebody's data after every sync. */
const BETWEEN_TRIES_MS = 30 * MINUTE_MS;

const triedAt = new Map<string, number>();

/** The photo's address on the CDN. Null offline and on any failure: no cheque waits for its photo. */
export async function uploadChequePhoto(uri: string): Promise<string | null> {
  if (!(await isOnline())) return null;
  const options = { fileName: `cheque-${nowMs()}.jpg`, folder: `${BUILD_SETTINGS.imageRootFolder}/cheques` };
  const upload = await attempt('[PaymentCheckout] The cheque photo was not uploaded', () =>
    uploadProductImage(uri, options),
  );
  return upload?.url ?? null;
}

/** The cheque is read anew: it may have been banked during the upload. */
async function saveAddress(db: LocalDb, id: string, photo_url: string): Promise<void> {
  const cheque = await getRow(LEDGER, id, db);
  const stored = parseChequeDetails(cheque?.cheque_details);
  if (!cheque || cheque.deleted_at || !stored?.photo_url?.startsWith('data:')) return;
  const [cheque_details, updated_at] = [{ ...stored, photo_url }, nowIso()];
  await updateRow(LEDGER, id, { cheque_details: serializeChequeDetails(cheque_details), updated_at }, db);
  const payload = { ...cheque, cheque_details, updated_at };
  await enqueue({ entityType: LEDGER, entityId: id, operation: 'update', payload }, db);
  requestSync(db);
}

/** For after a sync. Every device of the outlet holds the cheque, so it is left to whoever took it. */
export const uploadWaitingChequePhotos = singleFlight(async (): Promise<void> => {
  const sql = `SELECT id FROM ${LEDGER} WHERE store_id = ? AND type = 'cheque' AND recorded_by = ?
    AND deleted_at IS NULL AND ${jsonOrEmpty('cheque_details')} ->> 'photo_url' LIKE 'data:%'`;
  const whose = [activeStoreId(), useAuthStore.getState().user?.id ?? null];
  for (const { id } of await withLocalDb((db) => db.all<{ id: string }>(sql, whose))) {
    if (nowMs() - (triedAt.get(id) ?? 0) < BETWEEN_TRIES_MS || (await hasPending(LEDGER, id))) continue;
    triedAt.set(id, nowMs());
    const photo = parseChequeDetails((await getRow(LEDGER, id))?.cheque_details)?.photo_url;
    const url = photo?.startsWith('data:') && (await uploadChequePhoto(photo));
    if (url) await withDbTransaction((db) => saveAddress(db, id, url), { reason: 'cheque-photo' });
  }
});
