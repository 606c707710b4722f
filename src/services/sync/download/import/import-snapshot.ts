// Replaces an outlet's rows with a snapshot's, inside the caller's transaction. What is unsent stays as it is.

import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { LocalDb } from '#db/types.ts';
import { CONFIRM_CARD_PAYMENTS } from '#lib/trade/money/facts-from-notes.ts';
import { SQL_DONE_WITH } from '#services/outbox/overtaking.ts';
import { putAway } from '#services/outbox/sent.ts';
import { legacyLocalToSales } from '#services/sales/projection/legacy-local-to-sales.ts';
import { openApplyContext } from '../../apply/apply-change.ts';
import { applyMappedRows } from '../../apply/mapped-row.ts';
import { textOf } from '../../apply/stored-rows.ts';
import { markCustomerProfilesComplete } from '../../pull/profile-marks.ts';
import { SNAPSHOT_TABLES, type StoreBootstrapData } from '../receiving/snapshot.ts';
import { replaceCatalog } from './catalog.ts';
import type { EarlySales } from './early-sales.ts';
import { clearOutletRows, type ImportRun, type ImportStep, importRows, withStore } from './import-run.ts';
import { importPaymentAllocationSnapshot, replaceCreditLedger } from './ledger.ts';
import { type DownloadingUser, replaceMembers } from './members.ts';
import { importOutlet } from './outlet.ts';
import { replaceSales, replaceTransactions } from './sales.ts';
import { replaceStock } from './stock.ts';

/** What the feed had parked for the outlet is older than the snapshot, also of its catalog's products from other outlets. */
async function clearDeadLetters({ db, storeId }: ImportRun, catalogId: string): Promise<void> {
  await db.run(
    `DELETE FROM sync_dead_letters WHERE table_name IN ${SQL_LIST}
       AND COALESCE(CASE WHEN json_valid(payload) AND (payload ->> '$.data.catalog_id' = ?3) IS NOT TRUE
         THEN COALESCE(payload ->> '$.data.store_id', payload ->> '$.data.tenant_id') END, ?2) = ?2`,
    [listOf(SNAPSHOT_TABLES), storeId, catalogId],
  );
}

async function replaceCustomers(run: ImportRun, data: StoreBootstrapData): Promise<void> {
  await clearOutletRows(run, 'customers');
  await importRows(run, 'customers', 'customers', withStore(data.customers, run.storeId));
  const { customer_profiles } = data;
  if (!customer_profiles) return;
  await run.db.run('DELETE FROM customer_profiles WHERE merchant_id = ?', [textOf(data.merchant?.id)]);
  await importRows(run, 'customer_profiles', 'customer profiles', customer_profiles);
  await markCustomerProfilesComplete(run.db, run.storeId);
}

/** The outbox itself never comes from the cloud; only its finished rows go. */
async function replaceBookkeeping(run: ImportRun, data: StoreBootstrapData): Promise<void> {
  const { db, storeId, now } = run;
  await clearOutletRows(run, 'store_devices');
  const devices = data.devices.map((device) => ({ ...device, registered_at: device.registered_at ?? now }));
  await importRows(run, 'store_devices', 'devices', withStore(devices, storeId));
  await db.run('DELETE FROM sync_metadata');
  await applyMappedRows(db, 'sync_metadata', data.syncMetadata, {}, now);
  await putAway(SQL_DONE_WITH, [], db);
}

function countingSteps({ rowCount }: StoreBootstrapData, onStep: (step: ImportStep) => void): ImportRun['onSaved'] {
  let done = 0;
  return (subject, count, saved, total) => {
    done += count;
    onStep({ subject, saved, total, fraction: Math.min(1, done / Math.max(1, rowCount)) });
  };
}

export async function importStoreSnapshot(
  db: LocalDb,
  data: StoreBootstrapData,
  user: DownloadingUser,
  onStep: (step: ImportStep) => void = () => {},
  early?: EarlySales,
): Promise<void> {
  const storeId = data.store.id;
  const quiet: ImportRun = { ...(await openApplyContext(db, storeId)), storeId };
  const run = { ...quiet, onSaved: countingSteps(data, onStep) };
  await clearDeadLetters(run, textOf(data.store.catalog_id));
  await importOutlet(quiet, data.store, data.settings);
  // A business without its owner can't be stored, and is no reason to refuse the outlet: it is fetched afterwards.
  if (data.merchant?.owner_user_id) await importRows(quiet, 'merchants', 'the business', [data.merchant]);
  await replaceMembers(run, data.members, user, data.merchant);
  await replaceCatalog(run, data);
  await replaceStock(run, data);
  await replaceCustomers(run, data);
  await replaceTransactions(run, data.transactions);
  if (data.sales) await replaceSales(run, data.sales);
  await early?.takePlace(db);
  // Returns come as transactions only. The check after a sync takes samples, and the tax report would lack some.
  if (data.sales) await legacyLocalToSales(db, storeId);
  await replaceCreditLedger(run, data.customers, data.credit_transactions);
  await importPaymentAllocationSnapshot(run, data);
  await db.run(CONFIRM_CARD_PAYMENTS);
  await replaceBookkeeping(run, data);
}
