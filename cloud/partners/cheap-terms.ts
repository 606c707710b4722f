// What partners pay is no price that others see, so terms below cost are read about by all who run the outlet.

import { formatCurrency } from '#lib/money.ts';
import { isBelowCost, LIKELY_COST, tellOfCheap } from '../catalog/cheap-packs.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import type { Actor } from '../members/access.ts';
import { type Gathered, gather } from '../messages/gathered.ts';
import { gridOf } from './grid.ts';

/** Call with a partner's new price or coupon. What the goods are said to cost may be put right only after that. */
export const noteTerms = (cloud: Cloud, { store, userId: user_id }: Actor, { id: record_id }: { id: string }): void =>
  gather(cloud, { kind: 'cheap_terms', record_id, store_id: store.id, user_id });

function priceText(cloud: Cloud, store: Row<'stores'>, id: string): string | null {
  const price = cloud.db.find('price_book_sell_options', { id, deleted_at: null });
  const book = cloud.db.get('price_books', price?.price_book_id);
  const product = cloud.db.get('products', price?.product_id);
  if (!price || !book || !product || product.deleted_at) return null;
  const unit = gridOf(cloud, book.id, store.id)(product).find(({ uom_id }) => uom_id === price.uom_id);
  const cents = price.sell_price_cents ?? Infinity;
  const money = (each: number | null = 0) => formatCurrency(each ?? 0, store.currency_code);
  const other = unit?.cost_cents
    ? `bought at ${money(unit.cost_cents)}`
    : `${money(unit?.public_price_cents)} for others`;
  return isBelowCost(cents, unit?.cost_cents, unit?.public_price_cents)
    ? `${product.name}, ${unit?.unit_label}: ${money(cents)} in “${book.name}”, ${other}`
    : null;
}

/** How many of them bring less: one that is said to bring millions would hide a sum. */
const SHARE_BELOW_COST = `SELECT avg(price_cents * (100 - ?) < 100 * coalesce(nullif(cost_cents, 0), price_cents * ${LIKELY_COST}))
  FROM products WHERE merchant_id = ? AND deleted_at IS NULL`;

/** Some goods bring so little that any coupon takes more. */
function couponText(cloud: Cloud, { merchant_id }: Row<'stores'>, id: string): string | null {
  const coupon = cloud.db.get('coupons', id);
  return coupon && cloud.db.number(SHARE_BELOW_COST, coupon.percent_off, merchant_id) > 0.5
    ? `Coupon ${coupon.code}: ${coupon.percent_off}% off, which is more than most goods bring`
    : null;
}

const textOf = (cloud: Cloud, store: Row<'stores'>, id: string): string | null =>
  priceText(cloud, store, id) ?? couponText(cloud, store, id);

export const tellOfCheapTerms = (cloud: Cloud, gathered: Gathered): void =>
  tellOfCheap(cloud, gathered, textOf, {
    type: 'cheap_terms',
    subject: 'Partners pay less than the goods have cost',
    what: 'terms',
    ask: 'Please see whether they are meant, and who buys at them.',
  });
