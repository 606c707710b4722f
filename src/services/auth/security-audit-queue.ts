import { singleFlight } from '#lib/async.ts';
import { attempt, attemptSync } from '#lib/attempt.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { asRecords, isRecord, type JsonRecord } from '#lib/values.ts';
import { getOrCreateDeviceId } from '#platform/device-identity.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { getStoreId } from './store-context.ts';

const TAG = '[security-audit-queue]';
const QUEUE_KEY = 'vuno_pos_security_audit_queue_v1';
const MAX_QUEUED = 50;
const BATCH_SIZE = 20;

export const DEVICE_SECURITY_ACTIONS = [
  'session_unlock_fail',
  'session_lockout',
  'customers_export',
  'device_wipe',
  'pending_backup_restore',
] as const;

export interface SecurityAuditEvent {
  action: (typeof DEVICE_SECURITY_ACTIONS)[number];
  entityType: string;
  entityId: string | null;
  payload: JsonRecord;
  occurredAt: string;
}

/** An event that happened outside any outlet goes to the next one that is opened. */
type QueuedEvent = SecurityAuditEvent & { id?: string; storeId?: string | null };

export interface AuditFlushResult {
  sent: number;
  remaining: number;
}

const readQueue = (): QueuedEvent[] =>
  asRecords(attemptSync(`${TAG} Read failed`, () => keyValueStorage.getJson(QUEUE_KEY))) as unknown as QueuedEvent[];

function writeQueue(queue: QueuedEvent[]): void {
  attemptSync(`${TAG} Write failed`, () => keyValueStorage.setJson(QUEUE_KEY, queue.slice(-MAX_QUEUED)));
}

async function send(storeId: string, batch: QueuedEvent[]): Promise<number> {
  const events = batch.map(({ id: _id, storeId: _storeId, ...event }) => event);
  const device_id = await getOrCreateDeviceId().catch(() => null);
  await apiClient.post(apiPath`/stores/${storeId}/audit-events`, { device_id, events }, undefined, {
    suppressPermissionDenied: true,
  });
  const sent = new Set(batch.map((event) => JSON.stringify(event)));
  writeQueue(readQueue().filter((event) => !sent.has(JSON.stringify(event))));
  return batch.length;
}

/** Sends one batch of the current outlet's events. Those of other outlets wait until somebody works there. */
export const flushSecurityAuditQueue = singleFlight(async (): Promise<AuditFlushResult> => {
  const storeId = await getStoreId();
  const batch = readQueue()
    .filter((event) => (event.storeId ?? storeId) === storeId)
    .slice(0, BATCH_SIZE);
  const sent = storeId && batch.length > 0 ? await attempt(`${TAG} Flush failed`, () => send(storeId, batch)) : 0;
  return { sent: sent ?? 0, remaining: readQueue().length };
});

export async function enqueueSecurityAuditEvent(
  event: Pick<SecurityAuditEvent, 'action' | 'entityType'> & {
    entityId?: string | null;
    payload?: unknown;
    flush?: boolean;
  },
): Promise<void> {
  const queued: QueuedEvent = {
    id: newSyncUuid(),
    storeId: await getStoreId(),
    action: event.action,
    entityType: event.entityType,
    entityId: event.entityId ?? null,
    payload: isRecord(event.payload) ? event.payload : {},
    occurredAt: nowIso(),
  };
  writeQueue([...readQueue(), queued]);
  if (event.flush) await flushSecurityAuditQueue();
}
