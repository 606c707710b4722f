// What to do when the cloud says that this device's idea of owners and covers is out of date.
import { localDataEvents } from '#db/events.ts';
import { attempt } from '#lib/attempt.ts';
import { asRecord } from '#lib/values.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';

export const CUSTOMER_COVER_REQUIRED = 'CUSTOMER_COVER_REQUIRED';

export const BOOK_TABLES = ['customers', 'customer_service_covers'] as const;

/** On the error itself, or in the body of the cloud's refusal. */
export const hasErrorCode = (error: unknown, code: string): boolean =>
  asRecord(error).code === code || asRecord(asRecord(error).payload).code === code;

export function isCustomerCoverRequiredError(error: unknown): boolean {
  const { statusCode, status, payload } = asRecord(error);
  return (
    hasErrorCode(error, CUSTOMER_COVER_REQUIRED) ||
    ((statusCode ?? status) === 403 && asRecord(payload).refresh === true)
  );
}

/** Only starts the sync: the refusal that led here is shown without waiting for it. */
export function refreshCustomerBook(reason = 'customer-book-refresh'): void {
  localDataEvents.emit({ tables: BOOK_TABLES, source: 'local-write', reason });
  void attempt('[customer-cover] refresh sync failed', () => triggerForegroundSync());
}

export function refreshCustomerBookIfCoverRequired(error: unknown): boolean {
  if (!isCustomerCoverRequiredError(error)) return false;
  refreshCustomerBook(CUSTOMER_COVER_REQUIRED);
  return true;
}
