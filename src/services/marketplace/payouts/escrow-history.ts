// The cloud's two histories of escrow money: the payouts, and all that happened. A malformed row never fails a read.
import { keyInWords } from '#lib/key-in-words.ts';
import {
  asRecord,
  asRecords,
  errorMessage,
  firstNumber,
  firstText,
  isRecord,
  type JsonRecord,
  statusWord,
  sumBy,
} from '#lib/values.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { withQuery } from '#services/cloud/api-request.ts';

export interface PayoutRange {
  start?: string | null;
  end?: string | null;
}

/**
 * One hold within a payout or event. Its type and id together say what was paid.
 */
export interface EscrowAllocationItem {
  type: 'goods' | 'collect';
  id: string;
  amountCents: number;
  currency: string | null;
  status: string;
}

export interface EscrowHistoryResult<Row> {
  success: boolean;
  rows: Row[];
  message?: string;
  /** What kept it from being read. */
  cause?: unknown;
}

export type MoneyFormatter = (cents: number, currency?: string | null) => string;

/**
 * Numbers become text first, so an id sent as 12 or as '12' reads the same.
 */
const textOf = (value: unknown): string | null => firstText(String(value ?? ''));

const itemsOf = (items: unknown): EscrowAllocationItem[] =>
  asRecords(items).flatMap(({ type, ...item }) => {
    const id = textOf(item.id);
    // An item without an id or of another type is left out, and the rest of the row still counts.
    if (!id || (type !== 'goods' && type !== 'collect')) return [];
    const amountCents = firstNumber(item.amount_cents) ?? 0;
    return {
      type,
      id,
      amountCents,
      currency: textOf(item.currency),
      status: statusWord(textOf(item.status), 'unknown'),
    };
  });

/**
 * The part that transfers and activity events share. A kind other than 'collect' or 'batch' is
 * taken as 'goods'. A missing or zero item_count falls back to the number of items that survived
 * itemsOf.
 */
function sharedFields(row: JsonRecord) {
  const items = itemsOf(row.items);
  return {
    kind: (['collect', 'batch'] as const).find((kind) => kind === row.kind) ?? ('goods' as const),
    actorId: textOf(row.actor_id),
    actorName: textOf(row.actor_name),
    createdAt: textOf(row.created_at),
    paymentRef: textOf(row.payment_ref),
    saleId: textOf(row.sale_id),
    providerError: textOf(row.provider_error),
    itemCount: firstNumber(row.item_count) || items.length,
    items,
  };
}

/**
 * The position serves only to make up an id for a row that has none, such as 'transfer-3'. Such an
 * id holds within one response, as the same row may sit elsewhere in the next. A missing amount
 * becomes 0 and a missing status 'queued'.
 */
export const normalizeEscrowTransfer = (row: JsonRecord, position: number) => ({
  id: textOf(row.id) ?? `transfer-${position}`,
  ...sharedFields(row),
  amountCents: firstNumber(row.amount_cents) ?? 0,
  currency: textOf(row.currency),
  status: statusWord(textOf(row.status), 'queued'),
  destination: textOf(row.destination),
  providerReference: textOf(row.provider_reference),
});

/**
 * Unlike a transfer, an event keeps a missing amount as null, so that callers can tell it from
 * zero.
 */
export const normalizeEscrowActivity = (row: JsonRecord, position: number) => ({
  id: textOf(row.id) ?? `activity-${position}`,
  ...sharedFields(row),
  eventType: textOf(row.event_type) ?? 'unknown',
  amountCents: firstNumber(row.amount_cents),
  summary: textOf(row.summary),
});

/**
 * Both row types are derived from their normalizers, so a change to the returned object changes
 * the type everywhere it is used.
 */
export type EscrowTransfer = ReturnType<typeof normalizeEscrowTransfer>;
export type EscrowActivityEvent = ReturnType<typeof normalizeEscrowActivity>;

/**
 * Accepts a bare array or an object that holds one, trying 'items' before the given keys. The
 * first array wins even if it is empty, and a body without an array gives no rows.
 */
export function pickEscrowHistoryRows(body: unknown, keys: readonly string[]): unknown[] {
  const candidates = isRecord(body) ? ['items', ...keys].map((key) => body[key]) : [body];
  return candidates.find(Array.isArray) ?? [];
}

/**
 * Builds a reader for one endpoint. The reader hands failures back as a result with success false
 * and no rows, so callers must check success before they take an empty list as "nothing happened".
 */
const historyOf =
  <Row>(path: string, keys: string[], normalize: (row: JsonRecord, position: number) => Row, failure: string) =>
  async (storeId: string, { start, end }: PayoutRange = {}): Promise<EscrowHistoryResult<Row>> => {
    try {
      // An empty bound is treated like a missing one.
      const body = await apiClient.get(
        withQuery(path, { store_id: storeId, start: start || undefined, end: end || undefined }),
      );
      // A request can succeed while its body reports a failure. Only an explicit false counts, so
      // a body without the field is read as a success.
      if (isRecord(body) && body.success === false)
        return { success: false, rows: [], message: textOf(body.error) ?? failure };
      return { success: true, rows: pickEscrowHistoryRows(body, keys).map((row, at) => normalize(asRecord(row), at)) };
    } catch (error) {
      // Also catches errors thrown while the rows are normalized, and keeps the error as the
      // cause.
      return { success: false, rows: [], message: errorMessage(error, failure), cause: error };
    }
  };

export const escrowHistoryService = {
  listTransfers: historyOf(
    '/payments/escrow/transfers',
    ['transfers'],
    normalizeEscrowTransfer,
    'Could not load payout history',
  ),
  listActivity: historyOf(
    '/payments/escrow/activity',
    ['events', 'activity'],
    normalizeEscrowActivity,
    'Could not load activity',
  ),
};

/**
 * No status at all reads 'Unknown', while the status 'unknown' reads 'Status unknown', the same
 * words that the activity label uses.
 */
export function escrowTransferStatusLabel(status?: string | null): string {
  if (!status) return 'Unknown';
  return status === 'unknown' ? 'Status unknown' : keyInWords(status);
}

export const isEscrowActivityIngressEvent = (eventType: string): boolean =>
  ['escrow_opened', 'escrow_created', 'collect_hold_opened'].includes(eventType.toLowerCase());

/** The first match holds. */
const ACTIVITY_LABELS: [RegExp, string][] = [
  [/revers|refund/i, 'Reversed'],
  [/fail/i, 'Failed'],
  [/paid|released|succeeded/i, 'Paid'],
  [/queue/i, 'Queued'],
  [/unknown/i, 'Status unknown'],
  [/processing|submitting/i, 'Processing'],
  [/release_held/i, 'Held back'],
];

/**
 * Patterns are tried in order, so 'payout_paid_reversed' is 'Reversed' although it also contains
 * 'paid'. 'collect_hold_opened' matches no pattern and becomes 'Paid in'. Anything else shows its
 * own type with spaces for underscores.
 */
export const escrowActivityLabel = (eventType: string): string =>
  ACTIVITY_LABELS.find(([pattern]) => pattern.test(eventType))?.[1] ??
  (isEscrowActivityIngressEvent(eventType) ? 'Paid in' : eventType.replaceAll('_', ' '));

/**
 * Groups by type in order of first appearance. Goods of 500 and 300 cents with a collect of 200
 * give '2 goods' with 800 and '1 collect' with 200. The first item's currency labels the group's
 * sum, so a group must be of one currency.
 */
export const escrowBatchAllocationSummary = (
  items: readonly Pick<EscrowAllocationItem, 'type' | 'amountCents' | 'currency'>[],
  money: MoneyFormatter,
): string =>
  [...Map.groupBy(items, (item) => item.type)]
    .map(
      ([type, own]) =>
        `${own.length} ${type} · ${money(
          sumBy(own, (item) => item.amountCents),
          own[0]?.currency,
        )}`,
    )
    .join(' + ');
