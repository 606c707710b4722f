/*
 * Turns the result of a sync cycle into messages for the cloud: metrics and a heartbeat if calls
 * are permitted, and the waiting diagnostic reports after a success.
 */
import type { SyncCycleResult } from '#services/outbox/cycle-result.ts';
import { auditRecordOf } from '#services/sync/health/audit.ts';
import { reportSyncHealthHeartbeat } from '#services/sync/health/heartbeat.ts';
import { flushDiagnosticOutbox } from './diagnostic-outbox.ts';
import { logSyncMetrics } from './logging-service.ts';

/** What the cloud is told after a sync cycle. */
export async function reportCycle({ result, mayCall }: { result: SyncCycleResult; mayCall: boolean }): Promise<void> {
  const { trigger, outcome, ...figures } = auditRecordOf(result);
  const { timestamp } = result;
  // A condition that does not hold puts false in the list, which Promise.all accepts as already
  // done.
  await Promise.all([
    mayCall && logSyncMetrics({ trigger, outcome, timestamp, ...figures, deviceTimestamp: timestamp }),
    mayCall && reportSyncHealthHeartbeat(result),
    result.status === 'success' && flushDiagnosticOutbox(),
  ]);
}
