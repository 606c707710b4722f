// What has left the shop was paid for, or is owed by somebody who is here, and no more money went back than had come in.
// Whatever rows have made a sale what it is, its two sides come out even, or those who run the outlet read of it.

import { formatCurrency } from '#lib/money.ts';
import { DAY_MS } from '#lib/time.ts';
import { creditRowBalanceAmount, movesBalanceSql } from '#lib/trade/money/ledger-rows.ts';
import { bookMoney } from '#lib/trade/money/money-book.ts';
import { paidTwiceOf } from '#lib/trade/money/paid-twice.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { DELIVERED } from '#lib/trade/orders/fulfillment-stage.ts';
import { isShortRefund } from '#lib/trade/orders/short-supply.ts';
import { isWalkInSql } from '#lib/trade/people/walk-in.ts';
import { sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import { rowsOfVoid } from '../customers/ledger.ts';
import { displayName, leadersOf } from '../members/members.ts';
import { type Gathered, gather } from '../messages/gathered.ts';
import { saleNumber } from '../messages/sale-number.ts';
import { tellOf } from '../messages/send.ts';
import { costliestOf, linesOf, ROUNDING_CENTS } from './lines.ts';
import { changedBy, changesSentBy } from './lost-money.ts';
import { isReturn, returnsOf } from './returns.ts';

/** By then its customer has come, or it counts as cash. */
const SETTLED_WITHIN_MS = 3.5 * DAY_MS;

/** What its customer has: goods, until they come back or the sale is called off. Of the rest no more went out than came in. */
const HANDED_OVER = `s.lifecycle_status NOT IN ${CALLED_OFF.list}
  AND (tender.take_now OR s.fulfillment_status IN ${DELIVERED.list})`;

const OPEN = `SELECT s.id, iif(${HANDED_OVER}, s.total_cents - s.short_supply_goods_cents, 0)
    - (SELECT total(m.cents) FROM money_movements m WHERE m.sale_id = s.id AND m.place <> 'account' AND m.kind <> 'fee')
    - (SELECT total(c.amount_cents) FROM credit_transactions c JOIN customers k ON k.id = c.customer_id AND NOT ${isWalkInSql('k')}
       WHERE (c.transaction_id = s.id OR c.transaction_id IN (SELECT r.id FROM sale_returns r WHERE r.sale_id = s.id))
         AND ${movesBalanceSql('c')}) AS cents
  FROM sales s LEFT JOIN sale_tenders tender ON tender.id = s.id
  WHERE s.id IN (SELECT value FROM json_each(?)) AND cents > ${ROUNDING_CENTS}`;

/** A case of its own, also where it was for a return that was refused, until the money is back. */
const paidTwiceCents = (row: Row<'transactions'>): number =>
  sumBy(paidTwiceOf(row), ({ cents, byCustomer, closed }) => (byCustomer || closed?.how === 'came_back' ? 0 : cents));

/** Of what a wallet or a card has paid for an order on no account, the money book knows only what its till has said. */
const BY_PROVIDER = `SELECT total(max(0, paid - booked)) FROM (SELECT total(c.amount_cents - c.over_cents) AS paid,
    (SELECT total(m.cents) FROM money_movements m WHERE m.sale_id = @id AND m.place = 'provider' AND m.tender = c.method
       AND m.kind IN ('sale', 'payment') AND m.entry_id IS NULL) AS booked
  FROM charges c WHERE c.sale_id = @id AND c.status = 'success' AND NOT EXISTS
    (SELECT 1 FROM credit_transactions e WHERE e.transaction_id = @id AND e.request_key = c.id) GROUP BY c.method)`;

/** Rows of a void name no sale. */
const chargedByVoidCents = (cloud: Cloud, sale: Row<'transactions'>): number =>
  sumBy(rowsOfVoid(cloud, sale), (row) => (row.transaction_id === sale.id ? 0 : creditRowBalanceAmount(row)));

/**
 * The sales among these that don't come out even. By the money book and the accounts alone: `sale-money.ts` goes by what a
 * sale says of its payment, too, which a device may have made up.
 */
export function unpaidGoods(cloud: Cloud, saleIds: Iterable<string>): { id: string; cents: number }[] {
  return cloud.db.all<{ id: string; cents: number }>(OPEN, JSON.stringify([...saleIds])).flatMap(({ id, cents }) => {
    const sale = cloud.db.get('transactions', id);
    if (!sale) return [];
    const back = returnsOf(cloud, id).filter((refund) => !isShortRefund(refund));
    // Refused ones too. A sale, and what another business sells, may name any other as its payment.
    const refunds = cloud.db.where('transactions', { payment_ref: id, store_id: sale.store_id }).filter(isReturn);
    const left =
      cents -
      cloud.db.number(BY_PROVIDER, { id }) -
      sumBy(back, (refund) => costliestOf(cloud, id, linesOf(cloud, refund.id))) -
      sumBy([sale, ...refunds], paidTwiceCents) -
      chargedByVoidCents(cloud, sale);
    return left > ROUNDING_CENTS ? { id, cents: left } : [];
  });
}

/** Call once the money book is written up. */
export function noteUnpaidGoods(cloud: Cloud): void {
  for (const { id } of unpaidGoods(cloud, cloud.db.earlierMoney.keys())) {
    const sale = cloud.db.get('transactions', id);
    if (!sale) continue;
    const { store_id, created_at: at } = sale;
    const news = {
      kind: 'unpaid_goods',
      record_id: id,
      store_id,
      user_id: changedBy(cloud, id),
      at,
      sent_by: changesSentBy(cloud, id),
    };
    gather(cloud, news, SETTLED_WITHIN_MS);
  }
}

export function tellOfUnpaidGoods(cloud: Cloud, { store, by, news }: Gathered): void {
  // What the running request has changed counts too.
  while (bookMoney(cloud.db));
  const saleIds = news.map(({ record_id }) => record_id);
  for (const { id, cents } of unpaidGoods(cloud, saleIds)) {
    const sale = cloud.db.get('transactions', id);
    const customer = cloud.db.get('customers', sale?.customer_id)?.name;
    const deed = {
      store_id: store.id,
      by,
      type: 'unpaid_goods',
      subject: `Sales by ${displayName(cloud, by)} that brought too little`,
      body: 'The customers of these sales have more goods, or more money back, than was paid for and than anybody owes. Please see what became of the money, and ask whoever sold or handed out the goods.',
      at: sale?.created_at ?? null,
      line: `${formatCurrency(cents, store.currency_code)} of sale ${saleNumber(cloud, id)}${customer ? ` to ${customer}` : ''}`,
    };
    tellOf(cloud, deed, leadersOf(cloud, store.id));
  }
}
