export const RETURN_CODES = {
  ELIGIBLE: 'eligible',
  SALE_NOT_FOUND: 'SALE_NOT_FOUND',
  SALE_VOIDED: 'SALE_VOIDED',
  SALE_FULLY_REFUNDED: 'SALE_FULLY_REFUNDED',
  SALE_INELIGIBLE_FULFILLMENT: 'SALE_INELIGIBLE_FULFILLMENT',
  NO_ITEMS: 'NO_ITEMS',
  INVALID_AMOUNT: 'INVALID_AMOUNT',
  MISSING_ORIGINAL_LINE: 'MISSING_ORIGINAL_LINE',
  OVER_RETURN: 'OVER_RETURN',
  // Only the cloud answers with these.
  INELIGIBLE_SALE: 'INELIGIBLE_SALE',
  PERMISSION_DENIED: 'PERMISSION_DENIED',
  INSUFFICIENT_FLOOR_STOCK: 'INSUFFICIENT_FLOOR_STOCK',
  PROVIDER_REFUND_FAILED: 'PROVIDER_REFUND_FAILED',
  PROVIDER_REFUND_UNSUPPORTED: 'PROVIDER_REFUND_UNSUPPORTED',
} as const;

export type ReturnCode = (typeof RETURN_CODES)[keyof typeof RETURN_CODES];

const NOT_FINAL: ReturnCode[] = ['eligible', 'PROVIDER_REFUND_FAILED', 'PROVIDER_REFUND_UNSUPPORTED'];

export const TERMINAL_RETURN_REJECTION_CODES: ReadonlySet<string> = new Set(
  Object.values(RETURN_CODES).filter((code) => !NOT_FINAL.includes(code)),
);

export const isTerminalReturnRejection = (code: unknown): boolean =>
  TERMINAL_RETURN_REJECTION_CODES.has(String(code ?? ''));

/** On the outbox row of a return that waits for a person, because its provider has made no refund. */
export const REFUND_DECLINED_MESSAGE =
  'The payment provider did not make this refund. Send it again, or pay it in cash under Payment issues.';
