/*
 * Adds up an outlet's money as sent, held, in progress and in review. The escrow log is read
 * first, because loading the sale holds needs it, and then sales and collects are loaded side by
 * side. Their records become open rows that are sorted into buckets by the hold rules, while the
 * sent figure comes from the log's events within the range. The result pairs the totals with a
 * flag for each source.
 */
import type { LocalDb } from '#db/types.ts';
// An outlet's escrow money in four figures. A source that fails adds nothing and is flagged.
import { attempt } from '#lib/attempt.ts';
import { sumBy } from '#lib/values.ts';
import { collectPaymentsToRecords } from '#services/reports/orders/account-collects.ts';
import { listCollectEscrow } from '#services/sales/payments/online/escrow.ts';
import { sentCentsFromActivity } from './activity.ts';
import type { PayoutRange } from './escrow-history.ts';
import { type HoldStatus, holdIdOf, payoutOpenBucket } from './hold-rules.ts';
import { isInPayoutRange, netCentsOf } from './ledger.ts';
import { type EscrowLog, loadEscrowLog, loadSaleHolds } from './sale-holds.ts';

/**
 * The amount is what the store receives, and the inherited statuses decide the bucket.
 */
export interface OpenPayoutRow extends HoldStatus {
  id: string;
  amountCents: number;
}

/**
 * True marks a source that could not be read.
 */
export const NO_PAYOUT_SOURCE_ERRORS = { activity: false, goods: false, collect: false };

export function summarizePayoutMoney(money: {
  paidTransferCents: readonly number[];
  openRows: readonly OpenPayoutRow[];
}) {
  const seen = new Set<string>();
  // The first row with an id counts and later ones are dropped, so money seen in two sources is
  // not added twice. Rows without an id can't be compared and are all kept.
  const rows = money.openRows.filter(({ id }) => !id || (!seen.has(id) && seen.add(id)));
  // A closed hold has the bucket null, which matches no name, so it adds nothing.
  const centsIn = (bucket: string) => sumBy(rows, (row) => (payoutOpenBucket(row) === bucket ? row.amountCents : 0));
  return {
    sentCents: sumBy(money.paidTransferCents, (cents) => cents),
    heldCents: centsIn('held'),
    inProgressCents: centsIn('progress'),
    reviewCents: centsIn('review'),
  };
}

export type PayoutMoneyTotals = ReturnType<typeof summarizePayoutMoney>;

async function loadOpenPayoutBalances(storeId: string, range: PayoutRange, log: EscrowLog, db?: LocalDb) {
  const [sales, collected] = await Promise.all([
    attempt('[Payouts] Could not read the sales:', () => loadSaleHolds(storeId, range, log, db)),
    listCollectEscrow(storeId),
  ]);
  const records = [...(sales ?? []), ...collectPaymentsToRecords(storeId, collected.success ? collected.payments : [])];
  // The hold id replaces the record's id, or the parts of a split sale would be dropped as
  // doubles.
  const openRows = records.map((record) => ({ ...record, id: holdIdOf(record), amountCents: netCentsOf(record) }));
  return {
    totals: summarizePayoutMoney({ paidTransferCents: [], openRows }),
    sourceErrors: { goods: !sales, collect: !collected.success },
  };
}

export async function loadPayoutMoneyPicture(storeId: string, range: PayoutRange, db?: LocalDb) {
  const activity = await loadEscrowLog(storeId, range, db);
  const { totals, sourceErrors } = await loadOpenPayoutBalances(storeId, range, activity, db);
  const ofPeriod = activity.rows.filter(({ createdAt }) => isInPayoutRange(createdAt, range));
  // The spread must come first, because its sentCents is 0, summed from an empty list, and has to
  // be overwritten.
  return {
    totals: { ...totals, sentCents: sentCentsFromActivity(ofPeriod) },
    sourceErrors: { ...sourceErrors, activity: !activity.success },
  };
}
