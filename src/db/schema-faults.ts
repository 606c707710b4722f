// How the outbox tells that a row failed on a missing local column or table, and that a repair has run since.
import { reportOf } from '#lib/attempt.ts';
import { DAY_MS } from '#lib/time.ts';

export const SCHEMA_LAST_HEAL_AT_KEY = 'schema:last_heal_at';
export const SCHEMA_FAULT_SKIP_CYCLES_KEY = 'schema:fault_skip_cycles';
export const SCHEMA_FAULT_STUCK_SINCE_KEY = 'schema:fault_stuck_since';
export const SCHEMA_FAULT_STUCK_KEY = 'schema:fault_stuck';
export const SCHEMA_FAULT_RECLAIM_WITHOUT_HEAL_KEY = 'schema:fault_reclaim_without_heal';
export const SCHEMA_FAULT_ATTENTION_RAISED_KEY = 'schema:fault_attention_raised';

export const SCHEMA_FAULT_SKIP_CYCLE_BUDGET = 10;
export const SCHEMA_FAULT_SKIP_MAX_MS = DAY_MS;
export const SCHEMA_FAULT_STUCK_ATTENTION_MESSAGE = 'This till needs an update or repair — one change cannot upload.';

/**
 * Keep these in lower case: the error text is lowered before it is searched.
 */
const FAULT_TEXTS = ['no such column', 'no such table', 'has no column named'];

export function isLocalSchemaFaultError(error: unknown): boolean {
  const text = reportOf(error).toLowerCase();
  return FAULT_TEXTS.some((fault) => text.includes(fault));
}

/**
 * The brackets hold the ORs together when a caller adds an AND. LIKE in SQLite ignores the case of
 * ASCII letters by default, in line with the check above.
 */
export const sqlLastErrorLooksLikeLocalSchemaFault = (column = 'last_error'): string =>
  `(${FAULT_TEXTS.map((fault) => `${column} LIKE '%${fault}%'`).join(' OR ')})`;

/**
 * `datetime` brings both times to one form in whole seconds, so a heal within the same second as
 * the failure does not count. A row without any of the three times counts as failed in 1970,
 * before any later heal; with no heal stored, or an empty one, the result is false.
 */
export const sqlHealAppliedSinceRowFailed = (table = 'sync_queue'): string => `EXISTS (
  SELECT 1 FROM app_state heal
  WHERE heal.key = '${SCHEMA_LAST_HEAL_AT_KEY}' AND heal.value <> ''
    AND datetime(heal.value) >
      datetime(COALESCE(${table}.last_conflict_at, ${table}.client_timestamp, ${table}.created_at, '1970-01-01')))`;
