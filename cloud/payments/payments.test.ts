/*
 * Runs the payment calls from end to end against a test cloud: the tenders of an outlet, wallet
 * payments, cash settlement, issues and payouts. A wallet payment takes two calls, since the name
 * check hands out a proof that the payment must bring along. Some tests switch on wallet_outcomes,
 * where the number itself decides how the payment ends. Others leave it off, and move the clock
 * and ask for the payment before they look at the result.
 */
import { expect, test } from 'vitest';
import { HOUR_MS, MINUTE_MS } from '#lib/time.ts';
import { methodsOffered } from '#lib/trade/money/payment-methods.ts';
import { DEMO_OUTLETS, demoCustomerId, demoId, useTestCloud } from '#tests/cloud.ts';
import { AT_DOOR, ledgerRow, operation, sale, saleOnAccount, voided } from '../testing/operations.ts';

const cloud = useTestCloud();

test("an outlet's tenders are told to its members, and to nobody else", async () => {
  const till = await cloud.signIn('akosua');
  const ask = (storeId: string) => till.call('GET', `/payments/methods?store_id=${storeId}`);
  expect((await ask(till.storeId)).body).toMatchObject({
    allowed_methods: ['cash', 'cod', 'card', 'mobile_money'],
    ledger_enabled: methodsOffered('account'),
  });
  // Signed in at one outlet, the same member is refused when asking about another.
  expect((await ask(DEMO_OUTLETS.tafo.id)).status).toBe(403);
});

test('an order on account is paid in part from a wallet, never beyond what it owes, and then in cash', async () => {
  const till = await cloud.signIn('akosua');
  await cloud.configure({ wallet_outcomes: true });
  const [customer_id, sale_id] = ['debtor', 'order'];
  await cloud.change('customers', 'create', { id: customer_id, name: 'Debtor', phone: '0209998887' });
  const sale = { id: sale_id, customer_id, total_cents: 9000, payment_method: 'on_account', payment_status: 'pending' };
  await cloud.change('transactions', 'create', { transaction: sale });
  const debt = { id: 'debt', customer_id, transaction_id: sale_id, type: 'debit', amount_cents: 9000 };
  await cloud.change('credit_transactions', 'create', debt);

  // The changes are laid over the wallet after its proof was made, so a test can send a payment
  // that differs from what was checked.
  async function charge(amount_cents: number, changes = {}) {
    const wallet = { phone: '0244000001', channel: 'mtn', amount_cents, sale_id };
    const { registration_proof } = await till.succeed('POST', '/payments/direct-receive/verify-number', wallet);
    return (await till.call('POST', '/payments/direct-receive', { ...wallet, registration_proof, ...changes })).body;
  }
  // The proof was given for a number ending in 01, and the payment names one ending in 11.
  expect(await charge(4000, { phone: '0244000011' })).toMatchObject({ code: 'PROOF_MISMATCH' });
  expect(await charge(4000)).toMatchObject({ status: 'paid', sale_id });
  // After 4000 of 9000, 5000 is left, so 5001 is one too many.
  expect(await charge(5001)).toMatchObject({ code: 'OVER_DUE' });
  expect(await cloud.row('sales', sale_id)).toMatchObject({
    buyer_payment_status: 'partially_paid',
    amount_paid_cents: 4000,
  });
  expect(await cloud.row('customers', customer_id)).toMatchObject({ credit_balance_cents: 5000 });

  // A visit to this customer by the same member, begun now, is what the cash payment should attach
  // itself to.
  const visit = {
    store_id: till.storeId,
    agent_user_id: till.userId,
    customer_id,
    started_at: new Date().toISOString(),
  };
  await cloud.change('agent_visits', 'create', { id: 'visit', ...visit, status: 'active' });
  const notes = 'Paid by her son';
  // As if it had been settled already.
  await till.push(
    ledgerRow('payment', -1, { customer_id, request_key: `settle-cash:${sale_id}`, transaction_id: sale_id }),
  );
  // The first call pays what is left, 9000 - 4000 - 1 = 4999. The second finds nothing owed and
  // this member's key in the ledger, so it succeeds as a repeat.
  for (const _ of ['once', 'again']) await till.succeed('POST', `/payments/sales/${sale_id}/settle-cash`, { notes });
  // With the money of today, and not with that of the day of the sale.
  expect(await cloud.row('sales', sale_id)).toMatchObject({
    payment_method: 'on_account',
    buyer_payment_status: 'paid',
  });
  expect(await cloud.row('customers', customer_id)).toMatchObject({ credit_balance_cents: 0 });
  // One row, although the call was made twice. It carries the visit of today and the notes that
  // were sent.
  expect(await cloud.rows('credit_transactions', { visit_id: 'visit' })).toMatchObject([
    { amount_cents: -4999, notes },
  ]);
});

test("a member's sale by wallet counts as the partner's while its book applies", async () => {
  const till = await cloud.signIn('akosua');
  await cloud.configure({ wallet_outcomes: true });
  const [{ customer_id, partner_id }] = await cloud.rows('partner_members');
  const [book] = await cloud.rows('price_books');
  // Sells the same basket to the same member each time, so a difference between two sales comes
  // from the price book alone.
  async function sell() {
    const items = [{ product_name: 'Water', quantity: 1, unit_price_cents: 500, subtotal_cents: 500 }];
    const wallet = { phone: '0244000001', channel: 'mtn', amount_cents: 500, subtotal_cents: 500, customer_id, items };
    const { registration_proof } = await till.succeed('POST', '/payments/direct-receive/verify-number', wallet);
    const { sale_id } = await till.succeed('POST', '/payments/direct-receive', { ...wallet, registration_proof });
    return cloud.row('sales', sale_id);
  }
  expect(await sell()).toMatchObject({ partner_id, price_book_id: book.id });
  const owner = await cloud.signIn('abena');
  // An end date long past takes the book out of use, and the next sale must then name no partner.
  await owner.succeed('PATCH', `/stores/${till.storeId}/price-books/${book.id}`, { valid_to: '2020-01-01' });
  expect(await sell()).toMatchObject({ partner_id: null });
});

test('a wallet pays the customer who stays, where two were made one while its owner decided', async () => {
  const [till, rep] = [await cloud.signIn(), await cloud.signIn('yaw')];
  const [akua, kofi] = ['akua', 'kofi'].map(demoCustomerId);
  // The prompt is sent while the two customers are still apart, and it names the one who will
  // disappear.
  const wallet = { phone: '0244000009', channel: 'mtn', amount_cents: 9000, customer_id: akua };
  const { registration_proof } = await till.succeed('POST', '/payments/direct-receive/verify-number', wallet);
  const { payment_ref } = await till.succeed('POST', '/payments/direct-receive', { ...wallet, registration_proof });
  const { phone, credit_balance_cents: before } = await cloud.row('customers', String(kofi));
  // Giving Akua the phone number of Kofi is what makes the two one customer.
  await rep.push(operation('customers', { id: akua, phone }, 'update'));
  // The charge was made for the other id. It is found because both ids are followed to the
  // customer who remains.
  const { prompts } = await till.succeed('GET', `/payments/direct-receive/open?customer_id=${kofi}`);
  expect(prompts).toMatchObject([{ payment_ref }]);
  await cloud.advanceClock(MINUTE_MS);
  expect(await till.succeed('GET', `/payments/verify/${payment_ref}`)).toMatchObject({ status: 'success' });
  // The full 9000 comes off the balance of the one who stays, though the payment was asked for
  // under the other id.
  expect(await cloud.row('customers', String(kofi))).toMatchObject({ credit_balance_cents: before - 9000 });
});

test('what came in twice is looked at once', async () => {
  const owner = await cloud.signIn('abena');
  await cloud.configure({ wallet_outcomes: true });
  const items = [{ product_name: 'Water', quantity: 1, unit_price_cents: 500, subtotal_cents: 500 }];
  const wallet = { phone: '0244000005', channel: 'mtn', amount_cents: 500, items };
  const { registration_proof } = await owner.succeed('POST', '/payments/direct-receive/verify-number', wallet);
  // With wallet_outcomes on, this number stands for a payment that comes in twice.
  const twice = await owner.succeed('POST', '/payments/direct-receive', { ...wallet, registration_proof });
  expect(twice).toMatchObject({ status: 'double_payment_flagged' });

  const issues = `/stores/${owner.storeId}/commerce/reconciliation-issues`;
  // No state is asked for, so these are the open issues.
  const waiting = async () => (await owner.succeed('GET', issues)).issues.map((issue: any) => issue.payment_ref);
  expect(await waiting()).toEqual([twice.payment_ref]);
  const resolve = (idempotencyKey: string) =>
    owner.succeed('POST', `${issues}/${twice.payment_ref}/resolve`, { reason: 'Paid back in cash', idempotencyKey });
  // The same key twice is one resolution and its repeat. A different key comes too late and
  // changes nothing.
  expect(await resolve('mine')).toEqual({ ok: true, idempotent: false });
  expect(await resolve('mine')).toEqual({ ok: true, idempotent: true });
  expect(await resolve('theirs')).toMatchObject({ ok: false });
  expect(await waiting()).toEqual([]);
});

// Both rows pay 100 more than the order costs. Without a customer the surplus has nowhere to go
// and becomes an issue; a customer with an older debt of 3200 has it taken off that, and there is
// nothing to look at.
test.each([
  ["on nobody's account", {}, ['The customer paid ₵1.00 more than was due.']],
  ['of somebody who owes more', { customer_id: demoCustomerId('akua') }, []],
])('whoever gives back what came too much for an order %s reads how much that is', async (_, customer, told) => {
  const manager = await cloud.signIn('kwabena');
  const debt = saleOnAccount('earlier', 1, { payment_status: 'pending' });
  await manager.push(
    debt,
    ledgerRow('debit', 3200, { transaction_id: 'earlier' }),
    sale('order', 5, { ...AT_DOOR, ...customer }),
  );
  // Both prompts are asked for before either is paid. Otherwise the 16,000 would be refused as
  // more than the sale still owes.
  const prompts = await Promise.all(
    [100, 16_000].map(async (amount_cents) => {
      const wallet = { phone: '0244000009', channel: 'mtn', amount_cents, sale_id: 'order' };
      const { registration_proof } = await manager.succeed('POST', '/payments/direct-receive/verify-number', wallet);
      return manager.succeed('POST', '/payments/direct-receive', { ...wallet, registration_proof });
    }),
  );
  await cloud.advanceClock(MINUTE_MS);
  // One after the other, so the 100 is settled first and the 16,000 then goes beyond what is left
  // by that much.
  for (const { payment_ref } of prompts) await manager.succeed('GET', `/payments/verify/${payment_ref}`);
  const issues = async () =>
    (await manager.succeed('GET', `/stores/${manager.storeId}/commerce/reconciliation-issues`)).issues.map(
      ({ summary }: { summary: string }) => summary,
    );
  expect(await issues()).toEqual(told);
  const at = new Date(cloud.cloud.now()).toISOString();
  // Voiding the order with 16,000 of wallet money on record must not alter what is told about the
  // surplus of 100, neither at once nor after an hour and another sync.
  await manager.push(sale('order', 5, { ...AT_DOOR, ...customer, ...voided(at, { mobile_money: 16_000 }) }));
  await cloud.advanceClock(HOUR_MS);
  await manager.push();
  expect(await issues()).toEqual(told);
});

test('a payment without a sale is paid out once', async () => {
  const owner = await cloud.signIn('abena');
  const held = async () => (await owner.succeed('GET', '/payments/collect-escrow')).payments;
  // The demo data already holds a payment without a sale, and the first one listed is used.
  const [{ payment_ref }] = await held();
  expect(await owner.succeed('POST', `/payments/refs/${payment_ref}/payout`, {})).toMatchObject({ success: true });
  expect(await owner.call('POST', `/payments/refs/${payment_ref}/payout`, {})).toMatchObject({ status: 409 });
  // A payout that was asked for stays in the list as queued, which is how its second request can
  // be told from a first.
  expect(await held()).toContainEqual(expect.objectContaining({ payment_ref, payout_status: 'queued' }));
});

test("a marketplace order's money is not the outlet's to pay out", async () => {
  const owner = await cloud.signIn('abena', 'tafo');
  const id = demoId('transactions', 'marketplace');
  const { preview } = await owner.succeed('POST', '/payments/escrow/payout-batches/preview', {
    items: [{ type: 'goods', id }],
  });
  // The preview does not fail for such an order. It answers with the item marked as not eligible
  // and adds nothing to the sum.
  expect(preview).toMatchObject({ amount_cents: 0, items: [{ eligible: false }] });
});

// Each row makes a first payment under the key, and the test then sends 16,000 for the order under
// that same key. Just the first row matches in both sale and amount; the second differs in amount,
// and the third has no sale.
test.each<[string, object, boolean]>([
  ['for it, whose answer got lost', { amount_cents: 16_000, sale_id: 'order' }, true],
  ['of a pesewa', { amount_cents: 1, sale_id: 'order' }, false],
  ['for somebody else', { amount_cents: 16_000, customer_id: demoCustomerId('akua') }, false],
])('an order is paid by a payment with its key %s', async (_, first, isPaid) => {
  const till = await cloud.signIn('kwabena');
  await cloud.configure({ wallet_outcomes: true });
  await till.push(sale('order', 5, AT_DOOR));
  // A fresh proof is fetched for each payment, so a refusal can only be due to the key.
  const pay = async (terms: object) => {
    const wallet = { phone: '0244000001', channel: 'mtn', idempotency_key: 'kept', ...terms };
    const { registration_proof } = await till.succeed('POST', '/payments/direct-receive/verify-number', wallet);
    return (await till.call('POST', '/payments/direct-receive', { ...wallet, registration_proof })).body;
  };
  // The answer is thrown away, as if it had been lost on its way to the till.
  await pay(first);
  const answer = await pay({ amount_cents: 16_000, sale_id: 'order' });
  expect(answer).toMatchObject(isPaid ? { status: 'paid' } : { code: 'KEY_TAKEN' });
});
