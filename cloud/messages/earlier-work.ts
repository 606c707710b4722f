// What a device brings of an earlier day, whose drawer was counted without it.

import { businessDateInTimezone } from '#lib/calendar/business-dates.ts';
import { formatStoreDate } from '#lib/calendar/store-instants.ts';
import { formatCurrency } from '#lib/money.ts';
import { HOUR_MS, parseTimeMs, toIso } from '#lib/time.ts';
import { type MoneyPlace, type Movement, ON_TERMINAL_SLIP } from '#lib/trade/money/movements.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { DELIVERED } from '#lib/trade/orders/fulfillment-stage.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import type { WordGroup } from '#lib/trade/word-group.ts';
import { asRecord, firstText, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import { findDevice } from '../devices/admission.ts';
import { sentUntilMs } from '../devices/syncs.ts';
import type { Actor } from '../members/access.ts';
import { displayName } from '../members/members.ts';
import { IS_LOSS } from '../reports/stock-reports.ts';
import { isReturn, returnedSaleId } from '../sales/returns.ts';
import { gather, type News } from './gathered.ts';
import { tellOf } from './send.ts';

/** A shop that is open past midnight counts its drawer when it closes. */
const COUNTED_AFTER_MS = HOUR_MS;

const countedUntilMs = (cloud: Cloud): number => cloud.now() - COUNTED_AFTER_MS;

function isOnDayBefore(untilMs: number, { timezone }: Row<'stores'>, time: string | null): boolean {
  const madeMs = parseTimeMs(time) ?? Infinity;
  return madeMs < untilMs && formatStoreDate(toIso(madeMs), timezone) !== formatStoreDate(toIso(untilMs), timezone);
}

/**
 * Although the device has been in touch since. A call takes a network, so none has waited for days. What is typed before
 * midnight may be posted after it.
 */
const isOfEarlierDay = (cloud: Cloud, store: Row<'stores'>, time: string | null): boolean =>
  // What had to wait keeps its rights, but the drawer of its day was counted without it all the same.
  isOnDayBefore(Math.min(countedUntilMs(cloud), cloud.isUpload ? sentUntilMs(cloud, store.id) : Infinity), store, time);

/** Sales Reps have been paid by it, and a phone that was kept off the network could take something off it unseen. */
function isOfPaidMonth(cloud: Cloud, { timezone }: Row<'stores'>, time: string | null): boolean {
  const monthOf = (ms: number) => businessDateInTimezone(ms, timezone).slice(0, 7);
  return monthOf(parseTimeMs(time) ?? cloud.now()) < monthOf(countedUntilMs(cloud));
}

/**
 * Call with what is done, by a call or an upload. `time` is when it counts. Answers whether anybody had to be told.
 * `takesOff`: it lowers what a Sales Rep is paid by.
 */
export function tellOfEarlierWork(
  cloud: Cloud,
  { store, userId }: Actor,
  time: string | null,
  inWords: () => string | null,
  takesOff = false,
): boolean {
  const isEarlier = isOfEarlierDay(cloud, store, time) || (takesOff && isOfPaidMonth(cloud, store, time));
  const what = isEarlier && inWords();
  if (!what) return false;
  const deed = {
    store_id: store.id,
    by: userId,
    type: 'earlier_day',
    subject: `Work of an earlier day, sent by ${displayName(cloud, userId)}`,
    body: 'These come from a till that had been in touch since and had not brought them, or on which nobody had signed in yet, or they take something off a month that is over. They count on the day that they name. You may have counted its drawer already, or worked out its losses and pay. Please see whether they are right.',
    at: time,
    line: what,
  };
  tellOf(cloud, deed);
  return true;
}

/** `record_id` is named with its table: devices choose the ids, and a payment may have that of a sale. */
function gatherEarlier(
  cloud: Cloud,
  { store, userId }: Pick<Actor, 'store' | 'userId'>,
  record_id: string,
  at: string,
) {
  const about = cloud.deviceKey ?? '';
  gather(cloud, { kind: 'earlier_cash', record_id, store_id: store.id, user_id: userId, about, at });
}

const STOCK = 'inventory_adjustments';

/**
 * The report of losses names goods on the day on which they were taken away, or missed by a count. `difference`: how much
 * more the place holds by it. Most lines of a long count find what was on record.
 */
export function tellOfEarlierStock(
  cloud: Cloud,
  actor: Actor,
  change: Row<'inventory_adjustments'>,
  difference: number,
): void {
  if (change.quantity_change === 0 && difference === 0) return;
  // Also of a product that is still to come.
  const name = cloud.db.get('products', change.product_id)?.name ?? 'a product that is not here yet';
  const { id, created_at } = change;
  const isTold = tellOfEarlierWork(cloud, actor, created_at, () => `change of the stock of ${name}`);
  if (!isTold && isOfPaidMonth(cloud, actor.store, created_at))
    gatherEarlier(cloud, actor, `${STOCK}:${id}`, created_at);
}

/** What became of an order, if a Sales Rep is paid more or less by it, and when that counts. */
function changeOf(cloud: Cloud, before: Row<'sales'>, after: Row<'sales'>): [what: string, time: unknown] | null {
  const { deliveredAt, cancelledAt, shortPick } = asRecord(cloud.db.get('transactions', after.id)?.metadata);
  const becomes = (words: WordGroup, column: 'fulfillment_status' | 'lifecycle_status') =>
    words.includes(after[column]) && !words.includes(before[column]);
  const shortAt = asRecord(shortPick).decidedAt;
  if (becomes(CALLED_OFF, 'lifecycle_status')) return ['cancellation of', cancelledAt ?? shortAt];
  if (after.short_supply_goods_cents !== before.short_supply_goods_cents) return ['goods missing of', shortAt];
  return becomes(DELIVERED, 'fulfillment_status') ? ['delivery', deliveredAt] : null;
}

/** Call once an order has changed. `before` is the order as it stood. */
export function tellOfEarlierOrder(cloud: Cloud, actor: Actor, before: Row<'sales'>): void {
  const after = cloud.db.get('sales', before.id);
  const [what, time] = (after?.visit_id && changeOf(cloud, before, after)) || [];
  if (!after || !what) return;
  const amount = formatCurrency(after.total_cents, actor.store.currency_code);
  const inWords = () => `${what} #${orderNumber(after.id, null)}, ${amount}`;
  tellOfEarlierWork(cloud, actor, firstText(time), inWords, what !== 'delivery');
}

/**
 * Nobody can prove when a till without a network has sold something. `record_id` is the table and id of a sale, of a
 * payment, or of an order whose delivery fee came in.
 */
export function noteEarlierCash(cloud: Cloud, { store, userId }: Actor, record_id: string, at: string | null): void {
  if (at && isOnDayBefore(countedUntilMs(cloud), store, at)) gatherEarlier(cloud, { store, userId }, record_id, at);
}

/** What somebody counts when the day is over, beside the cash. */
const MORE: Partial<Record<MoneyPlace, string>> = {
  provider: " on the card terminal's slip",
  fees: ' in delivery fees',
  account: ' of store credit spent',
};

type Counted = Pick<Movement, 'at' | 'cents' | 'place'>;

const COUNTED = `SELECT at, cents, place FROM money_movements
  WHERE (place IN ('drawer', 'rep', 'fees') OR ${ON_TERMINAL_SLIP} OR tender = 'store_credit' AND kind = 'sale')
    AND sale_id = @sale AND entry_id IS @entry`;

function recordOf({ record_id }: News): { sale?: string; entry?: string; feeOf?: string; change?: string } {
  const [table] = record_id.split(':', 1);
  const id = record_id.slice(record_id.indexOf(':') + 1);
  if (table === 'credit_transactions') return { entry: id };
  if (table === STOCK) return { change: id };
  return table === 'transactions' ? { sale: id } : { feeOf: id };
}

function countedOf({ db }: Cloud, news: News): Counted[] {
  const { sale, entry = null, feeOf, change } = recordOf(news);
  if (change) return [];
  const named = sale ?? feeOf ?? db.get('credit_transactions', entry)?.transaction_id ?? entry;
  const refund = db.get('transactions', named);
  const saleId = refund && isReturn(refund) ? returnedSaleId(refund) : named;
  return db
    .all<Counted>(COUNTED, { sale: saleId, entry })
    .filter(({ place }) => (place === 'fees') === (feeOf !== undefined));
}

/** What a sale has brought less than the outlet charged: at an old price, or at one that it never had. */
function lessCents(cloud: Cloud, news: News, is_old: 0 | 1): number {
  const sql = `SELECT total((low.charged_cents - low.paid_cents) * line.quantity)
    FROM transaction_items line JOIN unapproved_prices low ON low.id = line.id
    WHERE line.transaction_id = ? AND low.is_old = ?`;
  const { sale } = recordOf(news);
  return sale ? Math.round(cloud.db.number(sql, sale, is_old)) : 0;
}

/** What a count has missed stands in corrections of its own. */
const LOST = `SELECT 0 - sum(m.quantity_change) * coalesce(p.cost_cents, 0) AS cents
  FROM inventory_adjustments told
  JOIN inventory_adjustments m ON m.id = told.id OR (told.reference_type = 'count' AND m.product_id = told.product_id
    AND m.reference_type = 'count' AND m.reference_id = told.reference_id)
  JOIN products p ON p.id = m.product_id
  WHERE told.id = ? AND ${IS_LOSS} GROUP BY told.id HAVING sum(m.quantity_change) < 0`;

/** What a till without a network has sold on earlier days raises their "Cash to count", which may be counted already. */
export function tellOfEarlierCash(cloud: Cloud, news: News[]): void {
  const [first] = news;
  const store = cloud.db.get('stores', first?.store_id);
  if (!first || !store) return;
  const dayOf = (time: string) => formatStoreDate(time, store.timezone);
  const counted = news.flatMap((each) => countedOf(cloud, each).filter(({ at }) => dayOf(at) === dayOf(each.at)));
  counted.sort((a, b) => a.at.localeCompare(b.at));
  const till = findDevice(cloud, store.id, first.about)?.device_name;
  const from = [displayName(cloud, first.user_id), till].filter(Boolean).join(', ');
  const lines = [...Map.groupBy(counted, ({ at }) => dayOf(at))].flatMap(([day, ofDay]) =>
    [...Map.groupBy(ofDay, ({ place }) => MORE[place] ?? '')].flatMap(([where, moved]) => {
      const cents = sumBy(moved, (movement) => movement.cents);
      return cents > 0 ? [`${day}: ${formatCurrency(cents, store.currency_code)} more${where} (${from})`] : [];
    }),
  );
  // Nobody looks for them in the report of a month that is over.
  const cheap = news.flatMap((each) => {
    const { sale } = recordOf(each);
    const cents = lessCents(cloud, each, 0);
    const amount = formatCurrency(cents, store.currency_code);
    return sale && cents > 0
      ? [`${dayOf(each.at)}: sale #${orderNumber(sale, null)}, ${amount} too cheap (${from})`]
      : [];
  });
  const atOldPrices = [...Map.groupBy(news, ({ at }) => dayOf(at))].flatMap(([day, sent]) => {
    const cents = sumBy(sent, (each) => lessCents(cloud, each, 1));
    return cents > 0
      ? [`${day}: sold at old prices, which were ${formatCurrency(cents, store.currency_code)} lower (${from})`]
      : [];
  });
  const losses = [...Map.groupBy(news, ({ at }) => dayOf(at))].flatMap(([day, sent]) => {
    const lost = sent.flatMap((each) => cloud.db.column<number>(LOST, recordOf(each).change ?? null));
    const cents = Math.round(sumBy(lost, (value) => value));
    return lost.length > 0
      ? [`${day}: lost goods that had cost ${formatCurrency(cents, store.currency_code)} (${from})`]
      : [];
  });
  lines.push(...cheap, ...atOldPrices, ...losses);
  if (lines.length === 0) return;
  const deed = {
    store_id: store.id,
    by: first.user_id,
    type: 'earlier_cash',
    subject: 'Sales of earlier days that came only now',
    body: 'Some tills had no network, and have only now sent what they sold on these days. If you had counted the cash of such a day before, it should have been higher by what its lines say. The money was in the drawer or with the Sales Rep, unless a line names another place. If it was not there, ask whoever sold the goods. Old prices are in order if the goods were really sold on that day. Lost goods are in the report of their month, which you may have read.',
    line: lines.join('\n'),
    isOfMany: true,
  };
  tellOf(cloud, deed);
}
