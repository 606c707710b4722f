// The cloud no longer holds the changes that this device asks for, and wants it to download the outlet again.

import { firstText, type JsonRecord } from '#lib/values.ts';
import {
  createBootstrapRequiredState,
  getSyncRecoveryState,
  isSyncRecoveryPending,
  type SyncRecoveryState,
  setSyncRecoveryState,
} from '../recovery/recovery-state.ts';
import { addDebugEvent } from '../signals.ts';
import { saysItWasSetBack } from './feed-marks.ts';
import type { PullEnd, PullTarget } from './pull-run.ts';

interface Recovery {
  /** Download even if the cloud's status calls the feed's cursor fine. */
  mustDownload?: boolean;
}

/** Null when the feed can go on after all. */
async function recover(
  { storeId, signal, userRequested }: PullTarget,
  state: SyncRecoveryState,
  error: string,
  recovery: Recovery,
): Promise<PullEnd | null> {
  // It sends what waits first, with code that a new till should not have to wait for.
  const { attemptLongOfflineBootstrap } = await import('../recovery/long-offline.ts');
  const outcome = await attemptLongOfflineBootstrap(storeId, state, { ...recovery, signal, userRequested });
  if (outcome === 'incremental') return null;
  return outcome === 'downloaded' ? { ok: true } : { ok: false, recoveryPending: true, error };
}

/** Returns how the pull ends; null when no recovery is pending, or none is needed any more. */
export async function resumeRecovery(target: PullTarget, recovery: Recovery = {}): Promise<PullEnd | null> {
  const state = await getSyncRecoveryState(target.storeId);
  if (!state || !isSyncRecoveryPending(state)) return null;
  const error = state.lastError ?? state.code ?? 'Store recovery is waiting for a safe bootstrap';
  return recover(target, state, error, recovery);
}

/** Notes the refusal, so that later cycles go on trying, and tries at once. Null when the feed can go on after all. */
export async function beginRecovery(
  target: PullTarget,
  answer: JsonRecord,
  { cursor, ...recovery }: Recovery & { cursor?: string },
): Promise<PullEnd | null> {
  if (saysItWasSetBack(answer)) {
    await (await import('../recovery/set-back.ts')).sendAgainWhatIsLost(target.storeId);
    return resumeRecovery(target, recovery);
  }
  const [code, message] = [firstText(answer.code), firstText(answer.message)];
  console.warn('[backgroundSync] Oplog feed requires bootstrap', { code, message });
  addDebugEvent('pull:oplog:bootstrap_required', message ?? code ?? 'bootstrap_required', {
    code,
    cursor,
    retention_days: answer.retention_days,
  });
  const previous = await getSyncRecoveryState(target.storeId);
  const state = createBootstrapRequiredState({ code, blockedCursor: cursor, previous });
  await setSyncRecoveryState(target.storeId, state);
  return recover(target, state, message ?? 'Oplog bootstrap required', recovery);
}
