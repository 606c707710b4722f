// What the outlet charged for goods, by what the till that sold them may have known.

import { isWholeQuantity, roundQuantity } from '#lib/quantity.ts';
import { DAY_MS, HOUR_MS, parseTimeMs, toIso } from '#lib/time.ts';
import { isEnoughOfUnit } from '#lib/trade/goods/sell-quantity.ts';
import { firstText, sumBy } from '#lib/values.ts';
import { priceAtOutlet, pricesAtOutlet } from '../catalog/outlet-prices.ts';
import type { Cloud } from '../core/cloud.ts';
import { recordIn } from '../core/known-rows.ts';
import { pricedBetween, type Times } from '../core/past-prices.ts';
import type { Row } from '../core/tables.ts';
import { heardSinceMs } from '../devices/syncs.ts';
import { beforeCoupon, couponPercentOf, wasServedBy } from '../partners/partners.ts';
import { baseOf, linesOf, MOST_ROUNDED_CENTS, TOLERANCE } from './lines.ts';

type Transaction = Row<'transactions'>;
type Line = Row<'transaction_items'>;
type Unit = Row<'product_uom_stacks'>;

/** Of packs that hold as much as left the shelf with the line. */
const isOfSize = (line: Line, { conversion_factor }: Pick<Unit, 'conversion_factor'>): boolean =>
  Math.abs(line.quantity * (conversion_factor ?? 1) - baseOf(line)) < TOLERANCE;

interface Asked {
  sale: Transaction;
  product: Row<'products'>;
  /** Without one, the product's own price is asked. */
  unit?: Unit | undefined;
  /** The line that was sold in packs of that unit. */
  packs?: Line;
}

interface Prices {
  /** When they stood. */
  times: Times;
  of(asked: Asked): number;
}

/** By the product's row, which is the same object for as long as a request runs and nobody changes it. */
const knownFacts = new WeakMap<Row<'products'>, Map<string, unknown>>();

function once<Fact>(product: Row<'products'>, name: string, find: () => Fact): Fact {
  const known = knownFacts.get(product) ?? new Map<string, unknown>();
  knownFacts.set(product, known);
  if (!known.has(name)) known.set(name, find());
  return known.get(name) as Fact;
}

/** What a walk-in pays, who may have a coupon. */
const pricesToday = (cloud: Cloud, couponShare: number): Prices => ({
  times: [cloud.now(), cloud.now(), true],
  of({ sale: { store_id }, product, unit }) {
    const sold = unit ?? { id: '', uom_id: '', conversion_factor: 1, sell_price_cents: null };
    const find = () => priceAtOutlet(cloud, store_id, product, sold);
    return couponShare * once(product, `price ${store_id} ${sold.id}`, find);
  },
});

/**
 * By the hour, so that one answer serves many sales, and an hour longer for a cart that was open. Undefined for an order that
 * was changed since.
 */
function whenSold({ created_at }: Transaction, sinceMs: number): [fromMs: number, toMs: number] | undefined {
  const soldMs = parseTimeMs(created_at) ?? 0;
  const hourMs = Math.floor(soldMs / HOUR_MS) * HOUR_MS;
  return soldMs > sinceMs ? [Math.max(sinceMs, hourMs - HOUR_MS), hourMs + HOUR_MS] : undefined;
}

function pricesOf(cloud: Cloud, { sale, product, unit: stack, packs }: Asked, times: Times): number[] {
  const soldAt = whenSold(sale, times[0]) ?? times;
  // A pack that has become smaller costs less, and was never sold with what it had held before.
  const isSold = (then: Pick<Unit, 'conversion_factor'>) => !packs || isOfSize(packs, then);
  return pricesAtOutlet(cloud, sale.store_id, { product, stack, soldAt, isSold }, times);
}

/** The most that the unit has cost in that time. */
const mostPrices = (cloud: Cloud, times: Times): Prices => ({
  times,
  of: (asked) => Math.max(0, ...pricesOf(cloud, asked, times)),
});

/** The least that the unit has cost in that time. A coupon takes nothing off a book's price. */
const leastPrices = (cloud: Cloud, times: Times, couponShare: number, goods_cents: number): Prices => ({
  times,
  of({ sale, product, unit, packs }) {
    const { store_id, price_book_id, total_cents } = sale;
    const store = price_book_id ? cloud.db.get('stores', store_id) : undefined;
    const listed_cents = beforeCoupon({ total_cents, goods_cents }, couponShare);
    const isServed = unit && store && wasServedBy(cloud, store, { ...sale, listed_cents }, times);
    const entry = isServed && { price_book_id, product_id: product.id, uom_id: unit.uom_id };
    const ofBook = entry ? cloud.db.find('price_book_sell_options', entry) : undefined;
    const bookPrices = pricedBetween(cloud, 'price_book_sell_options', ofBook, ...times);
    const soldAt = whenSold(sale, times[0]) ?? times;
    const find = () => Math.min(...pricesOf(cloud, { sale, product, unit, packs }, times));
    const size = packs && baseOf(packs) / packs.quantity;
    return Math.min(
      couponShare * once(product, `least ${store_id} ${unit?.id} ${size} ${times[0]} ${times[2]} ${soldAt[0]}`, find),
      ...bookPrices.flatMap((price) => (price?.deleted_at ? [] : (price?.sell_price_cents ?? []))),
    );
  },
});

/** What is not sold in this unit has no price by it. Its till may not have heard of that. */
function wasSold(cloud: Cloud, store_id: string, unit: Unit, times: Times, isMeant = (_: Unit) => true): boolean {
  const { product_id, uom_id } = unit;
  const own = cloud.db.find('store_product_sell_options', { store_id, product_id, uom_id });
  const isOffered = (then: Unit | undefined) =>
    Boolean(then && !then.deleted_at && then.allow_selling && then.pos_enabled && isMeant(then));
  const isHere = (then: typeof own) => then?.is_active !== 0;
  if (isOffered(unit) && isHere(own)) return true;
  return (
    pricedBetween(cloud, 'product_uom_stacks', unit, ...times).some(isOffered) &&
    pricedBetween(cloud, 'store_product_sell_options', own, ...times).some(isHere)
  );
}

function chargeOf(cloud: Cloud, sale: Transaction, line: Line, prices: Prices): number {
  const product = cloud.db.get('products', line.product_id);
  if (!product) return 0;
  const isSold = (unit: Unit, isMeant?: (then: Unit) => boolean) =>
    wasSold(cloud, sale.store_id, unit, prices.times, isMeant);
  // A unit that was taken away and given anew has two rows.
  const units = once(product, 'units', () => cloud.db.where('product_uom_stacks', { product_id: product.id }));
  // Nor has it a price by packs that hold more than left the shelf, or of which it is only a part.
  const isMeant = (then: Unit) => isOfSize(line, then) && isEnoughOfUnit(then, line.quantity);
  const packs = units.filter((unit) => unit.uom_id === line.selected_uom_id && isSold(unit, isMeant));
  if (packs.length > 0)
    return line.quantity * Math.min(...packs.map((unit) => prices.of({ sale, product, unit, packs: line })));
  const base = units.find(({ uom_id, deleted_at }) => uom_id === product.base_uom_id && !deleted_at);
  // Nobody keeps up the price of a single one where only packs are sold.
  const others = base && !isSold(base) ? units.filter((unit) => isSold(unit)) : [];
  if (others.length === 0) return baseOf(line) * prices.of({ sale, product, unit: base });
  const ofPacks = others.map((unit) => {
    const size = unit.conversion_factor || 1;
    const cents = prices.of({ sale, product, unit, packs: { ...line, quantity: 1, base_quantity: size } });
    return { size, cents, isSoldBy: (count: number) => isSold(unit, (then) => isEnoughOfUnit(then, count)) };
  });
  return inPacksCents(baseOf(line), ofPacks);
}

interface Pack {
  size: number;
  cents: number;
  /** Whether tills sell so few of them. */
  isSoldBy: (count: number) => boolean;
}

/** More than so many of the largest packs are mostly of the cheapest kind. */
const MOST_LARGE = 20;
const MOST_SMALL = 10_000;

/** Where a till sells only more than that at once, a part counts as a part. */
const MOST_AT_LEAST = 100;

/** The least that just so much costs in whole packs. Infinity where none of them hold that together. */
function inWholePacksCents(quantity: number, packs: Pack[]): number {
  if (quantity > MOST_SMALL * Math.min(...packs.map(({ size }) => size))) return Infinity;
  const least = new Map([[0, 0]]);
  const counts = Array.from({ length: MOST_AT_LEAST }, (_, index) => index + 1);
  for (const { size, cents, isSoldBy } of packs) {
    const from = counts.find((count) => count * size > quantity || isSoldBy(count)) ?? Infinity;
    for (const [held, before] of [...least])
      for (let count = from; held + count * size <= quantity + TOLERANCE; count += 1) {
        const [sum, charge] = [roundQuantity(held + count * size), before + count * cents];
        if (charge < (least.get(sum) ?? Infinity)) least.set(sum, charge);
        // From there on it is tried anyway.
        else if (from === 1) break;
      }
  }
  return least.get(roundQuantity(quantity)) ?? Infinity;
}

/** The cheapest packs first, as far as whole ones fit. What is left is a part of the smallest, if tills sell that. */
function inPacksCents(quantity: number, packs: Pack[]): number {
  const byPrice = packs.toSorted((a, b) => a.cents / a.size - b.cents / b.size);
  let [left, charge] = [quantity, 0];
  for (const { size, cents, isSoldBy } of byPrice) {
    const count = Math.floor(left / size + TOLERANCE);
    if (!isSoldBy(count)) continue;
    left -= count * size;
    charge += count * cents;
  }
  const [smallest] = packs.toSorted((a, b) => a.size - b.size);
  const [cheapest] = byPrice;
  if (!smallest || !cheapest) return charge;
  const withPart = charge + (left * smallest.cents) / smallest.size;
  if (left < TOLERANCE || smallest.isSoldBy(left / smallest.size)) return withPart;
  const tried = MOST_LARGE * Math.max(...packs.map(({ size }) => size));
  const certain = Math.max(0, Math.ceil((quantity - tried) / cheapest.size));
  const whole = certain * cheapest.cents + inWholePacksCents(quantity - certain * cheapest.size, packs);
  return whole === Infinity ? withPart : whole;
}

/** Why a sale is judged. */
export interface Judged {
  /** It is an order that somebody has changed: what had been booked, and when. */
  booked?: { atMs: number; quantities: Map<string, number> };
  /** Once more, whoever has sent it: the lines that are newer. */
  againSince?: string;
}

/** A till is seldom without a network for longer. Whoever dates a sale back further would choose the price of any day. */
const LONGEST_OFFLINE_MS = 6 * DAY_MS;

/** Tills round each line to the nearest pesewa, and what a coupon takes off it as well. */
const ROUNDED_CENTS = 0.5;

/**
 * Tells whether a line has brought what was charged for it. Whole pesewas are never rounded, and goods of which no till sells such a
 * part have no part of one either. A till has one line of the same goods: more of them are worth no more rounding.
 */
function roundingOf(hasCoupon: boolean, isSoldSo: (line: Line) => boolean) {
  const roundedOff = new Map<string | null, number>();
  const mostOf = (line: Line, charge: number): number => {
    const isWhole = !hasCoupon && Math.abs(charge - Math.round(charge)) < TOLERANCE;
    if (isWhole || !isSoldSo(line)) return 0;
    const ofOthers = [...roundedOff].map(([id, cents]) => (id === line.product_id ? 0 : Math.max(0, cents)));
    return Math.min(hasCoupon ? 2 * ROUNDED_CENTS : ROUNDED_CENTS, MOST_ROUNDED_CENTS - sumBy(ofOthers, Number));
  };
  return (line: Line, paid: number) => {
    const before = roundedOff.get(line.product_id) ?? 0;
    return (charge: number): boolean => {
      const less = charge - paid;
      const inAll = before + Math.max(less, -ROUNDED_CENTS);
      if (less >= TOLERANCE && inAll >= TOLERANCE + mostOf(line, charge)) return false;
      roundedOff.set(line.product_id, inAll);
      return true;
    };
  };
}

/** What the outlet charged for the lines of a sale. Its till may have known any price since it last heard. */
export function chargesFor(cloud: Cloud, store: Row<'stores'>, sale: Transaction, { booked, againSince }: Judged) {
  const knownSinceMs = () => (againSince ? 0 : (booked?.atMs ?? heardSinceMs(cloud, store.id, sale.cashier_id)));
  const soldMs = booked ? cloud.now() : (parseTimeMs(sale.created_at) ?? cloud.now());
  const code = firstText(recordIn(sale, 'metadata').coupon_code);
  const askedFor = (line: Line) => {
    const isHere = cloud.db.get('products', line.product_id) !== undefined;
    return isHere ? chargeOf(cloud, sale, line, mostPrices(cloud, [knownSinceMs(), cloud.now()])) : line.subtotal_cents;
  };
  const goods_cents = code ? sumBy(linesOf(cloud, sale.id), askedFor) : Infinity;
  const couponShareOf = (made: Transaction, times: Times) =>
    code ? 1 - couponPercentOf(cloud, store, code, { ...made, goods_cents }, times) / 100 : 1;
  /** The sale as if it was made no longer ago than that, and when the prices stood that count for it. */
  const within = (longestMs: number): [Transaction, Times] => {
    const madeMs = Math.max(soldMs, cloud.now() - longestMs);
    // By the hour, so that one answer serves many sales.
    const dayBeforeMs = Math.floor((madeMs - DAY_MS) / HOUR_MS) * HOUR_MS;
    const made = booked ? sale : { ...sale, created_at: toIso(madeMs) };
    return [made, [Math.max(knownSinceMs(), dayBeforeMs), cloud.now(), true]];
  };
  const leastOf = (line: Line, made: Transaction, times: Times) =>
    chargeOf(cloud, made, line, leastPrices(cloud, times, couponShareOf(made, times), goods_cents));
  const couponShare = code ? couponShareOf(...within(DAY_MS)) : 1;
  const isSoldSo = (line: Line): boolean =>
    isWholeQuantity(baseOf(line)) ||
    cloud.db.where('product_uom_stacks', { product_id: line.product_id ?? '' }).some((unit) => {
      const isEnough = (then: Unit) => isEnoughOfUnit(then, baseOf(line) / (then.conversion_factor || 1));
      return wasSold(cloud, store.id, unit, [knownSinceMs(), cloud.now()], isEnough);
    });
  const hasBrought = roundingOf(code !== null, isSoldSo);

  /** Null where the line has brought what was charged for it. */
  const lowPriceOf = (line: Line, paid: number) => {
    const isCharged = hasBrought(line, paid);
    // Nearly every line costs what it costs today, and only for the others is the past asked.
    if (isCharged(chargeOf(cloud, sale, line, pricesToday(cloud, couponShare)))) return null;
    const known = againSince ? 0 : leastOf(line, sale, [knownSinceMs(), cloud.now()]);
    if (known > 0 && !isCharged(known)) return { charge: known, isOld: false, isOfItsDay: false };
    // Its till may have known that price. It is nobody's fault where goods had cost more for over a day when they were sold, or
    // added to what was booked, which keeps its own.
    const addedShare = Math.max(0, 1 - (booked?.quantities.get(line.id) ?? 0) / (line.quantity || 1));
    const lasting = (longestMs: number) => paid + addedShare * (leastOf(line, ...within(longestMs)) - paid);
    const reported = lasting(LONGEST_OFFLINE_MS);
    if (!isCharged(reported)) return { charge: reported, isOld: true, isOfItsDay: false };
    const charge = lasting(DAY_MS);
    return isCharged(charge) ? null : { charge, isOld: true, isOfItsDay: true };
  };
  /** What a coupon has taken off, be it in the price of the line: by the least that its till may have asked without one. */
  const couponCentsOf = (line: Line, paid: number, isAgreed: boolean) => {
    if (couponShare === 1) return 0;
    const known = chargeOf(cloud, sale, line, leastPrices(cloud, [knownSinceMs(), cloud.now()], 1, goods_cents));
    // Somebody has agreed to less before.
    return Math.max(0, (isAgreed ? Math.min(known, line.subtotal_cents) : known) - paid);
  };
  return { couponCentsOf, lowPriceOf };
}
