// Lines that a till sold for less than the outlet charged, with nobody's approval. The goods are gone, so the sale counts
// as it was made, and the report of agreed prices names them.

import { formatStoreDate } from '#lib/calendar/store-instants.ts';
import { formatCurrency } from '#lib/money.ts';
import { quantityText } from '#lib/quantity.ts';
import { DAY_MS, parseTimeMs, toIso } from '#lib/time.ts';
import { couponByLine } from '#lib/trade/money/product-prices.ts';
import { bookingWasChangedSql } from '#lib/trade/orders/booking-changes.ts';
import { OPEN_STAGES } from '#lib/trade/orders/fulfillment-stage.ts';
import { ALL_RIGHTS } from '#lib/trade/people/rights.ts';
import { sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { recordIn } from '../core/known-rows.ts';
import { briefSinceMs } from '../core/past-prices.ts';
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
import { chargesFor, type Judged } from './charged-prices.ts';
import { linesOf, MOST_ROUNDED_CENTS } from './lines.ts';
import { isReturn } from './returns.ts';

type Transaction = Row<'transactions'>;
type Line = Row<'transaction_items'>;

function mayAgree(cloud: Cloud, member: Row<'store_members'>, atMs: number): boolean {
  const { rights } = heldBy(cloud, member)(atMs);
  return rights.includes(ALL_RIGHTS) || rights.includes('agreed_prices:approve');
}

type Booked = Judged['booked'];

function isApproved(cloud: Cloud, storeId: string, line: Line, booked?: Booked): boolean {
  const approver = membershipOf(cloud, storeId, line.agreed_approver_user_id ?? '');
  if (line.price_source !== 'agreed' || !approver) return false;
  // Whoever changes an order may do so on any device: what was booked stays as it was judged then.
  if (booked?.quantities.has(line.id)) return !cloud.db.get('unapproved_prices', line.id);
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
function noteApproval(
  cloud: Cloud,
  { store_id, created_at: at }: Transaction,
  line: Line,
  sellerId: string | null,
): void {
  const [user_id, about] = [sellerId ?? '', line.agreed_approver_user_id ?? ''];
  const news = { kind: 'agreed_prices', record_id: line.id, store_id, user_id, about, at };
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

/** Whoever agrees reads the price of one. An agreed total need not come to whole pesewas for each: 1,000 sachets for 204.00. */
const isPaidAsSaid = ({ unit_price_cents, quantity }: Line, paidCents: number): boolean =>
  paidCents >= (unit_price_cents - 0.5) * quantity - 1;

/** What each of them has brought of the total. */
function paidByLine(lines: Line[], totalCents: number): (line: Line) => number {
  const offCents = sumBy(lines, (line) => line.subtotal_cents) - totalCents;
  const offOf = couponByLine(lines, Math.max(0, offCents));
  return (line) => line.subtotal_cents - offOf(line);
}

/**
 * Call once the lines of a sale are stored. What was sold before yesterday at the price of its day is told, but not reported: only
 * its till says when that was.
 */
export function noteLowPrices(cloud: Cloud, store: Row<'stores'>, sale: Transaction, judged: Judged = {}): void {
  const { againSince } = judged;
  const lines = linesOf(cloud, sale.id);
  const { lowPriceOf } = chargesFor(cloud, store, sale, judged);
  const paidFor = paidByLine(lines, sale.total_cents);
  for (const line of lines) {
    if (againSince && line.updated_at && line.updated_at < againSince) continue;
    const paid = paidFor(line);
    const low = lowPriceOf(line, paid);
    if (!low) continue;
    const [charged_cents = 0, paid_cents] = [low.charge, paid].map((cents) => cents / (line.quantity || 1));
    const public_unit_price_cents = Math.round(charged_cents);
    // Nobody agrees to the price of a part that costs nothing.
    const isAgreed =
      public_unit_price_cents > 0 &&
      isPaidAsSaid(line, paid) &&
      (againSince ? line.price_source === 'agreed' : isApproved(cloud, sale.store_id, line, judged.booked));
    if (isAgreed) {
      // Else the report would name it, and say that nothing was given away.
      if ((line.public_unit_price_cents ?? 0) < public_unit_price_cents)
        save(cloud, 'transaction_items', { id: line.id, public_unit_price_cents });
      // Somebody else may have written it as sold by whoever is said to have agreed. What is only sent for them they read as theirs.
      noteApproval(cloud, sale, line, (!againSince && cloud.workerId) || sale.cashier_id);
      continue;
    }
    const noted = againSince ? cloud.db.get('unapproved_prices', line.id) : undefined;
    if (noted && noted.charged_cents >= charged_cents) continue;
    const [is_old, is_of_its_day] = [noted?.is_old ?? low.isOld, low.isOfItsDay].map(Number);
    save(cloud, 'unapproved_prices', { id: line.id, charged_cents, paid_cents, is_old, is_of_its_day });
    noteEarlierPrices(cloud, sale);
  }
  if (!againSince) awaitProducts(cloud, sale, cloud.nowIso());
}

function couponCents(cloud: Cloud, store: Row<'stores'>, sale: Transaction, lines: Line[], booked?: Booked): number {
  const { couponCentsOf } = chargesFor(cloud, store, sale, {});
  const paidFor = paidByLine(lines, sale.total_cents);
  const offOf = (line: Line) => couponCentsOf(line, paidFor(line), isApproved(cloud, sale.store_id, line, booked));
  return Math.round(sumBy(lines, offOf));
}

/**
 * Call with a new sale and the discount that its till names. What a coupon has taken off is listed with those, and what the lines
 * come to beyond the total, also where that is less.
 */
export function discountOf(
  cloud: Cloud,
  store: Row<'stores'>,
  sale: Transaction,
  saidCents: number,
  booked?: Booked,
): number {
  const lines = linesOf(cloud, sale.id);
  const cents = recordIn(sale, 'metadata').coupon_code
    ? couponCents(cloud, store, sale, lines, booked)
    : sumBy(lines, ({ subtotal_cents }) => subtotal_cents) - sale.total_cents;
  return cents - saidCents > MOST_ROUNDED_CENTS ? cents : saidCents;
}

/** Whatever time their tills name. A line may have been added to an older order. */
const SOLD_SINCE = `SELECT id FROM transactions WHERE rowid > coalesce(
    (SELECT rowid FROM transactions WHERE updated_at < @since ORDER BY rowid DESC LIMIT 1), 0)
  UNION SELECT id FROM sales WHERE ${bookingWasChangedSql()} AND updated_at >= @since`;

/** Judges what was sold, or added, since then by what is known of prices now. */
function judgeAgain(cloud: Cloud, saleId: string, since: string): void {
  const sale = cloud.db.get('transactions', saleId);
  const store = cloud.db.get('stores', sale?.store_id);
  if (sale && store && !isReturn(sale)) noteLowPrices(cloud, store, sale, { againSince: since });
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
