// An outlet may let a business owe only so much. Its tills refuse more, and what one has sold is taken all the same: two
// without a network may each have been within the limit. Those who run the outlet read of it.
import { formatCurrency } from '#lib/money.ts';
import { evaluateBusinessCreditLimit, isPaidAtDoor } from '#lib/trade/money/credit-limit.ts';
import { DELIVERED, OPEN_STAGES } from '#lib/trade/orders/fulfillment-stage.ts';
import { openCents } from '#lib/trade/orders/open-orders.ts';
import { firstText, type JsonRecord, sumBy } from '#lib/values.ts';
import type { RowChange } from '../core/change-log.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import { openOrdersOfCustomer } from '../customers/open-orders.ts';
import { displayName } from '../members/members.ts';
import { type Gathered, gather } from '../messages/gathered.ts';
import { tellOf } from '../messages/send.ts';
import { ROWS_COME_WITHIN_MS } from './awaited-rows.ts';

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

/** What is to be paid at the door is no credit before it is handed over, though it stands on the account. */
const isStillToLeave = (sale: JsonRecord | undefined): boolean =>
  isPaidAtDoor(firstText(sale?.payment_method)) && OPEN_STAGES.includes(sale?.fulfillment_status);

/** What they owe, and how much they may. Null where that is enough. */
function limitPassed(cloud: Cloud, customer: Row<'customers'>): { owedCents: number; limitCents: number } | null {
  const verdictOn = (owedCents: number) => creditVerdict(cloud, { ...customer, credit_balance_cents: 0 }, owedCents);
  const balanceCents = customer.credit_balance_cents;
  if (verdictOn(balanceCents).action !== 'block') return null;
  const toLeave = openOrdersOfCustomer(cloud, customer.id).filter(
    (order) => order.isOnAccount && isStillToLeave(cloud.db.get('sales', order.id)),
  );
  const owedCents = balanceCents - sumBy(toLeave, openCents);
  const verdict = verdictOn(owedCents);
  return verdict.action === 'block' ? { owedCents, limitCents: verdict.limitCents } : null;
}

/** A debt of a sale is new to an account, or an order has left unpaid whose debt stood there already. */
function letsGrow({ table, row, before }: RowChange): boolean {
  if (table === 'sales') return isStillToLeave(before) && DELIVERED.includes(row.fulfillment_status);
  if (table !== 'credit_transactions' || !row.transaction_id || Number(row.amount_cents) <= 0) return false;
  return !row.deleted_at && (before?.customer_id !== row.customer_id || Boolean(before?.deleted_at));
}

/** Whoever has let the customer have the goods, or has said that they are somebody else. */
function doneBy(cloud: Cloud, { table, row, before, workerId }: RowChange): string | null {
  if (before && before.customer_id !== row.customer_id) return workerId ?? null;
  const sale = cloud.db.get('sales', firstText(table === 'sales' ? row.id : row.transaction_id));
  const handedOverBy = isPaidAtDoor(sale?.payment_method) && cloud.db.get('sale_tenders', sale?.id)?.delivered_by;
  return handedOverBy || (sale?.cashier_id ?? firstText(row.recorded_by));
}

/** Call after each request. What pays for it may come right behind. */
export function noteOwedTooMuch(cloud: Cloud): void {
  cloud.logChanges();
  const grown = Map.groupBy(cloud.changes.filter(letsGrow), ({ row }) => firstText(row.customer_id));
  for (const [customerId, changes] of grown) {
    const customer = cloud.db.get('customers', customerId);
    if (!customer || limitPassed(cloud, customer) === null) continue;
    const { id: about, store_id } = customer;
    for (const [user_id, own] of Map.groupBy(changes, (change) => doneBy(cloud, change))) {
      const news = { kind: 'owed_too_much', record_id: `${about}:${user_id}`, store_id, user_id, about };
      gather(cloud, { ...news, sent_by: own[0]?.sentBy ?? null }, ROWS_COME_WITHIN_MS);
    }
  }
}

export function tellOfOwedTooMuch(cloud: Cloud, { store, by, about }: Gathered): void {
  const customer = cloud.db.get('customers', about);
  const passed = customer && limitPassed(cloud, customer);
  if (!passed) return;
  const [owed, limit] = [passed.owedCents, passed.limitCents].map((cents) =>
    formatCurrency(cents, store.currency_code),
  );
  tellOf(cloud, {
    store_id: store.id,
    by,
    type: 'owed_too_much',
    subject: `Credit beyond a limit, by ${displayName(cloud, by)}`,
    body: 'These customers owe more than the outlet lets them. A till without a network may not have known what they owed already. Please see whether that is all right.',
    at: cloud.nowIso(),
    line: `${customer.name} owes ${owed}, with a limit of ${limit}`,
  });
}
