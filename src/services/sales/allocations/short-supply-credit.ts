// The ledger row that takes the undelivered part of a cash-on-delivery order off the customer's debt.
import { getRow, insertRow, updateRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { codShortSupplyCreditIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { COD_SHORT_SUPPLY_NOTE } from '#lib/trade/money/ledger-notes.ts';
import { isDebit } from '#lib/trade/money/ledger-rows.ts';
import { CANCELLED } from '#lib/trade/orders/called-off.ts';
import { shortSupplyCredit } from '#lib/trade/orders/open-orders.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { moveBalance } from '#services/customers/ledger/ledger.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { readSaleAccount, type SaleAccount } from './linked-ledger.ts';

/**
 * `unbookedCents` is what the credit has still to grow by; below 0 when the short supply has shrunk. 25 credited and 40
 * missing by now: 15.
 */
function planShortSupply(sale: Row<'sales'> | null, { rows }: SaleAccount) {
  if (!sale?.customer_id || sale.payment_method !== 'cod' || CANCELLED.includes(sale.lifecycle_status)) return null;
  // Without a debit the order was never put on the customer's debt, so there is nothing to take
  // off.
  if (!rows.some(isDebit)) return null;
  const { targetCents, unbookedCents, isBooked } = shortSupplyCredit(sale, rows);
  const { customer_id, store_id } = sale;
  // The id follows from the sale, so an order has one such row, which is rewritten as the short
  // supply changes.
  const id = codShortSupplyCreditIdForSale(sale.id);
  // Credits are stored below zero. Subtracting from 0 gives a plain 0 for a target of 0, where a
  // minus sign would give -0.
  return { entry: { id, customer_id, store_id, amount_cents: 0 - targetCents }, exists: isBooked, unbookedCents };
}

const readPlan = async (saleId: string, db?: LocalDb) =>
  planShortSupply(await getRow('sales', saleId, db), await readSaleAccount(saleId, db));

/** Returns the cents by which the credit moved. */
export async function reconcileCodShortSupplyCredit(saleId: string, db?: LocalDb): Promise<number> {
  // A first look outside the write, so that an order with no plan or nothing to move needs neither
  // the offline check nor a transaction.
  if (!(await readPlan(saleId, db))?.unbookedCents) return 0;
  const write = async (db: LocalDb) => {
    await assertCanMutateOffline(db);
    // Read again inside the transaction, as the ledger may have moved since the first look; going
    // by the old plan could book the same cents twice.
    const plan = await readPlan(saleId, db);
    if (!plan?.unbookedCents) return 0;
    const now = nowIso();
    const entry = {
      ...plan.entry,
      transaction_id: saleId,
      type: 'adjustment',
      cause: null,
      notes: COD_SHORT_SUPPLY_NOTE,
      created_at: now,
      updated_at: now,
    };
    // An update touches only the amount and the time, so the local row keeps its `created_at` and
    // notes.
    const changes = { amount_cents: entry.amount_cents, updated_at: now };
    if (plan.exists) await updateRow('credit_transactions', entry.id, changes, db);
    else await insertRow('credit_transactions', entry, db);
    // The row holds the whole credit, but the balance moves only by the difference. With 25 booked
    // and 40 missing, the row becomes -40 and the balance falls by 15; if only 10 are missing, it
    // rises by 15.
    await moveBalance(entry.customer_id, -plan.unbookedCents, now, db);
    const operation = plan.exists ? 'update' : 'create';
    // Queued in the same transaction as the row and the balance, so an upload cannot stand for a
    // credit that was rolled back.
    await enqueue({ entityType: 'credit_transactions', entityId: entry.id, operation, payload: entry }, db);
    requestSync(db);
    return plan.unbookedCents;
  };
  return withDbTransaction(write, {
    db,
    changed: ['customers', 'credit_transactions'],
    reason: 'credit-transaction',
    label: `reconcileCodShortSupplyCredit:${saleId}`,
  });
}
