/*
 * Pins down when a stock figure from the cloud is applied or refused, and for which reason. Each
 * case of the first table goes through both the socket and the pull check, because the two can
 * answer differently to the same input. The second table covers how a socket event becomes a write
 * plan.
 */
import { expect, test } from 'vitest';
import {
  resolveInventorySocketWrite,
  type StalenessDecision,
  shouldApplyInventoryPullUpdate,
  shouldApplyInventorySocketUpdate,
} from './stock-staleness.ts';

const [EARLY, LATE] = ['2026-01-01T08:00:00Z', '2026-01-01T09:00:00Z'];
const olderVersion = { localVersion: 5, incomingVersion: 4 };
const ledger = { latestLedgerQuantityAfter: 10, incomingQuantity: 8 };

const verdict = (decision: StalenessDecision) => (decision.apply ? 'apply' : decision.reason);

// Version 4 against a local 5 is refused by both, but a later time lets it through by socket. With
// a ledger of 10 against an incoming 8 and no times, only the pull refuses.
test.each<[object, string, string]>([
  [{ originDeviceId: 'a', localDeviceId: 'a', hasPendingLocal: true }, 'own_origin', 'apply'],
  [{ originDeviceId: '', localDeviceId: '' }, 'apply', 'apply'],
  [olderVersion, 'stale_version', 'stale_version'],
  [{ ...olderVersion, localUpdatedAt: EARLY, incomingTimestamp: LATE }, 'apply', 'stale_version'],
  [
    { localVersion: 5, incomingVersion: 5, localUpdatedAt: LATE, incomingTimestamp: EARLY },
    'stale_timestamp',
    'stale_timestamp',
  ],
  [{ incomingVersion: 5, localUpdatedAt: LATE, incomingTimestamp: EARLY }, 'apply', 'apply'],
  [{ localUpdatedAt: LATE, incomingTimestamp: EARLY }, 'stale_timestamp', 'stale_timestamp'],
  [ledger, 'apply', 'stale_vs_ledger'],
  [{ ...ledger, hasPendingLocal: true }, 'pending_local', 'apply'],
  [{ ...ledger, latestLedgerAt: EARLY, incomingTimestamp: LATE }, 'apply', 'apply'],
  [{ ...ledger, incomingQuantity: 12, latestLedgerAt: LATE, incomingTimestamp: EARLY }, 'apply', 'stale_vs_ledger'],
])('%j by socket: %s, by pull: %s', (stock, bySocket, byPull) => {
  expect(verdict(shouldApplyInventorySocketUpdate(stock))).toBe(bySocket);
  expect(verdict(shouldApplyInventoryPullUpdate(stock))).toBe(byPull);
});

// A quantity of 0 is a real figure and is written. An empty one means skip, even with a
// stockQuantity of 3 beside it.
test.each([
  [
    { isBalancesCanonical: true, locationId: 'l', locationQuantity: 0 },
    { kind: 'balance', locationId: 'l', quantity: 0 },
  ],
  [{ isBalancesCanonical: true, locationId: 'l', locationQuantity: '', stockQuantity: 3 }, { kind: 'skip' }],
  [
    { isBalancesCanonical: false, stockQuantity: '12' },
    { kind: 'legacy', quantity: 12 },
  ],
])('plans %j', (event, plan) => expect(resolveInventorySocketWrite(event)).toEqual(plan));
