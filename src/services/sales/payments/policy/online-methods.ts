// What the cloud says about tenders and its gateway. Answers are kept in memory for five minutes.
import * as v from 'valibot';
import { msSince, nowMs } from '#lib/time.ts';
import { isPaymentMethod, methodsWhere } from '#lib/trade/money/payment-methods.ts';
import { firstText } from '#lib/values.ts';
import { getCachedNetworkStatus } from '#platform/network.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { withQuery } from '#services/cloud/api-request.ts';
import { checked, listOf, textOrNull } from '#services/cloud/reply.ts';
import { type PaymentMethod, TENDERS } from './methods.ts';
import { cacheGlobalPosPaymentPolicy, cacheStorePaymentMethods, resolveStorePosPaymentMethods } from './policy.ts';

/**
 * An answer exactly this old already counts as stale, because `isFresh` compares with a strict
 * less-than.
 */
const FRESH_MS = 300_000;

/** The cloud may list a tender that this version does not know. */
type ListedMethod = Omit<PaymentMethod, 'id'> & { id: string };

/**
 * Takes a missing key or a value of whatever shape, so an odd policy or list does not fail the
 * whole reply. The code that uses the value has to check it, as `parseRemotePosPaymentPolicy` does
 * for the policy.
 */
const anything = v.optional(v.unknown());

/**
 * Loose objects let unknown keys pass, so the cloud can add fields without breaking this check.
 */
const MethodsReply = v.looseObject({
  methods: listOf(v.looseObject({ id: v.string(), name: textOrNull, enabled: anything, description: textOrNull })),
  pos_payment_policy: anything,
  allowed_methods: anything,
});

/**
 * The public key may come under two names, and the first with text wins. When `channels` is null
 * or absent, the methods that go through the provider stand in for it.
 */
const ConfigReply = v.pipe(
  v.looseObject({
    paystack_public_key: textOrNull,
    publicKey: textOrNull,
    callbackUrl: textOrNull,
    channels: v.nullish(
      v.array(v.string()),
      methodsWhere(({ through }) => through === 'provider'),
    ),
    default_provider: textOrNull,
    providers: anything,
  }),
  v.transform((reply) => ({
    publicKey: firstText(reply.paystack_public_key, reply.publicKey),
    callbackUrl: reply.callbackUrl,
    channels: reply.channels,
    defaultProvider: reply.default_provider,
    providers: reply.providers,
  })),
);

type GatewayConfig = v.InferOutput<typeof ConfigReply>;

/**
 * Holds only what the cloud listed, by outlet, with null for a call that names none. Offline
 * tenders are worked out anew on each call and never stored here.
 */
const methodsByStore = new Map<string | null, ListedMethod[]>();
let config: GatewayConfig | null = null;
/**
 * Zero stands for "not fetched yet" and reads as long stale.
 */
let fetchedAt = 0;

const isFresh = (): boolean => msSince(fetchedAt) < FRESH_MS;

/**
 * Clears memory only. The policy and lists that `fetchMethods` wrote to the device stay.
 */
export function clearCache(): void {
  methodsByStore.clear();
  config = null;
  fetchedAt = 0;
}

/** A browser knows only its link, and that stands for the internet here. */
export async function getNetworkStatus() {
  const { isOnline, type } = getCachedNetworkStatus();
  return { isConnected: isOnline, isInternetReachable: isOnline, type };
}

export const hasInternetConnection = async (): Promise<boolean> => (await getNetworkStatus()).isInternetReachable;

export const getCashOnlyMethods = (): PaymentMethod[] => [TENDERS.cash];

/**
 * Without an outlet there is no policy to look up, so cash alone is offered. With one, the result
 * can be empty, when each tender the outlet allows needs the internet.
 */
export async function buildOfflineMethods(storeId?: string | null): Promise<PaymentMethod[]> {
  if (!storeId) return getCashOnlyMethods();
  const allowed = await resolveStorePosPaymentMethods(storeId);
  return allowed.map((id) => TENDERS[id]).filter((method) => !method.requiresOnline);
}

/**
 * When both lists hold an id, the online entry wins but keeps the offline entry's place, since a
 * Map keeps the position of the first insertion.
 */
export const mergeOfflineAndOnlineMethods = (offline: ListedMethod[], online: ListedMethod[]): ListedMethod[] => [
  ...new Map([...offline, ...online].map((method) => [method.id, method])).values(),
];

/**
 * Rejects when the request or the check of the reply fails. The caller must catch that.
 */
async function fetchMethods(storeId: string | null): Promise<void> {
  const reply = await checked(MethodsReply, apiClient.get(withQuery('/payments/methods', { store_id: storeId })));
  if (reply.pos_payment_policy) await cacheGlobalPosPaymentPolicy(reply.pos_payment_policy);
  if (storeId && Array.isArray(reply.allowed_methods)) await cacheStorePaymentMethods(storeId, reply.allowed_methods);
  // Known tenders that work offline are dropped, because `buildOfflineMethods` answers for them
  // from the stored policy. An unknown id stays, is marked as needing the internet and gets the
  // mobile money icon.
  const online = reply.methods
    .filter(({ id }) => !isPaymentMethod(id) || TENDERS[id].requiresOnline)
    .map(({ id, name, enabled, description }) => ({
      id,
      name: name ?? id,
      enabled: enabled !== false,
      description: description ?? '',
      icon: TENDERS[id === 'card' ? 'card' : 'mobile_money'].icon,
      requiresOnline: true,
    }));
  // Memory is written last, so a failure further up leaves the earlier list and its time in place.
  methodsByStore.set(storeId, online);
  fetchedAt = nowMs();
}

export async function getPaymentMethods(
  forceRefresh = false,
  { storeId = null }: { storeId?: string | null } = {},
): Promise<ListedMethod[]> {
  // Worked out before the network is tried, so there is an answer even when the device is offline.
  const offline = await buildOfflineMethods(storeId);
  if (forceRefresh || !methodsByStore.has(storeId) || !isFresh()) {
    if (!(await hasInternetConnection())) return offline;
    // A failed fetch is only logged. The line below then uses the outlet's earlier list, or
    // nothing if there was none.
    await fetchMethods(storeId).catch((error) => console.error('Error fetching payment methods:', error));
  }
  return mergeOfflineAndOnlineMethods(offline, methodsByStore.get(storeId) ?? []);
}

/**
 * A fresh config is returned without looking at the network. Past that, being offline gives null,
 * while a failed request gives the last config held, if there is one.
 */
export async function getPaystackConfig(forceRefresh = false): Promise<GatewayConfig | null> {
  if (!forceRefresh && config && isFresh()) return config;
  if (!(await hasInternetConnection())) {
    console.warn('No internet connection, cannot fetch Paystack config');
    return null;
  }
  try {
    config = await checked(ConfigReply, apiClient.get('/payments/config'));
    fetchedAt = nowMs();
  } catch (error) {
    console.error('Error fetching Paystack config:', error);
  }
  return config;
}
