// What goods cost before. A sale may arrive weeks after it was made, at the prices that its till knew.

import { newSyncUuid } from '#lib/ids.ts';
import { parseTimeMs } from '#lib/time.ts';
import { asRecord } from '#lib/values.ts';
import type { Cloud } from './cloud.ts';
import type { StoredRow } from './database.ts';
import { pick } from './input.ts';
import type { Row, TableName } from './tables.ts';
import { keyOf } from './wire.ts';

const OFFER = ['discount_price_cents', 'discount_percentage', 'discount_start_date', 'discount_end_date'];

/** What a price hangs on, by table. */
const PRICED = {
  products: ['price_cents', ...OFFER],
  product_uom_stacks: ['sell_price_cents', ...OFFER],
  store_product_sell_options: ['sell_price_cents'],
  price_book_sell_options: ['sell_price_cents'],
  store_settings: ['max_product_discount_percent'],
  partners: ['price_book_id', 'parent_partner_id'],
  price_books: ['valid_from', 'valid_to', 'is_active'],
};

type PricedTable = keyof typeof PRICED;

const isPriced = (table: TableName): table is PricedTable => Object.hasOwn(PRICED, table);

const rowIdOf = (table: PricedTable, row: object): string => [table, ...keyOf(table, row)].join(':');

/** Until an outlet has a price of its own, it charges that of the product. */
const UNPRICED: Partial<Record<TableName, object>> = { store_product_sell_options: { sell_price_cents: null } };

export function notePastPrices(cloud: Cloud, table: TableName, known: object | undefined, after: object): void {
  const before = known ?? UNPRICED[table];
  if (!before || !isPriced(table)) return;
  const columns = PRICED[table];
  const [prices, now] = [
    pick(before as Record<string, unknown>, columns),
    pick(after as Record<string, unknown>, columns),
  ];
  if (columns.every((name) => prices[name] === now[name])) return;
  const past = {
    id: newSyncUuid(),
    row_id: rowIdOf(table, after),
    prices: JSON.stringify(prices),
    until_ms: cloud.now(),
    user_id: cloud.userId,
    is_news: 1,
  };
  cloud.db.put('past_prices', past, undefined);
}

/** The row as it stands, by the name that its past prices bear. */
export function pricedRow(cloud: Cloud, rowId: string): StoredRow | undefined {
  const [table = '', ...key] = rowId.split(':');
  return isPriced(table as TableName) ? cloud.db.byKey(table as PricedTable, key) : undefined;
}

/** The row as it stood at any time between the two. Undefined where there was none yet. */
export function pricedBetween<T extends PricedTable>(
  cloud: Cloud,
  table: T,
  row: Row<T> | undefined,
  fromMs: number,
  toMs: number,
): (Row<T> | undefined)[] {
  if (!row) return [undefined];
  const past = cloud.db.all<Row<'past_prices'>>(
    'SELECT * FROM past_prices WHERE row_id = ? ORDER BY until_ms',
    rowIdOf(table, row),
  );
  const states = [
    ...past.map(({ prices, until_ms }) => ({ row: { ...row, ...asRecord(prices) }, until_ms })),
    { row, until_ms: Infinity },
  ];
  const since = states.filter(
    ({ until_ms }, index) => until_ms >= fromMs && (states[index - 1]?.until_ms ?? 0) <= toMs,
  );
  const isNewer = (parseTimeMs((row as { created_at?: string }).created_at) ?? 0) > fromMs;
  return [...(isNewer ? [undefined] : []), ...since.map((state) => state.row)];
}
