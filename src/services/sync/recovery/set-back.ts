// A cloud that has come back from its backup lacks what the tills have sent it since. They send that again, and only then
// download their outlet: the download would take it from them too.
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { hasApiStatus } from '#services/cloud/api-error.ts';
import { patchOutboxRows } from '#services/outbox/marks.ts';
import { SQL_OPEN } from '#services/outbox/rules.ts';
import { SENT_AGAIN, sendAgain } from '#services/outbox/sent.ts';
import { queueWhatCloudMade } from '#services/sales/transactions/cloud-made.ts';
import { readLocalWork } from '../apply/local-work.ts';
import { fetchBootstrapStatus } from '../download/receiving/snapshot-request.ts';
import {
  type FeedMark,
  forgetFeedMarks,
  newerPlacesElsewhere,
  readFeedMarks,
  saysItWasSetBack,
} from '../pull/feed-marks.ts';
import { createSetBackState, getSyncRecoveryState, setSyncRecoveryState } from './recovery-state.ts';

/** Until when the cloud has all that it had taken. Null where no mark is old enough: then all goes up that is kept. */
async function findLastShared(storeId: string): Promise<string | null> {
  for (const place of (await readFeedMarks(storeId)).slice(0, -1).reverse()) {
    if ((await fetchBootstrapStatus(storeId, { place })).incremental_ok === true) return place.at;
  }
  return null;
}

/**
 * The cloud makes some movements itself, and makes them anew. A download keeps those that are here, so the old ones would
 * stand beside them. Some are dated back, to a count, which a till may have made long before it had a network again.
 */
const FORGET_MOVEMENTS = `DELETE FROM inventory_adjustments
  WHERE store_id = ? AND julianday(created_at) > COALESCE(julianday(?) - iif(reference_type = 'count', 14, 1), 0)
    AND id NOT IN (SELECT COALESCE(payload ->> '$.adjustment_id', '') FROM sync_queue
      WHERE entity_type = 'inventory' AND ${SQL_OPEN})`;

/**
 * The cloud counts its versions anew from where its backup stood. A download leaves alone what goes up again, which would
 * then count as newer than all that comes.
 */
async function forgetVersions(db: LocalDb): Promise<void> {
  const { saleIds, idsOf } = await readLocalWork(db);
  const changed = {
    sales: saleIds,
    transactions: saleIds,
    customers: idsOf('customers'),
    credit_transactions: idsOf('credit_transactions'),
  };
  for (const [table, ids] of Object.entries(changed))
    await db.run(`UPDATE ${table} SET version = 0 WHERE id IN ${SQL_LIST}`, [listOf(ids)]);
}

/** Call when the cloud has said so. From here on only a download leads on. */
export async function sendAgainWhatIsLost(storeId: string): Promise<void> {
  const since = await findLastShared(storeId).catch((error) => {
    // Whoever was taken off the team may not ask, but what they have sold still goes up.
    if (hasApiStatus(error, 403)) return null;
    throw error;
  });
  const count = await withDbTransaction(async (db) => {
    await setSyncRecoveryState(storeId, createSetBackState(await getSyncRecoveryState(storeId, db)), db);
    await forgetFeedMarks(storeId, db);
    const sent = await sendAgain(since, db);
    const made = await queueWhatCloudMade(since, db);
    await patchOutboxRows(made, { last_error: SENT_AGAIN }, db);
    await db.run(FORGET_MOVEMENTS, [storeId, since]);
    await forgetVersions(db);
    return sent + made.length;
  });
  console.warn('[backgroundSync] The cloud was set back; sending again what it had taken since', { since, count });
}

async function askAbout(storeId: string, place: FeedMark): Promise<void> {
  const { reason } = await fetchBootstrapStatus(storeId, { place });
  if (saysItWasSetBack({ code: reason })) await sendAgainWhatIsLost(storeId);
}

/** Whoever opens another outlet may never open the last one again, or not be let in there. */
export async function sendAgainOfOtherOutlets(storeId: string): Promise<void> {
  for (const other of await newerPlacesElsewhere(storeId)) {
    await askAbout(other.storeId, other.place).catch((error) => {
      if (!hasApiStatus(error, 403, 404)) throw error;
    });
  }
}

/** Before a download, which replaces what is here. */
export async function sendAgainIfSetBack(storeId: string): Promise<void> {
  await sendAgainOfOtherOutlets(storeId);
  const place = (await readFeedMarks(storeId)).at(-1);
  if (place) await askAbout(storeId, place);
}
