/*
 * Records the return of sold goods on this device. returnItems loads the sale, checks the request
 * against what may still come back, quotes it and compares the result with any figures already
 * shown. returnRow then turns the quote into a negative transaction with negative lines, and
 * storeReturn writes and queues it. Stock, the customer's account and the sale's status follow.
 * The database steps share one transaction, so later ones read what earlier ones wrote.
 */
import { getRow, insertRow, upsertRows } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { allocateCents } from '#lib/money.ts';
import { newOutletId } from '#lib/outlet-ids.ts';
import { nowIso } from '#lib/time.ts';
import { returnClearedDebtId } from '#lib/trade/money/ledger-ids.ts';
import { RETURNED_GOODS_NOTE } from '#lib/trade/money/ledger-notes.ts';
import { refundsOf } from '#lib/trade/money/refunds.ts';
import { UserError } from '#lib/user-error.ts';
import { isEqual, type JsonRecord, sumBy } from '#lib/values.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { accountHolderId } from '#services/customers/account-holder.ts';
import { recordCreditTransaction } from '#services/customers/ledger/ledger.ts';
import { getIsolationLocationId } from '#services/inventory/locations.ts';
import { OtherMoneyBack } from '../money-back/other-money-back.ts';
import { readSaleMoney } from '../money-back/read-sale-money.ts';
import { lineRow } from '../transactions/sale-rows.ts';
import { assertLinesAreHere, type TransactionWithItems } from '../transactions/stored-sale.ts';
import { queueTransaction } from '../transactions/upload.ts';
import { quoteReturn, type RequestedReturnItem, type ReturnQuote } from './quote.ts';
import { refundsBy } from './refund-tender.ts';
import { moveReturnStock } from './return-stock.ts';
import {
  assertReturnWithinLimits,
  loadReturnableSale,
  quoteBasisOf,
  type ReturnableSale,
  refreshOriginalReturnStatus,
} from './returned-so-far.ts';

export interface NewReturn {
  /**
   * Made by returnRow if absent. It also serves as the upload's idempotency key and as the id of
   * the store credit entry.
   */
  id?: string;
  storeId: string;
  saleId: string;
  cashierId: string | null;
  items: readonly RequestedReturnItem[];
  /** By default the sale's own tender. */
  refundMethod?: string;
  reason: string;
  /** What whoever records it has read about the money. */
  shown?: Pick<ReturnQuote, 'back' | 'owesCents'>;
}

type Refund = Pick<ReturnQuote, 'tender' | 'lines' | 'merchandiseRefundCents' | 'taxCreditCents' | 'back'>;

/** New goods for old ones leave what is owed as it is. */
const clearedCentsOf = ({ tender, back }: Refund) => (tender.method === 'replacement' ? 0 : back.owed);

export function returnRow(
  input: Pick<NewReturn, 'id' | 'cashierId' | 'reason'>,
  sale: ReturnableSale,
  quote: Refund,
  details: JsonRecord,
): TransactionWithItems {
  const [id, now] = [input.id ?? newOutletId(sale.storeId), nowIso()];
  const { tender, lines, merchandiseRefundCents } = quote;
  const refundedBy = refundsBy(tender, quote.back);
  // Counts only what refundsBy lets through: it leaves out `owed`, and everything for a
  // replacement. With 400 in cash and 600 off a debt, the total is 400 and the 600 goes into
  // outstandingReductionCents.
  const totalRefundCents = sumBy(Object.values(refundedBy), (cents) => cents ?? 0);
  const refundMethod = tender.method;
  // The tax credit belongs to all the goods, so it is cut to the share that goes back as money.
  const taxCents = allocateCents(quote.taxCreditCents, totalRefundCents, merchandiseRefundCents);
  const metadata = {
    type: 'return',
    originalTransactionId: sale.id,
    returnedItems: lines.map((line) => ({ ...line, quantity: line.returnQuantity })),
    refundMethod,
    ...(Object.keys(refundedBy).length > 1 && { refundedBy }),
    refundStatus: tender.status,
    escrowPath: tender.escrowPath,
    outstandingReductionCents: clearedCentsOf(quote),
    reason: input.reason,
    ...details,
  };
  // Subtotal and tax add up to the total: a refund of 1000 with 150 tax is stored as -850, -150
  // and -1000. Writing `0 - x` keeps a zero from becoming -0.
  const row: Row<'transactions'> = {
    id,
    store_id: sale.storeId,
    cashier_id: input.cashierId,
    customer_id: sale.customerId,
    visit_id: null,
    partner_id: null,
    price_book_id: null,
    subtotal_cents: taxCents - totalRefundCents,
    tax_cents: 0 - taxCents,
    total_cents: 0 - totalRefundCents,
    total_amount_cents: 0 - totalRefundCents,
    payment_method: refundMethod,
    payment_status: 'completed',
    outcome: null,
    payment_ref: sale.id,
    notes: `Return: ${input.reason}`,
    metadata: JSON.stringify(metadata),
    synced: 0,
    upload_intent: 1,
    version: 1,
    created_at: now,
    updated_at: now,
    deleted_at: null,
  };
  // The negative quantity is how queryReturnLines knows goods that came back. By originalItemId,
  // getLocalReturnedQuantities counts them against the sold line.
  const items = lines.map((line) =>
    lineRow(
      { transactionId: id, createdAt: now, updatedAt: now },
      {
        ...line,
        quantity: -line.returnQuantity,
        baseQuantity: -line.baseQuantity,
        subtotalCents: 0 - line.refundCents,
        taxCents: 0 - line.taxCents,
        metadata: { originalItemId: line.itemId, condition: line.condition, reasonCode: line.reasonCode },
      },
    ),
  );
  return { ...row, items };
}

export async function storeReturn(db: LocalDb, row: TransactionWithItems): Promise<void> {
  await insertRow('transactions', row, db);
  await upsertRows('transaction_items', row.items, db);
  // The key is the return's id, so a repeated upload carries the same one.
  await queueTransaction(db, row, { operation: 'create', idempotencyKey: row.id });
}

/**
 * Writes up to two ledger rows, both negative. Store credit of 300 becomes a `credit` of -300 on
 * the return, and 500 of cleared debt an `adjustment` of -500 on the original sale.
 */
async function creditAccount(db: LocalDb, row: TransactionWithItems, saleId: string, clearedCents: number) {
  const holderId = await accountHolderId(row.customer_id, db);
  const creditCents = refundsOf(row).store_credit ?? 0;
  // Without an account holder there is no ledger to write to. A cash refund just ends here, but
  // store credit would be lost, so it throws and the whole return is rolled back.
  if (!holderId) {
    if (creditCents > 0) throw new UserError('Store credit needs a named customer. Choose another refund.');
    return;
  }
  const entries = [
    { cents: creditCents, id: row.id, transactionId: row.id, notes: `Store credit for return ${row.id}` },
    {
      cents: clearedCents,
      id: returnClearedDebtId(row.id),
      transactionId: saleId,
      cause: 'goods_returned' as const,
      notes: RETURNED_GOODS_NOTE,
    },
  ];
  for (const { cents, ...entry } of entries) {
    const options = { ...entry, recordedBy: row.cashier_id };
    if (cents > 0)
      await recordCreditTransaction(
        holderId,
        row.store_id,
        -cents,
        entry.id === row.id ? 'credit' : 'adjustment',
        options,
        db,
      );
  }
}

/**
 * The return, its stock, its ledger rows and their outbox entries: all or none. It is quoted again in here, since
 * another return may have come in while the dialog was open. The answer is what was recorded.
 */
export function returnItems(input: NewReturn): Promise<ReturnQuote> {
  const record = async (db: LocalDb) => {
    await assertCanMutateOffline(db);
    const sale = await loadReturnableSale(input.storeId, input.saleId, db);
    if (!sale) throw new UserError('Original sale not found');
    assertLinesAreHere(sale.items, sale.metadata);
    assertReturnWithinLimits(sale, input.items);
    const money = await readSaleMoney(sale.id, db);
    const quote = quoteReturn({
      ...quoteBasisOf(sale, money),
      requestedItems: input.items,
      requestedRefundMethod: input.refundMethod,
    });
    if (!quote.ok) throw new UserError(quote.message);
    const { back, owesCents } = quote;
    // Only `back` and `owesCents` are compared. The error carries the new quote, and no row of the
    // return has been written yet.
    if (input.shown && !isEqual([input.shown.back, input.shown.owesCents], [back, owesCents]))
      throw new OtherMoneyBack(quote);

    // The sale's version is read before refreshOriginalReturnStatus updates that row. The depot's
    // id is kept with the return, where shelfFor looks for it first.
    const row = returnRow(input, sale, quote, {
      saleVersion: (await getRow('sales', sale.id, db))?.version,
      isolationLocationId: await getIsolationLocationId(input.storeId, db),
    });
    await storeReturn(db, row);
    await moveReturnStock(db, row, 'record');
    // For a sale that is not on account the ledger gets 0, which creditAccount skips.
    await creditAccount(db, row, sale.id, money.isOnAccount ? clearedCentsOf(quote) : 0);
    // Must come after storeReturn, since the status is worked out from the returns in the
    // database, this one included.
    await refreshOriginalReturnStatus(sale.id, db);
    return quote;
  };
  return withDbTransaction(record, {
    reason: 'return-items',
    label: `returnItems:${input.saleId}`,
  });
}
