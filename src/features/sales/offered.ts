// Offered to callers to come: the phone that a receipt names.
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { pickReceiptPhone, resolveReceiptPhone } from '#services/sales/receipt-data.ts';

/** The outlet's own phone at once; without one, its owner's as soon as that is read. */
export function useReceiptPhone(store: { id?: string | null; phone?: string | null } | null): string | null {
  const found = useLocalQuery((db) => resolveReceiptPhone(store, db), [store?.id, store?.phone]);
  return found.loading || found.error ? pickReceiptPhone(store?.phone) : (found.data ?? null);
}
