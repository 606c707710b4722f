/*
 * Checks the trial tickets at two levels. The first test passes one seeded ticket through the pure
 * transitions and compares phases and refusals. The second signs in against the test cloud,
 * downloads a store, finishes a live order and then compares the local row with the cloud row
 * after a sync. Its steps depend on each other, because the sync engine and allocations are wired
 * before sign-in, and sign-in comes before the download.
 */
import { expect, test } from 'vitest';
import { getRow, updateRow } from '#db/rows.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { downloadAndBootstrapStore } from '#services/sync/download/store/download-store.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, useTestCloud } from '#tests/cloud.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { resetSession, signInAs } from '#tests/session.ts';
import { wireAllocations } from '../../../start/allocations.ts';
import { wireSyncEngine } from '../../../start/sync.ts';
import type { OrderViewer } from '../use-order-viewer.ts';
import { finishOrder, toTimelineOrder } from './timeline-orders.ts';
import {
  canCloseSale,
  closeSale,
  deriveCounterPhase,
  loadLatestSales,
  recordTender,
  toggleLineReady,
  WALK_UP_SALE_SEED,
} from './walk-up-tickets.ts';

useTestDatabase();
const cloud = useTestCloud();

test('a walk-up ticket closes only with every line in hand and paid, and then stays as it is', () => {
  // The third seed is placed, unpaid and has two lines, neither in hand, so two toggles are enough
  // to reach the ready phase.
  const waiting = WALK_UP_SALE_SEED[2]!;
  const [first, second] = waiting.lines.map(({ id }) => id) as [string, string];
  const serving = toggleLineReady(waiting, first);
  const ready = toggleLineReady(serving, second);
  const closed = closeSale(recordTender(ready, 'momo'));
  // Unticking a line of the ready ticket takes it back to serving, and closing it while unpaid
  // leaves it ready.
  expect(
    [waiting, serving, ready, toggleLineReady(ready, first), closeSale(ready), closed].map(deriveCounterPhase),
  ).toEqual(['waiting', 'serving', 'ready', 'serving', 'ready', 'closed']);
  // The first ticket is paid but lacks a line, the second has its lines but no payment, so each
  // meets a different refusal.
  expect([recordTender(serving, 'cash'), ready].map(canCloseSale)).toMatchObject([
    { reason: 'Confirm every line is in hand first.' },
    { reason: 'Take payment before closing.' },
  ]);
  expect([toggleLineReady(closed, first), recordTender(closed, 'cash')]).toEqual([closed, closed]);
});

test('finishing a live order delivers it, needs the right, and pays nothing', async () => {
  const storeId = DEMO_OUTLETS.adum.id;
  resetDevice(cloud.apiUrl);
  resetSession();
  wireSyncEngine();
  wireAllocations();
  await signInAs('abena', 'adum');
  await downloadAndBootstrapStore(storeId);
  const viewer = { storeId, userId: DEMO_PEOPLE.abena.id, role: 'owner', canFulfil: true } as OrderViewer;
  const open = (await loadLatestSales({ storeId, fulfilmentQueueOnly: true })).filter(
    (sale) => !sale.buyerPaid && sale.fulfillmentStatus !== 'delivered',
  );
  const unpaid = (method: string) => toTimelineOrder(open.find((sale) => sale.paymentMethod === method)!);
  const onAccount = unpaid('on_account');
  const stages = ['not_required', 'fulfilled', 'packed'];
  // Only the stage differs between these orders, so the result shows how the stage alone decides
  // whether an order counts as delivered.
  const isDone = (fulfillmentStatus: string) => toTimelineOrder({ ...open[0]!, fulfillmentStatus }).isDelivered;
  expect(stages.map(isDone)).toEqual([true, true, false]);
  // Read before finishing, so that the payment and funds values can be shown to be the same
  // afterwards.
  const { buyer_payment_status, store_funds_status, lifecycle_status } = (await getRow('sales', onAccount.id))!;

  expect(await finishOrder(unpaid('cod'), viewer)).toBeTypeOf('string');
  expect(await finishOrder(onAccount, { ...viewer, canFulfil: false })).toBeTypeOf('string');
  // The order in hand was built before this change, so it is out of step with the stored row when
  // finishing is tried.
  await updateRow('sales', onAccount.id, { lifecycle_status: 'returned' });
  expect(await finishOrder({ ...onAccount, channel: 'POS Walk-up' }, viewer)).toMatch('returned');
  // Puts the stored state back; otherwise the successful finish below would start from a returned
  // sale.
  await updateRow('sales', onAccount.id, { lifecycle_status });
  expect(await finishOrder(onAccount, viewer)).toMatchObject({ isDelivered: true, paymentStatus: 'unpaid' });
  await triggerForegroundSync();
  const expected = { fulfillment_status: 'delivered', buyer_payment_status, store_funds_status };
  expect([await getRow('sales', onAccount.id), await cloud.row('sales', onAccount.id)]).toMatchObject([
    expected,
    expected,
  ]);
});
