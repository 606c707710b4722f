// Tills hand over an order at the door once it is paid. The cloud takes it where only a part of the money has come, for its price may
// have changed since, or a cheque has bounced. Whoever keeps the rest could say so too, and its customer would owe that.

import { formatCurrency } from '#lib/money.ts';
import { readBalance } from '#lib/trade/money/account-balance.ts';
import { clearingOf } from '#lib/trade/money/ledger-rows.ts';
import { COD_DELIVERY_OVERRIDE_METADATA_KEY, canOverrideCodDelivery } from '#lib/trade/orders/unpaid-handover.ts';
import { asRecord, firstText, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { recordIn } from '../core/known-rows.ts';
import { balanceOf, entriesNaming } from '../customers/ledger.ts';
import { openOrder } from '../customers/open-orders.ts';
import { membershipOf } from '../members/access.ts';
import { displayName } from '../members/members.ts';
import { type Gathered, gather } from '../messages/gathered.ts';
import { saleNumber } from '../messages/sale-number.ts';
import { tellOf } from '../messages/send.ts';
import { ROWS_COME_WITHIN_MS } from './awaited-rows.ts';
import { ROUNDING_CENTS } from './lines.ts';
import { isCalledOff, type Sale } from './sale-state.ts';

/** Call once an order is handed over. Its payment may come right behind. */
export function awaitPaidAtDoor(cloud: Cloud, { id: record_id, store_id, payment_method }: Sale, at: string): void {
  const news = { kind: 'paid_at_door', record_id, store_id, user_id: cloud.workerId, at };
  if (payment_method === 'cod') gather(cloud, news, ROWS_COME_WITHIN_MS);
}

/** Who runs the outlet has let it go unpaid, and reads of that if somebody else says so. */
function isLetGo(cloud: Cloud, { id, store_id }: Sale): boolean {
  const details = recordIn(cloud.db.get('transactions', id), 'metadata');
  const { decided_by } = asRecord(details[COD_DELIVERY_OVERRIDE_METADATA_KEY]);
  return canOverrideCodDelivery(membershipOf(cloud, store_id, firstText(decided_by) ?? '')?.role);
}

/**
 * By the money for this order alone: what the customer has paid otherwise pays for what they owe besides. But for what cheques were to
 * bring, as whoever took one is named for it.
 */
function owedUnsaid(cloud: Cloud, sale: Sale): number {
  if (isCalledOff(sale) || isLetGo(cloud, sale)) return 0;
  const { uncoveredCents, isOnAccount } = openOrder(cloud, sale);
  const dueCents = isOnAccount ? readBalance(balanceOf(cloud, sale.customer_id ?? '')).dueCents : uncoveredCents;
  const bounced = entriesNaming(cloud, sale.id).filter((row) => clearingOf(row) === 'bounced');
  return Math.min(uncoveredCents, dueCents) - sumBy(bounced, ({ amount_cents }) => Math.abs(amount_cents));
}

export function tellOfUnpaidAtDoor(cloud: Cloud, { store, by, news }: Gathered): void {
  for (const { record_id, at } of news) {
    const sale = cloud.db.get('sales', record_id);
    const cents = sale ? owedUnsaid(cloud, sale) : 0;
    if (!sale || cents <= ROUNDING_CENTS) continue;
    const name = displayName(cloud, by);
    tellOf(cloud, {
      store_id: store.id,
      by,
      type: 'unpaid_goods',
      subject: `Handed over before they were paid, by ${name}`,
      body: `These orders were to be paid at the door, and ${name} has handed them over for less. Their customers owe the rest now. Please ask them whether they have paid it.`,
      at,
      line: `${formatCurrency(cents, store.currency_code)} of order ${saleNumber(cloud, sale.id)}`,
    });
  }
}
