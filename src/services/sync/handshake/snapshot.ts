/*
 * Flattens a handshake result into a small record and keeps the latest one in memory for later
 * reading. Each capture replaces the record as a whole, so nothing of an earlier handshake shows
 * through.
 */
import { MIRRORED_ENSURES_SHAPE_VERSION } from '#db/schema/shape.ts';
import { nowIso } from '#lib/time.ts';
import type { SchemaHandshakeResult } from './types.ts';

/**
 * A failed request has no reply, so its reply fields come out as null. The client's shape version
 * is the exception and falls back to the one built into this app.
 */
const snapshotOf = ({ ok, blockSync, reason, effectiveRecommendedAction, response: reply }: SchemaHandshakeResult) => ({
  capturedAt: nowIso(),
  ok,
  blockSync,
  reason: reason ?? null,
  recommendedAction: effectiveRecommendedAction ?? reply?.recommended_action ?? null,
  driftKind: reply?.client?.drift?.kind ?? reply?.drift_from_lock?.kind ?? null,
  oplogChangefeed: reply?.sync_features?.oplog_changefeed ?? null,
  salesNativeOplog: reply?.sync_features?.sales_native_oplog ?? null,
  stockAuthority: reply?.stock_authority ?? null,
  minClientSchemaVersion: reply?.min_client_schema_version ?? null,
  minClientShapeVersion: reply?.min_client_shape_version ?? null,
  clientShapeVersion: reply?.client?.client_shape_version ?? MIRRORED_ENSURES_SHAPE_VERSION,
  requiredShapeVersion: reply?.required_shape_version ?? null,
});

export type SchemaHandshakeSnapshot = ReturnType<typeof snapshotOf>;

/**
 * One value for the whole app, whichever outlet was asked about; it doesn't outlive the process.
 */
let last: SchemaHandshakeSnapshot | null = null;

export function captureHandshakeSnapshot(result: SchemaHandshakeResult): void {
  last = snapshotOf(result);
}

/** For diagnostics; null before the first handshake. */
export const getLastSchemaHandshakeSnapshot = (): SchemaHandshakeSnapshot | null => last;
