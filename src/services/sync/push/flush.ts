import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { attempt } from '#lib/attempt.ts';
import { countOutboxRows } from '#services/outbox/queries.ts';
import { reclaimStuckProcessing } from '#services/outbox/reclaim.ts';
import { SQL_OPEN } from '#services/outbox/rules.ts';
import { measureClock } from '../engine/preflight.ts';
import { pushOutbox } from './push.ts';
import { SQL_ON_ITS_WAY } from './turns.ts';

const TAG = '[backgroundSync]';

/** Money and stock. */
const CRITICAL_TYPES = [
  'transactions',
  'sales',
  'inventory',
  'order_cancellations',
  'credit_transactions',
  'payment_allocations',
  'payment_balance_allocations',
  'use_credit_allocations',
];

/** Pushes the outbox, also while sync is paused, and counts the critical rows that match `remaining`. Never throws. */
async function flush(remaining: string): Promise<{ remainingCritical: number }> {
  try {
    if (await countOutboxRows(SQL_OPEN)) await measureClock();
    const { interruptedBy } = await pushOutbox({
      reclaimReason: 'Reclaimed before bootstrap flush',
      fallbackError: 'Push failed before bootstrap',
    });
    if (interruptedBy) console.warn(`${TAG} flushOutboundBeforeBootstrap failed`, interruptedBy);
  } catch (error) {
    console.warn(`${TAG} flushOutboundBeforeBootstrap failed`, error);
    await attempt(`${TAG} Failed to reclaim processing after bootstrap flush error`, () =>
      reclaimStuckProcessing('Reclaimed after failed bootstrap flush', { leaseMs: 0 }),
    );
  }
  const waiting = await attempt(`${TAG} Failed to count the critical rows that wait`, () =>
    countOutboxRows(`${remaining} AND entity_type IN ${SQL_LIST}`, [listOf(CRITICAL_TYPES)]),
  );
  // An outbox that can't be read may hold a sale, so report one.
  return { remainingCritical: waiting ?? 1 };
}

/** A download keeps the rows that are not counted here. Some wait for what another till has to send first. */
export const flushOutboundBeforeBootstrap = () =>
  flush(`${SQL_ON_ITS_WAY} AND COALESCE(retry_policy_reason, '') <> 'waiting_for_parent'`);

/** Every open row counts, also one that ran out of attempts: it was written under the old protocol's rules. */
export const flushCriticalOutboundBeforeUpgrade = () => flush(SQL_OPEN);
