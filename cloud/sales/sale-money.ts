// What a sale has brought and not given back, by the rule that the tills go by.
import { moneyBack, moneyOfSale, offAccountCents, type SaleMoney } from '#lib/trade/money/money-back.ts';
import { refundsOf } from '#lib/trade/money/refunds.ts';
import { type OpenOrder, openOrdersOf } from '#lib/trade/orders/open-orders.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import { withAccount } from '../customers/open-orders.ts';

type Sale = Row<'sales'>;

/** `without`: ledger rows that are to be written anew. */
export function saleMoney(cloud: Cloud, sale: Sale, without: string[] = []): SaleMoney {
  const { account } = withAccount(cloud, sale);
  const standing = { ...sale, lifecycle_status: 'open', fulfillment_status: null };
  const own = { ...account, rows: account.rows.filter(({ id }) => !without.includes(id)) };
  const tender = cloud.db.get('sale_tenders', sale.id);
  const returns = cloud.db.where('sale_returns', { sale_id: sale.id, status: 'completed' });
  return moneyOfSale({
    sale: standing,
    tender: { creditCents: tender?.store_credit_cents ?? 0, moneyCents: tender?.tender_cents ?? 0 },
    account: own,
    payments: account.shares.flatMap((share) => cloud.db.get('credit_transactions', share.credit_transaction_id) ?? []),
    order: openOrdersOf([{ sale: standing, account: own }], null)[0] as OpenOrder,
    refunds: returns.flatMap(({ id }) => cloud.db.get('transactions', id) ?? []).map(refundsOf),
  });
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
  return Math.min(sale.total_cents - settled, offAccountCents(money, moneyBack(money, 'cancel')));
}
