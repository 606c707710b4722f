// What goods cost before. A sale may arrive weeks after it was made, at the prices that its till knew.

import { newSyncUuid } from '#lib/ids.ts';
import { parseTimeMs } from '#lib/time.ts';
import { asRecord } from '#lib/values.ts';
import type { Cloud } from './cloud.ts';
import { pick } from './input.ts';
import type { Row, TableName } from './tables.ts';
import { keyOf } from './wire.ts';

const PRICED = [
  'products',
  'product_uom_stacks',
  'store_product_sell_options',
  'price_book_sell_options',
  'store_settings',
] as const;

type PricedTable = (typeof PRICED)[number];

const PRICES = [
  'price_cents',
  'sell_price_cents',
  'discount_price_cents',
  'discount_percentage',
  'discount_start_date',
  'discount_end_date',
  'max_product_discount_percent',
];

const isPriced = (table: TableName): table is PricedTable => (PRICED as readonly string[]).includes(table);

const rowIdOf = (table: PricedTable, row: object): string => [table, ...keyOf(table, row)].join(':');

export function notePastPrices(cloud: Cloud, table: TableName, before: object, after: object): void {
  if (!isPriced(table)) return;
  const [prices, now] = [
    pick(before as Record<string, unknown>, PRICES),
    pick(after as Record<string, unknown>, PRICES),
  ];
  if (PRICES.every((name) => prices[name] === now[name])) return;
  const past = {
    id: newSyncUuid(),
    row_id: rowIdOf(table, after),
    prices: JSON.stringify(prices),
    until_ms: cloud.now(),
  };
  cloud.db.put('past_prices', past, undefined);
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
