// What a sale has brought and not given back, by the rule that the tills go by.
import { nonNegativeCents } from '#lib/money.ts';
import { type MoneyOfSale, moneyBack, moneyOfSale, offAccountCents } from '#lib/trade/money/money-back.ts';
import { type MoneySoFar, moneySoFar } from '#lib/trade/money/money-so-far.ts';
import { inAllCents, paidOutCents, refundsOf } from '#lib/trade/money/refunds.ts';
import { type OpenOrder, openOrdersOf } from '#lib/trade/orders/open-orders.ts';
import { isShortRefund, NOTHING_SHORT, shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import { asRecord, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { survivorId } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { entriesNaming } from '../customers/ledger.ts';
import { withAccount } from '../customers/open-orders.ts';
import { clearedByReturns, returnsOf } from './returns.ts';
import { payableCents } from './sale-state.ts';

type Sale = Row<'sales'>;

/** `entries`: the sale's rows on its customer's account. */
export function moneyOfTill(cloud: Cloud, saleId: string, entries = entriesNaming(cloud, saleId)): MoneySoFar {
  const [sale, tender] = [cloud.db.get('transactions', saleId), cloud.db.get('sale_tenders', saleId)];
  return moneySoFar({
    // Once it is called off, only its tender tells whether it had been paid for, at the till or at the door.
    sale: sale && tender ? { ...sale, payment_status: tender.settled ? 'completed' : tender.till_status } : null,
    returns: returnsOf(cloud, saleId),
    entries,
  });
}

/** What returns have paid back. */
export const returnedCents = (cloud: Cloud, saleId: string): number => paidOutCents(moneyOfTill(cloud, saleId).refunds);

/** What wallets have paid since it was rung up. No row of an account tells of it where the order is on none. */
function byWalletCents(cloud: Cloud, saleId: string, { tender }: MoneySoFar): number {
  const { paidBefore } = asRecord(cloud.db.get('transactions', saleId)?.metadata);
  const atTill = paidBefore ? nonNegativeCents(asRecord(paidBefore).cents) : tender.moneyCents;
  return Math.max(0, (cloud.db.get('sale_tenders', saleId)?.tender_cents ?? 0) - atTill);
}

/** `without`: ledger rows that are to be written anew. */
export function saleMoney(cloud: Cloud, sale: Sale, without: string[] = []): MoneyOfSale {
  const { account } = withAccount(cloud, sale);
  const standing = { ...sale, lifecycle_status: 'open', fulfillment_status: null };
  const own = { ...account, rows: account.rows.filter(({ id }) => !without.includes(id)) };
  const soFar = moneyOfTill(cloud, sale.id, account.rows);
  return moneyOfSale({
    ...soFar,
    walletCents: byWalletCents(cloud, sale.id, soFar),
    sale: standing,
    account: own,
    payments: account.shares.flatMap((share) => cloud.db.get('credit_transactions', share.credit_transaction_id) ?? []),
    order: openOrdersOf([{ sale: standing, account: own }], null)[0] as OpenOrder,
  });
}

/**
 * What has been paid for the sale, or is owed for it on an account, beyond the goods that it was packed with. Returns may have
 * given back more than these cost before it was packed.
 */
export function beyondGoodsCents(cloud: Cloud, sale: Sale, without?: string[]): number {
  const money = saleMoney(cloud, { ...sale, ...NOTHING_SHORT }, without);
  const owed = money.isOnAccount ? money.owedCents : 0;
  const cleared = clearedByReturns(cloud, sale.id);
  const returns = returnsOf(cloud, sale.id).filter((refund) => !isShortRefund(refund));
  const returned = cleared + sumBy(returns, (refund) => inAllCents(refundsOf(refund)));
  return money.broughtCents + owed + cleared - Math.max(payableCents(sale), returned);
}

/**
 * What the customer has paid for the order or been charged for it, at most its total. 30 paid at the till and 70 put on
 * the account are 100.
 */
export function coveredCents(cloud: Cloud, sale: Sale, without?: string[]): number {
  const money = saleMoney(cloud, sale, without);
  // The till has refunded what was packed short, and may report it later.
  const refund = cloud.db.find('sale_returns', { id: shortRefundIdForSale(sale.id), status: 'completed' });
  const settled = Math.max(sale.short_supply_goods_cents, refund?.total_refund_cents ?? 0);
  // Somebody who has yet to come has had no store credit to spend.
  const isHere = cloud.db.get('customers', survivorId(cloud, 'customers', sale.customer_id)) !== undefined;
  const ofNobody = isHere ? 0 : (cloud.db.get('sale_tenders', sale.id)?.store_credit_cents ?? 0);
  return Math.max(
    0,
    Math.min(sale.total_cents - settled, offAccountCents(money, moneyBack(money, 'cancel')) - ofNobody),
  );
}
