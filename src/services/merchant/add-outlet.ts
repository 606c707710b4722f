/*
 * Takes a new outlet from the first values of its form to a created store. The defaults are loaded
 * beforehand and handed to `addOutlet` in its setting, together with the key of the form. Creating
 * the store is the one step there whose failure reaches the caller. What follows, giving the store
 * a channel and refreshing the user's outlets, may fail without undoing it, and the answer says
 * whether a channel is still needed.
 */
import { attempt } from '#lib/attempt.ts';
import { type PhoneValue, toE164 } from '#lib/phone.ts';
import { type OutletProducts, outletProductsBody } from '#lib/trade/goods/outlet-products.ts';
import { asRecord, errorMessage, firstNumber, firstText, type JsonRecord } from '#lib/values.ts';
import { refreshUserStores, type UserStoreEntry } from '#services/auth/user-stores.ts';
import { pickDefaultCatalog } from '#services/catalog/outlet-catalog.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import type { MerchantCatalog } from '#services/cloud/business/catalogs.ts';
import { getStore } from '#services/outlets/directory.ts';
import { isStoreTypeScopeComplete, storeTypeScopeBody } from '#services/outlets/store-type-scope.ts';
import { useAuthStore } from '#state/auth-store.ts';

export interface NewOutlet extends OutletProducts {
  name: string;
  phone: PhoneValue;
  storeTypeScope: string;
  openMarketId: string | null;
  /**
   * Decides which of the two fields below is sent. What was filled in for another choice may stay
   * in the form, and `addOutlet` leaves it out.
   */
  warehouseChoice: 'link' | 'create' | 'none';
  warehouseIds: string[];
  newWarehouseName: string;
}

type Outlets = readonly UserStoreEntry[];

/** The open outlet, unless it belongs to another business. */
function selectedAmong(outlets: Outlets): JsonRecord | null {
  // Read at the moment of the call, so the open outlet may differ between loading the defaults and
  // adding the outlet.
  const { selectedStore } = useAuthStore.getState();
  return outlets.some(({ id }) => id === selectedStore?.id) ? asRecord(selectedStore) : null;
}

/** A new outlet starts in the country, and with the currency and the rate, of its siblings. */
export async function newOutletDefaults(outlets: Outlets) {
  const selected = selectedAmong(outlets);
  // The open outlet comes before the first in the list. A business without outlets asks the cloud
  // for nothing and gets the fixed values below.
  const siblingId = firstText(selected?.id, outlets[0]?.id);
  const sibling: JsonRecord = siblingId ? await getStore(siblingId) : {};
  // Each value falls back by itself: the loaded sibling, then the open outlet's copy, then the
  // constant. A sibling with a currency but no tax rate still passes on its currency.
  return {
    countryCode: firstText(sibling.country_code, selected?.country_code) ?? 'GH',
    currencyCode: firstText(sibling.currency_code, selected?.currency_code) ?? 'GHS',
    taxRate: firstNumber(sibling.tax_rate, selected?.tax_rate) ?? 0,
  };
}

const OUTLET_NAME_TOO_SHORT = 'Outlet name must be at least 3 characters';

/** What is wrong with the first step, and where; or null. */
export function newOutletFault({ name, phone, storeTypeScope, openMarketId }: NewOutlet) {
  const at = (field: 'name' | 'phone' | 'place', message: string) => ({ field, message });
  // Faults are looked for in the order name, phone, place, and only the first is told. Spaces
  // around the name do not count, so ' Ab ' has two characters and is refused.
  if (name.trim().length < 3) return at('name', OUTLET_NAME_TOO_SHORT);
  // A number that cannot be put in E.164 form is refused as well, since that form is what
  // `addOutlet` sends.
  if (!phone.nationalNumber.trim() || !toE164(phone))
    return at('phone', 'Enter a contact phone number for this outlet');
  if (isStoreTypeScopeComplete(storeTypeScope, openMarketId)) return null;
  // A scope that is chosen but incomplete is taken to lack its open market.
  return at(
    'place',
    storeTypeScope ? 'Select an open market for this outlet' : 'Select an operating environment for this outlet',
  );
}

export type NewOutletFault = NonNullable<ReturnType<typeof newOutletFault>>;

/** What is offered at first: the goods of the first outlet that there is. */
export const blankOutletProducts = (outlets: Outlets, catalogs: readonly MerchantCatalog[]): OutletProducts => ({
  catalogStrategy: outlets.length > 0 ? 'share_pick' : 'new_catalog',
  newCatalogName: '',
  catalogId: pickDefaultCatalog(catalogs)?.id ?? null,
  copyListings: true,
  sourceOutletId: outlets[0]?.id ?? null,
});

interface Setting {
  merchantId: string | null;
  outlets: Outlets;
  defaults: Awaited<ReturnType<typeof newOutletDefaults>>;
  /** One for each opened form: a second press after a lost answer must not make a second outlet. */
  idempotencyKey: string;
}

const firstChannel = (outlets: Outlets) => firstText(...outlets.map((outlet) => outlet.platformChannelId));

/**
 * True only if the channel was really written. Neither step throws, because the store already
 * exists by now.
 */
async function backfillChannel(storeId: string, asked: string | null): Promise<boolean> {
  // The refreshed list may hold the new store itself, which has no channel to lend.
  const ofSiblings = async () => firstChannel((await refreshUserStores()).filter(({ id }) => id !== storeId));
  const platform_channel_id = asked ?? (await attempt('[AddOutlet] could not load sibling channel', ofSiblings));
  if (!platform_channel_id) return false;
  // The `true` tells a finished request from a failed one, for which `attempt` gives nothing.
  const backfill = () => apiClient.put(apiPath`/stores/${storeId}/profile`, { platform_channel_id }).then(() => true);
  return (await attempt('[AddOutlet] channel backfill failed', backfill)) ?? false;
}

export async function addOutlet(entry: NewOutlet, { merchantId, outlets, defaults, idempotencyKey }: Setting) {
  // An id that is not among the outlets counts as no source at all, for the channel as well as for
  // the goods.
  const source = outlets.find(({ id }) => id === entry.sourceOutletId);
  const selected = selectedAmong(outlets);
  // The outlet that the goods come from has the first say, then the open one, then whichever
  // sibling has a channel.
  const channel =
    firstText(source?.platformChannelId, selected?.platform_channel_id, selected?.platform_category_id) ??
    firstChannel(outlets);
  // The order of the spreads matters, as a later key replaces an earlier one. A missing merchant
  // becomes undefined, which JSON leaves out.
  const body = {
    storeName: entry.name.trim(),
    storePhone: toE164(entry.phone),
    merchant_id: merchantId ?? undefined,
    ...defaults,
    target: ['b2c'],
    platform_channel_id: channel,
    inherit_channel_from_store_id: firstText(source?.id, selected?.id, outlets[0]?.id),
    ...outletProductsBody({ ...entry, sourceOutletId: source?.id ?? null }),
    ...storeTypeScopeBody(entry),
    warehouse_ids: entry.warehouseChoice === 'link' ? entry.warehouseIds : [],
    new_warehouse_name: entry.warehouseChoice === 'create' ? entry.newWarehouseName.trim() : '',
  };
  // Not wrapped in `attempt`: without an answer there is no store to go on with. The caller can
  // send the form again under the same key.
  const answer = await apiClient.post('/stores/add-for-current-user', body, { 'Idempotency-Key': idempotencyKey });
  const store = asRecord(asRecord(answer).store);
  const storeId = firstText(store.id);
  // Either spelling of the channel will do. Without a store id there is nothing to address a
  // backfill to, so none is tried and `needsChannel` stays false.
  const cameWithout = storeId !== null && !firstText(store.platform_channel_id, store.platformChannelId);
  const needsChannel = cameWithout && !(await backfillChannel(storeId, channel));
  // Comes after the backfill, so that the refreshed list can already carry the channel.
  await attempt('[AddOutlet] membership refresh after create failed', refreshUserStores);
  return { storeId, needsChannel };
}

export function outletCreateFailureMessage(error: unknown): string {
  const message = error instanceof Error ? firstText(errorMessage(error, '')) : null;
  const payload = asRecord(error instanceof ApiError ? error.payload : null);
  // The general phrase is passed over for something more telling: with 'Failed to create store' as
  // the message and 'Name taken' in the payload, 'Name taken' is shown.
  const telling = [message, firstText(payload.error, payload.message)].find(
    (text) => text && text !== 'Failed to create store',
  );
  // If the general phrase is all there is, it still comes before the fixed sentence.
  return telling ?? message ?? 'We could not create this outlet. Try again in a moment.';
}
