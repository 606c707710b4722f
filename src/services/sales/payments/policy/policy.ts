// An outlet's tenders, answered from what the device has stored. Nothing here expires.
import { getAppState, setAppState } from '#db/app-state.ts';
import { getRow, upsertRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { nowIso, nowMs } from '#lib/time.ts';
import { asRecord, type JsonRecord, parseJson } from '#lib/values.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import {
  availableLedgerMethods,
  type LedgerMethod,
  ledgerMethodsIn,
  type PosPaymentMethod,
  type PosPaymentPolicy,
  parseRemotePosPaymentPolicy,
  posMethodsIn,
  resolveEffectiveLedger,
  resolveEffectiveMethods,
} from './policy-rules.ts';

const POLICY_KEY = 'pos_payment_policy';
/**
 * One entry for each outlet, so outlets on the same device do not overwrite each other.
 */
export const methodsKey = (storeId: string) => `pos_payment_methods_cache:${storeId}`;
const ledgerKey = (storeId: string) => `pos_ledger_enabled_cache:${storeId}`;

/**
 * Null means nothing usable is stored. Callers depend on that to tell it from a stored empty list.
 */
export const readCache = async (key: string, db?: LocalDb): Promise<unknown> =>
  parseJson(await getAppState(key, db)) ?? null;

const cacheList = (key: string, methods: readonly unknown[], db?: LocalDb): Promise<void> =>
  setAppState(key, JSON.stringify({ methods, cachedAt: nowMs() }), db);

/**
 * The policy is cleaned before it is stored, so even null is saved as a complete policy with cash
 * as the default.
 */
export const cacheGlobalPosPaymentPolicy = (policy: unknown): Promise<void> =>
  setAppState(POLICY_KEY, JSON.stringify(parseRemotePosPaymentPolicy(policy)));

/**
 * With nothing stored yet, this gives cash as the default and every tender and ledger method as
 * enabled.
 */
export const getCachedGlobalPosPaymentPolicy = async (db?: LocalDb): Promise<PosPaymentPolicy> =>
  parseRemotePosPaymentPolicy(await readCache(POLICY_KEY, db));

/**
 * Stores the list as it was handed in, while the ledger list below is filtered first.
 */
export const cacheStorePaymentMethods = (storeId: string, methods: readonly unknown[], db?: LocalDb): Promise<void> =>
  cacheList(methodsKey(storeId), methods, db);

export const cacheStoreLedgerEnabled = (storeId: string, methods: readonly unknown[], db?: LocalDb): Promise<void> =>
  cacheList(ledgerKey(storeId), ledgerMethodsIn(methods), db);

/**
 * Null says that no list was ever stored, and an empty list says that none is allowed.
 * `resolveStoreLedgerEnabled` falls back to the policy only for null.
 */
export async function getCachedStoreLedgerEnabled(storeId: string, db?: LocalDb): Promise<LedgerMethod[] | null> {
  const cached = await readCache(ledgerKey(storeId), db);
  return cached === null ? null : ledgerMethodsIn(asRecord(cached).methods);
}

export const getStorePaymentOverrideRaw = async (storeId: string, db?: LocalDb): Promise<unknown> =>
  parseJson((await getRow('store_settings', storeId, db))?.pos_payment_methods) ?? null;

/**
 * The order of the pair matters: it is spread straight into the arguments of
 * `resolveEffectiveMethods`.
 */
const readPolicyAndOverride = (storeId: string, db?: LocalDb) =>
  Promise.all([getCachedGlobalPosPaymentPolicy(db), getStorePaymentOverrideRaw(storeId, db)]);

export const resolveStorePosPaymentMethods = async (storeId: string, db?: LocalDb): Promise<PosPaymentMethod[]> =>
  resolveEffectiveMethods(...(await readPolicyAndOverride(storeId, db)));

/**
 * The outlet's own choice comes first, even one that says nothing of the ledger. Without a choice,
 * the list cached from the cloud counts, and failing that the policy.
 */
export async function resolveStoreLedgerEnabled(storeId: string, db?: LocalDb): Promise<LedgerMethod[]> {
  const [policy, override] = await readPolicyAndOverride(storeId, db);
  if (override !== null) return resolveEffectiveLedger(policy, override);
  return (await getCachedStoreLedgerEnabled(storeId, db)) ?? availableLedgerMethods(policy);
}

/** Keeps a choice that the cloud already holds, so nothing is queued. */
export function persistStorePosPaymentOverride(
  storeId: string,
  tenders: readonly string[],
  ledger?: readonly string[],
): Promise<void> {
  // The earlier choice is read and the row and caches are written in one transaction, so they
  // change together or not at all. Each call inside must be given `db` to take part in it.
  return withDbTransaction(
    async (db) => {
      const methods = posMethodsIn(tenders);
      // A caller that passes no ledger list keeps the one saved earlier. An empty list is a choice
      // of its own and replaces it.
      const chosen = ledger ?? asRecord(await getStorePaymentOverrideRaw(storeId, db)).ledger_enabled;
      // Keep "not set" as it is: an empty list would switch cheques off.
      const ledger_enabled = Array.isArray(chosen) ? ledgerMethodsIn(chosen) : undefined;
      // `JSON.stringify` leaves out a key whose value is undefined, so "not set" is stored as a
      // missing key, which `resolveEffectiveLedger` reads as all available methods.
      const pos_payment_methods = JSON.stringify({ methods, ledger_enabled });
      await upsertRow('store_settings', { store_id: storeId, pos_payment_methods, updated_at: nowIso() }, db);
      await cacheStorePaymentMethods(storeId, methods, db);
      // Skipped when nothing is set, which leaves the cached ledger list as it was.
      if (ledger_enabled) await cacheStoreLedgerEnabled(storeId, ledger_enabled, db);
    },
    { reason: 'pos-payment-override' },
  );
}

/** Never throws: without the cloud the stored policy stands. */
export async function refreshPosPaymentPolicyFromApi(storeId: string | null | undefined): Promise<void> {
  if (!storeId) return;
  await attempt('[pos-payment-policy] Failed to refresh policy from API', async () => {
    const answer = await apiClient.get<JsonRecord>(apiPath`/payments/methods?store_id=${storeId}`);
    // Each part is stored only if the reply holds it, so a partial answer leaves the rest as it
    // stands. An empty `ledger_enabled` is still a list and is stored as "none".
    if (answer.pos_payment_policy) await cacheGlobalPosPaymentPolicy(answer.pos_payment_policy);
    if (Array.isArray(answer.allowed_methods)) await cacheStorePaymentMethods(storeId, answer.allowed_methods);
    if (Array.isArray(answer.ledger_enabled)) await cacheStoreLedgerEnabled(storeId, answer.ledger_enabled);
  });
}
