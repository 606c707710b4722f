// Offered to callers to come: who works on the database, and words for its faults.
import { computeLocalFingerprint, type LocalFingerprint } from './fingerprint.ts';
import { LOCAL_REQUIRED_COLUMNS } from './schema/shape.ts';
import type { LocalDb } from './types.ts';
import { withUnbrickRetry } from './unbrick.ts';

/**
 * A reason code for callers to use.
 */
export const LOCAL_SCHEMA_FAULT_RETRY_REASON = 'local_schema_fault';

export const SCHEMA_FAULT_STUCK_DIVERGENCE_KIND = 'schema_fault_stuck';

/**
 * A failure of pause() ends the call before work has begun, and resume() is then not called
 * either. Once paused, sync resumes whether the work succeeds or throws.
 */
export async function withPausedSyncUnbrickRetry<T>(
  label: string,
  work: () => Promise<T>,
  sync: { pause(): unknown; resume(): unknown },
): Promise<T> {
  await sync.pause();
  try {
    // Without this await, finally would resume sync while the work was still running.
    return await withUnbrickRetry(label, work);
  } finally {
    await sync.resume();
  }
}

export const computeLocalShapeFingerprint = (db: LocalDb): Promise<LocalFingerprint> =>
  computeLocalFingerprint(db, { includeTables: Object.keys(LOCAL_REQUIRED_COLUMNS) });

export { sqliteInChunkSizeForRepeatedBinds } from './in-chunks.ts';
export { getActiveDbTurn } from './turns.ts';
