/*
 * Runs payouts between a synced test device and a demo cloud, and checks after each step where the
 * money stands. `standing` syncs, rebuilds the figures by several routes and demands that they
 * agree; its payable items go through `reviewAll` into a request, `sendPayout` sends that, and
 * `settle` carries the batch to its end. Both `standing` and `reviewAll` take the total ever taken
 * in, so a test that charges more has to pass the new total. The expected sums start from HELD and
 * PAID, so they hold only while the demo data is as it was at the start.
 */
import { expect, test } from 'vitest';
import { DAY_MS, nowMs, toIso } from '#lib/time.ts';
import { sumBy } from '#lib/values.ts';
import { collectPaymentsToRecords } from '#services/reports/orders/account-collects.ts';
import { buildEscrowPayoutCsv } from '#services/reports/orders/order-csv.ts';
import { listCollectEscrow, reconcileEscrowPayoutBatches } from '#services/sales/payments/online/escrow.ts';
import { returnItems } from '#services/sales/returns/return-items.ts';
import { freeUpDeviceSpace } from '#services/support/free-space.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { save } from '../../../../cloud/core/rows.ts';
import { DEMO_BUSINESS, demoCustomerId, demoId, demoProductId } from '../../../../cloud/demo/business.ts';
import { activityStateTotals } from './activity.ts';
import { canPayOutPosEscrowRow, payoutItemOf } from './hold-rules.ts';
import { buildPayoutCards, buildPayoutLedgerRows } from './ledger.ts';
import { loadPayoutMoneyPicture } from './money-picture.ts';
import { reviewPayout, sendPayout, unansweredPayout } from './pay-out.ts';
import { loadEscrowLog, loadSaleHolds } from './sale-holds.ts';

const { db, cloud, storeId, sync, newDevice } = useSyncedDevice();
const BATCHES = { method: 'POST', path: '/payments/escrow/payout-batches' };
/** In the demo business: a sale and a payment on account are held, and one sale is paid out. */
const [HELD, PAID] = [41_800 + 40_000, 72_000];

/** Fails unless the ledger, the strip and the activity agree, and add up to what was taken. */
async function standing(taken = HELD + PAID) {
  // Sale holds are read from the device's own database, so what the cloud has changed has to be
  // synced down first.
  await sync();
  const log = await loadEscrowLog(storeId, {});
  const events = log.rows;
  const collects = collectPaymentsToRecords(storeId, (await listCollectEscrow(storeId)).payments);
  // The log is passed on so that a sale paid in parts can be split into one row for each place its
  // money is in.
  const rows = buildPayoutLedgerRows(await loadSaleHolds(storeId, {}, log), collects);
  const cards = buildPayoutCards({ rows, range: {}, activityRows: events });
  const { totals } = await loadPayoutMoneyPicture(storeId, {});
  const inLog = (...labels: string[]) =>
    sumBy(activityStateTotals(events), (total) => (labels.includes(total.label) ? total.cents : 0));
  // The order is held, in progress, failed and payable again, sent. The `figures` arrays in the
  // tests below use the same order.
  const figures = [cards.held.cents, cards.inProgress.cents, cards.retryableFailed.cents, cards.sent!.cents];
  expect([totals.heldCents, totals.inProgressCents, totals.reviewCents, totals.sentCents]).toEqual(figures);
  expect([inLog('Queued', 'Processing'), inLog('Paid')]).toEqual([figures[1], figures[3]]);
  // With the defaults, each of the four sums must come to 81,800 + 72,000 = 153,800, so money that
  // is lost or counted twice on any route shows up here.
  expect([sumBy(figures, Number), cards.cameIn.cents, inLog('Paid in'), sumBy(rows, (row) => row.netCents)]).toEqual(
    Array(4).fill(taken),
  );
  const holds = rows.map(({ record }) => record).filter(canPayOutPosEscrowRow);
  return { figures, holds, items: holds.map(payoutItemOf) };
}

/**
 * A refused review throws with its own message, so a test fails at the cause and not later on a
 * missing request.
 */
async function reviewAll(taken?: number) {
  const review = await reviewPayout({ storeId, items: (await standing(taken)).items });
  if (review.outcome !== 'ready') throw new Error(review.message);
  return review.request;
}

/**
 * It takes two rounds: the first moves the batch to processing, the second to the outcome the
 * cloud was configured with. The loop's words only name the rounds.
 */
async function settle(): Promise<void> {
  for (const _ of ['processing', 'outcome']) await reconcileEscrowPayoutBatches(storeId);
}

// A failed payout leaves two payable items, the 41,800 sale and the 40,000 payment on account. An
// unknown end stays in progress and leaves none, since sending again might pay twice.
test.each([
  ['paid', [0, 0, 0, PAID + HELD], 0],
  ['failed', [0, 0, HELD, PAID], 2],
  ['unknown', [0, HELD, 0, PAID], 0],
])('a payout that ends %s', async (payout_outcome, figures, payable) => {
  await cloud.configure({ payout_outcome });
  expect(await sendPayout(await reviewAll())).toEqual({ outcome: 'sent' });
  // Whatever the end will be, right after sending the whole 81,800 is in progress and nothing can
  // be chosen for a second payout.
  expect(await standing()).toMatchObject({ figures: [0, HELD, 0, PAID], items: [] });
  await settle();
  expect(await standing()).toMatchObject({ figures, items: { length: payable } });
  // Only the failed case goes on. It needs a new review, which makes a new idempotency key, so
  // that the retry is not a repeat of the failed batch.
  if (payable === 0) return;
  await cloud.configure({ payout_outcome: 'paid' });
  await sendPayout(await reviewAll());
  await settle();
  expect((await standing()).figures).toEqual([0, 0, 0, PAID + HELD]);
});

test.each([[{ drop: 'after' }], [{ drop: 'before' }], [{ status: 503 }]])(
  'a payout that meets %j is kept, and pays once',
  async (fault) => {
    const request = await reviewAll();
    await cloud.addRule({ when: BATCHES, do: fault } as never);
    expect(await sendPayout(request)).toMatchObject({ outcome: 'unanswered' });
    // Read back from durable storage, this is the same request with the same idempotency key, as
    // it would be found after a reload.
    const kept = unansweredPayout(storeId)!;
    expect(await Promise.all([sendPayout(kept), sendPayout(request)])).toEqual([
      { outcome: 'sent' },
      { outcome: 'sent' },
    ]);
    expect(unansweredPayout(storeId)).toBeNull();
    // In progress is 81,800 and not 163,600: the kept and the first request, sent at once with one
    // key, made a single payout.
    expect((await standing()).figures).toEqual([0, HELD, 0, PAID]);
  },
);

/**
 * Writes to the cloud's own tables, behind the back of the device that holds the reviewed request.
 */
const change = (table: 'merchants' | 'payout_profiles', patch: object) =>
  cloud.cloud.write(() => save(cloud.cloud, table, patch));

test.each([
  [
    'an unverified business',
    () => change('merchants', { id: DEMO_BUSINESS.id, kyc_status: 'pending' }),
    { title: 'Verification required' },
  ],
  [
    'another account',
    () => change('payout_profiles', { store_id: storeId, profile_id: 'new' }),
    { message: expect.stringContaining('has changed') },
  ],
  ['a manager', () => newDevice('kwabena'), { title: 'Nothing was paid out' }],
])('with %s nothing is paid', async (_, spoil, refusal) => {
  const request = await reviewAll();
  // Done only after the review has passed, so the refusal has to come from the sending itself.
  await spoil();
  expect(await sendPayout(request)).toMatchObject({ outcome: 'refused', ...refusal });
  // A refusal is an answer, so the request must not stay behind as an unanswered one.
  expect(unansweredPayout(storeId)).toBeNull();
  expect((await standing()).figures).toEqual([HELD, 0, 0, PAID]);
});

test('a hold that another device has paid out is left out of the review', async () => {
  const { items, holds } = await standing();
  // Index 0 is the header, so index 2 is the second hold: the payment on account, whose 40,000
  // cents are written as 400.
  expect(buildEscrowPayoutCsv(holds, 'Africa/Accra').split('\n')[2]).toMatch(/^"MM-.*"held".*"400"$/);
  // The device does not sync after this, so `items` still names both holds and the review has to
  // find out that one is gone: 81,800 - 41,800 = 40,000.
  await (await cloud.signIn('abena')).succeed('POST', `/payments/sales/${demoId('transactions', 'escrow')}/payout`, {});
  expect(await reviewPayout({ storeId, items })).toMatchObject({
    leftOut: { length: 1 },
    request: { expectedAmountCents: 40_000, items: [{ type: 'collect' }] },
  });
});

/**
 * Takes a phone payment in the cloud. The number is verified first, because the payment has to
 * carry the proof that this returns. The device sees the result only after a sync.
 */
async function charge(amount_cents: number, more: object) {
  await cloud.configure({ wallet_outcomes: true });
  const till = await cloud.signIn('akosua');
  const wallet = { phone: '0244000001', channel: 'mtn', amount_cents, ...more };
  const { registration_proof } = await till.succeed('POST', '/payments/direct-receive/verify-number', wallet);
  await till.succeed('POST', '/payments/direct-receive', { ...wallet, registration_proof });
}

test('a sale that is paid by phone in parts, between payouts, counts each part once and in any period', async () => {
  const sale = { sale_id: demoId('transactions', 'boadi') };
  async function expectOpen(taken: number, figures: number[]) {
    expect((await standing(taken)).figures).toEqual(figures);
    // Neither month contains the payments. Held and in-progress money must show all the same,
    // while sent money is counted by period and comes to 0.
    for (const year of [2001, 2099]) {
      const range = { start: `${year}-01-01T00:00:00.000Z`, end: `${year}-02-01T00:00:00.000Z` };
      expect((await loadPayoutMoneyPicture(storeId, range)).totals).toMatchObject({
        heldCents: figures[0],
        inProgressCents: figures[1],
        sentCents: 0,
      });
    }
  }
  const first = HELD + PAID + 5000;
  await charge(5000, sale);
  await expectOpen(first, [HELD + 5000, 0, 0, PAID]);
  await sendPayout(await reviewAll(first));
  // The 700 arrives while the 5,000 for the same sale is still on its way, so one sale now has
  // money in two states: 700 held and 5,000 in progress.
  await charge(700, sale);
  await expectOpen(first + 700, [700, HELD + 5000, 0, PAID]);
  await settle();
  // Only the first batch is settled: 158,800 is sent and the later 700 is still held.
  await expectOpen(first + 700, [700, 0, 0, first]);
  await sendPayout(await reviewAll(first + 700));
  await settle();
  await expectOpen(first + 700, [0, 0, 0, first + 700]);
});

test.each([
  { returned: 1, held: 3200 },
  { returned: 2, held: 0 },
])('what went back to the wallet for $returned of 2 is neither held nor paid out', async ({ returned, held }) => {
  const line = { product_id: demoProductId('NP-101'), product_name: 'Rice', unit_price_cents: 3200 };
  await charge(6400, { items: [{ ...line, quantity: 2, subtotal_cents: 6400 }], subtotal_cents: 6400, tax_cents: 0 });
  await sync();
  // The sale is found by its total of 6,400, so no other sale on the device may have that total.
  const { id: saleId } = (await db.first<{ id: string }>('SELECT id FROM transactions WHERE total_cents = 6400'))!;
  const sold = await db.first<{ id: string }>('SELECT id FROM sale_items WHERE sale_id = ?', [saleId]);
  const items = [{ itemId: sold!.id, returnQuantity: returned }];
  await returnItems({ storeId, saleId, cashierId: null, items, reason: 'Other' });
  await sync();

  const log = await loadEscrowLog(storeId, {});
  expect(log.rows.find(({ eventType }) => eventType === 'refund_made')).toMatchObject({ amountCents: 6400 - held });
  // With a log, amounts come from its events; without one, from the sales and returns alone. Both
  // ways have to give the same rows.
  async function rowsOf(known?: typeof log) {
    const rows = buildPayoutLedgerRows(await loadSaleHolds(storeId, {}, known), []);
    return rows
      .filter(({ id }) => id === saleId)
      .map(({ state, netCents, grossCents }) => [state, netCents, grossCents]);
  }
  // One of two returned leaves a net of 6,400 - 3,200 = 3,200 while the gross stays 6,400. With
  // both returned there must be no row at all.
  const inState = (state: string) => (held ? [[state, held, 6400]] : []);
  expect(await rowsOf(log)).toEqual(inState('held'));
  expect(await rowsOf()).toEqual(inState('held'));
  const setPlatform = (platform: string) =>
    db.run(`UPDATE transactions SET metadata = json_set(metadata, '$.source.platform', ?)`, [platform]);
  await setPlatform('marketplace');
  expect(await rowsOf(log)).toEqual(inState('held'));
  await setPlatform('pos');
  const setStatus = (status: string) =>
    db.run('UPDATE transactions SET payment_status = ? WHERE id = ?', [status, saleId]);
  // A changed payment status must not make money vanish that is still held. It is put back before
  // the payout below.
  await setStatus('cancelled');
  expect(await rowsOf(log)).toEqual(inState('held'));
  await setStatus('completed');

  const review = await reviewPayout({ storeId, items: [{ type: 'goods', id: saleId }] });
  // With both returned nothing is held and the review is refused, so nothing is sent. With one
  // returned, the last expectation fails unless the payout went through.
  if (review.outcome === 'ready') await sendPayout(review.request);
  await settle();
  await sync();
  expect(await rowsOf(await loadEscrowLog(storeId, {}))).toEqual(inState('paid'));
});

test('store credit, and the unpaid rest of a sale on account, are never held', async () => {
  const line = {
    product_id: demoProductId('NP-101'),
    product_name: 'Rice',
    quantity: 1,
    unit_price_cents: 3200,
    subtotal_cents: 3200,
  };
  // Only 1,000 of the 3,200 is paid by phone. The other 2,200 is owed by the customer and must not
  // show up as held.
  await charge(1000, {
    customer_id: demoCustomerId('kofi'),
    items: [line],
    sale_total_cents: 3200,
    subtotal_cents: 3200,
    tax_cents: 0,
  });
  await charge(5000, { sale_id: demoId('transactions', 'boadi') });
  const taken = HELD + PAID + 6000;
  await sendPayout(await reviewAll(taken));
  await settle();
  expect((await standing(taken)).figures).toEqual([0, 0, 0, taken]);
  // The sale is still partly unpaid, so its own status goes back to this after the payout. The
  // 5,000 must count as sent regardless, as checked above.
  expect(await cloud.row('sales', demoId('transactions', 'boadi'))).toMatchObject({
    store_funds_status: 'not_received',
  });
});

test('a sale whose money has been held for 200 days is on a new device, and stays when space is freed', async () => {
  const sql = `SELECT id FROM sales WHERE store_funds_status = 'in_escrow' AND channel = 'in_store'`;
  const [sale] = cloud.cloud.db.all<{ id: string }>(sql);
  const then = toIso(nowMs() - 200 * DAY_MS);
  // Both tables are backdated, so that the sale looks 200 days old by whichever date is read.
  cloud.cloud.db.run('UPDATE sales SET placed_at = ?, created_at = ? WHERE id = ?', then, then, sale!.id);
  cloud.cloud.db.run('UPDATE transactions SET created_at = ? WHERE id = ?', then, sale!.id);
  // No log and no range are given, so the answer rests on the sale being in the device's database.
  const isHeld = async () => (await loadSaleHolds(storeId, {})).some((hold) => hold.id === sale!.id);
  await newDevice();
  await sync();
  expect(await isHeld()).toBe(true);
  await freeUpDeviceSpace();
  expect(await isHeld()).toBe(true);
});

// A failed transfer leaves the full 41,800 to send again, even for a voided sale. Reversed funds
// leave nothing to send.
test.each([
  ['failed_payout', 41_800],
  ['reversed', 0],
])('of a voided sale whose funds are %s, %d can be sent again', async (funds, cents) => {
  const sql = `UPDATE sales SET lifecycle_status = 'voided', store_funds_status = ?
    WHERE store_funds_status = 'in_escrow' AND channel = 'in_store'`;
  await db.run(sql, [funds]);
  const rows = buildPayoutLedgerRows(await loadSaleHolds(storeId, {}), []);
  expect(buildPayoutCards({ rows, range: {}, activityRows: [] }).retryableFailed.cents).toBe(cents);
});

test('an old hold is counted however many sales came after it, and in any period', async () => {
  // Adds 2,100 one-cent cash sales dated 2099, copying store and cashier from a demo sale. A
  // reader that took only the newest rows would miss the old hold.
  await db.run(
    `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 2100)
     INSERT INTO transactions (id, store_id, cashier_id, subtotal_cents, total_cents, payment_method, payment_status, created_at, updated_at)
     SELECT 'busy-' || i, store_id, cashier_id, 1, 1, 'cash', 'completed', '2099-01-01', '2099-01-01' FROM n, transactions WHERE id = ?`,
    [demoId('transactions', 'escrow')],
  );
  // The period starts long after the holds were made. Open holds count anyway, and the earlier
  // payout does not.
  const { totals } = await loadPayoutMoneyPicture(storeId, { start: '2099-01-01T00:00:00.000Z' });
  expect(totals).toMatchObject({ heldCents: HELD, sentCents: 0 });
});
