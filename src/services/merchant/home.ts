// What the business's home shows. Every read of the device is time-boxed: a busy database must not hold the page.
import { isDbBusyError } from '#db/errors.ts';
import { getRow } from '#db/rows.ts';
import type { LocalDb } from '#db/types.ts';
import { withTimeoutOr } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { isOnline } from '#platform/network.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { getUserStores } from '#services/auth/user-stores.ts';
import { listMyMerchants } from '#services/cloud/business/profile.ts';
import { type StoreMembershipSummary, toStoreMembershipSummaries } from '#services/navigation/post-login.ts';
import { listCachedStores } from '#services/outlets/directory.ts';
import { resolvePlatformChannelId } from '#services/outlets/setup/migration-status.ts';
import { getLocalStoreStatus, isSavedHere } from '#services/sync/download/store/local-status.ts';

/**
 * How long the statuses of all outlets together may take, since they are read side by side.
 */
export const HUB_LOCAL_STATUS_TIMEOUT_MS = 1500;
const LOCAL_MERCHANT_TIMEOUT_MS = 1500;
const CACHED_STORES_TIMEOUT_MS = 2500;

type Outlets = readonly StoreMembershipSummary[];

export interface HomeMerchant {
  id: string;
  name: string;
  legal_name?: string | null;
  entity_type?: string | null;
  kyc_status?: string | null;
}

export interface HomeOutlet extends StoreMembershipSummary {
  offlineAvailable: boolean;
}

/**
 * Lets a caller replace where the outlets come from; what is left out uses the real network, cloud
 * and device.
 */
interface Sources {
  online?(): Promise<boolean>;
  remote?(): Promise<Outlets>;
  cached?(): Promise<Outlets>;
}

/**
 * Lists the user's outlets from the cloud when it can be reached and from the device otherwise.
 * Both lists go through the same conversion, so callers can't tell them apart by shape.
 */
export async function loadMembershipStores(authMode: string | null, sources: Sources = {}) {
  const { online = isOnline, remote = getUserStores, cached = listCachedStores } = sources;
  // A device that takes longer than 2500 ms counts as having no saved outlets.
  const saved = async () =>
    toStoreMembershipSummaries(await withTimeoutOr<Outlets, []>(cached(), CACHED_STORES_TIMEOUT_MS, []));
  // In offline mode the network isn't even asked about.
  if (authMode === 'offline' || !(await online())) return saved();
  try {
    return toStoreMembershipSummaries(await remote());
  } catch (error) {
    const fallback = await attempt('[MerchantHome] Failed to list the saved outlets', saved);
    // An empty fallback proves nothing, as it may come from the time limit. Returning it would
    // look like a user without outlets, so the cloud's error is thrown instead.
    if (fallback?.length) return fallback;
    throw error;
  }
}

/**
 * Finds the businesses behind the outlets, trying the device, then the cloud, then the outlets'
 * own names. The later steps run only when the device lacks at least one.
 */
export async function resolveMerchantsForStores(outlets: Outlets): Promise<HomeMerchant[]> {
  // Drops missing ids and repeats: outlets of A, A and null give just A.
  const ids = [...new Set(outlets.flatMap(({ merchantId }) => merchantId || []))];
  const local: HomeMerchant[] = [];
  for (const id of ids) {
    // Read one after another, each with its own limit, so three unanswered reads can take 4500 ms.
    // A failed or late read only leaves its business out of `local`; a busy database isn't worth a
    // warning.
    const row = await withTimeoutOr(getRow('merchants', id), LOCAL_MERCHANT_TIMEOUT_MS, null).catch((error) => {
      if (!isDbBusyError(error)) console.warn('[MerchantService] Local merchant read failed', id, error);
    });
    if (row) local.push(row);
  }
  if (local.length === ids.length) return local;
  const mine =
    (await isOnline()) &&
    (await attempt('[MerchantService] listMyMerchants failed; using local cache', () => listMyMerchants()));
  // The cloud's list replaces the local rows altogether, cut down to businesses that the outlets
  // belong to. `mine` is false without a network and undefined after a failure, and both fall
  // through.
  if (mine) return mine.filter(({ id }) => ids.includes(id));
  // A till holds its own business only. Another one's outlet would be listed nowhere, so its name stands for both.
  const nameOf = (id: string) => outlets.find(({ merchantId }) => merchantId === id)?.name ?? '';
  // Keeps the order of the ids, and gives each one an entry even if neither source knew it.
  return ids.map((id) => local.find((merchant) => merchant.id === id) ?? { id, name: nameOf(id) });
}

export async function buildMerchantHomeData(
  outlets: Outlets,
  merchantId: string | null,
  offline: Record<string, boolean>,
) {
  // An outlet whose business the device doesn't know would otherwise be listed nowhere.
  const kept = outlets.filter((outlet) => !merchantId || (outlet.merchantId || merchantId) === merchantId);
  // Given all outlets and not just `kept`, because the user must be able to switch to the other
  // businesses too.
  const merchants = await resolveMerchantsForStores(outlets);
  // Without a chosen id the first business is shown. A chosen id that wasn't found gives null, not
  // some other business.
  return {
    merchant: merchants.find(({ id }) => !merchantId || id === merchantId) ?? null,
    /** All that the user can switch between. */
    merchants,
    outlets: kept.map((outlet): HomeOutlet => ({ ...outlet, offlineAvailable: offline[outlet.id] ?? false })),
  };
}

export type MerchantHomeData = Awaited<ReturnType<typeof buildMerchantHomeData>>;

export async function hydrateHubOutlets(
  outlets: Outlets,
  {
    merchantId = null as string | null,
    readStatus = getLocalStoreStatus,
    timeoutMs = HUB_LOCAL_STATUS_TIMEOUT_MS,
  } = {},
): Promise<MerchantHomeData> {
  // Filled by the reads as they finish, so whatever has arrived when time runs out can be used.
  const offline: Record<string, boolean> = {};
  const reads = outlets.map(async ({ id }) => {
    // A failed read counts as not saved, so that one bad outlet doesn't cut short the wait for the
    // others.
    offline[id] = await readStatus(id).then(isSavedHere, () => false);
  });
  await withTimeoutOr(Promise.all(reads), timeoutMs, null);
  // Passes a copy, since reads that missed the limit go on writing into `offline` afterwards.
  return buildMerchantHomeData(outlets, merchantId, { ...offline });
}

/**
 * Shared by writing and checking the dismissal, which is kept per outlet.
 */
const dismissalKey = (storeId: string) => `merchant:channel_prompt_dismissed:${storeId}`;

export const dismissChannelPrompt = (storeId: string): void => keyValueStorage.setItem(dismissalKey(storeId), '1');

/** The first owned outlet that has no store channel, and whose reminder was not dismissed. */
export async function findOutletWithoutChannel(outlets: Outlets, db?: LocalDb): Promise<StoreMembershipSummary | null> {
  for (const outlet of outlets) {
    // The role is compared without regard to case or surrounding spaces. Both checks come before
    // the database is read.
    if (outlet.role.trim().toLowerCase() !== 'owner' || keyValueStorage.getItem(dismissalKey(outlet.id)) === '1')
      continue;
    // The membership may already name a channel, which saves reading the row. Otherwise the stored
    // outlet decides, and the search stops at the first one without a channel.
    if (resolvePlatformChannelId({ platform_channel_id: outlet.platformChannelId })) continue;
    if (!resolvePlatformChannelId(await getRow('stores', outlet.id, db))) return outlet;
  }
  return null;
}
