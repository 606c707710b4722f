// A till says beside each sale that its goods have left. If it never does, the next count misses them, and whoever has counted stands in
// the report of losses for what somebody else has sold.

import { formatCurrency } from '#lib/money.ts';
import { DAY_MS, toIso } from '#lib/time.ts';
import { isAtOrPast } from '#lib/trade/orders/fulfillment-stage.ts';
import { clamp, firstText, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { displayName, uploadsOf } from '../members/members.ts';
import { type Gathered, gather, type News } from '../messages/gathered.ts';
import { WORTH_A_WORD_CENTS } from '../stock/other-record.ts';
import { type Told, tellWithCounter, toldOf } from './found-losses.ts';
import { TOLERANCE } from './lines.ts';
import { billedFor, movedFor } from './order-stock.ts';
import { delivererOf, isCalledOff, isTakenHome, type Sale } from './sale-state.ts';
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
  for (const [record_id, lines] of Map.groupBy(missed, ({ row }) => String(row.reference_id))) {
    const [{ row }] = lines as [(typeof lines)[number]];
    const counted = { store_id: String(row.store_id), about: firstText(row.adjusted_by), at: String(row.created_at) };
    // By nobody: it takes the sales to know who has to be asked.
    gather(cloud, { kind: 'sold_losses', record_id, ...counted, user_id: null }, EXPLAINED_WITHIN_MS);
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
  sale: Sale;
  count: string;
  productId: string;
  /** By that count. */
  missed: number;
}

/** Some of what was sold may be on its shelf all the same: nobody has taken more of it than was missing. */
function goodsOf(cloud: Cloud, sales: readonly Unmoved[]): Told[] {
  const ofCounts = [...Map.groupBy(sales, ({ count, productId }) => `${count} ${productId}`).values()].map((same) => {
    const unmoved = sumBy(same, ({ sale, productId }) => {
      const moved = movedFor(cloud, sale).filter((row) => row.product_id === productId);
      return (billedFor(cloud, sale).get(productId) ?? 0) + sumBy(moved, (row) => row.quantity_change);
    });
    const [{ productId, missed }] = same as [Unmoved];
    return { productId, quantity: clamp(unmoved, 0, missed) };
  });
  return [...Map.groupBy(ofCounts, ({ productId }) => productId)].flatMap(([id, same]) =>
    toldOf(
      cloud,
      id,
      sumBy(same, ({ quantity }) => quantity),
      undefined,
    ),
  );
}

const MOST_NAMED = 10;

function textOf(goods: readonly Told[]): string {
  const most = goods.toSorted((a, b) => b.cents - a.cents).slice(0, MOST_NAMED);
  const others = goods.length > MOST_NAMED ? ` and ${goods.length - MOST_NAMED} other products` : '';
  return most.map(({ text }) => text).join(', ') + others;
}

function unmovedBefore(cloud: Cloud, store: string, news: readonly News[]): Unmoved[] {
  const counts = JSON.stringify(news.map(({ record_id }) => record_id));
  const from = toIso(Date.parse(String(news[0]?.at)) - LOOKS_BACK_MS);
  const found = cloud.db.all<Omit<Unmoved, 'sale'> & { saleId: string }>(UNMOVED, { store, counts, from });
  return found.flatMap(({ saleId, ...each }) => {
    const sale = cloud.db.get('sales', saleId);
    return sale && hasLeft(cloud, sale) ? [{ ...each, sale }] : [];
  });
}

/** The colleague in whose session a sale at the counter was said to be theirs. */
const senderOf = (cloud: Cloud, { id }: Sale): string | null =>
  (isTakenHome(cloud, id) && uploadsOf(cloud, 'transactions', id)[0]?.sent_by) || null;

export function tellOfSoldLosses(cloud: Cloud, { store, about, news }: Gathered): void {
  const unmoved = unmovedBefore(cloud, store.id, news);
  const whoIn = ({ sale }: Unmoved) => `${delivererOf(cloud, sale)} ${senderOf(cloud, sale)}`;
  for (const own of Map.groupBy(unmoved, whoIn).values()) {
    const goods = goodsOf(cloud, own);
    const cents = Math.round(sumBy(goods, (each) => each.cents));
    if (cents < WORTH_A_WORD_CENTS) continue;
    const [{ sale }] = own as [Unmoved];
    const by = delivererOf(cloud, sale);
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
    cloud.asSentBy(senderOf(cloud, sale), () => tellWithCounter(cloud, told, about));
  }
}
