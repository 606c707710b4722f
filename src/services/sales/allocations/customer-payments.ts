// A customer pays into their account, or lets store credit settle unpaid sales.

import { getRow, insertRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { newOutletId } from '#lib/outlet-ids.ts';
import { nowIso } from '#lib/time.ts';
import { readBalance } from '#lib/trade/money/account-balance.ts';
import type { LedgerCause } from '#lib/trade/money/ledger-cause.ts';
import { addedToCreditNote, paymentIdempotencyNote } from '#lib/trade/money/ledger-notes.ts';
import { hasComeIn } from '#lib/trade/money/ledger-rows.ts';
import { CLEARS_LATER, type PaymentMethodId } from '#lib/trade/money/payment-methods.ts';
import { UserError } from '#lib/user-error.ts';
import { firstText } from '#lib/values.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { visitOfMoney } from '#services/customers/active-visit.ts';
import type { ChequeDetails } from '#services/customers/cheques/details.ts';
import type { CollectType } from '#services/customers/collecting/collect-rules.ts';
import {
  balanceAfterMoneyPayment,
  validatePaymentAgainstCustomerDue,
} from '#services/customers/collecting/payment-rules.ts';
import { requireCustomer } from '#services/customers/customer-list.ts';
import { recordCreditTransaction } from '#services/customers/ledger/ledger.ts';
import type { CreditTransaction } from '#services/customers/types.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { listUnpaidCustomerOrders } from './debt-lines.ts';
import { type AllocationLine, isEarlierBalanceLineId, payingLines, withRestOnOldest } from './lines.ts';
import { refreshSalePaidStateForAllocations } from './paid-state.ts';
import { insertPaymentAllocationRowsInTxn, SHARE_TABLES } from './shares.ts';

/**
 * Whose account the money or credit goes to, at which outlet, and who took it. A payment and a
 * settlement share these fields, so a settlement can be spread straight into the payment's input.
 */
interface Payer {
  customerId: string;
  storeId: string;
  recordedBy?: string | null;
  /** By default the one that the taker has open with the customer, or on which they had booked the order. */
  visitId?: string | null;
  bookedOn?: string | null;
}

interface Money {
  /** Above 0. */
  amountCents: number;
  type: CollectType;
  chequeDetails?: ChequeDetails | null;
}

/**
 * What one payment needs. The object is handed on whole to the ledger, with the visit filled in,
 * so a field added here reaches recordCreditTransaction too.
 */
export interface CustomerPaymentInput extends Payer, Money {
  tender?: PaymentMethodId;
  cause?: LedgerCause | null;
  /**
   * Ties the payment to one save of the form: payOnce looks for this key in request_key before it
   * records anything.
   */
  requestKey?: string;
  notes?: string | null;
  allocationLines?: readonly AllocationLine[];
  /**
   * Leaves the sales' paid state as it is, even for money that has come in. A caller that sets it
   * has to see to that state itself.
   */
  skipPaidRefresh?: boolean;
}

export interface CustomerSettlementInput extends Payer {
  /** One for each opening of the form. Saving again with it writes only what is still missing. */
  idempotencyKey: string;
  userNotes?: string | null;
  creditLines?: readonly AllocationLine[];
  money?: (Money & Pick<CustomerPaymentInput, 'tender'> & { lines?: readonly AllocationLine[] }) | null;
}

const saleIdsOf = (lines: readonly AllocationLine[]) => lines.map((line) => line.saleId);

/** The ledger row, the balance, the shares and the sales' paid state change as one. The caller validates the lines. */
export function recordCustomerPaymentWithAllocations(
  input: CustomerPaymentInput,
  db?: LocalDb,
): Promise<CreditTransaction> {
  const { customerId, storeId, amountCents, type, recordedBy } = input;
  const write = async (db: LocalDb) => {
    await assertCanMutateOffline(db);
    // The debts are read inside the transaction, together with the balance below, so that the
    // lines are spread over what is open at the moment of writing.
    const debts = await listUnpaidCustomerOrders(storeId, customerId, {}, db);
    const lines = withRestOnOldest(payingLines(input.allocationLines), debts, amountCents);
    const { dueCents } = readBalance((await requireCustomer(customerId, db)).credit_balance_cents);
    const check = validatePaymentAgainstCustomerDue({ dueCents, amountCents, type });
    // Nothing has been written at this point, and the throw ends the transaction.
    if (!check.ok) throw new UserError(check.message);

    // A null visitId counts as not given, and the visit is then looked up from the payer's fields.
    const visitId = input.visitId ?? (await visitOfMoney(input, db));
    const paid = { ...input, visitId };
    // What a customer owes is a positive balance, so a payment is written as a negative amount:
    // 5000 received becomes -5000. Fractions of a cent are rounded off first.
    const entry = await recordCreditTransaction(customerId, storeId, -Math.round(amountCents), type, paid, db);
    // The shares point to the ledger row and carry its time, so that row has to be written before
    // them.
    const payment = { creditTransactionId: entry.id, paymentType: type, createdAt: entry.created_at };
    await insertPaymentAllocationRowsInTxn(db, { storeId, customerId, recordedBy, lines, ...payment });
    // Money that is still to clear leaves the sales unpaid. Their shares are stored all the same,
    // for the time when it does come in.
    if (hasComeIn(entry) && !input.skipPaidRefresh) {
      await refreshSalePaidStateForAllocations(storeId, saleIdsOf(lines), db);
    }
    return entry;
  };
  return withDbTransaction(write, {
    db,
    changed: ['customers', 'credit_transactions', ...SHARE_TABLES],
    reason: 'payment-with-allocations',
  });
}

/** No ledger row: these sales came off the customer's credit when they were charged to the account. */
function settleFromCredit(payer: Payer, key: string, lines: AllocationLine[], db?: LocalDb): Promise<void> {
  const write = async (db: LocalDb) => {
    await assertCanMutateOffline(db);
    // The rows of one save share a single time.
    const now = nowIso();
    for (const { saleId, amountCents } of lines) {
      const sql =
        'SELECT 1 FROM use_credit_allocations WHERE idempotency_key = ? AND sale_id = ? AND deleted_at IS NULL';
      // The key and the sale together mark what is done. If a first save settled sale A and a
      // second one with the same key brings A and B, B is added and A keeps the amount it had.
      if (await db.first(sql, [key, saleId])) continue;
      const row = {
        id: newOutletId(payer.storeId),
        store_id: payer.storeId,
        customer_id: payer.customerId,
        sale_id: saleId,
        amount_cents: amountCents,
        idempotency_key: key,
        status: 'applied',
        recorded_by: payer.recordedBy ?? null,
        created_at: now,
        updated_at: now,
        deleted_at: null,
        version: 1,
      };
      await insertRow('use_credit_allocations', row, db);
      // The cloud's copy is queued in the transaction that inserts the row, so neither exists
      // without the other. It is the row itself plus a tenant_id, which holds the store id.
      const payload = { ...row, tenant_id: payer.storeId };
      await enqueue({ entityType: 'use_credit_allocations', entityId: row.id, operation: 'create', payload }, db);
    }
    // Sales that were skipped above are refreshed too, so saving again also brings their paid
    // state up to date.
    await refreshSalePaidStateForAllocations(payer.storeId, saleIdsOf(lines), db);
    requestSync(db);
  };
  return withDbTransaction(write, {
    db,
    changed: ['use_credit_allocations', 'sales', 'transactions'],
    reason: 'use-credit-allocations',
  });
}

/** The lookup shares the payment's transaction, or two quick saves would both find nothing. */
function payOnce(
  input: CustomerSettlementInput,
  key: string,
  { lines, ...money }: NonNullable<CustomerSettlementInput['money']>,
  db?: LocalDb,
): Promise<CreditTransaction> {
  const write = async (db: LocalDb) => {
    const recorded = await db.first<CreditTransaction>(
      'SELECT * FROM credit_transactions WHERE customer_id = ? AND request_key = ?',
      [input.customerId, key],
    );
    // The key alone decides: a second save gets the first entry back, even if its amount or lines
    // differ.
    if (recorded) return recorded;

    const allocationLines = payingLines(lines);
    const moneyMovesBalance = !CLEARS_LATER.includes(money.type);
    const balanceCents = (await getRow('customers', input.customerId, db))?.credit_balance_cents ?? 0;
    const after = balanceAfterMoneyPayment({ balanceCents, moneyCents: money.amountCents, moneyMovesBalance });
    // Money is a deposit when it was put on no line, moves the balance now and takes it below
    // zero. With 2000 owed, 5000 in cash without lines leaves the customer 3000 in credit, and
    // gets the cause added_to_credit. A method that clears later does not count as a deposit,
    // since it does not move the balance yet.
    const isDeposit = allocationLines.length === 0 && moneyMovesBalance && after < 0;
    const notes = (isDeposit ? addedToCreditNote : paymentIdempotencyNote)(key, input.userNotes);
    const facts = { requestKey: key, cause: isDeposit ? ('added_to_credit' as const) : null };
    // The order of the spreads matters: the key and the cause come after the form's own fields and
    // win over them. Passing db on keeps the payment in the transaction that did the lookup.
    return recordCustomerPaymentWithAllocations({ ...input, ...money, ...facts, notes, allocationLines }, db);
  };
  return withDbTransaction(write, { db, label: `recordCustomerSettlement:${input.customerId}` });
}

/**
 * Store credit goes first and the money second, in two separate calls. If the money is refused
 * after the credit was saved, the same key can be sent again: the settled sales are skipped and
 * the payment gets another try. The payment reads the unpaid sales after the credit has been put
 * on them.
 */
export async function recordCustomerSettlement(
  input: CustomerSettlementInput,
  db?: LocalDb,
): Promise<{ creditTx: null; moneyTx: CreditTransaction | null }> {
  const key = firstText(input.idempotencyKey);
  if (!key) throw new UserError('Payment could not be saved. Try again.');
  // An earlier balance is not a sale, and a row of use_credit_allocations needs one, so store
  // credit cannot be put on that line.
  const creditLines = payingLines(input.creditLines).filter((line) => !isEarlierBalanceLineId(line.saleId));
  // An amount of 0 or less is treated as no money at all, which leaves a settlement from credit
  // alone.
  const money = input.money && input.money.amountCents > 0 ? input.money : null;
  if (creditLines.length === 0 && !money) throw new UserError('Nothing to record.');

  if (creditLines.length > 0) await settleFromCredit(input, key, creditLines, db);
  // Settling from credit writes no ledger row, so creditTx is null whatever was settled. moneyTx
  // is null when no money was given.
  return { creditTx: null, moneyTx: money && (await payOnce(input, key, money, db)) };
}
