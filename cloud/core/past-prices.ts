// What goods cost before. A sale may arrive weeks after it was made, at the prices that its till knew.

import { newSyncUuid } from '#lib/ids.ts';
import { DAY_MS, HOUR_MS, parseTimeMs } from '#lib/time.ts';
import { asRecord } from '#lib/values.ts';
import type { Cloud } from './cloud.ts';
import type { StoredRow } from './database.ts';
import { pick } from './input.ts';
import type { Row, TableName } from './tables.ts';
import { keyOf } from './wire.ts';

const OFFER = ['discount_price_cents', 'discount_percentage', 'discount_start_date', 'discount_end_date'];

const SOLD_BY = ['allow_selling', 'pos_enabled', 'min_sell_quantity', 'is_fractional', 'deleted_at'];

/** What everybody pays hangs on these, by table. */
const PUBLIC = {
  products: ['price_cents', ...OFFER],
  product_uom_stacks: ['sell_price_cents', 'conversion_factor', ...OFFER, ...SOLD_BY],
  store_product_sell_options: ['sell_price_cents', 'is_active'],
  store_settings: ['max_product_discount_percent', 'block_partner_minimum_order'],
};

/** What a price hangs on. */
const PRICED = {
  ...PUBLIC,
  price_book_sell_options: ['sell_price_cents', 'deleted_at'],
  partners: ['price_book_id', 'parent_partner_id', 'minimum_order_cents', 'is_active', 'deleted_at'],
  partner_outlets: ['is_active'],
  partner_members: ['deleted_at'],
  price_books: ['valid_from', 'valid_to', 'is_active'],
  coupons: ['partner_id', 'percent_off', 'valid_from', 'valid_to', 'is_active'],
};

type PricedTable = keyof typeof PRICED;

const isPriced = (table: TableName): table is PricedTable => Object.hasOwn(PRICED, table);

/** Devices choose ids, and may put a colon into one. */
const rowIdOf = (table: PricedTable, row: object): string =>
  [table, ...keyOf(table, row).map((part) => encodeURIComponent(String(part)))].join(':');

/** Until an outlet has a price of its own, it charges that of the product. */
const UNPRICED: Partial<Record<TableName, object>> = {
  store_product_sell_options: { sell_price_cents: null, is_active: 1 },
};

/** A device may say of a new row that it is years old. */
const saysItIsOlder = (cloud: Cloud, row: object): boolean =>
  (parseTimeMs((row as { created_at?: string }).created_at) ?? 0) < cloud.now() - HOUR_MS;

export function notePastPrices(cloud: Cloud, table: TableName, known: object | undefined, after: object): void {
  if (!isPriced(table)) return;
  const before = known ?? UNPRICED[table];
  if (!before && !saysItIsOlder(cloud, after)) return;
  const columns = PRICED[table];
  const [prices, now] = [
    before && pick(before as Record<string, unknown>, columns),
    pick(after as Record<string, unknown>, columns),
  ];
  if (prices && columns.every((name) => prices[name] === now[name])) return;
  const past = {
    id: newSyncUuid(),
    row_id: rowIdOf(table, after),
    prices: JSON.stringify(prices ?? null),
    until_ms: cloud.now(),
    user_id: cloud.userId,
    sent_by: cloud.sentBy,
    is_news: Number(Boolean(prices)),
  };
  cloud.db.put('past_prices', past, undefined);
}

/** The row as it stands, by the name that its past prices bear. */
export function pricedRow(cloud: Cloud, rowId: string): StoredRow | undefined {
  const [table = '', ...key] = rowId.split(':');
  return isPriced(table as TableName) ? cloud.db.byKey(table as PricedTable, key.map(decodeURIComponent)) : undefined;
}

interface State<R> {
  /** Undefined until there was one. */
  row: R | undefined;
  fromMs: number;
  untilMs: number;
  isNews: boolean;
}

function statesOf<R extends object>(cloud: Cloud, rowId: string, row: R): State<R>[] {
  const past = cloud.db.all<Row<'past_prices'>>(
    'SELECT * FROM past_prices WHERE row_id = ? ORDER BY until_ms, rowid',
    rowId,
  );
  const madeMs = parseTimeMs((row as { created_at?: string }).created_at) ?? 0;
  const fromMs = (index: number) => past[index - 1]?.until_ms ?? madeMs;
  return [
    ...past.map(({ prices, until_ms, is_news }, index) => ({
      row: prices === 'null' ? undefined : { ...row, ...asRecord(prices) },
      fromMs: fromMs(index),
      untilMs: until_ms,
      isNews: is_news === 1,
    })),
    { row, fromMs: fromMs(past.length), untilMs: Infinity, isNews: false },
  ];
}

/** Taken back within a day. What everybody pays may be an offer for one day, and a shop is open for eight hours of it. */
const isBrief = (rowId: string, { fromMs, untilMs }: State<object>): boolean =>
  untilMs - fromMs < (Object.hasOwn(PUBLIC, rowId.split(':')[0] ?? '') ? 8 * HOUR_MS : DAY_MS);

/** Since when the earliest of these stood, of all that was taken back since somebody last looked. Infinity for none. */
export function briefSinceMs(cloud: Cloud): number {
  const changed = cloud.db.column<string>('SELECT DISTINCT row_id FROM past_prices WHERE is_news');
  const brief = changed.flatMap((rowId) =>
    statesOf(cloud, rowId, pricedRow(cloud, rowId) ?? {}).filter((state) => state.isNews && isBrief(rowId, state)),
  );
  return Math.min(...brief.map(({ fromMs }) => fromMs));
}

/** `isLasting`: without what was taken back within a day. */
export type Times = readonly [fromMs: number, toMs: number, isLasting?: boolean];

/** The row as it stood at any time between the two. Undefined where there was none yet. */
export function pricedBetween<T extends PricedTable>(
  cloud: Cloud,
  table: T,
  row: Row<T> | undefined,
  ...[fromMs, toMs, isLasting]: Times
): (Row<T> | undefined)[] {
  if (!row) return [undefined];
  const rowId = rowIdOf(table, row);
  const states = statesOf(cloud, rowId, row);
  const isNewer = (states[0]?.fromMs ?? 0) > fromMs;
  const stood = states.filter(
    (state) => state.untilMs >= fromMs && state.fromMs <= toMs && !(isLasting && isBrief(rowId, state)),
  );
  return [...(isNewer ? [undefined] : []), ...stood.map((state) => state.row)];
}
