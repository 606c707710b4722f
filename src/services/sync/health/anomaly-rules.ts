// An anomaly is a difference between this device and the cloud that is still there after a sync.
import { HOUR_MS, MINUTE_MS, nowMs } from '#lib/time.ts';

export const ANOMALY_PROMPT_GRACE_MS = 3 * MINUTE_MS;
export const ANOMALY_DISMISS_SNOOZE_MS = 4 * HOUR_MS;

export type AnomalySeverity = 'info' | 'warn' | 'error';

/** A mismatch counts when it is truthy, and usually holds both sides' figures. */
export interface AnomalyDetails {
  storeId?: string | null;
  productsMismatch?: unknown;
  productsDigestMismatch?: { local: string; server: string } | null;
  catalogValueDigestMismatch?: unknown;
  uomStacksMismatch?: unknown;
  priceTiersMismatch?: unknown;
  sellOptionsMismatch?: unknown;
  inventoryMismatch?: unknown;
  locationBalanceMismatch?: unknown;
  ordersMismatch?: unknown;
  settingsMismatch?: unknown;
  settingsDigestMismatch?: unknown;
  /**
   * Zero is falsy, so no failed uploads means no pending_errors kind.
   */
  pendingErrorsCount?: number;
  verificationStale?: boolean;
  localQueryFailed?: boolean;
  lastDigestClient?: string | null;
  lastDigestServer?: string | null;
  /**
   * When set, it wins over whatever the kinds would give.
   */
  severity?: AnomalySeverity;
  /**
   * If remainingKinds is there, it replaces the kinds read from the fields, even when it is empty.
   */
  reconcilerOutcome?: { remainingKinds?: string[]; healedKinds?: string[] };
}

type MaybeDetails = AnomalyDetails | null | undefined;

/**
 * Ties the fields to the kind they count for and to the words shown for it. The order matters:
 * listAnomalyKinds() keeps it, so it decides which areas a message names first, and it makes
 * fingerprints equal however the details were put together. Reordering or renaming kinds therefore
 * stops a stored snooze from matching. `satisfies` rejects a misspelled field while keeping the
 * kind names as literal types.
 */
const KINDS = {
  products: {
    area: 'products',
    fields: [
      'productsMismatch',
      'productsDigestMismatch',
      'catalogValueDigestMismatch',
      'uomStacksMismatch',
      'priceTiersMismatch',
      'sellOptionsMismatch',
    ],
  },
  inventory: { area: 'stock', fields: ['inventoryMismatch'] },
  location_balances: { area: 'location stock', fields: ['locationBalanceMismatch'] },
  orders: { area: 'online orders', fields: ['ordersMismatch'] },
  settings: { area: 'settings', fields: ['settingsMismatch', 'settingsDigestMismatch'] },
  pending_errors: { area: 'uploads', fields: ['pendingErrorsCount'] },
  verification_stale: { area: 'sync check', fields: ['verificationStale', 'localQueryFailed'] },
} satisfies Record<string, { area: string; fields: (keyof AnomalyDetails)[] }>;

export const ANOMALY_KIND_KEYS = Object.keys(KINDS) as (keyof typeof KINDS)[];

/**
 * One truthy field is enough for its kind, and a kind is listed once however many of its fields
 * are set. Null details give an empty list.
 */
export const listAnomalyKinds = (details: MaybeDetails) =>
  ANOMALY_KIND_KEYS.filter((kind) => KINDS[kind].fields.some((field) => details?.[field]));

/**
 * Digests named outright come before those of the products mismatch. Absent values become null,
 * and the count of errors becomes 0.
 */
export function anomalyValuesPayload(details: MaybeDetails) {
  if (!details) return null;
  return {
    products: details.productsMismatch ?? null,
    inventory: details.inventoryMismatch ?? null,
    locationBalances: details.locationBalanceMismatch ?? null,
    orders: details.ordersMismatch ?? null,
    settings: details.settingsMismatch ?? null,
    pendingErrors: details.pendingErrorsCount ?? 0,
    lastDigestClient: details.lastDigestClient ?? details.productsDigestMismatch?.local ?? null,
    lastDigestServer: details.lastDigestServer ?? details.productsDigestMismatch?.server ?? null,
  };
}

/** The same for the same outlet and kinds, whatever the counts. */
export const anomalyFingerprint = (details: MaybeDetails, storeId?: string | null): string =>
  details ? JSON.stringify({ storeId: storeId ?? details.storeId ?? '', kinds: listAnomalyKinds(details) }) : '';

/**
 * A given severity comes first, then uploads in trouble, then a failed local read; other kinds
 * warn. Remaining kinds of ['orders'] give 'warn', and an empty remaining list gives 'info' even
 * though mismatch fields are still set.
 */
export function computeAnomalySeverity(details: MaybeDetails): AnomalySeverity {
  if (!details) return 'info';
  if (details.severity) return details.severity;
  const remaining = details.reconcilerOutcome?.remainingKinds;
  const kinds: string[] = remaining ?? listAnomalyKinds(details);
  // The listing above yields only the first spelling; remainingKinds is free text and may hold
  // either.
  if (kinds.includes('pending_errors') || kinds.includes('pendingErrors')) return 'error';
  // Once a reconciler outcome lists what remains, a failed local read no longer raises the
  // severity by itself.
  if (!remaining && details.localQueryFailed) return 'error';
  return kinds.length > 0 ? 'warn' : 'info';
}

export const isBannerSeverity = (severity: AnomalySeverity | null): boolean =>
  severity === 'warn' || severity === 'error';

/**
 * An empty fingerprint is never snoozed, or missing details would match an empty dismissed one. A
 * snooze covers only the very kinds and outlet that were dismissed, and it is over at untilMs
 * itself.
 */
export const isAnomalySnoozed = (
  fingerprint: string | null,
  dismissed: string | null,
  untilMs: number | null,
  now = nowMs(),
): boolean => Boolean(fingerprint) && fingerprint === dismissed && untilMs !== null && now < untilMs;

/**
 * The end counts as passed: exactly three minutes after the start gives true, a millisecond sooner
 * false. Without a start it is false.
 */
export const hasPassedAnomalyGrace = (
  startMs: number | null,
  now = nowMs(),
  graceMs = ANOMALY_PROMPT_GRACE_MS,
): boolean => startMs !== null && now - startMs >= graceMs;

export const formatMismatchLines = (details: MaybeDetails): string[] =>
  listAnomalyKinds(details).map((kind) => KINDS[kind].area);

/**
 * Stock alone gives "Stock on this till is still catching up." Products, stock and settings give
 * "Products, stock, and more on this till are still catching up." No kinds at all falls back to
 * "Some data".
 */
export function summarizeAreas(details: MaybeDetails): string {
  const [area = 'some data', second, third] = formatMismatchLines(details);
  const first = area.charAt(0).toUpperCase() + area.slice(1);
  if (!second) return `${first} on this till is still catching up.`;
  return `${third ? `${first}, ${second}, and more` : `${first} and ${second}`} on this till are still catching up.`;
}

/**
 * The first match wins, so uploads that need someone to act hide the other messages. Only when
 * none of the three applies are the areas named.
 */
export function getAnomalyBannerMessage(details: MaybeDetails): string {
  if (details?.pendingErrorsCount) return 'Some uploads on this till need attention.';
  if (details?.localQueryFailed) return 'This till could not check its local data.';
  if (details?.verificationStale) return 'This till has not checked its data recently.';
  return summarizeAreas(details);
}

const REPAIR_STATES: Partial<Record<string, string>> = {
  checking: 'Checking local/server parity now.',
  in_progress: 'Repair is in progress. Keep this device open and online.',
  success: 'Repair completed; the next parity check will clear this attention.',
};

/**
 * Any state without an entry, 'idle' among them, gets the waiting text.
 */
export const describeParityRepairState = (state: string): string =>
  REPAIR_STATES[state] ?? 'Waiting for the next safe repair pass.';
