// A till says beside each sale that its goods have left. If it never does, the next count misses them, and whoever has counted stands in
// the report of losses for what somebody else has sold.

import { formatCurrency } from '#lib/money.ts';
import { quantityText } from '#lib/quantity.ts';
import { DAY_MS, toIso } from '#lib/time.ts';
import { isAtOrPast } from '#lib/trade/orders/fulfillment-stage.ts';
import { sumBy } from '#lib/values.ts';
import { likelyCost } from '../catalog/cheap-packs.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import { displayName, memberOfBusiness, othersInCharge, uploadsOf } from '../members/members.ts';
import { type Gathered, gather } from '../messages/gathered.ts';
import { tellOf } from '../messages/send.ts';
import { delivererOf } from '../messages/taken-orders.ts';
import { WORTH_A_WORD_CENTS } from '../stock/other-record.ts';
import { TOLERANCE } from './lines.ts';
import { billedFor, movedFor } from './order-stock.ts';
import { isCalledOff, isTakenHome, type Sale } from './sale-state.ts';
import { EXPLAINED_WITHIN_MS } from './taken-for-orders.ts';

/** Call after each request. What a count has missed may yet be explained. */
export function noteMissed(cloud: Cloud): void {
  const missed = cloud.changes.filter(
    ({ table, row, operation }) =>
      table === 'inventory_adjustments' &&
      operation === 'create' &&
      row.reference_type === 'count' &&
      Number(row.quantity_change) < -TOLERANCE,
  );
  for (const [countId, [line]] of Map.groupBy(missed, ({ row }) => String(row.reference_id))) {
    const { store_id, adjusted_by, created_at } = (line?.row ?? {}) as Partial<Row<'inventory_adjustments'>>;
    const news = { kind: 'sold_losses', record_id: countId, store_id: String(store_id), about: adjusted_by ?? null };
    // By nobody: it takes the sales to know who has to be asked.
    gather(cloud, { ...news, user_id: null, at: created_at }, EXPLAINED_WITHIN_MS);
  }
}

const LOOKS_BACK_MS = 60 * DAY_MS;

/** Since each product was last counted there, sales by which no such goods, or too few, have left. */
const UNMOVED = `WITH missed AS (
    SELECT reference_id AS count, product_id, min(created_at) AS at, 0 - total(quantity_change) AS quantity FROM inventory_adjustments
      WHERE reference_id IN (SELECT value FROM json_each(@counts)) AND reference_type = 'count' AND store_id = @store
      GROUP BY 1, 2 HAVING quantity > 0),
  lost AS MATERIALIZED (
    SELECT count, product_id, at, quantity, coalesce((SELECT max(created_at) FROM inventory_adjustments earlier
        WHERE earlier.product_id = missed.product_id AND earlier.store_id = @store AND earlier.reference_type = 'count'
          AND earlier.reference_id <> missed.count AND earlier.created_at < missed.at), '') AS since FROM missed)
  SELECT DISTINCT s.id AS saleId, lost.count, lost.product_id AS productId, lost.quantity AS missed
  FROM sales s CROSS JOIN transaction_items sold ON sold.transaction_id = s.id AND sold.deleted_at IS NULL
    JOIN lost ON lost.product_id = sold.product_id AND s.placed_at > lost.since AND s.placed_at <= lost.at
  WHERE s.store_id = @store AND s.placed_at > (SELECT max(@from, min(since)) FROM lost)
    AND s.placed_at <= (SELECT max(at) FROM lost)
    AND (SELECT total(quantity_change) FROM inventory_adjustments moved
      WHERE moved.reference_id = s.id AND moved.product_id = sold.product_id) > 0 - sold.base_quantity`;

/** Goods leave their shelf as they are packed. */
const hasLeft = (cloud: Cloud, sale: Sale): boolean =>
  !isCalledOff(sale) && (isTakenHome(cloud, sale.id) || isAtOrPast(sale.fulfillment_status ?? 'placed', 'packed'));

interface Unmoved {
  saleId: string;
  count: string;
  productId: string;
  /** By that count. */
  missed: number;
}

interface Sold {
  name: string;
  quantity: number;
  cents: number;
}

/** Some of what was sold may be on its shelf all the same: nobody has taken more of it than was missing. */
function soldOf(cloud: Cloud, sales: readonly Unmoved[]): Sold[] {
  const ofCounts = [...Map.groupBy(sales, ({ count, productId }) => `${count} ${productId}`).values()].map((same) => {
    const unmoved = sumBy(same, ({ saleId, productId }) => {
      const sale = cloud.db.get('sales', saleId);
      const moved = sale ? movedFor(cloud, sale).filter((row) => row.product_id === productId) : [];
      return sale ? (billedFor(cloud, sale).get(productId) ?? 0) + sumBy(moved, (row) => row.quantity_change) : 0;
    });
    const [{ productId, missed }] = same as [Unmoved];
    return { productId, quantity: Math.min(unmoved, missed) };
  });
  return [...Map.groupBy(ofCounts, ({ productId }) => productId)].flatMap(([id, same]) => {
    const product = cloud.db.get('products', id);
    const quantity = sumBy(same, (each) => Math.max(0, each.quantity));
    const cents = quantity * likelyCost(product?.cost_cents, product?.price_cents);
    return product && quantity > TOLERANCE ? [{ name: product.name, quantity, cents }] : [];
  });
}

const MOST_NAMED = 10;

function textOf(goods: readonly Sold[]): string {
  const most = goods.toSorted((a, b) => b.cents - a.cents).slice(0, MOST_NAMED);
  const others = goods.length > MOST_NAMED ? ` and ${goods.length - MOST_NAMED} other products` : '';
  return most.map(({ name, quantity }) => `${quantityText(quantity)} × ${name}`).join(', ') + others;
}

/** Whoever has handed them to the customer, and a colleague in whose session that was said. */
function handedOverBy(cloud: Cloud, { saleId }: Unmoved): { by: string | null; sent_by: string | null } | null {
  const sale = cloud.db.get('sales', saleId);
  if (!sale || !hasLeft(cloud, sale)) return null;
  const isSold = isTakenHome(cloud, saleId);
  const sent_by = (isSold && uploadsOf(cloud, 'transactions', saleId)[0]?.sent_by) || null;
  return { by: delivererOf(cloud, sale), sent_by };
}

export function tellOfSoldLosses(cloud: Cloud, { store, about, news }: Gathered): void {
  const counts = JSON.stringify(news.map(({ record_id }) => record_id));
  const from = toIso(Date.parse(String(news[0]?.at)) - LOOKS_BACK_MS);
  const unmoved = cloud.db
    .all<Unmoved>(UNMOVED, { store: store.id, counts, from })
    .map((sale) => ({ ...sale, who: handedOverBy(cloud, sale) }));
  for (const own of Map.groupBy(unmoved, ({ who }) => who && `${who.by} ${who.sent_by}`).values()) {
    const [who, goods] = [own[0]?.who, soldOf(cloud, own)];
    const cents = Math.round(sumBy(goods, (each) => each.cents));
    if (!who || cents < WORTH_A_WORD_CENTS) continue;
    const { by, sent_by } = who;
    const told = {
      store_id: store.id,
      by,
      type: 'explained_losses',
      subject: 'Missing goods that were sold',
      body: 'A count has missed these goods, but whoever counted has not lost them: they were sold, and nothing has ever said that they left the shelf. Please ask whoever has sold or delivered them.',
      at: news[0]?.at,
      line: `${displayName(cloud, by)}: ${textOf(goods)}, worth ${formatCurrency(cents, store.currency_code)}`,
      isOfMany: true,
    };
    const readers = othersInCharge(cloud, store.id, by);
    const counter = about === by ? undefined : memberOfBusiness(cloud, store.id, about);
    const all = counter && !readers.some(({ id }) => id === counter.id) ? [...readers, counter] : readers;
    cloud.asSentBy(sent_by, () => tellOf(cloud, told, all));
  }
}
