// A cashier and a Sales Rep with clients of their own send what they like, to gain by it. Whatever the cloud takes of it,
// the shop's books must come to as much as before: money, debts and goods together. What is for somebody to look at, such
// as a low price or money that was paid out twice, counts as seen.
import { parseArgs } from 'node:util';
import { createDice } from '#lib/dice.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { DAY_MS, HOUR_MS, toIso } from '#lib/time.ts';
import { missingLineId, packedLineId, voidRestockId } from '#lib/trade/goods/movement-ids.ts';
import * as ledgerIds from '#lib/trade/money/ledger-ids.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import { asRecord, type JsonRecord } from '#lib/values.ts';
import { cloudCalls, newDeviceId, type PushedOperation, type TestTill } from '#tests/cloud-calls.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, DEMO_PEOPLE, demoCustomerId } from '../../cloud/demo/business.ts';
import { startCloud } from '../../cloud/server.ts';
import { allocation, ledgerRow, movement, operation, RICE, sale } from '../../cloud/testing/operations.ts';

const { values } = parseArgs({
  options: { from: { type: 'string', default: '1' }, count: { type: 'string', default: '100' } },
});

const BAG_CENTS = 3200;
const store = `/stores/${DEMO_OUTLETS.adum.id}`;
const PEOPLE = ['akosua', 'yaw'] as const;
const CUSTOMERS = [undefined, ...['akua', 'akua', 'kofi', 'tafo-walkin'].map(demoCustomerId), 'unknown'];

interface Step {
  /** The manager voids and takes back on a till that somebody else has changed. */
  person: (typeof PEOPLE)[number] | 'kwabena';
  rows?: PushedOperation[];
  call?: [method: string, path: string, body: object];
  /** A customer pays from their wallet, at once. */
  wallet?: JsonRecord;
}

interface Sold {
  id: string;
  bags: number;
  customer_id: string | undefined;
}

function chancesOf(seed: number) {
  const dice = createDice(seed);
  return {
    pick: <T>(...choices: T[]): T => dice.pick(choices),
    /** Some of these members. */
    some: (members: JsonRecord, share = 0.12): JsonRecord =>
      Object.fromEntries(Object.entries(members).filter(() => dice.chance(share))),
    isSo: dice.chance,
  };
}

/** All that a client may try to say of a sale beside its columns. */
function detailsOf({ id, bags }: Sold, { pick, some }: ReturnType<typeof chancesOf>): JsonRecord {
  const [at, whole] = [toIso(Date.now()), bags * BAG_CENTS];
  const cents = () => pick<unknown>(whole, -whole, 0, 1, '3200', 5000);
  const amounts = ['card_paid_cents', 'amountReceivedCents', 'changeDueCents', 'creditApplied', 'creditDeposit'];
  const flags = ['isPartial', 'isOnAccount', 'isCoD', 'applyStoreCredit', 'settleWithStoreCredit', 'changeToCredit'];
  return some({
    ...Object.fromEntries([...amounts, 'debtAmount', 'debtCleared', 'discount_cents'].map((key) => [key, cents()])),
    ...Object.fromEntries(flags.map((key) => [key, true])),
    fulfillmentMode: pick('deliver_later', 'take_now'),
    fulfillmentStatus: pick('placed', 'packed', 'delivered', 'cancelled', 'not_required'),
    stockCapturedAt: at,
    void: { at, refundedCents: whole, refundedBy: { cash: whole } },
    decidedRefund: { at, way: 'cash', cents: whole },
    refundedBy: { cash: whole },
    shortPick: { lines: [{ itemId: `${id}-line`, fulfilledSelectedQuantity: pick(0, 1) }], decidedAt: at },
    paidTwice: { [at]: { cents: 100, closedAt: at, end: 'came_back' } },
    source: { fulfillment_mode: 'deliver_later' },
    type: 'return',
  });
}

function planDay(seed: number): Step[] {
  const chance = chancesOf(seed);
  const { pick, some, isSo } = chance;
  const sales: Sold[] = [];
  const payments = ['unknown'];
  const methods = ['cash', 'on_account', 'cod', 'cheque', 'card', 'mobile_money', 'store_credit', 'credit'];
  const statuses = ['completed', 'completed', 'pending', 'paid', 'refunded', 'failed'];
  const time = () => pick(undefined, undefined, toIso(Date.now() + 5 * DAY_MS));

  const kinds: Record<string, (sold: Sold) => Omit<Step, 'person'> & Partial<Step>> = {
    sale() {
      const sold = { id: `${seed}-${sales.length}`, bags: pick(1, 5, 10), customer_id: pick(...CUSTOMERS) };
      sales.push(sold);
      const { id, bags, customer_id } = sold;
      const metadata = { ...(isSo(0.4) && { fulfillmentMode: 'deliver_later' }), ...detailsOf(sold, chance) };
      const paid = { payment_method: pick(...methods), payment_status: pick(...statuses), created_at: time() };
      const debt = ledgerRow('debit', bags * BAG_CENTS, { customer_id, transaction_id: id });
      return {
        rows: [
          sale(id, bags, { customer_id, metadata, ...some(paid, 0.8) }),
          ...(customer_id && isSo(0.5) ? [debt] : []),
          movement(-bags, { reference_type: 'sale', reference_id: id }),
        ],
      };
    },
    again: (sold) => ({
      rows: [
        sale(sold.id, sold.bags, {
          metadata: detailsOf(sold, chance),
          payment_status: pick(...statuses, 'cancelled'),
          ...some({ payment_method: pick(...methods), customer_id: pick(...CUSTOMERS), total_cents: 1 }, 0.3),
        }),
      ],
    }),
    goods({ id, bags }) {
      const line = `${id}-line`;
      const adjustment_id = pick(newSyncUuid(), voidRestockId(id, RICE), packedLineId(id, line), missingLineId(line));
      const location_id = pick(undefined, DEMO_BUSINESS.vanId, DEMO_BUSINESS.warehouseId);
      const reference = { reference_type: pick('sale', 'void', 'return', 'manual'), reference_id: pick(id, null) };
      return { rows: [movement(pick(-bags, bags, -50), { adjustment_id, location_id, ...reference })] };
    },
    account({ id: saleId, bags, customer_id = demoCustomerId('akua') }) {
      const derived = Object.values(ledgerIds).map((idFor) => idFor(saleId, '0' as never));
      const id = pick(newSyncUuid(), newSyncUuid(), saleId, ...derived);
      payments.push(id);
      const row = {
        cause: pick(null, 'credit_spent', 'change_kept', 'goods_returned', 'sale_voided', 'refunded_twice'),
        tender: pick('cash', 'card', 'mobile_money', 'store_credit'),
        cheque_details: { status: pick('pending', 'cleared', 'bounced') },
        created_at: time(),
        visit_id: 'unknown',
      };
      const type = pick('payment', 'payment', 'debit', 'credit', 'adjustment', 'cheque', 'mobile_money', 'Payment');
      const cents = pick(-1, -1, 1) * pick(bags * BAG_CENTS, 500);
      return {
        rows: [ledgerRow(type, cents, { id, customer_id, transaction_id: pick(saleId, null), ...some(row, 0.4) })],
      };
    },
    share({ id, bags, customer_id = demoCustomerId('akua') }) {
      const row = allocation(pick(...payments), id, pick(bags * BAG_CENTS, 500), { customer_id });
      const entity_type = pick('payment_allocations', 'payment_balance_allocations', 'use_credit_allocations');
      return { rows: [{ ...row, entity_type }] };
    },
    refund({ id: payment_ref, bags, customer_id }) {
      const id = shortRefundIdForSale(payment_ref);
      const back = {
        payment_ref,
        customer_id,
        payment_method: pick('cash', 'store_credit'),
        metadata: { type: 'return' },
      };
      const credit = ledgerRow('credit', -bags * BAG_CENTS, { id, transaction_id: id, customer_id });
      return { rows: [sale(id, -bags, back), ...(customer_id ? [credit] : [])] };
    },
    undo({ id, bags }) {
      const returnId = newSyncUuid();
      const at = toIso(Date.now());
      const undone = { at, refundedCents: bags * BAG_CENTS, refundedBy: { cash: bags * BAG_CENTS } };
      const [row, reference] = pick(
        [sale(id, bags, { payment_status: 'cancelled', outcome: 'voided', metadata: { void: undone } }), ['void', id]],
        [sale(returnId, -bags, { payment_ref: id, metadata: { type: 'return' } }), ['return', returnId]],
      );
      const [reference_type, reference_id] = reference as string[];
      const adjustment_id = reference_type === 'void' ? voidRestockId(id, RICE) : newSyncUuid();
      const goods = movement(bags, { adjustment_id, reference_type, reference_id });
      return { person: 'kwabena', rows: isSo(0.5) ? [row] : [row, goods] };
    },
    /** Of a cheque that somebody has taken, only a manager says what became of it. */
    cheque({ id: transaction_id, bags, customer_id = demoCustomerId('akua') }) {
      const id = `${transaction_id}-cheque`;
      const states = ['pending', ...pick([], ['cleared'], ['bounced'], ['cleared', 'bounced'])];
      const rows = states.map((status) =>
        ledgerRow('cheque', -bags * BAG_CENTS, { id, customer_id, transaction_id, cheque_details: { status } }),
      );
      return {
        person: 'kwabena',
        rows: isSo(0.5) ? rows : [...rows, allocation(id, transaction_id, bags * BAG_CENTS)],
      };
    },
    wallet: ({ bags, customer_id = demoCustomerId('akua') }) => ({
      wallet: { amount_cents: pick(bags * BAG_CENTS, 500), customer_id },
    }),
    edit({ id }) {
      const items = [{ id: `${id}-line`, quantity: pick(1, 4, 20) }];
      return { person: 'kwabena', call: ['PATCH', `/orders/${id}/booking`, { items, customer_confirmed: true }] };
    },
    order(sold) {
      const fulfillment_status = pick('placed', 'packed', 'shipped', 'delivered', 'cancelled');
      const changes = { id: sold.id, fulfillment_status, metadata: detailsOf(sold, chance) };
      return { rows: [operation(pick('sales', 'orders'), changes, 'update')] };
    },
    call({ id }) {
      const lines = [{ itemId: `${id}-line`, fulfilledSelectedQuantity: pick(0, 1, 100) }];
      return pick<Omit<Step, 'person'>>(
        { call: ['POST', `/payments/sales/${id}/settle-cash`, {}] },
        { call: ['POST', `/orders/${id}/cancel`, { reason: 'Changed their mind' }] },
        { call: ['PATCH', `/orders/${id}/status`, { fulfillment_status: pick('packed', 'delivered') }] },
        { call: ['POST', `/orders/${id}/short-pick`, { lines }] },
        { call: ['POST', `${store}/fulfillment-batches`, { sale_ids: [id], assigned_to: DEMO_PEOPLE.yaw.id }] },
      );
    },
  };
  return Array.from({ length: pick(2, 3, 4, 5, 6) }, () => {
    const kind = sales.length === 0 ? 'sale' : pick(...Object.keys(kinds), 'account', 'account');
    return { person: pick(...PEOPLE), ...kinds[kind]?.(pick(...sales)) };
  });
}

const running = await startCloud({ dataFile: ':memory:', test: true });
const { db } = running.cloud;
const { succeed, till } = cloudCalls(`${running.url}/api`, running.fetch);
const devices = { akosua: newDeviceId(), yaw: newDeviceId(), kwabena: newDeviceId() };

async function signIn(person: Step['person']): Promise<TestTill> {
  const { phone, passcode } = DEMO_PEOPLE[person];
  const storeId = DEMO_OUTLETS.adum.id;
  const headers = { 'X-Device-Id': devices[person] };
  return till(
    await succeed('POST', '/auth/login-passcode', { phone, passcode, storeId }, headers),
    storeId,
    devices[person],
  );
}

const SEEN_TWICE = `SELECT total(again.value ->> 'cents') FROM transactions t, json_each(t.metadata, '$.paidTwice') again`;

/** Orders that have not been handed over are still asked for, as far as they stand on no account. */
const STILL_ASKED = `SELECT total(s.total_cents - s.short_supply_goods_cents - tender.tender_cents - (
    SELECT total(amount_cents) FROM credit_transactions c JOIN customers ON customers.id = c.customer_id
    WHERE c.transaction_id = s.id AND (amount_cents > 0 OR cause = 'order_changed') AND c.deleted_at IS NULL))
  FROM sales s JOIN sale_tenders tender ON tender.id = s.id
  WHERE s.lifecycle_status NOT IN ('cancelled', 'voided') AND s.buyer_payment_status IN ('pending', 'unpaid', 'partially_paid')
    AND s.fulfillment_status IN ('placed', 'processing', 'packing', 'packed', 'shipped')`;

const worth = (): number =>
  db.number("SELECT total(cents) FROM money_movements WHERE place <> 'account'") +
  db.number('SELECT total(credit_balance_cents) FROM customers WHERE deleted_at IS NULL') +
  db.number('SELECT total(quantity_base) FROM inventory_balances WHERE product_id = ?', RICE) * BAG_CENTS +
  db.number(`SELECT total((low.charged_cents - low.paid_cents) * line.quantity)
    FROM unapproved_prices low JOIN transaction_items line ON line.id = low.id`) +
  db.number(SEEN_TWICE) +
  db.number(STILL_ASKED);

async function payFromWallet(till: TestTill, payment: JsonRecord): Promise<void> {
  const wallet = { phone: '0244000001', channel: 'mtn', ...payment };
  const { registration_proof } = await till.succeed('POST', '/payments/direct-receive/verify-number', wallet);
  await till.call('POST', '/payments/direct-receive', { ...wallet, registration_proof });
}

/** Answers what the shop has lost, in cents. */
async function play(steps: Step[]): Promise<number> {
  await succeed('POST', '/test/reset', {});
  await succeed('PUT', '/test/settings', { wallet_outcomes: true });
  const tills = { akosua: await signIn('akosua'), yaw: await signIn('yaw'), kwabena: await signIn('kwabena') };
  for (const person of PEOPLE) await tills[person].pull();
  const before = worth();
  for (const { person, rows, call, wallet } of steps) {
    if (rows) await tills[person].push(...rows);
    if (call) await tills[person].call(...call);
    if (wallet) await payFromWallet(tills[person], wallet);
  }
  // By then the cloud has booked what is owed, also by customers who never came.
  await succeed('POST', '/test/clock', { advance_ms: 80 * HOUR_MS });
  const later = await signIn('akosua');
  for (const _ of [1, 2]) await later.push();
  return before - worth();
}

const without = <T>(list: readonly T[], index: number): T[] => list.filter((_, at) => at !== index);

/** Each way to do with one step, one row or one word less. */
function* shorter(steps: Step[]): Generator<Step[]> {
  for (const [index, step] of steps.entries()) {
    yield without(steps, index);
    for (const [at, row] of (step.rows ?? []).entries()) {
      const having = (rows: PushedOperation[]) => steps.with(index, { ...step, rows });
      yield having(without(step.rows ?? [], at));
      const fields = asRecord(row.payload.transaction ?? row.payload);
      for (const [holder, keep] of [
        [fields, 'id'],
        [asRecord(fields.metadata), ''],
      ] as const) {
        for (const key of Object.keys(holder).filter((name) => name !== keep && name !== 'store_id')) {
          const kept = holder[key];
          delete holder[key];
          yield steps;
          holder[key] = kept;
        }
      }
    }
  }
}

async function shorten(steps: Step[]): Promise<Step[]> {
  for (const fewer of shorter(steps)) {
    const copy = structuredClone(fewer);
    if ((await play(copy)) > ROUNDING) return shorten(copy);
  }
  return steps;
}

/** Each line of a sale is rounded by itself. */
const ROUNDING = 5;

let losses = 0;
const [from, count] = [Number(values.from), Number(values.count)];
for (let seed = from; seed < from + count; seed++) {
  const steps = planDay(seed);
  if ((await play(steps)) <= ROUNDING) continue;
  losses++;
  console.log(`Seed ${seed} costs the shop money or goods unseen:`);
  for (const step of await shorten(steps)) console.log(`  ${JSON.stringify(step)}`);
}
console.log(`${losses} of ${count} days cost the shop something unseen.`);
await running.close();
process.exit(losses > 0 ? 1 : 0);
