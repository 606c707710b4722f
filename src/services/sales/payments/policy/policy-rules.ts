// The business says which tenders exist at all; an outlet may choose among them.
import { methodsOffered } from '#lib/trade/money/payment-methods.ts';
import { asRecord, isRecord } from '#lib/values.ts';

/**
 * Serves both as the filter for tenders and as the fallback when a policy enables none.
 */
export const POS_PAYMENT_METHODS = methodsOffered('till');

/** For payments into a customer's account; "cheque" also allows cheques at the till. */
export const LEDGER_METHODS = methodsOffered('account');

export type PosPaymentMethod = (typeof POS_PAYMENT_METHODS)[number];
export type LedgerMethod = (typeof LEDGER_METHODS)[number];

export interface PosPaymentPolicy {
  /** For an outlet that has made no choice. */
  defaults: PosPaymentMethod[];
  /**
   * The upper limit: a tender missing here is not offered, whatever the outlet chose.
   */
  global_enabled: PosPaymentMethod[];
  ledger_enabled: LedgerMethod[];
}

export interface StorePaymentOverride {
  methods: PosPaymentMethod[];
  ledger_enabled: LedgerMethod[];
}

/**
 * Keeps the order of `ids`, not of `allowed`, so an outlet's own order survives. Something other
 * than a list gives an empty one.
 */
const only = <T>(allowed: readonly T[], ids: unknown): T[] =>
  Array.isArray(ids) ? ids.filter((id) => allowed.includes(id)) : [];

/**
 * Copies the fallback, so a caller that changes the result does not change the shared constant.
 */
const orElse = <T>(list: T[], fallback: readonly T[]): T[] => (list.length > 0 ? list : [...fallback]);

export const posMethodsIn = (ids: unknown): PosPaymentMethod[] => only(POS_PAYMENT_METHODS, ids);

export const ledgerMethodsIn = (ids: unknown): LedgerMethod[] => only(LEDGER_METHODS, ids);

/**
 * None of the three lists comes out empty, so feeding a result through again changes nothing. It
 * runs both when a policy is stored and when it is read.
 */
export function parseRemotePosPaymentPolicy(value: unknown): PosPaymentPolicy {
  const policy = isRecord(value) ? value : {};
  return {
    defaults: orElse(posMethodsIn(policy.defaults), ['cash']),
    global_enabled: orElse(posMethodsIn(policy.global_enabled), POS_PAYMENT_METHODS),
    ledger_enabled: orElse(ledgerMethodsIn(policy.ledger_enabled), LEDGER_METHODS),
  };
}

/** An older override is a bare list of tenders. */
export function parseStorePaymentOverride(raw: unknown): StorePaymentOverride {
  // A value that is neither a record nor a list, such as text, ends up as two empty lists.
  const override = isRecord(raw) ? raw : { methods: raw };
  return { methods: posMethodsIn(override.methods), ledger_enabled: ledgerMethodsIn(override.ledger_enabled) };
}

export const availableLedgerMethods = (policy: PosPaymentPolicy): LedgerMethod[] =>
  orElse(ledgerMethodsIn(policy.ledger_enabled), LEDGER_METHODS);

/**
 * With cash and card enabled, a choice of card and cod gives card, and a choice of cod alone falls
 * back to cash. If only card is enabled, a choice of cash gives an empty list, as cash is never
 * forced in.
 */
export function resolveEffectiveMethods(policy: PosPaymentPolicy, rawOverride: unknown): PosPaymentMethod[] {
  const wanted = orElse(parseStorePaymentOverride(rawOverride).methods, policy.defaults);
  return orElse(only(policy.global_enabled, wanted), only(policy.global_enabled, ['cash']));
}

/**
 * "Not set" and "none" differ here: without a `ledger_enabled` list all available methods stand,
 * while an empty list switches them all off. A bare text or number also gives none.
 */
export function resolveEffectiveLedger(policy: PosPaymentPolicy, rawOverride: unknown): LedgerMethod[] {
  if (rawOverride !== undefined && typeof rawOverride !== 'object') return [];
  const available = availableLedgerMethods(policy);
  const chosen = asRecord(rawOverride).ledger_enabled;
  return Array.isArray(chosen) ? only(available, chosen) : available;
}
