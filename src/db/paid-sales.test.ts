/*
 * Plays a random history of sales, payments, cheques, returns and corrections, and checks after
 * each step that the paid_sales table equals what paidSalesOf works out from the whole accounts.
 * The steps write through the ordinary row functions, and bookCollections then books what they
 * moved. The ids of written rows are collected in lists, from which later steps pick what to
 * change. Fixed seeds make a failing history repeatable.
 */
import { expect, test } from 'vitest';
import { createDice } from '#lib/dice.ts';
import { HOUR_MS, toIso } from '#lib/time.ts';
import { voidReversalIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { ACCOUNTS_SQL, type AccountRow, PAID_COLUMNS, paidSalesOf } from '#lib/trade/money/paid-sales.ts';
import { useTestDatabase } from '#tests/database.ts';
import { bookCollections } from './money-book.ts';
import { deleteRow, insertRow, updateRow } from './rows.ts';

const db = useTestDatabase();

const CUSTOMERS = ['ama', 'kofi'];
/**
 * The columns stand in the order of PAID_COLUMNS because rows are compared as JSON text, where the
 * order of keys counts.
 */
const KEPT = `SELECT ${PAID_COLUMNS.join(', ')} FROM paid_sales`;

test.each([1, 2, 3])('what has paid which sale is kept as it comes out of the whole account (%i)', async (seed) => {
  const dice = createDice(seed);
  let [count, time] = [0, Date.parse('2026-03-01')];
  const now = () => {
    // The clock never runs backwards, but it may stand still, so rows can share a time and the
    // order among them is tested too.
    time += dice.between(0, 3) * HOUR_MS;
    return toIso(time);
  };
  // Few and round amounts, 100 to 900, make it likely that a payment settles a sale exactly.
  const cents = () => dice.between(1, 9) * 100;
  const [sales, entries, shares]: [string[], string[], string[]] = [[], [], []];
  const someone = () => ({ store_id: 's', customer_id: dice.pick(CUSTOMERS) });
  const cheque = () =>
    JSON.stringify({ status: dice.pick(['pending', 'cleared', 'bounced']), cleared_at: now(), bounced_at: now() });

  // Columns in the given row win over the defaults. A debit of 300 is passed as 300, while an
  // entry without an amount gets a negative one, which lowers the debt. The id stays in the list
  // after a deletion, so a later step may pick an entry that is gone.
  async function enter(row: { id?: string; [column: string]: unknown }) {
    const entry = { id: `entry-${++count}`, ...someone(), amount_cents: 0 - cents(), created_at: now(), ...row };
    await insertRow('credit_transactions', entry);
    entries.push(entry.id);
    return entry.id;
  }
  async function sell() {
    const [id, total_cents, placed_at] = [`sale-${++count}`, cents(), now()];
    const sale = { id, ...someone(), visit_id: 'visit', total_cents };
    await insertRow('sales', { ...sale, placed_at });
    const { store_id, customer_id } = sale;
    await enter({ store_id, customer_id, transaction_id: id, type: 'debit', amount_cents: total_cents });
    // A void's rows may come before the sale is known to be voided.
    const reversal = { id: voidReversalIdForSale(id, 'debtCleared'), type: 'adjustment', cause: 'sale_voided' };
    if (dice.chance(0.3)) await enter({ store_id, customer_id, ...reversal });
    sales.push(id);
  }
  async function pay() {
    // Listed twice so that plain payments outnumber cheques.
    const type = dice.pick(['payment', 'payment', 'cheque']);
    const customer = someone();
    const created_at = now();
    const credit_transaction_id = await enter({
      ...customer,
      type,
      visit_id: 'visit',
      cheque_details: cheque(),
      created_at,
    });
    // The first payment always gets a share, so that later steps have one to change; after that
    // about six in ten go without.
    if (shares.length > 0 && dice.chance(0.6)) return;
    const id = `share-${++count}`;
    // The sale is picked from all sales, so it may be another customer's, and the share's amount
    // is independent of the payment's.
    const share = {
      id,
      ...customer,
      credit_transaction_id,
      sale_id: dice.pick(sales),
      amount_cents: cents(),
      created_at,
    };
    await insertRow('payment_allocations', share);
    shares.push(id);
  }
  // One step is drawn per round, so repeating sell and pay makes them more frequent than the
  // corrections.
  const steps = [
    sell,
    sell,
    pay,
    pay,
    pay,
    () => enter({ type: 'adjustment', cause: 'goods_returned', transaction_id: dice.pick(sales) }),
    () => updateRow('sales', dice.pick(sales), { lifecycle_status: 'voided' }),
    () => updateRow('credit_transactions', dice.pick(entries), { cheque_details: cheque() }),
    () => updateRow('credit_transactions', dice.pick(entries), someone()),
    () => deleteRow('credit_transactions', dice.pick(entries)),
    () =>
      updateRow('payment_allocations', dice.pick(shares), {
        status: dice.pick(['applied', 'reversed']),
        created_at: now(),
      }),
    () => updateRow('customers', dice.pick(CUSTOMERS), { credit_balance_cents: 10 * cents() }),
  ];

  for (const id of CUSTOMERS) await insertRow('customers', { id, store_id: 's', name: id });
  // One sale and one payment come first, so that no list is empty when a step picks from it.
  for (const step of [sell, pay]) await step();
  for (let round = 0; round < 120; round++) {
    await dice.pick(steps)();
    // Booking after each step shows a difference in the round that caused it.
    await bookCollections();
    const accounts = await db.all<AccountRow>(ACCOUNTS_SQL, [JSON.stringify(CUSTOMERS)]);
    const sorted = (rows: object[]) => rows.map((row) => JSON.stringify(row)).sort();
    expect(sorted(await db.all(KEPT))).toEqual(sorted(accounts.flatMap(paidSalesOf)));
  }
});
