// An outlet may let a business owe only so much. Its tills refuse more, and what one has sold is taken all the same: two
// without a network may each have been within the limit. Those who run the outlet read of it.
import { formatCurrency } from '#lib/money.ts';
import { evaluateBusinessCreditLimit, isPaidAtDoor } from '#lib/trade/money/credit-limit.ts';
import { HANDED_OVER } from '#lib/trade/orders/fulfillment-stage.ts';
import { openCents } from '#lib/trade/orders/open-orders.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import type { LedgerRow } from '../customers/ledger.ts';
import { openOrder } from '../customers/open-orders.ts';
import { displayName } from '../members/members.ts';
import { type Gathered, gather } from '../messages/gathered.ts';
import { tellOf } from '../messages/send.ts';
import { ROWS_COME_WITHIN_MS } from './awaited-rows.ts';
import type { Sale } from './sale-state.ts';

/** Whether the account may grow by `deltaCents`, as the tills are asked too. */
export function creditVerdict(cloud: Cloud, customer: Row<'customers'>, deltaCents: number) {
  const profile = cloud.db.get('customer_profiles', customer.profile_id);
  return evaluateBusinessCreditLimit({
    isBusiness: [customer.party_type, profile?.kind].includes('business'),
    balanceCents: customer.credit_balance_cents,
    limitCents: profile?.credit_limit_cents,
    block: cloud.db.get('store_settings', customer.store_id)?.block_business_credit_limit,
    deltaCents,
  });
}

/** Null where they may owe what they do. */
function limitPassed(cloud: Cloud, customer: Row<'customers'>): number | null {
  const verdict = creditVerdict(cloud, { ...customer, credit_balance_cents: 0 }, customer.credit_balance_cents);
  return verdict.action === 'block' ? verdict.limitCents : null;
}

/** What is to be paid at the door is no credit before it is handed over. */
const isStillToBePaid = (sale: Sale): boolean =>
  isPaidAtDoor(sale.payment_method) && !HANDED_OVER.includes(sale.fulfillment_status);

/** Call with what a sale has left on an account, and once it is handed over. Its payment may come right behind, a cheque may never clear. */
export function noteDebt(cloud: Cloud, { id, store_id, customer_id, transaction_id }: LedgerRow): void {
  const [sale, customer] = [cloud.db.get('sales', transaction_id), cloud.db.get('customers', customer_id)];
  if (!sale || !customer || isStillToBePaid(sale)) return;
  if (limitPassed(cloud, customer) === null) return;
  const handedOverBy = isPaidAtDoor(sale.payment_method) && cloud.db.get('sale_tenders', sale.id)?.delivered_by;
  const user_id = handedOverBy || sale.cashier_id;
  const news = { kind: 'owed_too_much', record_id: id, store_id, user_id, about: customer.id };
  gather(cloud, news, ROWS_COME_WITHIN_MS);
}

/** Paid at the door it has made nobody owe more, whatever other orders are still to come. */
function wasPaidAtDoor(cloud: Cloud, debtId: string): boolean {
  const sale = cloud.db.get('sales', cloud.db.get('credit_transactions', debtId)?.transaction_id);
  return sale !== undefined && isPaidAtDoor(sale.payment_method) && openCents(openOrder(cloud, sale)) === 0;
}

export function tellOfOwedTooMuch(cloud: Cloud, { store, by, about, news }: Gathered): void {
  if (news.every(({ record_id }) => wasPaidAtDoor(cloud, record_id))) return;
  const customer = cloud.db.get('customers', about);
  const limitCents = customer ? limitPassed(cloud, customer) : null;
  if (!customer || limitCents === null) return;
  const [owed, limit] = [customer.credit_balance_cents, limitCents].map((cents) =>
    formatCurrency(cents, store.currency_code),
  );
  tellOf(cloud, {
    store_id: store.id,
    by,
    type: 'owed_too_much',
    subject: `Sold beyond a credit limit by ${displayName(cloud, by)}`,
    body: 'These customers owe more than the outlet lets them. A till without a network may not have known what they owed already. Please see whether that is all right.',
    at: cloud.nowIso(),
    line: `${customer.name} owes ${owed}, with a limit of ${limit}`,
  });
}
