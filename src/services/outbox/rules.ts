// What the states of an outbox row mean, as SQL conditions over `sync_queue`.
import { sqlLastErrorLooksLikeLocalSchemaFault } from '#db/schema-faults.ts';
import { asRecord } from '#lib/values.ts';
import { sqlLastErrorLooksLikeServerFault } from './server-fault.ts';
import type { OutboxRow } from './types.ts';

export const MAX_PUSH_ATTEMPTS = 6;

export const SQL_OPEN = `sync_status IN ('pending', 'processing', 'failed')`;

/** Open, and not being sent right now. */
export const SQL_WAITING = `sync_status IN ('pending', 'failed')`;

/** The order in which the changes were made. Times can't tell: they tie, and a device's clock may be set back. */
export const SQL_QUEUE_ORDER = 'rowid';

const qualifier = (alias?: string) => (alias ? `${alias}.` : '');

/** Not waiting in Review, and not refused for good. */
export const sqlNotTerminal = (alias?: string): string =>
  `COALESCE(${qualifier(alias)}retry_policy_reason, '') NOT IN ('non_retriable', 'needs_review')`;

/** The next push takes the row. */
export function sqlSendable(alias?: string): string {
  const row = qualifier(alias);
  return `(${row}${SQL_WAITING} AND ${sqlNotTerminal(alias)} AND COALESCE(${row}push_attempts, 0) < ${MAX_PUSH_ATTEMPTS})`;
}

export const sqlOutboxStillSending = (alias?: string): string =>
  `(${qualifier(alias)}sync_status = 'processing' OR ${sqlSendable(alias)})`;

/**
 * The row was sent and no reply came, so that request may still reach the cloud late. Such a row is never superseded
 * but sent again: the cloud then knows its id and ignores the late copy, which would otherwise undo a newer edit.
 */
export const isInDoubt = (row: Pick<OutboxRow, 'sync_status' | 'last_error'>): boolean =>
  row.sync_status === 'pending' && row.last_error !== null;

/** A removal supersedes no edit: the cloud may refuse it, and the record then stays with what was typed. */
export const isRemoval = (payload: unknown): boolean => Boolean(asRecord(payload).deleted_at);

const LISTING_REFUSED = ['OFF_CATALOG', 'origin_listing_skipped'];

/** The cloud refused to list the product at an outlet. The product itself it took. */
export const isListingRefused = ({ last_error }: Pick<OutboxRow, 'last_error'>): boolean =>
  LISTING_REFUSED.some((word) => last_error?.includes(word));

/** Its author may not do this: it stays on no device, and somebody else may send it. */
export const isForbidden = (error: string | null | undefined): boolean => /\bnot allowed to\b/i.test(error ?? '');

export const sqlListingRefused = (alias: string): string =>
  `(${LISTING_REFUSED.map((word) => `COALESCE(${alias}.last_error, '') LIKE '%${word}%'`).join(' OR ')})`;

const ERROR_TEXT = `COALESCE(last_error, '')`;

/** Neither the cloud's database nor this device's is to blame. */
export const SQL_NO_FAULT = `(COALESCE(retry_policy_reason, '') NOT IN ('server_fault', 'local_schema_fault')
  AND NOT ${sqlLastErrorLooksLikeServerFault(ERROR_TEXT)}
  AND NOT ${sqlLastErrorLooksLikeLocalSchemaFault(ERROR_TEXT)})`;

export const SQL_NEEDS_REVIEW = `(sync_status = 'failed' AND ${SQL_NO_FAULT} AND (
  retry_policy_reason IN ('version_conflict', 'needs_review', 'non_retriable')
  OR last_error LIKE '%Needs review%' OR last_error LIKE '%another device%'))`;
