// What comes off the debt of a sale: goods that it was packed without, and goods that came back.

import { codShortSupplyCreditIdForSale, returnClearedDebtId } from '#lib/trade/money/ledger-ids.ts';
import { RETURNED_GOODS_NOTE } from '#lib/trade/money/ledger-notes.ts';
import { moneyBack, offAccountCents } from '#lib/trade/money/money-back.ts';
import { inAllCents, refundsOf } from '#lib/trade/money/refunds.ts';
import { isOnAccount, shortSupplyCredit } from '#lib/trade/orders/open-orders.ts';
import { SHORT_SUPPLY_NOTE } from '#lib/trade/orders/order-notes.ts';
import { isShortRefund } from '#lib/trade/orders/short-supply.ts';
import { clamp } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Patch } from '../core/tables.ts';
import { entriesNaming, entryOf, saveLedgerRow } from '../customers/ledger.ts';
import { hasShortPickDecision } from './lines.ts';
import { clearedByReturn, returnsOf } from './returns.ts';
import { beyondGoodsCents, saleMoney } from './sale-money.ts';
import { isCalledOff, type Sale } from './sale-state.ts';

export function adjustAccount(cloud: Cloud, sale: Sale, entry: Patch<'credit_transactions'>): void {
  if (!sale.customer_id) return;
  const { customer_id, store_id } = sale;
  saveLedgerRow(cloud, { transaction_id: sale.id, ...entry, customer_id, store_id, type: 'adjustment' });
}

export const creditOf = (cloud: Cloud, { id, store_id }: Sale) =>
  entryOf(cloud, { id: codShortSupplyCreditIdForSale(id), store_id, type: 'adjustment' });

/** Call when a till has credited what the sale was packed without: it may have known less of the sale's money. */
export function evenOutMissingCredit(cloud: Cloud, sale: Sale): void {
  // What is paid at the door is what was packed, and a colleague may have packed all of it.
  const isWhole = sale.payment_method === 'cod' && hasShortPickDecision(cloud, sale.id);
  if (isCalledOff(sale) || (sale.short_supply_goods_cents === 0 && !isWhole)) return;
  const refund = returnsOf(cloud, sale.id).find(isShortRefund);
  creditMissingGoods(cloud, sale, refund && inAllCents(refundsOf(refund)));
}

/** Whoever packed the order may have yet to say more of its missing goods, such as what was handed back for them. */
export const isPackingAwaited = (cloud: Cloud, saleId: string): boolean =>
  Boolean(cloud.db.get('awaited_goods', saleId)?.due_at);

/** As much as a till would have credited, had it known all that is known here. `missingCents` was not handed back. */
function creditCents(cloud: Cloud, sale: Sale, missingCents: number): number {
  // What is open on an order that is paid at the door is without its missing goods already.
  if (sale.payment_method === 'cod')
    return Math.min(missingCents, shortSupplyCredit(sale, entriesNaming(cloud, sale.id)).targetCents);
  const own = [codShortSupplyCreditIdForSale(sale.id)];
  // Its packer may have handed back less than was paid elsewhere.
  if (!isPackingAwaited(cloud, sale.id)) return clamp(beyondGoodsCents(cloud, sale, own), 0, missingCents);
  const money = saleMoney(cloud, sale, own);
  return offAccountCents(money, moneyBack(money, 'shortPick', missingCents));
}

export function creditMissingGoods(cloud: Cloud, sale: Sale, refundedCents = 0): void {
  const id = codShortSupplyCreditIdForSale(sale.id);
  const cents = creditCents(cloud, sale, Math.max(0, sale.short_supply_goods_cents - refundedCents));
  if (cents !== 0 - (creditOf(cloud, sale)?.amount_cents ?? 0))
    adjustAccount(cloud, sale, { id, amount_cents: 0 - cents, notes: SHORT_SUPPLY_NOTE });
}

/** What a return took off the debt is a row of its till. Where it knew of no debt, there is none. */
function creditReturned(cloud: Cloud, sale: Sale): void {
  for (const refund of returnsOf(cloud, sale.id)) {
    // What was missing never left, whatever its refund says.
    if (isShortRefund(refund)) continue;
    const [id, cents] = [returnClearedDebtId(refund.id), clearedByReturn(cloud, sale.id, refund)];
    if (cents <= 0 || entryOf(cloud, { id, store_id: sale.store_id, type: 'adjustment' })) continue;
    const { cashier_id: recorded_by, created_at } = refund;
    const facts = { cause: 'goods_returned', notes: RETURNED_GOODS_NOTE, recorded_by, created_at };
    adjustAccount(cloud, sale, { id, amount_cents: -cents, ...facts });
  }
}

/** Call when a debt of the sale is booked: some of its goods may have been missing, or have come back, before that. */
export function takeOffDebt(cloud: Cloud, sale: Sale): void {
  if (isCalledOff(sale) || !isOnAccount({ rows: entriesNaming(cloud, sale.id) })) return;
  creditReturned(cloud, sale);
  evenOutMissingCredit(cloud, sale);
}
