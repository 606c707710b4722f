// Lines that a till sold for less than the outlet charged, with nobody's approval. The goods are gone, so the sale counts
// as it was made, and the report of agreed prices names them.

import { formatStoreDate } from '#lib/calendar/store-instants.ts';
import { formatCurrency } from '#lib/money.ts';
import { quantityText } from '#lib/quantity.ts';
import { DAY_MS, HOUR_MS, parseTimeMs, toIso } from '#lib/time.ts';
import { isEnoughOfUnit } from '#lib/trade/goods/sell-quantity.ts';
import { bookingWasChangedSql } from '#lib/trade/orders/booking-changes.ts';
import { OPEN_STAGES } from '#lib/trade/orders/fulfillment-stage.ts';
import { ALL_RIGHTS } from '#lib/trade/people/rights.ts';
import { clamp, firstText, sumBy } from '#lib/values.ts';
import { leastPriceAtOutlet, priceAtOutlet } from '../catalog/outlet-prices.ts';
import type { Cloud } from '../core/cloud.ts';
import { recordIn } from '../core/known-rows.ts';
import { briefSinceMs, pricedBetween, type Times } from '../core/past-prices.ts';
import { save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { heardSinceMs } from '../devices/syncs.ts';
import { membershipOf } from '../members/access.ts';
import { displayName } from '../members/members.ts';
import { heldBy } from '../members/past-rights.ts';
import { hasSignedInOn } from '../members/sign-ins.ts';
import { noteEarlierPrices } from '../messages/earlier-figures.ts';
import { type Gathered, gather } from '../messages/gathered.ts';
import { tellOf } from '../messages/send.ts';
import { couponPercentOf, wasServedBy } from '../partners/partners.ts';
import { isReturn, linesOf, MOST_ROUNDED_CENTS, TOLERANCE } from './returns.ts';

type Transaction = Row<'transactions'>;
type Line = Row<'transaction_items'>;
type Unit = Row<'product_uom_stacks'>;

function mayAgree(cloud: Cloud, member: Row<'store_members'>, atMs: number): boolean {
  const { rights } = heldBy(cloud, member)(atMs);
  return rights.includes(ALL_RIGHTS) || rights.includes('agreed_prices:approve');
}

function isApproved(cloud: Cloud, storeId: string, line: Line): boolean {
  const approver = membershipOf(cloud, storeId, line.agreed_approver_user_id ?? '');
  if (line.price_source !== 'agreed' || !approver) return false;
  // They approve with their passcode, on the till that sells.
  if (!hasSignedInOn(cloud, cloud.deviceKey, approver.user_id, storeId)) return false;
  const approvedMs = Math.max(parseTimeMs(line.agreed_approved_at) ?? Infinity, heardSinceMs(cloud, storeId));
  return mayAgree(cloud, approver, Math.min(approvedMs, cloud.now()));
}

/** Whoever has agreed to a price, as a till says, if they may still do so. */
function approverToday(cloud: Cloud, storeId: string, userId: string): Row<'store_members'> | undefined {
  const member = membershipOf(cloud, storeId, userId);
  return member && mayAgree(cloud, member, cloud.now()) ? member : undefined;
}

/** A till can't prove that somebody has entered their passcode. Who approves many prices reads of them once a day. */
function noteApproval(cloud: Cloud, { store_id, cashier_id, created_at }: Transaction, line: Line): void {
  const [user_id, about] = [cashier_id ?? '', line.agreed_approver_user_id ?? ''];
  const news = { kind: 'agreed_prices', record_id: line.id, store_id, user_id, about, at: created_at };
  if (user_id !== about || !approverToday(cloud, store_id, about)) gather(cloud, news);
}

export function tellApprover(cloud: Cloud, { store, by, about, news }: Gathered): void {
  const name = displayName(cloud, by);
  const sold = news.flatMap(({ record_id, at }) => {
    const line = cloud.db.get('transaction_items', record_id);
    if (!line) return [];
    const [price, usual] = [line.unit_price_cents, line.public_unit_price_cents].map((cents) =>
      formatCurrency(cents ?? 0, store.currency_code),
    );
    const what = `${line.product_name} at ${price} in place of ${usual}`;
    return { day: formatStoreDate(at, store.timezone), what, quantity: line.quantity };
  });
  const lines = [...Map.groupBy(sold, ({ day, what }) => `${day} ${what}`).values()].map((alike) => {
    const [{ day, what }] = alike as [(typeof sold)[number]];
    return `${day}, ${name}: ${quantityText(sumBy(alike, ({ quantity }) => quantity))} × ${what}`;
  });
  if (lines.length === 0) return;
  const approver = approverToday(cloud, store.id, about);
  const agreed = displayName(cloud, about);
  const words = approver
    ? {
        type: 'agreed_prices',
        subject: 'Prices in your name',
        body: 'These were sold below the usual price, and the tills say that you agreed. If you did, there is nothing to do. If you did not, ask whoever sold them.',
        isOfMany: true,
      }
    : {
        type: 'late_sales',
        subject: `Prices agreed by ${agreed}`,
        body: `These were sold below the usual price, and the tills say that ${agreed} agreed, who may not do that any more. They count. Please see whether they are right.`,
      };
  tellOf(cloud, { store_id: store.id, by, line: lines.join('\n'), ...words }, approver && [approver]);
}

const baseQuantityOf = ({ base_quantity, quantity }: Line): number => base_quantity ?? quantity;

/** Of packs that hold as much as left the shelf with the line. */
const isOfSize = (line: Line, { conversion_factor }: Pick<Unit, 'conversion_factor'>): boolean =>
  Math.abs(line.quantity * (conversion_factor ?? 1) - baseQuantityOf(line)) < TOLERANCE;

/**
 * What is not sold in this unit, or not in such parts of it, has no price by it, nor if less left the shelf than such packs
 * hold. Its till may not have heard of that.
 */
function wasSold(cloud: Cloud, { store_id }: Transaction, unit: Unit, line: Line, times: Times): boolean {
  const { product_id, uom_id } = unit;
  const own = cloud.db.find('store_product_sell_options', { store_id, product_id, uom_id });
  const isOffered = (then: Unit | undefined) =>
    Boolean(then && !then.deleted_at && then.allow_selling && then.pos_enabled && isOfSize(line, then)) &&
    isEnoughOfUnit(then, line.quantity);
  const isHere = (then: typeof own) => then?.is_active !== 0;
  if (isOffered(unit) && isHere(own)) return true;
  return (
    pricedBetween(cloud, 'product_uom_stacks', unit, ...times).some(isOffered) &&
    pricedBetween(cloud, 'store_product_sell_options', own, ...times).some(isHere)
  );
}

/** `packs`: the line that was sold in packs of that unit. */
type PriceOf = (cloud: Cloud, sale: Transaction, product: Row<'products'>, unit?: Unit, packs?: Line) => number;

/** By the product's row, which is the same object for as long as a request runs and nobody changes it. */
const knownFacts = new WeakMap<Row<'products'>, Map<string, unknown>>();

function once<Fact>(product: Row<'products'>, name: string, find: () => Fact): Fact {
  const known = knownFacts.get(product) ?? new Map<string, unknown>();
  knownFacts.set(product, known);
  if (!known.has(name)) known.set(name, find());
  return known.get(name) as Fact;
}

/** What a walk-in pays, who may have a coupon. Without a unit: the product's own price. */
const priceToday =
  (couponShare: number): PriceOf =>
  (cloud, { store_id }, product, unit) => {
    const sold = unit ?? { id: '', uom_id: '', conversion_factor: 1, sell_price_cents: null };
    const find = () => priceAtOutlet(cloud, store_id, product, sold);
    return couponShare * once(product, `price ${store_id} ${sold.id}`, find);
  };

/**
 * By the hour, so that one answer serves many sales, and an hour longer for a cart that was open. Undefined for an order that
 * was changed since.
 */
function whenSold({ created_at }: Transaction, sinceMs: number): [fromMs: number, toMs: number] | undefined {
  const soldMs = parseTimeMs(created_at) ?? 0;
  const hourMs = Math.floor(soldMs / HOUR_MS) * HOUR_MS;
  return soldMs > sinceMs ? [Math.max(sinceMs, hourMs - HOUR_MS), hourMs + HOUR_MS] : undefined;
}

/** The least that the unit has cost in that time. A coupon takes nothing off a book's price. */
const leastPrice =
  (times: Times, couponShare: number): PriceOf =>
  (cloud, sale, product, unit, packs) => {
    const { store_id, price_book_id } = sale;
    const store = price_book_id ? cloud.db.get('stores', store_id) : undefined;
    const isServed = unit && store && wasServedBy(cloud, store, sale, times);
    const entry = isServed && { price_book_id, product_id: product.id, uom_id: unit.uom_id };
    const ofBook = entry ? cloud.db.find('price_book_sell_options', entry) : undefined;
    const bookPrices = pricedBetween(cloud, 'price_book_sell_options', ofBook, ...times);
    const sold = whenSold(sale, times[0]) ?? times;
    // A pack that has become smaller costs less, and was never sold with what it had held before.
    const isSold = (then: Pick<Unit, 'conversion_factor'>) => !packs || isOfSize(packs, then);
    const find = () => leastPriceAtOutlet(cloud, store_id, product, unit, times, { sold, isSold });
    const size = packs && baseQuantityOf(packs) / packs.quantity;
    return Math.min(
      couponShare * once(product, `least ${store_id} ${unit?.id} ${size} ${times[0]} ${times[2]} ${sold[0]}`, find),
      ...bookPrices.flatMap((price) => (price?.deleted_at ? [] : (price?.sell_price_cents ?? []))),
    );
  };

/** By the prices `priceOf`, of units that were sold in that time. */
function chargeOf(cloud: Cloud, sale: Transaction, line: Line, times: Times, priceOf: PriceOf): number {
  const product = cloud.db.get('products', line.product_id);
  if (!product) return 0;
  // A unit that was taken away and given anew has two rows.
  const unitsOf = (uom_id: string | null) =>
    uom_id
      ? once(product, `units ${uom_id}`, () => cloud.db.where('product_uom_stacks', { product_id: product.id, uom_id }))
      : [];
  const packs = unitsOf(line.selected_uom_id).filter((pack) => wasSold(cloud, sale, pack, line, times));
  if (packs.length > 0)
    return line.quantity * Math.min(...packs.map((pack) => priceOf(cloud, sale, product, pack, line)));
  const base = unitsOf(product.base_uom_id).find(({ deleted_at }) => !deleted_at);
  return baseQuantityOf(line) * priceOf(cloud, sale, product, base);
}

/** A till is seldom without a network for longer. Whoever dates a sale back further would choose the price of any day. */
const LONGEST_OFFLINE_MS = 6 * DAY_MS;

/** Whoever agrees reads the price of one. An agreed total need not come to whole pesewas for each: 1,000 sachets for 204.00. */
const isPaidAsSaid = ({ unit_price_cents, quantity }: Line, paidCents: number): boolean =>
  paidCents >= (unit_price_cents - 0.5) * quantity - 1;

/** An order as it was before somebody changed it. */
interface Booked {
  atMs: number;
  quantities: Map<string, number>;
}

/**
 * Call once the lines of a sale are stored. Its till may have known any price since it last heard, and what was booked keeps
 * its own. Where goods had cost more for over a day when they were sold, or added, that was an old price: nobody's fault.
 * When that was only the till says. What was sold before yesterday at the price of its day is told, but not reported.
 * `againSince`: judge the lines that are newer once more, whoever has sent them.
 */
export function noteLowPrices(
  cloud: Cloud,
  store: Row<'stores'>,
  sale: Transaction,
  booked?: Booked,
  againSince?: string,
): void {
  const knownSinceMs = () => (againSince ? 0 : (booked?.atMs ?? heardSinceMs(cloud, store.id)));
  const soldMs = booked ? cloud.now() : (parseTimeMs(sale.created_at) ?? cloud.now());
  const addedShareOf = ({ id, quantity }: Line) => Math.max(0, 1 - (booked?.quantities.get(id) ?? 0) / (quantity || 1));
  const lines = linesOf(cloud, sale.id);
  const code = firstText(recordIn(sale, 'metadata').coupon_code);
  const couponShareOf = (made: Transaction, times: Times) =>
    code ? 1 - couponPercentOf(cloud, store, code, made, times) / 100 : 1;
  /** The sale as if it was made no longer ago than that, and when the prices stood that count for it. */
  const within = (longestMs: number): [Transaction, Times] => {
    const madeMs = Math.max(soldMs, cloud.now() - longestMs);
    // By the hour, so that one answer serves many sales.
    const dayBeforeMs = Math.floor((madeMs - DAY_MS) / HOUR_MS) * HOUR_MS;
    const made = booked ? sale : { ...sale, created_at: toIso(madeMs) };
    return [made, [Math.max(knownSinceMs(), dayBeforeMs), cloud.now(), true]];
  };
  const couponShare = code ? couponShareOf(...within(DAY_MS)) : 1;
  // A line below nothing would hide what another was sold for.
  const listed = sumBy(lines, (line) => Math.max(0, line.subtotal_cents));
  const paidShare = listed > 0 ? clamp(sale.total_cents / listed, 0, 1) : 1;
  let roundedOff = 0;
  const inParts = new Set<string | null>();
  for (const line of lines) {
    if (againSince && line.updated_at && line.updated_at < againSince) continue;
    const paid = line.subtotal_cents * paidShare;
    const isCharged = (charge: number) => {
      const less = charge - paid;
      // Whole pesewas are never rounded, and a till has one line of the same goods: more of them are worth no more rounding.
      const isWhole = !code && Math.abs(charge - Math.round(charge)) < TOLERANCE;
      if (!isWhole) inParts.add(line.product_id);
      const most = isWhole ? TOLERANCE : Math.min(1, inParts.size - roundedOff, MOST_ROUNDED_CENTS - roundedOff);
      if (less >= most) return false;
      roundedOff += Math.max(0, less);
      return true;
    };
    // Nearly every line costs what it costs today, and only for the others is the past asked.
    if (isCharged(chargeOf(cloud, sale, line, [cloud.now(), cloud.now(), true], priceToday(couponShare)))) continue;
    const chargeBy = (made: Transaction, times: Times) =>
      chargeOf(cloud, made, line, times, leastPrice(times, couponShareOf(made, times)));
    const known = againSince ? 0 : chargeBy(sale, [knownSinceMs(), cloud.now()]);
    const wasCharged = known <= 0 || isCharged(known);
    const latest = (longestMs: number) => paid + addedShareOf(line) * (chargeBy(...within(longestMs)) - paid);
    const reported = wasCharged ? latest(LONGEST_OFFLINE_MS) : known;
    const isOfItsDay = wasCharged && isCharged(reported);
    const charge = isOfItsDay ? latest(DAY_MS) : reported;
    if (isOfItsDay && isCharged(charge)) continue;
    const [charged_cents = 0, paid_cents] = [charge, paid].map((cents) => cents / (line.quantity || 1));
    const public_unit_price_cents = Math.round(charged_cents);
    // Nobody agrees to the price of a part that costs nothing.
    const isAgreed =
      isPaidAsSaid(line, paid / couponShare) &&
      (againSince ? line.price_source === 'agreed' : isApproved(cloud, sale.store_id, line));
    if (public_unit_price_cents === 0 || !isAgreed) {
      const noted = againSince ? cloud.db.get('unapproved_prices', line.id) : undefined;
      if (noted && noted.charged_cents >= charged_cents) continue;
      const [is_old, is_of_its_day] = [noted?.is_old ?? wasCharged, isOfItsDay].map(Number);
      save(cloud, 'unapproved_prices', { id: line.id, charged_cents, paid_cents, is_old, is_of_its_day });
      noteEarlierPrices(cloud, sale);
      continue;
    }
    // Else the report would name it, and say that nothing was given away.
    if ((line.public_unit_price_cents ?? 0) < public_unit_price_cents)
      save(cloud, 'transaction_items', { id: line.id, public_unit_price_cents });
    noteApproval(cloud, sale, line);
  }
  if (!againSince) awaitProducts(cloud, sale, cloud.nowIso());
}

/** Whatever time their tills name. A line may have been added to an older order. */
const SOLD_SINCE = `SELECT id FROM transactions WHERE rowid > coalesce(
    (SELECT rowid FROM transactions WHERE updated_at < @since ORDER BY rowid DESC LIMIT 1), 0)
  UNION SELECT id FROM sales WHERE ${bookingWasChangedSql()} AND updated_at >= @since`;

/** Judges what was sold, or added, since then by what is known of prices now. */
function judgeAgain(cloud: Cloud, saleId: string, since: string): void {
  const sale = cloud.db.get('transactions', saleId);
  const store = cloud.db.get('stores', sale?.store_id);
  if (sale && store && !isReturn(sale)) noteLowPrices(cloud, store, sale, undefined, since);
}

/**
 * Call after each upload. Somebody who sets prices, packs or partners' terms could make goods cheap for an hour and sell them
 * to a friend. Once that is taken back, what was sold meanwhile is judged by what holds for longer.
 */
export function noteSoldAtBriefPrices(cloud: Cloud): void {
  const sinceMs = briefSinceMs(cloud);
  if (sinceMs === Infinity) return;
  const since = toIso(sinceMs);
  cloud.each(cloud.db.column<string>(SOLD_SINCE, { since }), (id) => judgeAgain(cloud, id, since));
}

/** What no till has brought by then is no product of the shop. */
const PRODUCTS_COME_WITHIN_MS = 60 * DAY_MS;

/**
 * A till may have a product in Review that it sells already, and somebody could book it at any price before it comes. `at`:
 * when the cloud first heard of the sale.
 */
function awaitProducts(cloud: Cloud, { id, store_id, cashier_id }: Transaction, at: string): void {
  const isMissing = ({ product_id }: Line) => product_id !== null && !cloud.db.get('products', product_id);
  // An order that is still open may get its goods at any time.
  const isLate = (parseTimeMs(at) ?? 0) < cloud.now() - PRODUCTS_COME_WITHIN_MS;
  const isOpen = OPEN_STAGES.includes(cloud.db.get('sales', id)?.fulfillment_status);
  if ((isLate && !isOpen) || !linesOf(cloud, id).some(isMissing)) return;
  gather(cloud, { kind: 'sold_before', record_id: id, store_id, user_id: cashier_id, at }, DAY_MS);
}

export function noteSoldBefore(cloud: Cloud, { news }: Gathered): void {
  for (const { record_id, at } of news) {
    judgeAgain(cloud, record_id, toIso(0));
    const sale = cloud.db.get('transactions', record_id);
    if (sale) awaitProducts(cloud, sale, at);
  }
}
