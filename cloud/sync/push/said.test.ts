// What somebody says with a client of their own, beside what an honest till says.

import { beforeEach, expect, test } from 'vitest';
import type { JsonRecord } from '#lib/values.ts';
import { DEMO_PEOPLE, type TestTill, useTestCloud } from '#tests/cloud.ts';
import { operation, sale, saleOnAccount } from '../../testing/operations.ts';

const cloud = useTestCloud({ holdsRequests: false });
const AT = '2026-01-05T09:00:00.000Z';
const change = (type: string, payload: object) => operation(type, { ...payload }, 'update');
const metadataOf = async (id: string) => (await cloud.row('transactions', id)).metadata;

let [cashier, manager]: TestTill[] = [];

beforeEach(async () => {
  [cashier, manager] = [await cloud.signIn('akosua'), await cloud.signIn('kwabena')];
});

const push = async (till: TestTill | undefined, ...rows: Parameters<TestTill['push']>) =>
  (await till?.push(...rows)) ?? [];

test.each([{}, { fulfillmentStatus: 'delivered' }])(
  'only a void or a return corrects how, by whom and for how much a finished sale was paid: %o',
  async (metadata) => {
    const made = sale('finished', 5, {
      cashier_id: DEMO_PEOPLE.akosua.id,
      metadata: { ...metadata, amountReceivedCents: 16_000 },
    });
    const forged = {
      payment_method: 'mobile_money',
      cashier_id: DEMO_PEOPLE.yaw.id,
      visit_id: 'v',
      created_at: '2020-01-01T00:00:00Z',
      metadata: { isPartial: true, amountReceivedCents: 1, card_paid_cents: 16_000 },
    };
    await push(cashier, made);
    const [before] = await cloud.rows('transactions', { id: 'finished' });
    await push(
      cashier,
      sale('finished', 1, forged),
      change('sales', {
        id: 'finished',
        cashier_id: DEMO_PEOPLE.yaw.id,
        source: forged.metadata,
        metadata: forged.metadata,
      }),
    );
    const { version, updated_at, ...after } = await cloud.row('transactions', 'finished');
    expect(before).toMatchObject(after);
    expect(await cloud.row('sales', 'finished')).toMatchObject({
      payment_method: 'cash',
      total_cents: 16_000,
      cashier_id: DEMO_PEOPLE.akosua.id,
    });
    expect((await cloud.row('sales', 'finished')).source).not.toHaveProperty('card_paid_cents');
  },
);

test.each<[string, JsonRecord, kept: JsonRecord]>([
  ['no number', { amountReceivedCents: '1x', isPartial: '1x', creditApplied: '99999x' }, {}],
  ['the text of one', { amountReceivedCents: '16000', changeDueCents: '0' }, { amountReceivedCents: 16_000 }],
  ['less than nothing', { amountReceivedCents: -1, creditApplied: -500 }, {}],
  ['more than there is', { creditApplied: 1e300 }, {}],
  ['a return', { type: 'return', originalTransactionId: 'other' }, {}],
  ['what only the cloud knows', { paidTwice: { [AT]: { cents: 500, apart: true } }, bookingChangedAt: AT }, {}],
  ['refunds of its own', { decidedRefund: { at: AT, way: 'cash', cents: 900 }, refundedBy: { cash: 900 } }, {}],
  ['a void before there is one', { void: { at: AT, refundedBy: { cash: 900 } } }, {}],
  [
    'anything else',
    { mine: true, source: { bookingChanges: [{ at: AT, cents: 1 }], type: 'pos' } },
    { source: { type: 'pos' } },
  ],
])('a cash sale that says %s counts in full, without it', async (_, metadata, kept) => {
  const [result] = await push(cashier, sale('sold', 5, { metadata, created_at: 'zzz' }));
  expect(result).toMatchObject({ success: true });
  const { metadata: stored, ...row } = await cloud.row('transactions', 'sold');
  const { changeDueCents: _change, fulfillmentStatus: _a, fulfillment_status: _b, ...details } = stored;
  expect(details).toEqual(kept);
  expect(row).toMatchObject({ total_cents: 16_000, payment_method: 'cash', payment_status: 'completed' });
  expect(Date.now() - Date.parse(row.created_at)).toBeLessThan(60_000);
});

test('later rows of a sale say what becomes of it, and nothing of who paid or was paid', async () => {
  await push(cashier, saleOnAccount('order', 5, { metadata: { fulfillmentMode: 'deliver_later' } }));
  const forged = {
    paidTwice: { [AT]: { cents: 500, apart: true } },
    bookingChanges: [{ at: AT, cents: 1_000_000 }],
    bookingChangedAt: AT,
    type: 'return',
    creditApplied: 500,
    void: { at: AT, refundedBy: { cash: 900 } },
    decidedRefund: { at: AT, way: 'cash', cents: 900 },
    assignedTo: 'rep',
  };
  const [before, sold] = [await metadataOf('order'), await cloud.row('sales', 'order')];
  await push(
    cashier,
    change('sales', { id: 'order', metadata: forged, source: forged }),
    change('orders', { id: 'order', metadata: forged, source: forged }),
    sale('order', 5, { metadata: forged }),
  );
  const { assignedTo, ...after } = await metadataOf('order');
  expect([assignedTo, after]).toEqual(['rep', before]);
  expect((await cloud.row('sales', 'order')).source).toEqual({ ...sold.source, assignedTo: 'rep' });
  expect((await push(manager, sale('order', 5, { payment_status: 'cancelled' })))[0]).toMatchObject({ success: true });
});

test('only who may void says what a void gave back, and no more than the sale brought', async () => {
  const voided = (at: string, cash: number) =>
    sale('sold', 5, {
      payment_status: 'cancelled',
      outcome: 'voided',
      metadata: { void: { at, refundedBy: { cash } } },
    });
  await push(cashier, sale('sold', 5));
  expect((await push(cashier, voided(AT, 16_000)))[0]).toMatchObject({ success: false });
  await push(manager, voided(AT, 99_000));
  await push(cashier, voided('2026-01-05T09:30:00.000Z', 99_000));
  expect(await metadataOf('sold')).toMatchObject({ void: { at: AT, refundedBy: { cash: 16_000 } } });
  expect(await metadataOf('sold')).not.toHaveProperty('paidTwice');

  const again = '2026-01-05T10:00:00.000Z';
  await push(manager, voided(again, 99_000));
  expect(await metadataOf('sold')).toMatchObject({
    void: { at: AT, paidAgain: { [again]: 16_000 } },
    paidTwice: { [again]: { cents: 16_000 } },
  });
});
