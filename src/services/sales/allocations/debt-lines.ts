// What a customer's Due is owed for: unpaid sales, money that waits on a cheque, and an earlier balance.
import { withLocalDb } from '#db/connection.ts';
import { getRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { nonNegativeCents, wholeCents } from '#lib/money.ts';
import { parseTimeMs } from '#lib/time.ts';
import { CANCELLED, isSaleCalledOff } from '#lib/trade/called-off.ts';
import { PAID_LATER } from '#lib/trade/payment-methods.ts';
import { firstText, sumBy } from '#lib/values.ts';
import { customerDueCents } from '#services/customers/collecting/collect-rules.ts';
import { type AllocationLine, buildOldestFirstAllocationLines, EARLIER_BALANCE_LINE_ID } from './lines.ts';
import {
  centsWithStatus,
  chequeCentsOtherThan,
  creditSpentAtTillCents,
  isBookingDebit,
  linkedLedgerBalanceCentsFromRows,
  linkedLedgerOf,
  readSaleAccounts,
  type SaleAccount,
} from './linked-ledger.ts';
import { bookingDebtCents, ticketOf } from './open-amounts.ts';
import { countsAsPaid } from './paid-state.ts';
import { followUpDueCents } from './ticket-due.ts';

export const EARLIER_BALANCE_LINE_LABEL = 'Earlier balance (not on an order)';
export const AWAITING_CHEQUE_LINE_LABEL = 'Waiting on cheque';

const CANCELLED_LABEL = 'Cancelled order, comes off with the next sync';

export interface DebtLine {
  saleId: string;
  orderNumber: string | null;
  createdAt: string | null;
  totalCents: number;
  paidCents: number;
  remainingCents: number;
  paymentMethod: string | null;
  kind: 'order' | 'awaiting_cheque' | 'earlier_balance';
  lineKey: string;
  pickable: boolean;
  /** The part of an order that earlier payments without a share have paid. */
  coveredCents: number;
  breakdown?: { label: string; cents: number }[];
}

export interface CustomerDebtLines {
  dueCents: number;
  lines: DebtLine[];
  pickable: DebtLine[];
  awaitingCents: number;
  coveredByEarlierPaymentsCents: number;
}

interface OpenAmounts {
  pickableCents: number;
  awaitingCents: number;
}

export interface DueCoverEntry extends OpenAmounts {
  id: string;
  coveredCents: number;
}

interface DebtLineOptions {
  /** Keeps covered sales on the list, for store credit to settle them. */
  includeCoveredForCredit?: boolean;
}

type Sale = Row<'sales'> & { payment_ref: string | null };

const WAITING = { kind: 'awaiting_cheque', pickable: false, coveredCents: 0 } as const;

const openCents = (entry: OpenAmounts): number =>
  nonNegativeCents(entry.pickableCents) + nonNegativeCents(entry.awaitingCents);

/** Trims the first entries until all together are no more than the Due. 30 and 40 with a Due of 50 become 10 and 40. */
export function applyCustomerDueCover<T extends OpenAmounts & { id: string }>(
  entries: readonly T[],
  dueCents: number,
): (T & DueCoverEntry)[] {
  let excess = Math.max(0, sumBy(entries, openCents) - nonNegativeCents(dueCents));
  return entries.map((entry) => {
    const coveredCents = Math.min(excess, openCents(entry));
    excess -= coveredCents;
    const awaitingCents = Math.max(0, nonNegativeCents(entry.awaitingCents) - coveredCents);
    return { ...entry, coveredCents, awaitingCents, pickableCents: openCents(entry) - coveredCents - awaitingCents };
  });
}

function openAmountsOf(sale: Sale, account: SaleAccount): OpenAmounts {
  const ledger = linkedLedgerOf(account);
  const isCod = sale.payment_method === 'cod';
  if (PAID_LATER.includes(sale.payment_method)) {
    const due = countsAsPaid(sale) ? 0 : followUpDueCents(ticketOf(sale), ledger);
    if (!isCod) {
      // Or the next payment would go to the sale that a cheque is about to pay, and the cloud would refuse it.
      const awaitingCents = Math.min(due, centsWithStatus(account.shares, 'pending'));
      return { pickableCents: due - awaitingCents, awaitingCents };
    }
    const open = (includePending: boolean) => Math.min(due, bookingDebtCents(sale, account, includePending) ?? 0);
    return { pickableCents: open(true), awaitingCents: open(false) - open(true) };
  }
  const booked = ledger.rows.some(isBookingDebit) ? ledger.balanceCents - creditSpentAtTillCents(ledger.rows) : 0;
  const open = Math.max(0, booked - ledger.allocatedOutsideLedgerCents);
  const promised = chequeCentsOtherThan(ledger.rows, 'cleared', 'bounced') + centsWithStatus(account.shares, 'pending');
  return { pickableCents: Math.max(0, open - promised), awaitingCents: Math.min(open, promised) };
}

function linesOfSale({ sale, pickableCents, awaitingCents, coveredCents }: DueCoverEntry & { sale: Sale }): DebtLine[] {
  const totalCents = wholeCents(sale.total_cents);
  const owing = (remainingCents: number) => ({
    saleId: sale.id,
    orderNumber: firstText(sale.payment_ref),
    createdAt: sale.created_at,
    paymentMethod: sale.payment_method,
    totalCents,
    paidCents: Math.max(0, totalCents - remainingCents),
    remainingCents,
  });
  return [
    { ...owing(pickableCents), kind: 'order', lineKey: `sale:${sale.id}`, pickable: true, coveredCents },
    { ...owing(awaitingCents), ...WAITING, lineKey: `awaiting:${sale.id}` },
  ];
}

function breakdownLabel({ notes, store_id }: Row<'credit_transactions'>, storeId: string): string {
  if (/^\s*compensate rejected return/i.test(notes ?? '')) return 'Return reversed';
  if (store_id !== storeId) return 'Other outlet';
  return /opening/i.test(notes ?? '') ? 'Opening balance' : 'Adjustment';
}

/** The cloud gives back what a cancelled order was charged. Until it has heard, that debt is still in the Due. */
const isCancelledUnheard = (sale: Sale): boolean => sale.synced === 0 && CANCELLED.includes(sale.lifecycle_status);

const chargedCents = ({ rows }: SaleAccount): number =>
  Math.max(0, linkedLedgerBalanceCentsFromRows(rows) - creditSpentAtTillCents(rows));

async function earlierBalanceLines(
  storeId: string,
  customerId: string,
  cents: number,
  cancelledCents: number,
  db: LocalDb,
) {
  const rows = await db.all<Row<'credit_transactions'>>(
    `SELECT * FROM credit_transactions entry WHERE customer_id = ?2 AND deleted_at IS NULL AND NOT EXISTS
       (SELECT 1 FROM sales WHERE id = entry.transaction_id AND store_id = ?1 AND customer_id = ?2)
     ORDER BY created_at`,
    [storeId, customerId],
  );
  const charges = rows.filter((row) => row.amount_cents > 0);
  const breakdown = [...Map.groupBy(charges, (row) => breakdownLabel(row, storeId))].map(([label, rows]) => ({
    label,
    cents: sumBy(rows, (row) => row.amount_cents),
  }));
  if (cancelledCents > 0) breakdown.push({ label: CANCELLED_LABEL, cents: Math.min(cents, cancelledCents) });
  const rest = cents - sumBy(breakdown, (part) => part.cents);
  if (rest !== 0) breakdown.push({ label: rest < 0 ? 'Less earlier payments' : 'From before tracking', cents: rest });

  const shares = await attempt('[customerService] Pending balance allocations could not be read:', () =>
    db.all<Row<'payment_balance_allocations'>>(
      'SELECT * FROM payment_balance_allocations WHERE store_id = ? AND customer_id = ? AND deleted_at IS NULL',
      [storeId, customerId],
    ),
  );
  const waiting = Math.min(cents, centsWithStatus(shares ?? [], 'pending'));
  const line = {
    saleId: EARLIER_BALANCE_LINE_ID,
    orderNumber: null,
    createdAt: rows[0]?.created_at ?? null,
    paymentMethod: null,
    totalCents: cents,
    coveredCents: 0,
  };
  const open = { paidCents: waiting, remainingCents: cents - waiting, breakdown };
  return [
    { ...line, ...open, kind: 'earlier_balance', lineKey: 'balance', pickable: true },
    { ...line, ...WAITING, lineKey: 'awaiting:balance', paidCents: 0, remainingCents: waiting },
  ] satisfies DebtLine[];
}

/**
 * Oldest first. Without `includeCoveredForCredit` the lines add up to exactly the Due. With a Due of 25 and 20 open on
 * sales, the earlier balance is 5.
 */
export function listCustomerDebtLines(
  storeId: string,
  customerId: string,
  options: DebtLineOptions = {},
  db?: LocalDb,
): Promise<CustomerDebtLines> {
  return withLocalDb(async (db) => {
    const dueCents = customerDueCents((await getRow('customers', customerId, db))?.credit_balance_cents);
    const sales = await db.all<Sale>(
      `SELECT s.*, t.payment_ref FROM sales s LEFT JOIN transactions t ON t.id = s.id
       WHERE s.customer_id = ? AND s.store_id = ? AND s.deleted_at IS NULL
         AND (lower(s.buyer_payment_status) <> 'paid' OR s.id IN (SELECT transaction_id FROM credit_transactions
           WHERE customer_id = s.customer_id))
       ORDER BY s.created_at, s.rowid`,
      [customerId, storeId],
    );
    const standing = sales.filter((sale) => !isSaleCalledOff(sale));
    const accountOf = await readSaleAccounts(
      sales.map(({ id }) => id),
      db,
    );
    const open = standing.map((sale) => {
      const amounts = openAmountsOf(sale, accountOf(sale.id));
      // Store credit may pay what is covered, but not what a cheque is to pay: the cloud would refuse it.
      return { id: sale.id, sale, ...amounts, forCreditCents: amounts.pickableCents };
    });
    const entries = applyCustomerDueCover(open, dueCents).map((entry) => ({
      ...entry,
      pickableCents: options.includeCoveredForCredit ? entry.forCreditCents : entry.pickableCents,
    }));
    const earlier = dueCents - sumBy(entries, openCents);
    const cancelledCents = sumBy(sales.filter(isCancelledUnheard), ({ id }) => chargedCents(accountOf(id)));
    const timeOf = (line: DebtLine) => parseTimeMs(line.createdAt) ?? Number.MIN_SAFE_INTEGER;
    const lines = [
      ...(earlier > 0 ? await earlierBalanceLines(storeId, customerId, earlier, cancelledCents, db) : []),
      ...entries.flatMap(linesOfSale),
    ]
      .filter((line) => line.remainingCents > 0)
      .sort((a, b) => timeOf(a) - timeOf(b));
    return {
      dueCents,
      lines,
      pickable: lines.filter((line) => line.pickable),
      awaitingCents: sumBy(lines, (line) => (line.pickable ? 0 : line.remainingCents)),
      coveredByEarlierPaymentsCents: sumBy(entries, (entry) => entry.coveredCents),
    };
  }, db);
}

export async function listUnpaidCustomerOrders(
  storeId: string,
  customerId: string,
  options: DebtLineOptions & { includeWaiting?: boolean } = {},
  db?: LocalDb,
): Promise<DebtLine[]> {
  const { lines, pickable } = await listCustomerDebtLines(storeId, customerId, options, db);
  return options.includeWaiting ? lines : pickable;
}

export const resolveDefaultAllocationLines = async (
  storeId: string,
  customerId: string,
  amountCents: number,
  options: { prioritizeSaleId?: string | null } = {},
  db?: LocalDb,
): Promise<AllocationLine[]> =>
  buildOldestFirstAllocationLines(await listUnpaidCustomerOrders(storeId, customerId, {}, db), amountCents, options);
