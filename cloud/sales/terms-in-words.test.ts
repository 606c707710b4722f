// Whoever is said to have sold something reads of it, and may never have seen its customer.

import { expect, test } from 'vitest';
import type { JsonRecord } from '#lib/values.ts';
import { ago, areTaken, cashier, cloud, manager, pass, readBy, rep, visit } from '#tests/adum.ts';
import type { TestTill } from '#tests/cloud.ts';
import type { PushedOperation } from '#tests/cloud-calls.ts';
import { AKUA, AT_DOOR, LATER, ledgerRow, returnOf, sale, saleOnAccount, voided } from '../testing/operations.ts';

/**
 * The line price and subtotal are set apart from the total, which stays 8,000 for five pieces, so
 * that a test can choose where the missing 8,000 shows. What price adds comes last and wins over
 * both.
 */
const cheap = (id: string, subtotal_cents: number, price: JsonRecord = {}) => {
  const { payload, ...row } = sale(id, 5, { total_cents: 8000 });
  const items = payload.items.map((line) => ({ ...line, unit_price_cents: 1600, subtotal_cents, ...price }));
  return { ...row, payload: { ...payload, items } };
};

test('so does what is said to be with a Sales Rep, and not in the drawer', async () => {
  const { deviceId } = await cloud.signIn('yaw', 'adum', cashier.deviceId);
  // Only the visit 'begun' is ever sent. A sale that names 'to come' must read as taken on a visit
  // all the same, though the cloud has not heard of that visit.
  await rep.push(visit('begun'), saleOnAccount('order', 5, LATER));
  await pass(1);
  // Spread last over each row, this puts the rep's name on what another person's till sends. The
  // rep's own push above is not among the lines expected below.
  const made = { queued_by_user_id: rep.userId, queued_at: ago(0), client_timestamp: ago(0) };
  const till = await cloud.signIn('akosua', 'adum', deviceId);
  // The visit's id serves as the sale's id too, hence #BEGUN and #TO COME.
  const rows = ['begun', 'to come'].flatMap((visit_id) => [
    sale(visit_id, 5, { visit_id }),
    ledgerRow('payment', -500, { visit_id }),
  ]);
  const byCard = { tender: 'card', transaction_id: 'order' };
  // Without a visit, cash goes unmentioned, while a card is still named.
  const others = [sale('counter', 5), ledgerRow('payment', -500), ledgerRow('payment', -700, byCard)];
  expect(await areTaken(till, ...[...rows, ...others].map((row) => ({ ...row, ...made })))).not.toContain(false);
  const [told] = await readBy(rep, 'named_sales');
  // Only what follows the clock time on a line is compared, in the order in which the rows were
  // sent.
  expect(told?.match(/(?<=\d\d:\d\d: ).*/g)).toEqual([
    'sale #BEGUN, ₵160.00, taken on a visit',
    'payment of ₵5.00 from Akua Donkor, taken on a visit',
    'sale #TO COME, ₵160.00, taken on a visit',
    'payment of ₵5.00 from Akua Donkor, taken on a visit',
    'sale #COUNTER, ₵160.00',
    'payment of ₵5.00 from Akua Donkor',
    'payment of ₵7.00 from Akua Donkor, paid by card',
  ]);
});

test('what somebody may be asked about later stands beside each sale that a colleague sends in their name', async () => {
  await cloud.signIn('kwabena', 'adum', cashier.deviceId);
  await pass(1);
  // This comes before any debt here, and is the same 6,000 that the sale 'credit' spends as store
  // credit.
  await manager.push(ledgerRow('payment', -6000));
  const send = async (till: TestTill, rows: PushedOperation[]) => {
    const made = { queued_by_user_id: manager.userId, queued_at: ago(0), client_timestamp: ago(0) };
    expect(await areTaken(till, ...rows.map((row) => ({ ...row, ...made })))).not.toContain(false);
  };
  const agreed = { price_source: 'agreed', agreed_approver_user_id: manager.userId, agreed_approved_at: ago(0) };
  // Spreading this over AT_DOOR replaces its metadata whole, so the old metadata is repeated
  // inside. The 16,000 is all that the order costs.
  const byCard = { payment_status: 'completed', metadata: { ...AT_DOOR.metadata, card_paid_cents: 16_000 } };
  // The update of 'door' has to read as a payment, not as a second order. Of 'part', 16,000 less
  // the 4,000 received leaves 12,000 on account. 'hidden' has a subtotal of 16,000 over a total of
  // 8,000, and 'cheap' names no approver, yet both must show the same 8,000 below the usual price
  // as 'agreed'.
  await send(cashier, [
    sale('cash', 5),
    saleOnAccount('debt', 5),
    saleOnAccount('order', 5, LATER),
    sale('door', 5, AT_DOOR),
    { ...sale('door', 5, { ...AT_DOOR, ...byCard }), operation: 'update' },
    sale('let go', 5, {
      ...AT_DOOR,
      metadata: { ...AT_DOOR.metadata, cod_delivery_override: { reason: 'Pays later' } },
    }),
    sale('credit', 5, { ...AKUA, metadata: { creditApplied: 6000 } }),
    sale('part', 5, { ...AKUA, metadata: { isPartial: true, amountReceivedCents: 4000 } }),
    sale('cheque', 5, { ...AKUA, payment_method: 'cheque' }),
    cheap('agreed', 8000, agreed),
    cheap('hidden', 16_000, agreed),
    cheap('cheap', 8000),
  ]);
  // These rows undo sales of the first batch, so they can only follow it.
  await send(await cloud.signIn('abena', 'adum', cashier.deviceId), [
    sale('cash', 5, voided(ago(0), { cash: 16_000 })),
    returnOf('credit', 1, { ...AKUA, payment_method: 'store_credit' }),
    returnOf('debt', 1, { ...AKUA, total_cents: 0, metadata: { type: 'return', outstandingReductionCents: 3200 } }),
  ]);
  // Each sender's rows come in a message of their own, and the later batch is read first.
  const [ofOwner, ofCashier] = (await readBy(manager, 'named_sales')).map((body) => body.match(/(?<=\d\d:\d\d: ).*/g));
  // A sum stands beside a way of paying only where it differs from the total: 'debt' is wholly on
  // account and names none, 'credit' names its 6,000 and leaves the cash unsaid.
  expect(ofCashier).toEqual([
    'sale #CASH, ₵160.00',
    'sale #DEBT, ₵160.00, for Akua Donkor, on account',
    'order #ORDER, ₵160.00, for Akua Donkor, on account',
    'order #DOOR, ₵160.00, not paid',
    'payment of ₵160.00 for order #DOOR, paid by card',
    'order #LET GO, ₵160.00, handed over unpaid, not paid',
    'sale #CREDIT, ₵160.00, for Akua Donkor, ₵60.00 paid from store credit',
    'sale #PART, ₵160.00, for Akua Donkor, ₵120.00 on account',
    'sale #CHEQUE, ₵160.00, for Akua Donkor, paid by cheque',
    'sale #AGREED, ₵80.00, ₵80.00 below the usual price',
    'sale #HIDDEN, ₵80.00, ₵80.00 below the usual price',
    'sale #CHEAP, ₵80.00, ₵80.00 below the usual price',
  ]);
  // The return of 'debt' has a total of 0, so the 3,200 off the debt is written out. That of
  // 'credit' equals its total and is not repeated.
  expect(ofOwner).toEqual([
    'void #CASH, ₵160.00',
    'return #credit, ₵32.00, for Akua Donkor, as store credit',
    'return #debt, ₵0.00, for Akua Donkor, ₵32.00 off the debt',
  ]);
});
