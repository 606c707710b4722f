// What tills bring later changes figures that people have read: the money and the prices of a day.

import { formatStoreDate } from '#lib/calendar/store-instants.ts';
import { formatCurrency } from '#lib/money.ts';
import { HOUR_MS, toIso } from '#lib/time.ts';
import { COVERED_CENTS } from '#lib/trade/money/covered-debt-sql.ts';
import { isStoreCreditAppliedDebit } from '#lib/trade/money/ledger-cause.ts';
import { movesBalanceSql } from '#lib/trade/money/ledger-rows.ts';
import type { BookedMovement } from '#lib/trade/money/money-book.ts';
import { isOnTerminalSlip, type Movement as Moved } from '#lib/trade/money/movements.ts';
import { PAYMENT_ENTRIES } from '#lib/trade/money/payment-methods.ts';
import { sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import { balanceOf } from '../customers/ledger.ts';
import { isReadAbout, readAboutOf } from '../members/members.ts';
import { changedBy, changesSentBy } from '../sales/lost-money.ts';
import { isCalledOff } from '../sales/sale-state.ts';
import { countedUntilMs, isOfCountedDay } from './earlier-work.ts';
import { gather, type News } from './gathered.ts';
import { saleNumber } from './sale-number.ts';
import { tellOf } from './send.ts';

/** What there is to say of the news of one kind and day. */
export type InWords = (cloud: Cloud, sent: News[], currency: string) => string[];

/** What somebody counts when the day is over, and how a message names it. */
const COUNTED = {
  cash: '',
  fees: ' in delivery fees',
  slip: " on the card terminal's slip",
  credit: ' of store credit spent',
};

type Counted = keyof typeof COUNTED;

function countedAs(moved: Moved): Counted | null {
  const { place, tender, kind } = moved;
  if (place === 'drawer' || place === 'rep') return 'cash';
  if (place === 'fees') return 'fees';
  if (isOnTerminalSlip(moved)) return 'slip';
  return tender === 'store_credit' && kind === 'sale' ? 'credit' : null;
}

/** Devices choose the ids of records, so these come last, and may be the same at two outlets. */
const figureId = ({ id: storeId, timezone }: Row<'stores'>, at: string, place: Counted, id: string): string =>
  [formatStoreDate(at, timezone), place, storeId, id].join(':');

const placeOf = ({ record_id }: News): Counted => record_id.split(':')[1] as Counted;

const countedSaleId = ({ record_id }: News): string => record_id.split(':').slice(3).join(':');

/** Kinds by which `renameNews` finds what is to be told of a sale's money. */
export const cashNewsOf = (cloud: Cloud, saleId: string): string[] =>
  cloud.db
    .where('gathered_news', { kind: 'earlier_cash' })
    .filter((news) => countedSaleId(news) === saleId)
    .map(({ id }) => id.slice(0, -saleId.length - 1));

type Figure = Pick<News, 'kind' | 'record_id' | 'store_id' | 'at' | 'sent_by'> & { amount: number; by: string | null };

/** A figure that goes back to what it was is no news. What the owner brings only takes back what others have. */
function noteFigure(cloud: Cloud, { by, ...figure }: Figure): void {
  const before = cloud.db.get('gathered_news', `${figure.kind}:${figure.record_id}`)?.amount ?? 0;
  const after = before + figure.amount;
  const isOthers = isReadAbout(cloud, figure.store_id, by);
  if (isOthers ? figure.amount === 0 : before * figure.amount >= 0) return;
  const amount = isOthers || before * after > 0 ? after : 0;
  gather(cloud, { ...figure, amount, user_id: by, about: cloud.deviceKey });
}

/** Whoever has booked an order need not have been paid for it. */
function takerOf({ db }: Cloud, { part, sale_id, made_by }: BookedMovement): string | null {
  return (part === 'sale' && db.get('sale_tenders', sale_id)?.paid_by) || made_by;
}

const MOVED = 'SELECT * FROM money_movements WHERE sale_id IN (SELECT value FROM json_each(?)) AND at < ?';

/**
 * Call once the money book is written up. Nobody can prove when a till without a network has taken money, so whatever the
 * running request has changed of a day that is over is told, by whatever row it came.
 */
export function noteEarlierMoney(cloud: Cloud): void {
  const { db } = cloud;
  const figures = new Map<string, Figure>();
  const add = (sign: 1 | -1, row: BookedMovement) => {
    const place = countedAs(row);
    const store = place && db.get('stores', row.store_id);
    if (!store || !isOfCountedDay(cloud, store, row.at)) return;
    const { sale_id, store_id, at } = row;
    const record_id = figureId(store, at, place, sale_id);
    const amount = sign * row.cents + (figures.get(record_id)?.amount ?? 0);
    const [changer, sent_by] = [changedBy(cloud, sale_id), changesSentBy(cloud, sale_id)];
    const by = db.earlierMoney.get(sale_id)?.length
      ? changer
      : readAboutOf(cloud, store_id, changer, takerOf(cloud, row));
    figures.set(record_id, { kind: 'earlier_cash', record_id, store_id, at, amount, by, sent_by });
  };
  for (const row of db.all<BookedMovement>(
    MOVED,
    JSON.stringify([...db.earlierMoney.keys()]),
    toIso(countedUntilMs(cloud)),
  ))
    add(1, row);
  for (const row of [...db.earlierMoney.values()].flat()) add(-1, row);
  for (const figure of figures.values()) noteFigure(cloud, figure);
}

/** Whoever took the money of these figures, or handed it out. */
export function takersOf(cloud: Cloud, store: Row<'stores'>, sent: News[]): string[] {
  const figures = new Map(sent.map(({ record_id, amount }) => [record_id, amount ?? 0]));
  const moved = cloud.db.all<BookedMovement>(MOVED, JSON.stringify(sent.map(countedSaleId)), cloud.nowIso());
  const takers = moved.flatMap((row) => {
    const place = countedAs(row);
    const cents = (place && figures.get(figureId(store, row.at, place, row.sale_id))) ?? 0;
    return (row.cents * cents > 0 && takerOf(cloud, row)) || [];
  });
  return [...new Set(takers)];
}

/** What a till without a network has taken or handed out on earlier days changes their "Cash to count", which may be counted already. */
export const moneyInWords: InWords = (_, sent, currency) =>
  [...Map.groupBy(sent, placeOf)].flatMap(([place, moved]) =>
    // Less of one sale makes no other good.
    Object.entries({ more: 1, less: -1 }).flatMap(([word, sign]) => {
      const cents = sumBy(moved, ({ amount }) => Math.max(0, sign * (amount ?? 0)));
      return cents > 0 ? [`${formatCurrency(cents, currency)} ${word}${COUNTED[place]}`] : [];
    }),
  );

/** Call with a new debt. How much of it store credit has paid is asked at noon, when its payments are here, too. */
export function noteEarlierDebt(cloud: Cloud, debt: Row<'credit_transactions'>): void {
  const { id: record_id, store_id } = debt;
  const store = cloud.db.get('stores', store_id);
  // Of a sale that is older than the credit, too.
  const [at = ''] = [debt, cloud.db.get('transactions', debt.transaction_id)]
    .flatMap((row) => row?.created_at ?? [])
    .sort();
  if (!store || isStoreCreditAppliedDebit(debt) || !isOfCountedDay(cloud, store, at)) return;
  const user_id = readAboutOf(cloud, store_id, cloud.userId, debt.recorded_by);
  gather(cloud, { kind: 'earlier_credit', record_id, store_id, at, user_id, about: cloud.deviceKey });
}

/** What has come since for the debt @id: payments that name no other sale, and goods of its own that came back. */
const PAID_SINCE = `SELECT 0 - total(entry.amount_cents) FROM credit_transactions debt CROSS JOIN credit_transactions entry
  ON entry.customer_id = debt.customer_id AND entry.rowid > debt.rowid AND entry.amount_cents < 0 AND ${movesBalanceSql('entry')}
  WHERE debt.id = @id AND (entry.transaction_id = debt.transaction_id
    OR entry.transaction_id IN (SELECT id FROM sale_returns WHERE sale_id = debt.transaction_id)
    OR entry.transaction_id IS NULL AND entry.type IN ${PAYMENT_ENTRIES.list})`;

const COVERED = `SELECT ${COVERED_CENTS} FROM credit_transactions debt WHERE debt.id = @id`;

/** Credit that somebody spends in a customer's name is missed by nobody else. */
function paidByCreditCents(cloud: Cloud, id: string): number {
  const debt = cloud.db.get('credit_transactions', id);
  const sale = cloud.db.get('sales', debt?.transaction_id);
  if (!debt || debt.deleted_at || (sale && isCalledOff(sale))) return 0;
  const owed = Math.max(0, balanceOf(cloud, debt.customer_id));
  const left = debt.amount_cents - owed - cloud.db.number(PAID_SINCE, { id });
  return Math.max(0, left, cloud.db.number(COVERED, { id }));
}

export const creditInWords: InWords = (cloud, sent, currency) => {
  const cents = sumBy(sent, ({ record_id }) => paidByCreditCents(cloud, record_id));
  return cents > 0 ? [`${formatCurrency(cents, currency)} more${COUNTED.credit}`] : [];
};

/** Call with a sale of which a line was too cheap: nobody looks for it in the report of a day that is over. */
export function noteEarlierPrices(cloud: Cloud, sale: Row<'transactions'>): void {
  const { id: record_id, store_id, created_at: at, cashier_id } = sale;
  const store = cloud.db.get('stores', store_id);
  if (!store || !isOfCountedDay(cloud, store, at)) return;
  const user_id = readAboutOf(cloud, store_id, cloud.userId, cashier_id);
  gather(cloud, { kind: 'earlier_prices', record_id, store_id, at, user_id, about: cloud.deviceKey });
}

/** What a sale has brought less than the outlet charged: at an old price, or at one that it never had. */
const LESS = `SELECT total((low.charged_cents - low.paid_cents) * line.quantity)
  FROM transaction_items line JOIN unapproved_prices low ON low.id = line.id
  WHERE line.transaction_id = ? AND low.is_old = ?`;

export const pricesInWords: InWords = (cloud, sent, currency) => {
  const lessOf = ({ record_id }: News, is_old: 0 | 1) => Math.round(cloud.db.number(LESS, record_id, is_old));
  const cheap = sent.flatMap((sale) => {
    const cents = lessOf(sale, 0);
    return cents > 0 ? [`sale ${saleNumber(cloud, sale.record_id)}, ${formatCurrency(cents, currency)} too cheap`] : [];
  });
  const old = sumBy(sent, (sale) => lessOf(sale, 1));
  return old > 0 ? [...cheap, `sold at old prices, which were ${formatCurrency(old, currency)} lower`] : cheap;
};

/** What one request says of a sale may be explained by the next. */
export const isJustHeard = (cloud: Cloud, saleId: string, withinMs = HOUR_MS): boolean => {
  const since = toIso(cloud.now() - withinMs);
  // A void leaves the lines of its sale as they were.
  return cloud.db
    .where('transaction_items', { transaction_id: saleId })
    .some((line) => (line.updated_at ?? '') >= since);
};

export function tellLines(cloud: Cloud, { id: store_id }: Row<'stores'>, by: string | null, lines: string[]): void {
  if (lines.length === 0) return;
  tellOf(cloud, {
    store_id,
    by,
    type: 'earlier_cash',
    subject: 'Sales and refunds of earlier days that came only now',
    body: 'Some tills had no network, and have only now sent what they sold or paid back on these days. If you have counted the cash of such a day already, its line says how much more or less there was to count, in the drawer or with the Sales Rep. If that does not fit what you found, ask whoever it names. Old prices are in order if the goods were really sold on that day. Lines about a month that is over change its reports: look at them again before you pay anybody by them.',
    line: lines.join('\n'),
    isOfMany: true,
  });
}
