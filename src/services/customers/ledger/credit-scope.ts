// A ledger row from outside the device is written only when everything about it names the same outlet.
import { firstText } from '#lib/values.ts';

interface CreditScopeInput {
  store_id?: unknown;
  tenant_id?: unknown;
  /** The outlet that is open, or being downloaded. */
  contextStoreId?: unknown;
  customer?: { store_id?: unknown } | null;
}

type Candidates = Record<keyof typeof SOURCES, string | null>;

export type CreditScopeResult =
  | { ok: true; storeId: string; source: (typeof SOURCES)[keyof typeof SOURCES] }
  | {
      ok: false;
      error: { code: 'MISSING_CREDIT_SCOPE' | 'INVALID_CREDIT_SCOPE'; message: string; candidates: Candidates };
    };

/** In order of precedence. */
const SOURCES = {
  store_id: 'store_id',
  tenant_id: 'tenant_id',
  contextStoreId: 'context_store_id',
  customerStoreId: 'customer_store_id',
} as const;

const asId = (value: unknown): string | null => firstText(typeof value === 'number' ? String(value) : value);

const candidatesOf = (input: CreditScopeInput): Candidates => ({
  store_id: asId(input.store_id),
  tenant_id: asId(input.tenant_id),
  contextStoreId: asId(input.contextStoreId),
  customerStoreId: asId(input.customer?.store_id),
});

export function resolveCreditTransactionScope(input: CreditScopeInput): CreditScopeResult {
  const candidates = candidatesOf(input);
  for (const name of Object.keys(SOURCES) as (keyof Candidates)[]) {
    const storeId = candidates[name];
    if (storeId) return { ok: true, storeId, source: SOURCES[name] };
  }
  const message = 'Credit transaction is missing store scope (store_id/tenant_id/context/customer).';
  return { ok: false, error: { code: 'MISSING_CREDIT_SCOPE', message, candidates } };
}

/** `localStoreIds` are the outlets that the device holds, read once for any number of rows. Null accepts any. */
export function resolveAndValidateCreditTransactionScope(
  input: CreditScopeInput,
  localStoreIds: ReadonlySet<string> | null,
): CreditScopeResult {
  const scope = resolveCreditTransactionScope(input);
  if (!scope.ok) return scope;
  const candidates = candidatesOf(input);
  const invalid = (message: string) =>
    ({ ok: false, error: { code: 'INVALID_CREDIT_SCOPE', message, candidates } }) as const;
  if (Object.values(candidates).some((candidate) => candidate && candidate !== scope.storeId)) {
    return invalid('Credit transaction scope candidates disagree; refusing a cross-outlet local write.');
  }
  return !localStoreIds || localStoreIds.has(scope.storeId)
    ? scope
    : invalid(`Credit transaction references an outlet that is not present locally: ${scope.storeId}`);
}
