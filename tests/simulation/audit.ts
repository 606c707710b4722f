// Compares the cloud and every till with the books, and with each other.
import { isDeepStrictEqual } from 'node:util';
import { inDays } from '#lib/trade/field/dated-money-sql.ts';
import { takingsSql } from '#lib/trade/field/takings-sql.ts';
import { ACCOUNTS_SQL, type AccountRow, PAID_COLUMNS, paidSalesOf } from '#lib/trade/money/paid-sales.ts';
import { isUnexplained } from '../../cloud/sales/taken-for-orders.ts';
import { unpaidGoods } from '../../cloud/sales/unpaid-goods.ts';
import type { Figures, Row } from './room.ts';
import { ROOMS, VIEWS } from './rooms.ts';
import type { Shop } from './shop.ts';

/** What must find nothing on a till. */
const LEFTOVERS = {
  'an unsent change': `SELECT entity_type, entity_id, last_error FROM sync_queue WHERE sync_status <> 'synced'`,
  'a parked change': 'SELECT table_name, error_message FROM sync_dead_letters',
  'a sale marked unsent': 'SELECT id FROM transactions WHERE synced = 0 UNION SELECT id FROM sales WHERE synced = 0',
  "a product's stock off its outlet's": `SELECT p.id, p.stock_quantity, i.quantity FROM products p
    JOIN inventory i ON i.product_id = p.id WHERE p.deleted_at IS NULL AND p.stock_quantity <> i.quantity`,
};

/** Failures that a page survives by logging them, and that no bad line can excuse. */
const OWN_FAULTS = /constraint|SQLITE|no such|stalled|is not a function|Cannot read|routing to DLQ|Failed to adopt/i;

/**
 * Keys become text, so 7 from one database meets '7' from another. Of two rows with the same key
 * the later one stays.
 */
export const byKey = (rows: Row[]) => new Map(rows.map(({ key, ...row }) => [String(key), row]));

/**
 * All views are read at once and the returned function just looks them up. Figures taken before
 * the day therefore do not move with it.
 */
export function readCloud({ cloud }: Shop, storeId: string): Figures {
  // The views are written for a till's positional `?1`; here the same text gets a named parameter
  // instead.
  const read = (sql: string) => byKey(cloud.cloud.db.all<Row>(sql.replaceAll('?1', '@storeId'), { storeId }));
  const views = new Map([...VIEWS].map(([view, sql]) => [view, read(sql)]));
  return (view) => {
    const rows = views.get(view);
    if (!rows) throw new Error(`No room has the view "${view}"`);
    return rows;
  };
}

/** The cloud's figures before anybody has done anything, by outlet. */
export const readOpening = (shop: Shop): Map<string, Figures> =>
  new Map(shop.tills.map(({ storeId }) => [storeId, readCloud(shop, storeId)]));

/**
 * An empty string means that the rows agree, and the caller skips it. Columns are taken from
 * `here` alone, which is enough because both rows come from the same view.
 */
export function difference(here: Row | undefined, there: Row | undefined): string {
  if (!here || !there) return here ? 'is not in the cloud' : 'is missing';
  const columns = Object.keys(here).filter((column) => here[column] !== there[column]);
  return columns.map((column) => `${column} is ${here[column]}, in the cloud ${there[column]}`).join('; ');
}

const ALL_REPS = {
  ...{ store: '@store', sale: 's.visit_id IS NOT NULL', entry: 'ct.visit_id IS NOT NULL', visit: 'TRUE' },
  ...inDays('@from', '@to'),
};

/**
 * Whole-number division picks the row: with 5 movements the offset is 2, which is the third.
 */
const MIDDLE = `SELECT at FROM money_movements WHERE store_id = @store ORDER BY at
  LIMIT 1 OFFSET (SELECT count(*) / 2 FROM money_movements WHERE store_id = @store)`;

/** "Van + collected" of all Sales Reps: until the middle of an outlet's money, since then, and in one. */
function takingsInParts({ cloud }: Shop, store: string) {
  const { db } = cloud.cloud;
  // An outlet without movements gives the text 'undefined', which still sorts between the two
  // outer bounds.
  const middle = String(db.all<{ at: string }>(MIDDLE, { store })[0]?.at);
  // Times are compared as text: '' sorts before any of them and '~' after.
  return [
    ['', middle],
    [middle, '~'],
    ['', '~'],
  ].map(([from = '', to = '']) => {
    const sql = `SELECT TOTAL(cents) AS cents FROM (${takingsSql(ALL_REPS)})`;
    return db.all<{ cents: number }>(sql, { store, from, to })[0]?.cents ?? 0;
  }) as [number, number, number];
}

/**
 * The cloud's database answers at once and a till's with a promise. Awaiting both lets one check
 * serve the two.
 */
type Read = <T>(sql: string, ...params: string[]) => T[] | Promise<T[]>;

/** Which money has paid which sale is kept. It must be what the accounts come to, but for those that wait for their turn. */
async function findWronglyPaid(read: Read): Promise<string[]> {
  // Customers still queued for their account's turn are left out, since what is kept for them may
  // rightly lag behind.
  const ids = await read<{ id: string }>(
    `SELECT DISTINCT customer_id AS id FROM credit_transactions
     WHERE customer_id NOT IN (SELECT cause_id FROM money_to_book WHERE turn = 'account')`,
  );
  const accounts = await read<AccountRow>(ACCOUNTS_SQL, JSON.stringify(ids.map(({ id }) => id)));
  const kept = await read<{ party_id: string }>(`SELECT party_id, ${PAID_COLUMNS.join(', ')} FROM paid_sales`);
  const keptOf = Map.groupBy(kept, ({ party_id }) => party_id);
  // Sorting makes the order of rows irrelevant. The order of columns still counts in JSON, which
  // is why `party_id` is put first below, as in the query.
  const listed = (rows: object[]) => rows.map((row) => JSON.stringify(row)).sort();
  return accounts
    .filter((account) => {
      const paid = paidSalesOf(account).map((row) => ({ party_id: account.customerId, ...row }));
      // A customer with nothing kept counts as an empty list, which is right just when the account
      // pays for no sale either.
      return !isDeepStrictEqual(listed(keptOf.get(account.customerId) ?? []), listed(paid));
    })
    .map(({ customerId }) => `what ${customerId} has paid is not what the account says`);
}

/** Messages that only somebody gives reason for who cheats. */
const ACCUSING = ['taken_orders', 'lost_money', 'taken_for_orders', 'unpaid_goods', 'other_phone', 'made_up'];

/** Ends the tills' pages, and answers everything that is not as it must be. */
export async function audit(shop: Shop, opening: Map<string, Figures>): Promise<string[]> {
  const problems: string[] = [];
  // Notes a mismatch and goes on, so one run lists all it finds. The comparison is strict: 5 and
  // '5' differ.
  const compare = (what: string, found: unknown, booked: unknown) => {
    if (!isDeepStrictEqual(found, booked)) problems.push(`the cloud has ${what} ${found}, the books say ${booked}`);
  };
  for (const [storeId, figures] of opening) {
    const reckoning = { storeId, books: shop.books, opening: figures, closing: readCloud(shop, storeId), compare };
    for (const room of ROOMS) room.audit?.(reckoning);
    // A movement at the very middle must fall into one part. Counted in both or in neither, it
    // would make the sum differ from the whole.
    const [before, since, whole] = takingsInParts(shop, storeId);
    compare(`the takings of two parts at ${storeId} as`, before + since, whole);
  }
  problems.push(...(await findWronglyPaid((sql, ...params) => shop.cloud.cloud.db.all(sql, ...params))));
  const { cloud } = shop.cloud;
  for (const taken of cloud.db.where('taken_for_orders', {}))
    if (isUnexplained(cloud, taken))
      problems.push(`${taken.user_id} took goods for ${taken.sale_id}, and nothing explains it`);
  // Tenders with a `void_due_at` are left out of the sales that `unpaidGoods` is asked about.
  const settled = cloud.db.column<string>('SELECT id FROM sale_tenders WHERE void_due_at IS NULL');
  for (const { id, cents } of unpaidGoods(cloud, settled))
    problems.push(`the sale ${id} has brought ${cents} less than its customer has`);

  // Whoever packs and voids around a count is asked to count again.
  for (const { type, body } of cloud.db.where('messages', {}))
    if (ACCUSING.includes(type) && !/on record again.*$/.test(body))
      problems.push(`somebody honest is told of: ${body.split('\n').at(-1)}`);

  for (const till of shop.tills) {
    // The page ends before its data is read, so it cannot write between one query and the next.
    await till.kill();
    // Read anew for this till, after its page has ended, so that what it sent last is included.
    const inCloud = readCloud(shop, till.storeId);
    for (const [view, sql] of VIEWS) {
      const here = byKey(await till.read<Row>(sql, till.storeId));
      // Keys of both sides are joined, so a row that exists on just one of them is reported too.
      for (const key of new Set([...here.keys(), ...inCloud(view).keys()])) {
        const found = difference(here.get(key), inCloud(view).get(key));
        if (found) problems.push(`${till.name}: ${view} ${key} ${found}`);
      }
    }
    // The same check as for the cloud, now on the till's own tables: each must agree with its own
    // accounts.
    const wronglyPaid = await findWronglyPaid((sql, ...params) => till.read(sql, ...params));
    problems.push(...wronglyPaid.map((problem) => `${till.name}: ${problem}`));
    // These queries look for what should not be there, so any row they return is a problem.
    for (const [what, sql] of Object.entries(LEFTOVERS)) {
      for (const row of await till.read(sql)) problems.push(`${till.name} has ${what}: ${JSON.stringify(row)}`);
    }
    problems.push(...till.complaints.filter((text) => OWN_FAULTS.test(text)).map((text) => `${till.name}: ${text}`));
  }
  return problems;
}
