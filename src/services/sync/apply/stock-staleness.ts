// Whether a stock figure from the cloud may overwrite the device's.
import { parseTimeMs } from '#lib/time.ts';
import { firstNumber } from '#lib/values.ts';

type StaleReason = 'own_origin' | 'pending_local' | 'stale_version' | 'stale_timestamp' | 'stale_vs_ledger';

export type StalenessDecision = { apply: true } | { apply: false; reason: StaleReason };

type StockWritePlan =
  { kind: 'balance'; locationId: string; quantity: number } | { kind: 'legacy'; quantity: number } | { kind: 'skip' };

interface Versions {
  localVersion?: unknown;
  localUpdatedAt?: unknown;
  incomingVersion?: unknown;
  incomingTimestamp?: unknown;
  hasPendingLocal?: boolean;
}

const APPLY: StalenessDecision = { apply: true };

const refuse = (reason: StaleReason): StalenessDecision => ({ apply: false, reason });

/** Null when either time is unknown. */
function isLater(time: unknown, than: unknown): boolean | null {
  const [a, b] = [parseTimeMs(time), parseTimeMs(than)];
  return a === null || b === null ? null : a > b;
}

/**
 * A lower version is refused and a higher one applies whatever the times say. Times decide only
 * when the versions are equal or none came in; an incoming 5 with no local version applies even if
 * its time is earlier. An unknown time refuses nothing.
 */
function compareVersions(stock: Versions): StalenessDecision {
  const [local, incoming] = [firstNumber(stock.localVersion), firstNumber(stock.incomingVersion)];
  if (incoming !== null && local !== null && incoming < local) return refuse('stale_version');
  const timeDecides = incoming === null || incoming === local;
  return timeDecides && isLater(stock.localUpdatedAt, stock.incomingTimestamp) ? refuse('stale_timestamp') : APPLY;
}

export function resolveInventorySocketWrite(event: {
  isBalancesCanonical: boolean;
  locationId?: unknown;
  locationQuantity?: unknown;
  stockQuantity?: unknown;
}): StockWritePlan {
  // The two kinds of quantity never stand in for each other: when the one that counts is missing,
  // the event is skipped.
  const quantity = firstNumber(event.isBalancesCanonical ? event.locationQuantity : event.stockQuantity);
  if (quantity === null) return { kind: 'skip' };
  if (!event.isBalancesCanonical) return { kind: 'legacy', quantity };
  // A balance belongs to a location, so a figure without one cannot be placed and is skipped too.
  const locationId = String(event.locationId ?? '');
  return locationId ? { kind: 'balance', locationId, quantity } : { kind: 'skip' };
}

export function shouldApplyInventorySocketUpdate(
  stock: Versions & { originDeviceId?: string | null; localDeviceId?: string | null },
): StalenessDecision {
  // Tested before anything else, so an echo of this device's own change is named as such even
  // while other work is pending. Two empty ids do not count as a match.
  if (stock.originDeviceId && stock.originDeviceId === stock.localDeviceId) return refuse('own_origin');
  if (stock.hasPendingLocal) return refuse('pending_local');
  // An event that is later than the stored row counts, even with a lower version.
  return isLater(stock.incomingTimestamp, stock.localUpdatedAt) ? APPLY : compareVersions(stock);
}

export function shouldApplyInventoryPullUpdate(
  stock: Versions & { incomingQuantity?: unknown; latestLedgerQuantityAfter?: unknown; latestLedgerAt?: unknown },
): StalenessDecision {
  const [incoming, ledger] = [firstNumber(stock.incomingQuantity), firstNumber(stock.latestLedgerQuantityAfter)];
  // Unsent local stock makes the ledger differ from the cloud anyway, so the comparison is left
  // out then.
  if (!stock.hasPendingLocal && incoming !== null && ledger !== null && incoming !== ledger) {
    // If either time is unknown, the larger figure decides: a ledger of 10 refuses an incoming 8
    // but lets 12 through. With both times known, a later ledger row refuses either.
    if (isLater(stock.latestLedgerAt, stock.incomingTimestamp) ?? ledger > incoming) return refuse('stale_vs_ledger');
  }
  return compareVersions(stock);
}
