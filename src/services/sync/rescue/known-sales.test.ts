// A till's backup brings back the sales that the cloud has yet to get. Of those that it has, it knows better.
import { expect, test } from 'vitest';
import { sharedDb } from '#db/connection.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import type { JsonRecord } from '#lib/values.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { loadCashDrawer } from '#services/reports/till/cash-drawer.ts';
import { rebuildDatabase } from '#services/support/repair/rebuild.ts';
import { signInAs } from '#tests/session.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { AKUA, sale } from '../../../../cloud/testing/operations.ts';
import { downloadAndBootstrapStore } from '../download/store/download-store.ts';
import { packOf } from './pack.ts';
import { writeCloudCopy } from './places.ts';

const { cloud, storeId, sync } = useSyncedDevice('akosua');

const queued = ({ payload }: ReturnType<typeof sale>, id: string) => ({
  id: newSyncUuid(),
  entity_type: 'transactions',
  entity_id: id,
  operation: 'create' as const,
  payload: JSON.stringify(payload),
  client_timestamp: nowIso(),
  created_at: nowIso(),
});

/** What somebody has left on a till alone stays there as it is, and is in no backup. */
const LEFT_HERE = { conflict_resolution: 'kept_here' };

test.each<[string, string, string, cents: number, more?: object]>([
  ['that the cloud has yet to get counts', 'unsent', 'unsent', 160_000 + 3200 + 1000],
  ['that the cloud has does not', 'known', 'other', 160_000 + 3200],
  ['that the cloud has does not, also where it goes up once more', 'known', 'known', 160_000 + 3200],
  ['that the cloud has does not, though it was left here alone', 'known', 'known', 160_000 + 3200, LEFT_HERE],
])('what a backup says of a sale %s', async (_, id, uploadId, cents, more) => {
  const cashier = await cloud.signIn('akosua');
  await cashier.push(sale('known', 50, AKUA), sale('other', 1, AKUA));
  await sync();
  const [known] = await sharedDb.all<JsonRecord>("SELECT * FROM transactions WHERE id = 'known'");
  const money = { subtotal_cents: 1000, total_cents: 1000, total_amount_cents: 1000 };
  // Of another outlet, so that no download of this one would replace it.
  const metadata = JSON.stringify({ type: 'return', refundedBy: { cash: 160_000 } });
  const returned = { id: 'never', payment_ref: 'known', store_id: newSyncUuid(), total_cents: -160_000, metadata };
  const transactions = [
    { ...known, ...money, id, version: 1000, synced: 0, upload_intent: 1 },
    { ...known, ...returned, total_amount_cents: -160_000 },
  ];
  const waiting = { ...queued(sale(uploadId, 1, { ...AKUA, ...money }), uploadId), ...more };
  await writeCloudCopy(await packOf(storeId, [waiting], { transactions }));
  await rebuildDatabase();
  await signInAs('akosua');
  await downloadAndBootstrapStore(storeId);
  await triggerForegroundSync();
  const day = nowIso().slice(0, 10);
  expect((await loadCashDrawer(storeId, day, day, 'UTC')).totalCents).toBe(cents);
});
