// A new till is given the sales of the last month. The older ones follow page by page, newest first, while people sell.
import { deleteAppState, getAppState, setAppState } from '#db/app-state.ts';
import { sharedDb } from '#db/connection.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { singleFlight } from '#lib/async.ts';
import { asRecord, asRecords, firstText, isEqual, isRecord, type JsonRecord } from '#lib/values.ts';
import { getOrCreateDeviceId } from '#platform/device-identity.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { isEnginePaused } from '#services/outbox/sync-pause.ts';
import { legacyLocalToSales } from '#services/sales/projection/legacy-local-to-sales.ts';
import { applyChanges, openApplyContext } from '../apply/apply-change.ts';
import { normalizeOplogChange } from '../apply/change.ts';
import { requestPull } from './pull-run.ts';

const keyOf = (storeId: string) => `sync:older_sales:${storeId}`;

/** The state of an outlet whose older sales have yet to come. `next` is where the last page ended. */
interface OlderSales {
  since: string;
  next: JsonRecord | null;
}

async function readState(storeId: string, db?: LocalDb): Promise<OlderSales | null> {
  const { since, next } = asRecord(await getAppState(keyOf(storeId), db));
  return typeof since === 'string' ? { since, next: isRecord(next) ? next : null } : null;
}

/** Call with each download. Without a time it was a whole one. */
export const noteOlderSales = (storeId: string, since: string | null, db: LocalDb): Promise<void> =>
  since ? setAppState(keyOf(storeId), JSON.stringify({ since, next: null }), db) : deleteAppState(keyOf(storeId), db);

/** From when on all sales are here. Null when none are missing. */
export async function salesAreHereSince(storeId: string | null, db?: LocalDb): Promise<string | null> {
  const state = storeId ? await readState(storeId, db) : null;
  return state && (firstText(state.next?.created_at) ?? state.since);
}

/** A download that has begun meanwhile brings them too. */
const isStill = async (storeId: string, state: OlderSales, db: LocalDb): Promise<boolean> =>
  isEqual(await readState(storeId, db), state);

/** It looks at all sales, part by part, and people sell meanwhile. */
async function endOlderSales(storeId: string, state: OlderSales): Promise<void> {
  await legacyLocalToSales(sharedDb, storeId);
  await withDbTransaction(async (db) => {
    if (await isStill(storeId, state, db)) await noteOlderSales(storeId, null, db);
  });
}

async function copyNextPage(storeId: string, state: OlderSales): Promise<OlderSales | null> {
  const target = { storeId, deviceId: await getOrCreateDeviceId() };
  const answer = await requestPull(target, { older_sales: true, older_sales_before: state.next });
  const page = answer.older_sales;
  if (!isRecord(page) || !Array.isArray(page.changes)) throw new Error('The cloud sent no older sales');
  const next = isRecord(page.next) ? page.next : null;
  const isLast = await withDbTransaction(
    async (db) => {
      if (!(await isStill(storeId, state, db))) return false;
      // As changes, because the feed may have brought a newer state while the page was on its way.
      await applyChanges(asRecords(page.changes).map(normalizeOplogChange), await openApplyContext(db, storeId));
      if (next) await setAppState(keyOf(storeId), JSON.stringify({ ...state, next }), db);
      return !next;
    },
    { source: 'background-sync', reason: 'older-sales', label: 'older-sales' },
  );
  if (isLast) await endOlderSales(storeId, state);
  return readState(storeId);
}

/** What has arrived is kept: after a broken line the next cycle goes on from there. */
export const fetchOlderSales = singleFlight(async (): Promise<void> => {
  const storeId = await secureStorage.getCurrentStoreId();
  let state = storeId ? await readState(storeId) : null;
  while (storeId && state && !isEnginePaused() && (await secureStorage.getCurrentStoreId()) === storeId)
    state = await copyNextPage(storeId, state);
});
