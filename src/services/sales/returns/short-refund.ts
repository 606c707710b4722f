// The money for goods that were paid for and not packed. It is booked as a return, so that it comes off the takings,
// but no goods come back: it moves no stock, and the order goes on as a paid one.
import { getRow } from '#db/rows.ts';
import type { LocalDb } from '#db/types.ts';
import { codShortSupplyCreditIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { type MoneyBack, moneyBack } from '#lib/trade/money/money-back.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import { UserError } from '#lib/user-error.ts';
import { sumBy } from '#lib/values.ts';
import { readSaleMoney } from '../money-back/read-sale-money.ts';
import { quoteLine } from './quote.ts';
import { type RefundTender, resolveRefundTender } from './refund-tender.ts';
import { returnRow, storeReturn } from './return-items.ts';
import { loadReturnableSale, quoteBasisOf } from './returned-so-far.ts';
import { normalizeSaleSnapshot } from './snapshot.ts';

interface ShortRefund {
  storeId: string;
  saleId: string;
  cashierId: string | null;
  back: MoneyBack;
}

/** What leaves the shop. The rest is booked on the customer's account. */
export const handedBack = (back: MoneyBack): MoneyBack => ({ ...back, owed: 0, store_credit: 0 });

/** Called in the transaction that recorded the missing quantities. Null when another till has booked it already. */
export async function bookShortRefund(db: LocalDb, { back, ...refund }: ShortRefund): Promise<RefundTender | null> {
  const id = shortRefundIdForSale(refund.saleId);
  if (await getRow('transactions', id, db)) return null;
  const sale = await loadReturnableSale(refund.storeId, refund.saleId, db);
  if (!sale) throw new UserError('Sale not found');

  const snapshot = normalizeSaleSnapshot(quoteBasisOf(sale, await readSaleMoney(sale.id, db)).sale);
  const lines = snapshot.lines.flatMap((line, index) => {
    const returnQuantity = sale.items[index]?.unavailableSelectedQuantity ?? 0;
    return returnQuantity > 0 ? [quoteLine(line, returnQuantity, { returnQuantity })] : [];
  });
  const tender = resolveRefundTender({ sale: snapshot, back: handedBack(back) });
  const quote = {
    tender,
    lines,
    back: handedBack(back),
    merchandiseRefundCents: sumBy(lines, (line) => line.refundCents),
    taxCreditCents: sumBy(lines, (line) => line.taxCents),
  };
  const input = { id, cashierId: refund.cashierId, reason: 'Short supply' };
  await storeReturn(db, returnRow(input, sale, quote, { returnedItems: [] }));
  return tender;
}

/**
 * What was paid for missing goods and is not given back yet. `refundedCents` is booked here as a refund, `creditedCents`
 * on the customer's account.
 */
export async function readShortRefund(saleId: string, db?: LocalDb) {
  const [sale, refund, credit] = [
    await getRow('sales', saleId, db),
    await getRow('transactions', shortRefundIdForSale(saleId), db),
    await getRow('credit_transactions', codShortSupplyCreditIdForSale(saleId), db),
  ];
  const refundedCents = Math.abs(refund?.total_cents ?? 0);
  const creditedCents = Math.abs(credit?.amount_cents ?? 0);
  const leftCents = Math.max(0, (sale?.short_supply_goods_cents ?? 0) - refundedCents - creditedCents);
  const back = handedBack(moneyBack(await readSaleMoney(saleId, db), 'shortPick', leftCents));
  return { refundedCents, creditedCents, back };
}
