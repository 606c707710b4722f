// The money for goods that were paid for and not packed. It is booked as a return, so that it comes off the takings,
// but no goods come back: it moves no stock, and the order goes on as a paid one.
import { getRow } from '#db/rows.ts';
import type { LocalDb } from '#db/types.ts';
import { BY_PROVIDER } from '#lib/trade/payment-methods.ts';
import { shortRefundIdForSale } from '#lib/trade/short-supply.ts';
import { sumBy } from '#lib/values.ts';
import { quoteLine } from './quote.ts';
import { type RefundTender, resolveRefundTender } from './refund-tender.ts';
import { returnRow, storeReturn } from './return-items.ts';
import { loadReturnableSale, quoteBasisOf } from './returned-so-far.ts';
import { normalizeSaleSnapshot } from './snapshot.ts';

interface ShortRefund {
  storeId: string;
  saleId: string;
  cashierId: string | null;
  cents: number;
}

/** Called in the transaction that recorded the missing quantities. Null when another till has booked it already. */
export async function bookShortRefund(db: LocalDb, { cents, ...refund }: ShortRefund): Promise<RefundTender | null> {
  const id = shortRefundIdForSale(refund.saleId);
  if (await getRow('transactions', id, db)) return null;
  const sale = await loadReturnableSale(refund.storeId, refund.saleId, db);
  if (!sale) throw new Error('Sale not found');

  const snapshot = normalizeSaleSnapshot(quoteBasisOf(sale).sale);
  const lines = snapshot.lines.flatMap((line, index) => {
    const returnQuantity = sale.items[index]?.unavailableSelectedQuantity ?? 0;
    return returnQuantity > 0 ? [quoteLine(line, returnQuantity, { returnQuantity })] : [];
  });
  // What went through the account has been credited there; the rest was money in the hand.
  const requestedRefundMethod = BY_PROVIDER.includes(sale.paymentMethod) ? 'original' : 'cash';
  const tender = resolveRefundTender({ sale: snapshot, requestedRefundMethod });
  const quote = {
    tender,
    lines,
    totalRefundCents: cents,
    merchandiseRefundCents: sumBy(lines, (line) => line.refundCents),
    taxCreditCents: sumBy(lines, (line) => line.taxCents),
    outstandingReductionCents: 0,
  };
  const input = { id, cashierId: refund.cashierId, reason: 'Short supply' };
  await storeReturn(db, returnRow(input, sale, quote, { returnedItems: [] }));
  return tender;
}
