import { insertRow, upsertRows } from '#db/rows.ts';
import { inOneGo, withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { UserError } from '#lib/user-error.ts';
import { firstText } from '#lib/values.ts';
import { getStoreMembershipRole } from '#services/auth/permissions/membership-role.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { enqueueAll } from '#services/outbox/enqueue.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { whenPaymentBegan } from '#state/cart-store.ts';
import { resolveOrderAssigneeOnCreate } from '../order-queue-scope.ts';
import { buildTransactionMetadata } from './metadata.ts';
import { lineRow, salesRow, transactionRow } from './sale-rows.ts';
import { planSaleStock } from './sale-stock.ts';
import type { LocalSaleInput } from './types.ts';
import { transactionEntry } from './upload.ts';

/** A sales rep's sale is their own, also when the checkout names nobody. */
async function resolveSaleCashierOnCreate(db: LocalDb, sale: LocalSaleInput): Promise<string | null> {
  const named = firstText(sale.cashierId);
  const actor = useAuthStore.getState().user?.id;
  if (named || !actor) return named;
  return resolveOrderAssigneeOnCreate(actor, await getStoreMembershipRole(sale.storeId, actor, db), null);
}

type SaleKey = Pick<LocalSaleInput, 'transactionId' | 'storeId' | 'totalCents' | 'paymentMethod'>;

/** Another window has completed the same cart otherwise: by another tender, or without a line that was added here. */
export class SaleIdTakenError extends UserError {
  override message = 'Another sale was recorded in place of this one. Nothing was recorded now.';
}

/** True when this very sale is there already. Another sale under its id is an error, never a silent success. */
async function isSaleRecorded(db: LocalDb, sale: SaleKey): Promise<boolean> {
  const stored = await db.first<{ same: number }>(
    'SELECT store_id = ? AND total_cents = ? AND payment_method = ? AS same FROM transactions WHERE id = ?',
    [sale.storeId, sale.totalCents, sale.paymentMethod, sale.transactionId],
  );
  if (stored && !stored.same) throw new SaleIdTakenError();
  return stored !== null;
}

/** False when this very sale is there already; otherwise this device may write it. */
export async function isYetToRecord(db: LocalDb, sale: SaleKey): Promise<boolean> {
  const allowed = assertCanMutateOffline(db);
  allowed.catch(() => {});
  if (await isSaleRecorded(db, sale)) return false;
  await allowed;
  return true;
}

/** The transaction's row has no columns for these, so they reach the cloud in its metadata. */
const withSnapshots = (sale: LocalSaleInput): LocalSaleInput => ({
  ...sale,
  metadata: {
    ...(sale.discountCents ? { discount_cents: sale.discountCents } : {}),
    ...sale.metadata,
    ...(sale.taxBreakdown && { tax_breakdown: sale.taxBreakdown }),
    ...(sale.agreedPriceApproval && { agreed_price_approval: sale.agreedPriceApproval }),
  },
});

type StockPlan = ReturnType<typeof planSaleStock>;

/**
 * Reads the stock that the sale takes, for `recordNewSale`. Call it together with `isYetToRecord`, whose refusal is named
 * before anything that is wrong with the stock.
 */
export function readStockForSale(db: LocalDb, sale: LocalSaleInput): StockPlan {
  const plan = resolveSaleCashierOnCreate(db, sale).then((cashier_id) => {
    const { transactionId: id, storeId: store_id, updatedAt: updated_at } = sale;
    const goods = { id, store_id, cashier_id, updated_at, metadata: buildTransactionMetadata(sale) };
    return planSaleStock(db, goods, sale.items);
  });
  plan.catch(() => {});
  return plan;
}

/** All rows go in one step: a sale waits for each answer. */
async function writeSale(db: LocalDb, sale: LocalSaleInput, stock: StockPlan): Promise<void> {
  const metadata = buildTransactionMetadata(withSnapshots(sale));
  const stored = { ...transactionRow(sale, metadata), items: sale.items.map((line) => lineRow(sale, line)) };
  const takeStock = sale.skipInventoryDeduction ? null : await stock;
  // Before the movements and ledger rows, so that the cloud knows the sale that they name.
  const upload = [
    transactionEntry(stored, { operation: 'create', idempotencyKey: stored.id, begunAt: whenPaymentBegan() }),
  ];
  await inOneGo(
    insertRow('transactions', stored, db),
    upsertRows('transaction_items', stored.items, db),
    insertRow('sales', salesRow(sale, metadata), db),
    upsertRows(
      'sale_items',
      stored.items.map((line) => ({ ...line, sale_id: stored.id })),
      db,
    ),
    takeStock ? takeStock(upload) : enqueueAll(upload, db),
  );
  requestSync(db);
  await sale.inTransaction?.(db);
}

/** For a transaction that has asked `isYetToRecord` and `readStockForSale`. */
export function recordNewSale(sale: LocalSaleInput, stock: StockPlan, db: LocalDb): Promise<void> {
  return withDbTransaction(
    async (db) => writeSale(db, { ...sale, cashierId: await resolveSaleCashierOnCreate(db, sale) }, stock),
    { db, reason: 'record-sale' },
  );
}

/** The sale, its lines, its stock, its ledger rows and their outbox entries: all or none, and once for each id. */
export function recordLocalSale(sale: LocalSaleInput, db?: LocalDb): Promise<void> {
  return withDbTransaction(
    async (db) => {
      const stock = readStockForSale(db, sale);
      if (await isYetToRecord(db, sale)) await recordNewSale(sale, stock, db);
    },
    { db, label: `recordLocalSale:${sale.transactionId}` },
  );
}
