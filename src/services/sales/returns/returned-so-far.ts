// What has come back of a sale, and what still may.

import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { getRow, updateRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { splitCents } from '#lib/money.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { nowIso } from '#lib/time.ts';
import { isPaidAtDoor } from '#lib/trade/money/credit-limit.ts';
import type { MoneyOfSale, SaleMoney } from '#lib/trade/money/money-back.ts';
import { HELD_IN_ESCROW } from '#lib/trade/money/payment-methods.ts';
import { isSaleCalledOff } from '#lib/trade/orders/called-off.ts';
import { lifecycleOf } from '#lib/trade/orders/lifecycle.ts';
import { type OpenOrder, openCents } from '#lib/trade/orders/open-orders.ts';
import { isShortRefund, taxesAsPaid } from '#lib/trade/orders/short-supply.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, firstNumber, firstText, sumBy } from '#lib/values.ts';
import { readOpenOrder } from '../allocations/open-orders.ts';
import { readSaleMoney } from '../money-back/read-sale-money.ts';
import { standingReturnsOf } from '../money-back/standing-returns.ts';
import { salesService } from '../records/sales-service.ts';
import type { SalesDetail } from '../records/types.ts';
import { QUANTITY_TOLERANCE, type QuoteRequest, remainingSelectedQty } from './quote.ts';
import { evaluateReturnEligibility } from './snapshot.ts';

/** By the id of the sold line, or by "product:<id>" for a return that names none. In the unit that was sold. */
export async function getLocalReturnedQuantities(
  saleId: string,
  { db, excludeReturnId }: { db?: LocalDb; excludeReturnId?: string } = {},
): Promise<Map<string, number>> {
  const returns = await standingReturnsOf(saleId, db);
  const ids = returns.filter((row) => row.id !== excludeReturnId && !isShortRefund(row)).map(({ id }) => id);
  const sql = `SELECT * FROM transaction_items WHERE transaction_id IN ${SQL_LIST} AND deleted_at IS NULL`;
  const returned = new Map<string, number>();
  for (const line of await withLocalDb((db) => db.all<Row<'transaction_items'>>(sql, [listOf(ids)]), db)) {
    const key = firstText(asRecord(line.metadata).originalItemId, line.product_id && `product:${line.product_id}`);
    const quantity = Math.abs(firstNumber(line.quantity) ?? 0);
    if (key && quantity) returned.set(key, roundQuantity((returned.get(key) ?? 0) + quantity));
  }
  return returned;
}

export async function loadReturnableSale(storeId: string, saleId: string, db?: LocalDb) {
  const sale = await salesService.getSaleDetail(storeId, saleId, db);
  if (!sale) return null;
  const returned = await getLocalReturnedQuantities(saleId, { db });
  const items = sale.items.map((item) => {
    const returnedQuantity = returned.get(item.id) ?? returned.get(`product:${item.productId}`) ?? 0;
    // What was packed short never left the shop.
    const supplied = Math.abs(item.fulfilledSelectedQuantity ?? item.selectedQuantity);
    return { ...item, returnedQuantity, returnableQuantity: remainingSelectedQty(supplied, returnedQuantity) };
  });
  return { ...sale, items };
}

export type ReturnableSale = NonNullable<Awaited<ReturnType<typeof loadReturnableSale>>>;

export type ReturnableLine = ReturnableSale['items'][number];

/**
 * A coupon comes off the total, not the lines. Each line bears its share, or the first goods back would fetch more than
 * they cost. Of a coupon for 10, lines of 60 and 40 bear 6 and 4.
 */
function linesAsPaid(sale: ReturnableSale) {
  const { items } = sale;
  const gross = sumBy(items, (item) => item.subtotalCents);
  const coupon = Math.max(0, gross - sale.totalCents);
  if (coupon === 0) return items.map((item) => ({ ...item, discountCents: 0 }));
  const discounts = splitCents(
    coupon,
    items.map((item) => item.subtotalCents),
  );
  const taxes = taxesAsPaid(
    sale.taxCents,
    items.map((item) => item.taxCents),
  );
  return items.map((item, index) => {
    const discountCents = discounts[index] ?? 0;
    return { ...item, discountCents, taxCents: taxes[index] ?? 0, subtotalCents: item.subtotalCents - discountCents };
  });
}

/** All that is paid reads as "paid out", but only money that went through the platform for this sale has a payout there. */
const hasPayout = (sale: SalesDetail, { paid }: SaleMoney): boolean =>
  sale.saleChannel.startsWith('marketplace') ||
  paid.some(({ way, isApart }) => HELD_IN_ESCROW.includes(way) && !isApart);

/** All that a quote needs to know of the sale and its earlier returns. */
export function quoteBasisOf(sale: ReturnableSale, money: MoneyOfSale): QuoteRequest {
  // Its goods come off that debt, also before anything is paid.
  const isCharged = money.isOnAccount && money.owedCents > 0 && !isPaidAtDoor(sale.paymentMethod);
  return {
    sale: {
      ...sale,
      lines: linesAsPaid(sale),
      // A deposit on the account pays an order without a word on the order itself. Before its debt is here, nothing has.
      buyerPaid: sale.buyerPaid || isCharged || (money.owedCents === 0 && money.broughtCents > 0),
      storeFundsStatus: sale.storeFundsState,
      payoutStatus: hasPayout(sale, money) ? sale.payoutStatus : null,
    },
    // What was packed short has come off the line before: its refund, or the debt that it lowered, is part of the whole.
    priorReturnedByLine: Object.fromEntries(
      sale.items.map((item) => [item.id, item.returnedQuantity + item.unavailableSelectedQuantity]),
    ),
    money,
  };
}

/** `refusal`: why none of it may come back. Null for a sale that is not here. */
export async function loadSaleToReturn(storeId: string, saleId: string, db?: LocalDb) {
  const sale = await loadReturnableSale(storeId, saleId, db);
  if (!sale) return null;
  const money = await readSaleMoney(saleId, db);
  const { message } = evaluateReturnEligibility(quoteBasisOf(sale, money).sale);
  // Its own status may come with the return of a colleague, or behind it.
  const isAllBack = sale.items.length > 0 && sale.items.every((item) => item.returnableQuantity === 0);
  return {
    sale,
    money,
    refusal: isAllBack ? 'All items from this order have already been returned.' : message || null,
  };
}

export type SaleToReturn = NonNullable<Awaited<ReturnType<typeof loadSaleToReturn>>>;

export function assertReturnWithinLimits(
  sale: ReturnableSale,
  lines: readonly { itemId?: string | null; returnQuantity: number }[],
): void {
  for (const { id, productName, returnableQuantity } of sale.items) {
    const asked = sumBy(lines, (line) => (line.itemId === id ? line.returnQuantity : 0));
    if (asked > returnableQuantity + QUANTITY_TOLERANCE)
      throw new UserError(`Cannot return ${asked} of ${productName}: only ${returnableQuantity} remaining`);
  }
}

/** What is still asked for at the door goes on saying so, until all of it is back. */
function buyerStatusOf({ items }: ReturnableSale, isOwed: boolean, { isOnAccount }: OpenOrder) {
  if (items.every((item) => item.returnedQuantity === 0)) return isOwed ? 'partially_paid' : 'paid';
  if (items.every((item) => item.returnableQuantity === 0)) return 'refunded';
  return isOwed && !isOnAccount ? 'partially_paid' : 'partially_refunded';
}

/** Nothing is uploaded: the cloud works the same state out from the same returns. */
export function refreshOriginalReturnStatus(saleId: string, db?: LocalDb): Promise<void> {
  const refresh = async (db: LocalDb) => {
    const row = await getRow('sales', saleId, db);
    const sale = row && !isSaleCalledOff(row) && (await loadReturnableSale(row.store_id, saleId, db));
    if (!sale) return;
    const order = await readOpenOrder(saleId, db);
    const isOwed = openCents(order) > 0;
    const [buyer_payment_status, updated_at] = [buyerStatusOf(sale, isOwed, order), nowIso()];
    const isReturned = buyer_payment_status === 'refunded';
    const lifecycle_status = lifecycleOf({ isReturned, isOwed, stage: row.fulfillment_status });
    const isStillAsked = isOwed && !order.isOnAccount;
    const booked = isStillAsked ? undefined : 'completed';
    const payment_status = buyer_payment_status.endsWith('refunded') ? buyer_payment_status : booked;
    await updateRow('sales', saleId, { buyer_payment_status, lifecycle_status, updated_at }, db);
    await updateRow('transactions', saleId, { payment_status, updated_at }, db);
  };
  return withDbTransaction(refresh, { db, reason: 'return-status' });
}
