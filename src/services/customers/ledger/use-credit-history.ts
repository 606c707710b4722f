// Settlements from store credit write no ledger row, so the account's history reads them here.
import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { formatAmount, plainAmount } from '#lib/money.ts';
import { isCausedBy } from '#lib/trade/money/ledger-cause.ts';
import { statusWord } from '#lib/values.ts';
import { salesCountLabel } from '../collecting/payment-rules.ts';

/**
 * One settlement may pay several sales; idempotencyKey ties its allocations together and createdAt
 * is the earliest of them.
 */
export interface UseCreditHistoryGroup {
  idempotencyKey: string;
  amountCents: number;
  saleCount: number;
  createdAt: string;
}

/** One for each settlement, oldest first. */
export function listUseCreditHistoryGroups(customerId: string, db?: LocalDb): Promise<UseCreditHistoryGroup[]> {
  // Grouping by the trimmed key puts ' k1 ' and 'k1' in one settlement. A negative amount adds 0
  // to the sum, yet its row still counts: 300 and -100 give 300 over 2 sales. MIN(rowid) breaks
  // ties in time, so the order stays stable.
  const sql = `SELECT trim(idempotency_key) AS idempotencyKey, SUM(MAX(0, amount_cents)) AS amountCents,
      COUNT(*) AS saleCount, MIN(created_at) AS createdAt
    FROM use_credit_allocations
    WHERE customer_id = ? AND deleted_at IS NULL AND status = 'applied' AND trim(idempotency_key) <> ''
    GROUP BY 1 ORDER BY createdAt, MIN(rowid)`;
  return withLocalDb((db) => db.all<UseCreditHistoryGroup>(sql, [customerId]), db);
}

/**
 * Any filter but 'all' yields nothing. The text searched holds the amount both plain and
 * formatted, so either spelling can match.
 */
export function visibleUseCreditHistory(groups: readonly UseCreditHistoryGroup[], filter: string, query = '') {
  const textOf = ({ saleCount, amountCents }: UseCreditHistoryGroup) =>
    `paid ${salesCountLabel(saleCount)} ${plainAmount(amountCents)} store credit not money in ${formatAmount(amountCents)}`;
  return filter === 'all' ? groups.filter((group) => textOf(group).includes(statusWord(query))) : [];
}

/**
 * Paid sales win over the cause; null means that neither cause applies.
 */
export function recordPaymentHistoryLabel({ saleCount, cause }: { saleCount: number; cause?: string | null }) {
  if (saleCount > 0) return `Paid ${salesCountLabel(saleCount)}`;
  if (isCausedBy({ cause }, 'added_to_credit')) return 'Added to credit';
  return isCausedBy({ cause }, 'credit_used') ? 'Used credit' : null;
}
