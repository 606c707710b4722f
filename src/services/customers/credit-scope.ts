// A ledger row from outside the device is written only when everything about it names the same outlet.
import { firstText } from '#lib/values.ts';

export interface CreditScopeInput {
  store_id?: unknown;
  tenant_id?: unknown;
  /** The outlet that is open, or being downloaded. */
  contextStoreId?: unknown;
  customer?: { store_id?: unknown } | null;
}

export type CreditScope =
  | { ok: true; storeId: string }
  | { ok: false; error: { code: 'MISSING_CREDIT_SCOPE' | 'INVALID_CREDIT_SCOPE'; message: string } };

const invalid = (message: string): CreditScope => ({ ok: false, error: { code: 'INVALID_CREDIT_SCOPE', message } });

/** `localStoreIds` are the outlets that the device holds, read once for any number of rows. */
export function resolveAndValidateCreditTransactionScope(
  input: CreditScopeInput,
  localStoreIds: ReadonlySet<string>,
): CreditScope {
  const candidates = [input.store_id, input.tenant_id, input.contextStoreId, input.customer?.store_id]
    .map((value) => firstText(typeof value === 'number' ? String(value) : value))
    .filter((value) => value !== null);
  const [storeId] = candidates;
  if (!storeId) {
    const message = 'Credit transaction is missing store scope (store_id/tenant_id/context/customer).';
    return { ok: false, error: { code: 'MISSING_CREDIT_SCOPE', message } };
  }
  if (candidates.some((candidate) => candidate !== storeId)) {
    return invalid('Credit transaction scope candidates disagree; refusing a cross-outlet local write.');
  }
  return localStoreIds.has(storeId)
    ? { ok: true, storeId }
    : invalid(`Credit transaction references an outlet that is not present locally: ${storeId}`);
}
