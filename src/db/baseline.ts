import { MIN_SUPPORTED_LOCAL_SCHEMA_VERSION } from './schema/shape.ts';
import type { LocalDb } from './types.ts';
import { getStoredLocalSchemaVersion } from './version-stamp.ts';

export interface LocalSchemaBaseline {
  breach: boolean;
  reason: 'below_floor' | 'legacy_unstamped' | null;
  storedVersion: string | null;
  /** Unsent outbox rows; -1 when they could not be counted. */
  pendingQueueCount: number;
}

let lastBreach: LocalSchemaBaseline | null = null;

export const getLocalSchemaBaselineBreach = (): LocalSchemaBaseline | null => lastBreach;

export function resetLocalSchemaBaselineState(): void {
  lastBreach = null;
}

async function countUnsent(db: LocalDb): Promise<number> {
  const sql = "SELECT COUNT(*) AS count FROM sync_queue WHERE sync_status IN ('pending', 'processing', 'failed')";
  const row = await db.first<{ count: number }>(sql).catch(() => null);
  return row?.count ?? -1;
}

function breachReason(version: string | null): LocalSchemaBaseline['reason'] {
  if (!version) return 'legacy_unstamped';
  return version < MIN_SUPPORTED_LOCAL_SCHEMA_VERSION ? 'below_floor' : null;
}

/** Is the file too old to be brought up to date? */
export async function evaluateLocalSchemaBaseline(db: LocalDb): Promise<LocalSchemaBaseline> {
  lastBreach = null;
  const hasTables = await db.first("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name NOT GLOB 'sqlite_*'");
  if (!hasTables) return { breach: false, reason: null, storedVersion: null, pendingQueueCount: 0 };

  const [{ ok, version }, pendingQueueCount] = await Promise.all([getStoredLocalSchemaVersion(db), countUnsent(db)]);
  const reason = ok ? breachReason(version) : null;
  const baseline = { breach: reason !== null, reason, storedVersion: version, pendingQueueCount };
  if (baseline.breach) lastBreach = baseline;
  return baseline;
}

/** Only a file that is known to be too old, and known to hold nothing unsent, may be started afresh. */
export const canAutoHealBaselineBreach = ({ reason, pendingQueueCount }: LocalSchemaBaseline): boolean =>
  reason === 'below_floor' && pendingQueueCount === 0;
