// A customer's purchase figures. They are never sent: the cloud counts its own, and those win.
import { getRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { wholeCents } from '#lib/money.ts';
import { nowIso } from '#lib/time.ts';
import { voidReversalIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { recordCreditTransaction } from './ledger.ts';

/** What a sale did to the account, in cents. */
export interface VoidLedgerReversal {
  /** Two tills may void one sale. Its reversals take their ids from it, so that they count once. */
  saleId: string;
  /** Debt that the sale added. Change left on the account is no debt: it belongs in `debtCleared`. */
  newCredit?: number;
  /** What the customer paid above the sale's total. */
  debtCleared?: number;
  /** Store credit that the sale spent. */
  creditApplied?: number;
}

const VOID_REVERSALS = [
  { movement: 'newCredit', sign: -1, notes: 'Void: Revert debit increase' },
  { movement: 'debtCleared', sign: 1, notes: 'Void: Revert debt payment' },
  { movement: 'creditApplied', sign: -1, notes: 'Void: Restore store credit' },
] as const;

export function recordPurchase(customerId: string, amountCents: number, db?: LocalDb): Promise<void> {
  return withDbTransaction(
    async (db) => {
      await db.run(
        `UPDATE customers SET total_purchases_cents = total_purchases_cents + ?1, total_visits = total_visits + 1,
           last_purchase_at = ?2, updated_at = ?2 WHERE id = ?3`,
        [wholeCents(amountCents), nowIso(), customerId],
      );
      requestSync(db);
    },
    { db, changed: ['customers'], reason: 'record-purchase', label: `recordPurchase:${customerId}` },
  );
}

async function takeBack(customerId: string, cents: number, visits: number, db: LocalDb): Promise<void> {
  await db.run(
    `UPDATE customers SET total_purchases_cents = MAX(0, total_purchases_cents - ?),
       total_visits = MAX(0, total_visits - ?), updated_at = ? WHERE id = ?`,
    [wholeCents(cents), visits, nowIso(), customerId],
  );
  requestSync(db);
}

/** For a sale whose void was undone. */
export const countPurchaseAgain = (customerId: string, cents: number, db: LocalDb): Promise<void> =>
  takeBack(customerId, -cents, -1, db);

/** Takes a voided sale out of the figures and, by new ledger rows, off the account. */
export function voidCustomerTransaction(
  customerId: string,
  storeId: string,
  totalCents: number,
  reversal: VoidLedgerReversal,
  db?: LocalDb,
): Promise<void> {
  return withDbTransaction(
    async (db) => {
      await takeBack(customerId, totalCents, 1, db);
      for (const { movement, sign, notes } of VOID_REVERSALS) {
        const cents = wholeCents(reversal[movement]);
        const id = voidReversalIdForSale(reversal.saleId, movement);
        if (cents <= 0 || (await getRow('credit_transactions', id, db))) continue;
        const options = { id, cause: 'sale_voided', notes, voidOf: reversal.saleId } as const;
        await recordCreditTransaction(customerId, storeId, sign * cents, 'adjustment', options, db);
      }
    },
    { db, label: `voidCustomerTransaction:${customerId}` },
  );
}

export function adjustForPartialReturn(customerId: string, refundCents: number, db?: LocalDb): Promise<void> {
  return withDbTransaction((db) => takeBack(customerId, refundCents, 0, db), {
    db,
    label: `adjustForPartialReturn:${customerId}`,
  });
}
