// Compares the cloud and every till with the books, and with each other.
import { isDeepStrictEqual } from 'node:util';
import type { Shop } from './shop.ts';

type Row = Record<string, string | number | null>;
type Rows = Map<string, Row>;

/** What must read the same everywhere, for the outlet ?1. */
const VIEWS = {
  sale: `SELECT t.id AS key, t.total_cents, t.payment_status, t.customer_id, t.cashier_id,
      (SELECT sum(quantity) FROM transaction_items WHERE transaction_id = t.id AND deleted_at IS NULL) AS quantity,
      (SELECT sum(quantity) FROM sale_items WHERE sale_id = t.id AND deleted_at IS NULL) AS order_quantity,
      s.lifecycle_status, s.buyer_payment_status, s.fulfillment_status, s.cashier_id AS order_cashier_id,
      s.customer_id AS order_customer_id
    FROM transactions t LEFT JOIN sales s ON s.id = t.id WHERE t.store_id = ?1`,
  stock: `SELECT product_id AS key, quantity FROM inventory WHERE store_id = ?1`,
  floor: `SELECT product_id AS key, quantity_base AS quantity FROM inventory_balances b
    JOIN inventory_locations l ON l.id = b.location_id AND l.code = 'floor' AND l.store_id = ?1
    JOIN store_settings ss ON ss.store_id = ?1 AND ss.stock_authority = 'balances_v1'`,
  movement: `SELECT id AS key, product_id, quantity_change FROM inventory_adjustments WHERE store_id = ?1`,
  customer: `SELECT id AS key, phone, town, notes, credit_balance_cents, total_purchases_cents, total_visits
    FROM customers WHERE store_id = ?1 AND deleted_at IS NULL`,
  ledger: `SELECT id AS key, customer_id, transaction_id, amount_cents, cheque_details ->> 'status' AS cheque
    FROM credit_transactions WHERE store_id = ?1 AND deleted_at IS NULL`,
};

type View = keyof typeof VIEWS;
type Figures = Record<View, Rows>;

/** What must find nothing on a till. */
const LEFTOVERS = {
  'an unsent change': `SELECT entity_type, entity_id, last_error FROM sync_queue WHERE sync_status <> 'synced'`,
  'a parked change': 'SELECT table_name, error_message FROM sync_dead_letters',
  'a sale marked unsent': 'SELECT id FROM transactions WHERE synced = 0 UNION SELECT id FROM sales WHERE synced = 0',
  "a product's stock off its outlet's": `SELECT p.id, p.stock_quantity, i.quantity FROM products p
    JOIN inventory i ON i.product_id = p.id WHERE p.stock_quantity <> i.quantity`,
};

/** Failures that a page survives by logging them, and that no bad line can excuse. */
const OWN_FAULTS = /constraint|SQLITE|no such|stalled|is not a function|Cannot read|routing to DLQ|Failed to adopt/i;

const byKey = (rows: Row[]): Rows => new Map(rows.map(({ key, ...row }) => [String(key), row]));

function readCloud({ cloud }: Shop, storeId: string): Figures {
  const read = (sql: string) => byKey(cloud.cloud.db.all<Row>(sql.replaceAll('?1', '@storeId'), { storeId }));
  return Object.fromEntries(Object.entries(VIEWS).map(([view, sql]) => [view, read(sql)])) as Figures;
}

/** The cloud's figures before anybody has done anything, by outlet. */
export const readOpening = (shop: Shop): Map<string, Figures> =>
  new Map(shop.tills.map(({ storeId }) => [storeId, readCloud(shop, storeId)]));

function* auditCloud({ books }: Shop, storeId: string, opening: Figures, now: Figures): Generator<string> {
  function* compare(what: string, found: unknown, booked: unknown) {
    if (!isDeepStrictEqual(found, booked)) yield `the cloud has ${what} ${found}, the books say ${booked}`;
  }
  const sales = [...books.sales].filter(([, sale]) => sale.storeId === storeId);
  yield* compare('a number of sales of', now.sale.size, opening.sale.size + sales.length);
  for (const [id, { totalCents, lines, isVoid }] of sales) {
    const found = now.sale.get(id);
    const quantity = lines.reduce((sum, line) => sum + line.quantity, 0);
    yield* compare(
      `sale ${id} (total, quantity, void) as`,
      [found?.total_cents, found?.quantity, found?.payment_status === 'cancelled'],
      [totalCents, quantity, isVoid],
    );
  }
  for (const [id, { quantity }] of opening.stock) {
    yield* compare(`stock of ${id} at`, now.stock.get(id)?.quantity, Number(quantity) + books.stockChange(storeId, id));
  }
  for (const [phone, [customer, ...twins]] of Map.groupBy(now.customer.values(), (row) => String(row.phone))) {
    yield* compare(`twins of ${phone}:`, twins.length, 0);
    const before = opening.customer.values().find((row) => String(row.phone) === phone)?.credit_balance_cents ?? 0;
    const booked = Number(before) + books.balanceChange(storeId, phone);
    yield* compare(`the balance of ${phone} at`, customer?.credit_balance_cents, booked);
    for (const field of ['town', 'notes']) {
      const words = books.lastWords.get([storeId, phone, field].join());
      if (words && !words.has(String(customer?.[field])))
        yield `the cloud has the ${field} of ${phone} as ${customer?.[field]}, not ${[...words].join(' or ')}`;
    }
  }
}

function difference(here: Row | undefined, there: Row | undefined): string {
  if (!here || !there) return here ? 'is not in the cloud' : 'is missing';
  const columns = Object.keys(here).filter((column) => here[column] !== there[column]);
  return columns.map((column) => `${column} is ${here[column]}, in the cloud ${there[column]}`).join('; ');
}

/** Ends the tills' pages, and answers everything that is not as it must be. */
export async function audit(shop: Shop, opening: Map<string, Figures>): Promise<string[]> {
  const problems: string[] = [];
  for (const [storeId, figures] of opening)
    problems.push(...auditCloud(shop, storeId, figures, readCloud(shop, storeId)));

  for (const till of shop.tills) {
    await till.kill();
    const inCloud = readCloud(shop, till.storeId);
    for (const view of Object.keys(VIEWS) as View[]) {
      const here = byKey(await till.read<Row>(VIEWS[view], till.storeId));
      for (const key of new Set([...here.keys(), ...inCloud[view].keys()])) {
        const found = difference(here.get(key), inCloud[view].get(key));
        if (found) problems.push(`${till.name}: ${view} ${key} ${found}`);
      }
    }
    for (const [what, sql] of Object.entries(LEFTOVERS)) {
      for (const row of await till.read(sql)) problems.push(`${till.name} has ${what}: ${JSON.stringify(row)}`);
    }
    problems.push(...till.complaints.filter((text) => OWN_FAULTS.test(text)).map((text) => `${till.name}: ${text}`));
  }
  return problems;
}
