// A cheap pack that nobody else picks lets whoever sells single units ring them up as that pack, and keep the difference.

import { formatCurrency } from '#lib/money.ts';
import { quantityText } from '#lib/quantity.ts';
import { DAY_MS } from '#lib/time.ts';
import { listPriceOf, offerAt, offerOn } from '#lib/trade/money/product-prices.ts';
import type { JsonRecord } from '#lib/values.ts';
import type { RowChange } from '../core/change-log.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import { workplaceIn } from '../members/access.ts';
import { displayName, leadersOf } from '../members/members.ts';
import { type Gathered, gather, type News } from '../messages/gathered.ts';
import { tellOf } from '../messages/send.ts';

type Unit = Row<'product_uom_stacks'>;

/** At whichever outlet it costs least, now or soon. */
function leastCents(cloud: Cloud, product: Row<'products'>, unit: Unit): number {
  const { product_id, uom_id } = unit;
  const own = cloud.db
    .where('store_product_sell_options', { product_id, uom_id })
    .map((price) => price.sell_price_cents);
  const offer = offerOn(product, unit, cloud.now()) ?? {};
  return Math.min(...[listPriceOf(product, unit), ...own].map((cents) => offerAt(cents ?? Infinity, offer, null)));
}

/** Most packs are a little cheaper than their units, and nobody looks at those. */
const MOST_OFF = 0.1;

/** Of many goods nobody has entered what they cost: such a share of their price, then. */
export const LIKELY_COST = 0.75;

export const likelyCost = (costCents: number | null = 0, publicCents: number | null = 0): number =>
  costCents || (publicCents ?? 0) * LIKELY_COST;

export const isBelowCost = (cents: number, costCents?: number | null, publicCents?: number | null): boolean =>
  cents < likelyCost(costCents, publicCents);

function notePack(cloud: Cloud, { product_id, uom_id }: JsonRecord, user_id: string): void {
  const unit = cloud.db.find('product_uom_stacks', {
    product_id: String(product_id),
    uom_id: String(uom_id),
    deleted_at: null,
  });
  const product = unit && cloud.db.get('products', unit.product_id);
  if (!product || uom_id === product.base_uom_id) return;
  if (leastCents(cloud, product, unit) >= product.price_cents * unit.conversion_factor * (1 - MOST_OFF)) return;
  const store = workplaceIn(cloud, product.merchant_id, user_id);
  if (store) gather(cloud, { kind: 'cheap_packs', record_id: unit.id, store_id: store.id, user_id });
}

const NOTED = `SELECT * FROM gathered_news WHERE id IN (
  SELECT 'cheap_packs:' || id FROM product_uom_stacks WHERE product_id IN (SELECT value FROM json_each(@goods))
  UNION ALL SELECT 'cheap_terms:' || id FROM price_book_sell_options WHERE product_id IN (SELECT value FROM json_each(@goods)))`;

/** Call after each request. What the goods are said to cost may be put right only after that. */
export function notePacks(cloud: Cloud): void {
  cloud.logChanges();
  const isPrice = ({ table }: RowChange) => table === 'product_uom_stacks' || table === 'store_product_sell_options';
  for (const { row, by } of cloud.changes.filter(isPrice)) if (by) notePack(cloud, row, by);
  const goods = cloud.changes.flatMap(({ table, row, before }) => {
    if (!before || (row.cost_cents === before.cost_cents && row.buy_cost_cents === before.buy_cost_cents)) return [];
    return table === 'products' ? [row.id] : table === 'product_uom_stacks' ? [row.product_id] : [];
  });
  if (goods.length === 0) return;
  for (const news of cloud.db.all<News>(NOTED, { goods: JSON.stringify(goods) })) gather(cloud, news);
}

function textOf(cloud: Cloud, { currency_code }: Row<'stores'>, id: string): string | null {
  const unit = cloud.db.find('product_uom_stacks', { id, deleted_at: null });
  const product = unit && cloud.db.find('products', { id: unit.product_id, deleted_at: null });
  if (!product) return null;
  const { cost_cents, price_cents } = product;
  // Where single units bring less than they have cost as well, that is no secret.
  if (cost_cents && price_cents < cost_cents) return null;
  const [bought, single] = [cost_cents ?? 0, price_cents].map((each) => Math.round(each * unit.conversion_factor));
  const cents = leastCents(cloud, product, unit);
  const money = (each = 0) => formatCurrency(each, currency_code);
  const other = cost_cents ? `bought at ${money(bought)}` : `${money(single)} one by one`;
  return isBelowCost(cents, bought, single)
    ? `${product.name}: ${quantityText(unit.conversion_factor)} for ${money(cents)}, ${other}`
    : null;
}

/** Until then somebody may only have said that the goods cost less, and say so no more. */
const COST_STANDS_AFTER_MS = 91 * DAY_MS;

/** To all who run the outlet, also whoever has set these: somebody else may have done it on their till. */
export function tellOfCheap(
  cloud: Cloud,
  { store, by, news }: Gathered,
  textOf: (cloud: Cloud, store: Row<'stores'>, id: string) => string | null,
  words: { type: string; subject: string; what: string; ask: string },
): void {
  const lines = news.flatMap((each) => {
    const text = textOf(cloud, store, each.record_id);
    const leftMs = Date.parse(each.at) + COST_STANDS_AFTER_MS - cloud.now();
    if (!text && leftMs > 0) gather(cloud, each, leftMs);
    return text ?? [];
  });
  if (lines.length === 0) return;
  const { what, ask, ...deed } = words;
  const body = `These ${what} are by ${displayName(cloud, by)}. ${ask}`;
  tellOf(cloud, { ...deed, store_id: store.id, by, body, line: lines.join('\n') }, leadersOf(cloud, store.id));
}

export const tellOfCheapPacks = (cloud: Cloud, gathered: Gathered): void =>
  tellOfCheap(cloud, gathered, textOf, {
    type: 'cheap_packs',
    subject: 'Packs that cost less than their goods',
    what: 'prices',
    ask: 'Single units can be rung up as such a pack, so please see whether they are meant.',
  });
