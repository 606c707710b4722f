// Wallet money is held until it is paid out to the outlet: with the sale that it was asked for, or by itself where a customer
// paid what they owed.
import { BY_PROVIDER, HELD_IN_ESCROW } from '#lib/trade/money/payment-methods.ts';
import { asRecords, clamp, type JsonRecord, parseJson, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import { accountPaymentId } from './charge-proof.ts';

type Payout = Row<'payouts'>;

export const itemsOf = (payout: Payout): JsonRecord[] => asRecords(parseJson(payout.items));

export const payoutsOf = (cloud: Cloud, store_id: string, id: string): Payout[] =>
  cloud.db.where('payouts', { store_id }).filter((payout) => itemsOf(payout).some((item) => item.id === id));

export const livePayoutsOf = (cloud: Cloud, store_id: string, id: string): Payout[] =>
  payoutsOf(cloud, store_id, id).filter(({ status }) => status !== 'failed');

/** The shares of payments on the account that a provider has brought for a sale without being asked for that sale. */
function accountShares(cloud: Cloud, saleId: string) {
  return cloud.db
    .where('payment_allocations', { sale_id: saleId, deleted_at: null })
    .flatMap(({ credit_transaction_id, amount_cents }) => {
      const payment = cloud.db.get('credit_transactions', credit_transaction_id);
      if (!payment || payment.transaction_id === saleId || !HELD_IN_ESCROW.includes(payment.type)) return [];
      return [{ payment, cents: amount_cents }];
    })
    .sort((a, b) => a.payment.created_at.localeCompare(b.payment.created_at));
}

const PAID_OUT = ['received', 'payout_queued'];

/** The provider has sent this sale's wallet money on to the outlet, or some of it. It can't send that back. */
export function isWalletMoneyPaidOut(cloud: Cloud, saleId: string | null): boolean {
  const sale = cloud.db.get('sales', saleId);
  if (!sale) return false;
  const shares = accountShares(cloud, sale.id);
  // "Received" is said of every sale that is paid, and so of one that was paid on the account.
  const isHeldBySale = shares.length === 0 || BY_PROVIDER.includes(sale.payment_method);
  if (isHeldBySale && PAID_OUT.includes(sale.store_funds_status)) return true;
  return shares.some(
    ({ payment }) =>
      livePayoutsOf(cloud, sale.store_id, payment.transaction_id ?? String(payment.request_key)).length > 0,
  );
}

const NET_BY_WALLET = `SELECT sum(cents) FROM money_movements WHERE sale_id = ? AND tender = 'mobile_money'`;

/** Of a payment on an account, what has gone back by wallet with the sales that it paid. */
export function sentBackOfCollect(cloud: Cloud, charge: Row<'charges'>): number {
  const paymentId = accountPaymentId(cloud, charge, String(charge.customer_id));
  const paid = cloud.db.where('payment_allocations', { credit_transaction_id: paymentId, deleted_at: null });
  return sumBy(paid, ({ sale_id }) => {
    let back = Math.max(0, 0 - cloud.db.number(NET_BY_WALLET, sale_id));
    for (const { payment, cents } of accountShares(cloud, sale_id)) {
      if (payment.id === paymentId) return clamp(back, 0, cents);
      back -= cents;
    }
    return 0;
  });
}
