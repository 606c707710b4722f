import { businessDateInTimezone, isCalendarDay } from '#lib/calendar/index.ts';
import { partnerMinimumCents } from '#lib/trade/money/partner-minimum.ts';
import { firstText, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { pricedBetween, type Times } from '../core/past-prices.ts';
import { conflict, found, invalid } from '../core/refusal.ts';
import { create, remove } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import type { WorkCall } from '../members/entries.ts';
import { MOST_ROUNDED_CENTS } from '../sales/lines.ts';

export type Store = Row<'stores'>;
export type Partner = Row<'partners'>;

const NAMES = { partners: 'Partner', price_books: 'Price book', coupons: 'Coupon', products: 'Product' };

/** Another business's record counts as missing. */
export function ofBusiness<T extends keyof typeof NAMES>(cloud: Cloud, store: Store, table: T, id: unknown): Row<T> {
  const row = cloud.db.get(table, firstText(id));
  return found((row as JsonRecord | undefined)?.merchant_id === store.merchant_id && row, NAMES[table]);
}

/** The outlet and the partner that the path names. */
export const partnerOf = ({ cloud, params, actor: { store } }: WorkCall) => ({
  store,
  partner: ofBusiness(cloud, store, 'partners', params.partnerId),
});

export const outletSwitchOf = (cloud: Cloud, partner_id: string, store_id: string) =>
  cloud.db.find('partner_outlets', { partner_id, store_id, deleted_at: null });

export function partnerRecord(cloud: Cloud, store: Store, partner: Partner) {
  const parent = cloud.db.get('partners', partner.parent_partner_id);
  return {
    ...partner,
    is_active: Boolean(partner.is_active),
    active_at_outlet: outletSwitchOf(cloud, partner.id, store.id)?.is_active !== 0,
    member_count: cloud.db.where('partner_members', { partner_id: partner.id, deleted_at: null }).length,
    sub_partner_count: cloud.db.where('partners', { parent_partner_id: partner.id, deleted_at: null }).length,
    parent_name: parent?.name ?? null,
    parent_is_active: parent ? Boolean(parent.is_active) : null,
    uses_parent_book: Boolean(parent && !partner.price_book_id),
    effective_price_book_id: partner.price_book_id ?? (parent?.is_active ? parent.price_book_id : null),
  };
}

/** By the rule of the tills: the profile's membership first, and the card's only where it is bound to no profile. */
function membershipOfCustomer(cloud: Cloud, { merchant_id }: Store, { id, profile_id }: Row<'customers'>) {
  const live = { merchant_id, deleted_at: null };
  return (
    (profile_id ? cloud.db.find('partner_members', { ...live, profile_id }) : undefined) ??
    cloud.db.find('partner_members', { ...live, customer_id: id, profile_id: null })
  );
}

function wasMemberOf(cloud: Cloud, partner_id: string | null, customerId: string | null, times: Times): boolean {
  const { id, profile_id, deleted_at } = cloud.db.get('customers', customerId) ?? {};
  // Nobody asks in whose name somebody buys who was deleted.
  if (deleted_at && Date.parse(deleted_at) < times[0]) return false;
  const ofPartner = partner_id && id ? cloud.db.where('partner_members', { partner_id }) : [];
  return ofPartner
    .filter((member) => member.customer_id === id || (profile_id && member.profile_id === profile_id))
    .some((member) =>
      pricedBetween(cloud, 'partner_members', member, ...times).some((then) => then && !then.deleted_at),
    );
}

/** The partner as it stood between the two, while it was one. */
const partnersBetween = (cloud: Cloud, id: string | null, times: Times): Partner[] =>
  pricedBetween(cloud, 'partners', cloud.db.get('partners', id), ...times).filter(
    (then) => then?.is_active && !then.deleted_at,
  ) as Partner[];

/** The same, while the outlet served it. */
function servedBetween(cloud: Cloud, store: Store, id: string | null, times: Times): Partner[] {
  const here = id ? outletSwitchOf(cloud, id, store.id) : undefined;
  const isServed = pricedBetween(cloud, 'partner_outlets', here, ...times).some((then) => then?.is_active !== 0);
  return isServed ? partnersBetween(cloud, id, times) : [];
}

export interface SoldGoods {
  total_cents: number;
  /** What the outlet asks for them. */
  goods_cents: number;
}

/**
 * What a sale may have come to before a coupon took all but this share of it. Tills round each line. Whoever pays more than a coupon
 * leaves has no more goods for that.
 */
export const beforeCoupon = ({ total_cents, goods_cents }: SoldGoods, leftShare: number): number =>
  Math.min(goods_cents, leftShare > 0 ? Math.round(total_cents / leftShare) : Infinity) + MOST_ROUNDED_CENTS;

interface Sold extends Pick<Row<'transactions'>, 'customer_id' | 'partner_id' | 'price_book_id' | 'created_at'> {
  /** Before a coupon: tills ask for a least order by that. */
  listed_cents: number;
}

/** Tills sell less to no member who buys by a book, if the outlet has it so. */
function reachesMinimum(
  cloud: Cloud,
  store: Store,
  { partner_id, listed_cents }: Pick<Sold, 'partner_id' | 'listed_cents'>,
  times: Times,
): boolean {
  const settings = pricedBetween(cloud, 'store_settings', cloud.db.get('store_settings', store.id), ...times);
  if (!settings.every((then) => then?.block_partner_minimum_order)) return true;
  return servedBetween(cloud, store, partner_id, times).some(({ minimum_order_cents: own, parent_partner_id }) => {
    const parents = partnersBetween(cloud, parent_partner_id, times);
    const minimums = [...parents, ...(parents.length > 0 ? [] : [undefined])].map((parent) =>
      partnerMinimumCents(own, parent?.minimum_order_cents),
    );
    return listed_cents >= Math.min(...minimums);
  });
}

/** By which its members buy: its own, or else its parent's. */
const booksOf = (cloud: Cloud, partner: Partner, times: Times): Row<'price_books'>[] =>
  [partner.price_book_id ? partner : partnersBetween(cloud, partner.parent_partner_id, times)]
    .flat()
    .flatMap(({ price_book_id }) => cloud.db.get('price_books', price_book_id) ?? []);

/** Whether the book held on the day of the sale, by what it was at each time between the two. */
const heldBetween = (cloud: Cloud, store: Store, book: Row<'price_books'>, soldAt: string, times: Times): boolean[] =>
  pricedBetween(cloud, 'price_books', book, ...times).map((then) =>
    Boolean(then?.is_active && isValidOn(store, then, soldAt)),
  );

/** Whether the sale's book was that by which its customer's partner bought, at any time between the two. */
export function wasServedBy(cloud: Cloud, store: Store, sale: Sold, times: Times): boolean {
  const { partner_id, price_book_id, customer_id, created_at } = sale;
  const book = cloud.db.get('price_books', price_book_id);
  if (!book || !wasMemberOf(cloud, partner_id, customer_id, times)) return false;
  const isTheirs = servedBetween(cloud, store, partner_id, times)
    .flatMap((then) => booksOf(cloud, then, times))
    .some(({ id }) => id === book.id);
  const isValid = heldBetween(cloud, store, book, created_at, times).includes(true);
  return isTheirs && isValid && reachesMinimum(cloud, store, sale, times);
}

/** The customer's partner, unless it is archived or switched off at this outlet. */
export function servedPartnerOf(cloud: Cloud, store: Store, customerId: string | null) {
  const customer = cloud.db.find('customers', { id: customerId, deleted_at: null });
  const stored = customer && cloud.db.get('partners', membershipOfCustomer(cloud, store, customer)?.partner_id);
  const partner = stored && partnerRecord(cloud, store, stored);
  return partner?.is_active && partner.active_at_outlet ? partner : null;
}

/** Tills ask for a least order only where a book holds, whatever else makes the goods cheaper. */
const mayBuyLess = (cloud: Cloud, store: Store, partnerId: string, soldAt: string, times: Times): boolean =>
  servedBetween(cloud, store, partnerId, times).some(
    (then) =>
      !booksOf(cloud, then, times).some((book) => !heldBetween(cloud, store, book, soldAt, times).includes(false)),
  );

/** What the coupon that a sale names took off, if it was one of the customer's partner or of that one's parent. */
export function couponPercentOf(
  cloud: Cloud,
  store: Store,
  code: string,
  { customer_id, created_at, ...sold }: Row<'transactions'> & SoldGoods,
  times: Times,
): number {
  const coupon = cloud.db.find('coupons', { merchant_id: store.merchant_id, code: code.toUpperCase() });
  const isTheirs = (partnerId: string, listed_cents: number) =>
    partnersBetween(cloud, partnerId, times).length > 0 &&
    [partnerId, ...cloud.db.where('partners', { parent_partner_id: partnerId }).map(({ id }) => id)].some(
      (id) =>
        servedBetween(cloud, store, id, times).length > 0 &&
        wasMemberOf(cloud, id, customer_id, times) &&
        (reachesMinimum(cloud, store, { partner_id: id, listed_cents }, times) ||
          mayBuyLess(cloud, store, id, created_at, times)),
    );
  const percents = pricedBetween(cloud, 'coupons', coupon, ...times).map((then) => {
    if (!then?.partner_id || !isValidOn(store, then, created_at)) return 0;
    return isTheirs(then.partner_id, beforeCoupon(sold, 1 - then.percent_off / 100)) ? then.percent_off : 0;
  });
  return Math.max(...percents, 0);
}

function isValidOn(store: Store, dates: ReturnType<typeof readValidity>, time: string): boolean {
  const day = businessDateInTimezone(new Date(time), store.timezone);
  return (dates.valid_from ?? day) <= day && day <= (dates.valid_to ?? day);
}

export const isValidToday = (cloud: Cloud, store: Store, dates: ReturnType<typeof readValidity>): boolean =>
  isValidOn(store, dates, cloud.nowIso());

/** What a till writes on a member's sale. A wallet charge does not bring it. */
export function partnerTermsOf(cloud: Cloud, store: Store, customerId: string | null) {
  const partner = servedPartnerOf(cloud, store, customerId);
  const book = cloud.db.get('price_books', partner?.effective_price_book_id);
  if (!partner || !book?.is_active || !isValidToday(cloud, store, book)) return null;
  return { partner_id: partner.id, price_book_id: book.id, price_book_name: book.name };
}

/** A customer belongs to one partner of the business at most. */
export function joinPartner(cloud: Cloud, store: Store, partner: Partner, customer: Row<'customers'>, move: boolean) {
  if (customer.is_default) throw invalid('customer_id', 'The walk-in customer cannot join a partner.');
  const held = membershipOfCustomer(cloud, store, customer);
  if (held?.partner_id === partner.id) return held;
  if (held && !move) {
    const current_partner_name = cloud.db.get('partners', held.partner_id)?.name;
    throw conflict(`${customer.name} is already a member of ${current_partner_name}.`, 'PARTNER_MEMBERSHIP_EXISTS', {
      current_partner_id: held.partner_id,
      current_partner_name,
    });
  }
  if (held) remove(cloud, 'partner_members', { id: held.id });
  return create(cloud, 'partner_members', {
    merchant_id: store.merchant_id,
    partner_id: partner.id,
    customer_id: customer.id,
    profile_id: customer.profile_id,
  });
}

export function readValidity(source: JsonRecord) {
  const [valid_from = null, valid_to = null] = ['valid_from', 'valid_to'].map((field) => {
    const day = firstText(source[field]);
    if (day && !isCalendarDay(day)) throw invalid(field, 'Use YYYY-MM-DD.');
    return day;
  });
  if (valid_from && valid_to && valid_from > valid_to) {
    throw invalid('valid_to', 'End date must be on or after the start date.');
  }
  return { valid_from, valid_to };
}

export function requireWhole(source: JsonRecord, field: string, least: number, most = Number.MAX_SAFE_INTEGER): number {
  const value = source[field];
  if (typeof value === 'number' && Number.isInteger(value) && value >= least && value <= most) return value;
  throw invalid(field, `The ${field.replace('_cents', '').replaceAll('_', ' ')} is out of range.`);
}
