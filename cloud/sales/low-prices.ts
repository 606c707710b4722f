// Lines that a till sold for less than the outlet charged, with nobody's approval. The goods are gone, so the sale counts
// as it was made, and the report of agreed prices names them.

import { parseTimeMs } from '#lib/time.ts';
import { ALL_RIGHTS } from '#lib/trade/people/rights.ts';
import { clamp, firstText, sumBy } from '#lib/values.ts';
import { leastPriceAtOutlet, priceAtOutlet } from '../catalog/outlet-prices.ts';
import type { Cloud } from '../core/cloud.ts';
import { recordIn } from '../core/known-rows.ts';
import { pricedBetween } from '../core/past-prices.ts';
import { save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { heardSinceMs } from '../devices/syncs.ts';
import { membershipOf } from '../members/access.ts';
import { heldBy } from '../members/past-rights.ts';
import { hasSignedInOn } from '../members/sign-ins.ts';
import { couponPercentOf, wasServedBy } from '../partners/partners.ts';
import { TOLERANCE } from './returns.ts';

type Transaction = Row<'transactions'>;
type Line = Row<'transaction_items'>;
type Unit = Row<'product_uom_stacks'>;

function isApproved(cloud: Cloud, storeId: string, line: Line): boolean {
  const approver = membershipOf(cloud, storeId, line.agreed_approver_user_id ?? '');
  if (line.price_source !== 'agreed' || !approver) return false;
  // They approve with their passcode, on the till that sells.
  if (!hasSignedInOn(cloud, cloud.deviceKey, approver.user_id, storeId)) return false;
  const approvedMs = Math.max(parseTimeMs(line.agreed_approved_at) ?? Infinity, heardSinceMs(cloud, storeId));
  const { rights } = heldBy(cloud, approver)(Math.min(approvedMs, cloud.now()));
  return rights.includes(ALL_RIGHTS) || rights.includes('agreed_prices:approve');
}

type PriceOf = (cloud: Cloud, sale: Transaction, product: Row<'products'>, unit?: Unit) => number;

/** By the product's row, which is the same object for as long as a request runs and nobody changes it. */
const knownFacts = new WeakMap<Row<'products'>, Map<string, unknown>>();

function once<Fact>(product: Row<'products'>, name: string, find: () => Fact): Fact {
  const known = knownFacts.get(product) ?? new Map<string, unknown>();
  knownFacts.set(product, known);
  if (!known.has(name)) known.set(name, find());
  return known.get(name) as Fact;
}

/** What a walk-in pays. Without a unit: the product's own price. */
const priceToday: PriceOf = (cloud, { store_id }, product, unit) => {
  const sold = unit ?? { uom_id: '', conversion_factor: 1, sell_price_cents: null };
  return once(product, `price ${store_id} ${sold.uom_id}`, () => priceAtOutlet(cloud, store_id, product, sold));
};

/** The least that the unit cost, by any price that the till may have known. */
function leastPriceOf(cloud: Cloud, sale: Transaction, product: Row<'products'>, unit?: Unit): number {
  const { store_id, price_book_id } = sale;
  const store = price_book_id ? cloud.db.get('stores', store_id) : undefined;
  const times = [heardSinceMs(cloud, store_id), cloud.now()] as const;
  const isServed = unit && store && wasServedBy(cloud, store, sale, ...times);
  const entry = isServed && { price_book_id, product_id: product.id, uom_id: unit.uom_id };
  const ofBook = entry ? cloud.db.find('price_book_sell_options', entry) : undefined;
  const bookPrices = pricedBetween(cloud, 'price_book_sell_options', ofBook, ...times);
  return Math.min(
    leastPriceAtOutlet(cloud, store_id, product, unit, ...times),
    ...bookPrices.flatMap((price) => price?.sell_price_cents ?? []),
  );
}

function chargeOf(cloud: Cloud, sale: Transaction, line: Line, priceOf: PriceOf): number {
  const product = cloud.db.get('products', line.product_id);
  if (!product) return 0;
  const findUnit = (uom_id: string) => cloud.db.find('product_uom_stacks', { product_id: product.id, uom_id });
  const unitOf = (uom_id: string | null) =>
    uom_id ? once(product, `unit ${uom_id}`, () => findUnit(uom_id)) : undefined;
  const pack = unitOf(line.selected_uom_id);
  const baseQuantity = line.base_quantity ?? line.quantity;
  // By the pack only if as much left the shelf as such packs hold.
  const isWhole = pack && Math.abs(line.quantity * pack.conversion_factor - baseQuantity) < TOLERANCE;
  return isWhole
    ? line.quantity * priceOf(cloud, sale, product, pack)
    : baseQuantity * priceOf(cloud, sale, product, unitOf(product.base_uom_id));
}

/** Call once the lines of a sale are stored. */
export function noteLowPrices(cloud: Cloud, store: Row<'stores'>, sale: Transaction): void {
  const lines = cloud.db.where('transaction_items', { transaction_id: sale.id, deleted_at: null });
  const code = firstText(recordIn(sale, 'metadata').coupon_code);
  const percentOff = code ? couponPercentOf(cloud, store, code, sale, heardSinceMs(cloud, store.id)) : 0;
  // A line below nothing would hide what another was sold for.
  const listed = sumBy(lines, ({ unit_price_cents, quantity }) => Math.max(0, unit_price_cents * quantity));
  // The sale may come to a little less than its lines, each of which is rounded by itself.
  const rounded = Math.min(lines.length, listed / 100);
  const paidShare = listed > 0 ? clamp((sale.total_cents + rounded) / listed, 0, 1) : 1;
  for (const line of lines) {
    const paid = line.unit_price_cents * line.quantity * paidShare;
    const isCharged = (charge: number) => paid + 1 >= charge * (1 - percentOff / 100);
    // Nearly every line costs what it costs today, and only for the others is the past asked.
    if (isCharged(chargeOf(cloud, sale, line, priceToday))) continue;
    const charge = chargeOf(cloud, sale, line, leastPriceOf);
    if (charge <= 0 || isCharged(charge)) continue;
    const [charged_cents = 0, paid_cents] = [charge, paid].map((cents) => Math.round(cents / (line.quantity || 1)));
    if (!isApproved(cloud, sale.store_id, line))
      save(cloud, 'unapproved_prices', { id: line.id, charged_cents, paid_cents });
    // Else the report would name it, and say that nothing was given away.
    else if ((line.public_unit_price_cents ?? 0) < charged_cents)
      save(cloud, 'transaction_items', { id: line.id, public_unit_price_cents: charged_cents });
  }
}
