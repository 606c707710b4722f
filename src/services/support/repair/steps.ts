// What the quick fixes share.

import { attemptSync } from '#lib/attempt.ts';
import { errorMessage } from '#lib/values.ts';
import { getOrCreateDeviceId } from '#platform/device-identity.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { BLOCKING_DRIFT_KINDS } from '#services/sync/handshake/device-health.ts';
import { runSchemaHandshake } from '#services/sync/handshake/schema-handshake.ts';
import type { SchemaHandshakeResult } from '#services/sync/handshake/types.ts';
import { useSyncAttentionStore } from '#state/sync-attention-store.ts';
import { DONE, getRecoveryRuntime, type RecoveryRuntime } from './texts.ts';

export const TAG = '[webRecoveryService]';

/** While it is `receiving`, the till still has all that it had, and sells. */
export type QuickFixPhase =
  'starting' | 'checking' | 'receiving' | 'saving' | 'clearing' | 'preparing' | 'updating_app' | 'done' | 'failed';

export type OnProgress = (phase: QuickFixPhase, text: string) => void;

/** Waits for whoever sells on, before the till is taken away for a moment. */
export type UntilFree = () => Promise<void>;

export interface QuickFixResult {
  ok: boolean;
  error?: string;
  /** The page is about to go; the caller only waits. */
  reloading?: boolean;
  runtime: RecoveryRuntime;
}

/** A listener that throws must not stop a repair half-way. */
export const reporterFor =
  (onProgress?: OnProgress): OnProgress =>
  (phase, text) =>
    attemptSync(`${TAG} Progress listener failed:`, () => onProgress?.(phase, text));

/** This also ends the assistant's automatic episode. */
export const clearAttention = (): void => useSyncAttentionStore.getState().clearPendingPull();

export function succeeded(report: OnProgress): QuickFixResult {
  clearAttention();
  report('done', DONE);
  return { ok: true, runtime: getRecoveryRuntime() };
}

export function failed(report: OnProgress, cause: unknown, fallback?: string): QuickFixResult {
  const error = errorMessage(cause, fallback);
  report('failed', error);
  return { ok: false, error, runtime: getRecoveryRuntime() };
}

export const shakeHands = async (forceLocalSchemaReconcile = false): Promise<SchemaHandshakeResult> =>
  runSchemaHandshake({
    token: await secureStorage.getAuthToken().catch(() => null),
    deviceId: await getOrCreateDeviceId().catch(() => null),
    storeId: await secureStorage.getCurrentStoreId().catch(() => null),
    forceLocalSchemaReconcile,
  });

export const isAppTooOld = ({ reason = '' }: SchemaHandshakeResult): boolean => BLOCKING_DRIFT_KINDS.includes(reason);
