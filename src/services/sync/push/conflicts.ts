import type { LocalDb } from '#db/types.ts';
import { asRecord, asRecords, firstText, isRecord, type JsonRecord, parseJson } from '#lib/values.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { isEdit } from '#services/outbox/edit-payload.ts';
import { markFailed, patchOutboxRows, resolveConflictByMerging } from '#services/outbox/marks.ts';
import { MAX_PUSH_ATTEMPTS } from '#services/outbox/rules.ts';
import type { OutboxRow } from '#services/outbox/types.ts';
import { conflictHint, MERGE_RULES, serverVersionOf } from './merge-rules.ts';
import type { PushConflict } from './types.ts';

/** The conflicts for which the cloud refused a whole request; none for any other failure. */
export function conflictsOf(error: unknown): PushConflict[] {
  if (!(error instanceof ApiError) || error.statusCode !== 409) return [];
  return asRecords(asRecord(error.payload).conflicts).map((conflict) => ({
    ...conflict,
    id: String(conflict.id),
    message: firstText(conflict.message),
  }));
}

/** An edit names only what was changed here, so it goes again as it is, on top of the cloud's newer version. */
function mergeEdit(local: JsonRecord, conflict: PushConflict): JsonRecord | null {
  if (asRecord(conflict.server).deleted_at) return null;
  const base_version = serverVersionOf(conflict) ?? local.base_version;
  const conflict_hint = conflictHint('client_wins', conflict);
  return { ...local, base_version, conflict_resolution: 'client_wins', conflict_hint };
}

/** Merges the row so that it can be sent again, or parks it. Returns the error of a parked row, else null. */
export async function settleConflict(row: OutboxRow, conflict: PushConflict, db: LocalDb): Promise<string | null> {
  const local = parseJson(row.payload);
  const rule = isEdit(local) ? { strategy: 'client_wins', merge: mergeEdit } : MERGE_RULES[row.entity_type];
  const attempts = row.push_attempts + 1;
  const merged = isRecord(local) && attempts < MAX_PUSH_ATTEMPTS && rule?.merge(local, conflict);
  const lastServerVersion = serverVersionOf(conflict);
  await patchOutboxRows(row.id, { push_attempts: attempts, retry_count: row.retry_count + 1 }, db);
  if (rule && merged) {
    await resolveConflictByMerging(
      row.id,
      merged,
      rule.strategy,
      { lastServerVersion, retryPolicyReason: 'auto_rebase' },
      db,
    );
    return null;
  }
  const hint = conflictHint('needs_review', { ...conflict, client: conflict.client ?? local });
  const details = { lastServerVersion, retryPolicyReason: 'needs_review' } as const;
  const error = `Needs review: ${row.entity_type} was changed on another device and could not be merged automatically.`;
  await resolveConflictByMerging(row.id, { ...asRecord(local), conflict_hint: hint }, 'needs_review', details, db);
  await markFailed(row.id, error, details, db);
  return error;
}
