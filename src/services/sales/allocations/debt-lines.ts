// What a customer's Due is owed for: unpaid sales, money that waits on a cheque, and an earlier balance.
import { withLocalDb } from '#db/connection.ts';
import { getRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { wholeCents } from '#lib/money.ts';
import { parseTimeMs } from '#lib/time.ts';
import { readBalance } from '#lib/trade/money/account-balance.ts';
import { isCausedBy } from '#lib/trade/money/ledger-cause.ts';
import { creditSpentAtTillCents, linkedLedgerBalanceCentsFromRows } from '#lib/trade/money/ledger-rows.ts';
import { WAITED_FOR } from '#lib/trade/money/payment-methods.ts';
import { CANCELLED } from '#lib/trade/orders/called-off.ts';
import { centsWithStatus, openCents } from '#lib/trade/orders/open-orders.ts';
import { shortSupplyCents } from '#lib/trade/orders/short-supply.ts';
import { firstText, sumBy } from '#lib/values.ts';
import { type AllocationLine, buildOldestFirstAllocationLines, EARLIER_BALANCE_LINE_ID } from './lines.ts';
import { readSaleAccounts } from './linked-ledger.ts';
import { type OpenSale, readOpenSales } from './open-orders.ts';

export const EARLIER_BALANCE_LINE_LABEL = 'Earlier balance (not on an order)';
export const AWAITING_CHEQUE_LINE_LABEL = `Waiting on ${WAITED_FOR}`;

/**
 * Shown in the breakdown of the earlier balance, for the part that cancelledUnheardCents finds.
 */
const CANCELLED_LABEL = 'Cancelled order, comes off with the next sync';

/**
 * One amount that a customer owes for one reason. A sale that is partly waiting on a cheque gives
 * two lines with the same saleId, so lists have to tell lines apart by lineKey.
 */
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
  /**
   * False for money that waits on a cheque: a second payment must not be put on what the cheque is
   * to pay.
   */
  pickable: boolean;
  /** The part of an order that earlier payments without a share have paid. */
  coveredCents: number;
  /**
   * What an earlier balance is made of. The parts add up to the line's totalCents.
   */
  breakdown?: { label: string; cents: number }[];
}

export interface CustomerDebtLines {
  dueCents: number;
  lines: DebtLine[];
  pickable: DebtLine[];
  awaitingCents: number;
  coveredByEarlierPaymentsCents: number;
}

interface DebtLineOptions {
  /** Keeps covered sales on the list, for store credit to settle them. */
  includeCoveredForCredit?: boolean;
}

/**
 * Spread last into a line, so that it replaces a coveredCents set before it.
 */
const WAITING = { kind: 'awaiting_cheque', pickable: false, coveredCents: 0 } as const;

/** Nobody pays for goods that were missing or came back. */
function keptCents({ sale, account }: OpenSale): number {
  // Rows for returned goods are negative, and a refused return adds its amount back, which is why
  // the sum is added. A sale of 10000 with goods for 2000 returned keeps 8000, and 10000 again
  // once the return is refused.
  const returned = sumBy(account.rows, (row) =>
    isCausedBy(row, 'goods_returned', 'return_refused') ? row.amount_cents : 0,
  );
  return Math.max(0, wholeCents(sale.total_cents) - shortSupplyCents(sale) + returned);
}

/**
 * Gives two lines for a sale, even when one of them is 0. The caller drops the empty ones. Of
 * 10000 with 6000 open and 1000 waiting on a cheque, both lines show 3000 as paid.
 */
function linesOfSale(order: OpenSale): DebtLine[] {
  const { sale, pickableCents, awaitingCents, coveredCents } = order;
  const totalCents = keptCents(order);
  const owing = (remainingCents: number) => ({
    saleId: sale.id,
    orderNumber: firstText(sale.payment_ref),
    createdAt: sale.created_at,
    paymentMethod: sale.payment_method,
    totalCents,
    // What is to clear is owed until it has.
    paidCents: Math.max(0, totalCents - pickableCents - awaitingCents),
    remainingCents,
  });
  return [
    { ...owing(pickableCents), kind: 'order', lineKey: `sale:${sale.id}`, pickable: true, coveredCents },
    { ...owing(awaitingCents), ...WAITING, lineKey: `awaiting:${sale.id}` },
  ];
}

/**
 * The order of the checks decides: a reversed return is named as such even when it was booked at
 * another outlet, while an opening balance from elsewhere reads "Other outlet".
 */
function breakdownLabel(row: Row<'credit_transactions'>, storeId: string): string {
  if (isCausedBy(row, 'return_refused')) return 'Return reversed';
  if (row.store_id !== storeId) return 'Other outlet';
  return isCausedBy(row, 'opening_balance') ? 'Opening balance' : 'Adjustment';
}

/** The cloud gives back what a cancelled order was charged. Until it has heard, that debt is still in the Due. */
async function cancelledUnheardCents(storeId: string, customerId: string, db: LocalDb): Promise<number> {
  // The plus before customer_id changes no result. It keeps SQLite from using an index on that
  // column, so the search goes by the other conditions. Sales with synced = 0 are the ones the
  // cloud has yet to hear of.
  const sql = `SELECT id FROM sales WHERE +customer_id = ? AND store_id = ? AND synced = 0 AND deleted_at IS NULL
    AND ${CANCELLED.sql('lifecycle_status')}`;
  const ids = (await db.all<{ id: string }>(sql, [customerId, storeId])).map(({ id }) => id);
  const accountOf = await readSaleAccounts(ids, db);
  return sumBy(ids, (id) => {
    const { rows } = accountOf(id);
    // Credit that was spent at the till is taken off. The floor of 0 is set per sale, so that one
    // sale with money to spare does not hide what another was charged.
    return Math.max(0, linkedLedgerBalanceCentsFromRows(rows) - creditSpentAtTillCents(rows));
  });
}

async function earlierBalanceLines(
  storeId: string,
  customerId: string,
  cents: number,
  cancelledCents: number,
  db: LocalDb,
) {
  // Ledger rows that belong to no sale of this customer at this outlet. The outlet is tested on
  // the sale and not on the row, so charges from other outlets come along and get their own label.
  const rows = await db.all<Row<'credit_transactions'>>(
    `SELECT * FROM credit_transactions entry WHERE customer_id = ?2 AND deleted_at IS NULL AND NOT EXISTS
       (SELECT 1 FROM sales WHERE id = entry.transaction_id AND store_id = ?1 AND customer_id = ?2)
     ORDER BY created_at`,
    [storeId, customerId],
  );
  // Payments are left out here and show up as the difference below.
  const charges = rows.filter((row) => row.amount_cents > 0);
  const breakdown = [...Map.groupBy(charges, (row) => breakdownLabel(row, storeId))].map(([label, rows]) => ({
    label,
    cents: sumBy(rows, (row) => row.amount_cents),
  }));
  // Capped, since the earlier balance may be smaller than what the cancelled orders were charged.
  if (cancelledCents > 0) breakdown.push({ label: CANCELLED_LABEL, cents: Math.min(cents, cancelledCents) });
  // Makes the parts add up. For a balance of 500, charges of 800 leave -300, "Less earlier
  // payments", and charges of 300 leave 200, "From before tracking".
  const rest = cents - sumBy(breakdown, (part) => part.cents);
  if (rest !== 0) breakdown.push({ label: rest < 0 ? 'Less earlier payments' : 'From before tracking', cents: rest });

  const shares = await attempt('[customerService] Pending balance allocations could not be read:', () =>
    db.all<Row<'payment_balance_allocations'>>(
      'SELECT * FROM payment_balance_allocations WHERE store_id = ? AND customer_id = ? AND deleted_at IS NULL',
      [storeId, customerId],
    ),
  );
  // Capped so that the open part cannot fall below 0. Of 500 with 200 pending, 300 can be paid and
  // 200 waits. If the shares could not be read, nothing counts as waiting and the debt is still
  // listed.
  const waiting = Math.min(cents, centsWithStatus(shares ?? [], 'pending'));
  const line = {
    saleId: EARLIER_BALANCE_LINE_ID,
    orderNumber: null,
    // Not that of a payment: nothing has been owed since then.
    createdAt: charges[0]?.created_at ?? null,
    paymentMethod: null,
    totalCents: cents,
    coveredCents: 0,
  };
  const open = { paidCents: 0, remainingCents: cents - waiting, breakdown };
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
    const { dueCents } = readBalance((await getRow('customers', customerId, db))?.credit_balance_cents);
    // What is owed for another outlet's sales is not among these orders, but it is in the Due, so
    // it ends up in the earlier balance.
    const orders = (await readOpenSales([customerId], db)).filter(
      ({ sale, isOnAccount }) => isOnAccount && sale.store_id === storeId,
    );
    const earlier = dueCents - sumBy(orders, openCents);
    // With nothing left over for an earlier balance there is no line to explain, and the search is
    // saved.
    const cancelledCents = earlier > 0 ? await cancelledUnheardCents(storeId, customerId, db) : 0;
    // linesOfSale reads pickableCents, so replacing it here is enough to change what the order
    // lines offer.
    const entries = orders.map((order) => ({
      ...order,
      // Store credit may pay what is covered, but not what a cheque is to pay: the cloud would refuse it.
      pickableCents: options.includeCoveredForCredit ? order.uncoveredCents : order.pickableCents,
    }));
    // A line without a date counts as the oldest. The number is finite on purpose: two undated
    // lines subtract to 0, where -Infinity would give NaN and upset the sort.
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

/**
 * By default gives what a payment may be put on. With includeWaiting the lines that wait on a
 * cheque come too.
 */
export async function listUnpaidCustomerOrders(
  storeId: string,
  customerId: string,
  options: DebtLineOptions & { includeWaiting?: boolean } = {},
  db?: LocalDb,
): Promise<DebtLine[]> {
  const { lines, pickable } = await listCustomerDebtLines(storeId, customerId, options, db);
  return options.includeWaiting ? lines : pickable;
}

/**
 * Suggests how to spread an amount before anything is saved. It starts from the same unpaid lines
 * that the payment reads again when it is recorded.
 */
export const resolveDefaultAllocationLines = async (
  storeId: string,
  customerId: string,
  amountCents: number,
  options: { prioritizeSaleId?: string | null } = {},
  db?: LocalDb,
): Promise<AllocationLine[]> =>
  buildOldestFirstAllocationLines(await listUnpaidCustomerOrders(storeId, customerId, {}, db), amountCents, options);
