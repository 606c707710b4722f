// The store that a sign-up creates, and finding it again after a lost answer or a reload.

import * as v from 'valibot';
import { attempt, attemptSync } from '#lib/attempt.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { outletProductsBody } from '#lib/trade/goods/outlet-products.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, firstText } from '#lib/values.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { tabStorage } from '#platform/storage.ts';
import { rememberOutlet } from '#services/auth/session/outlet-state.ts';
import { requireToken } from '#services/auth/session/require-token.ts';
import { requestLogin } from '#services/auth/sign-in/credentials.ts';
import { adoptLogin, login } from '#services/auth/sign-in/login.ts';
import { getUserStores, invalidateUserStoresCache, type UserStoreEntry } from '#services/auth/user-stores.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { updateBusinessProfile } from '#services/cloud/business/profile.ts';
import { oncePerForm } from '#services/cloud/once-per-form.ts';
import { checked, listOf, numericOrNull, textOrNull } from '#services/cloud/reply.ts';
import { type SelectedStore, setSelectedStore, useAuthStore } from '#state/auth-store.ts';
import { type OnboardingData, useOnboardingStore } from '#state/onboarding-store.ts';
import { getStore } from '../directory.ts';
import { correctNewStore } from '../store-profile.ts';
import { storeTypeScopeBody } from '../store-type-scope.ts';
import { accountPhone } from './answers.ts';

export interface StoreDetails {
  name: string;
  /** E.164. */
  phone: string;
  code: string;
  address: string;
  town: string;
  latitude: number;
  longitude: number;
}

const CreatedStore = v.looseObject({
  id: v.string(),
  name: v.string(),
  currency_code: textOrNull,
  tax_rate: numericOrNull,
  merchant_id: textOrNull,
  store_code: textOrNull,
});

const Created = v.pipe(
  v.unknown(),
  v.transform((reply) => ({ store: reply, ...asRecord(reply) })),
  v.object({
    store: CreatedStore,
    duplicatePhoneWarning: v.nullish(v.object({ stores: listOf(v.object({ name: v.string() })) })),
  }),
);

export class SignInRefusedError extends UserError {}

const wizard = () => useOnboardingStore.getState();

/** Whether the account was there before this sign-up. `firstStore` is the address's mark for that. */
export const isCurrentUserRoad = (firstStore: boolean): boolean =>
  firstStore || Boolean(wizard().data.isAddingStoreForSelf || wizard().data.isCreatingFirstStore);

export function noteStoreDetails({ name, phone, code, address, town, latitude, longitude }: StoreDetails): void {
  wizard().updateData({
    storeName: name,
    storePhone: phone,
    storeCode: code,
    storeAddress: address,
    storeTownArea: town,
    storeLatitude: latitude,
    storeLongitude: longitude,
    locationCapturedAt: nowIso(),
    storeIntent: 'create-now',
  });
}

/** Somebody who chose to create a store in the middle of signing in has no session yet. */
export async function ensureSignedIn(): Promise<void> {
  const { data, updateData } = wizard();
  const { phoneNumber, passcode, tempAuthStoreId } = data;
  if (!(await secureStorage.getAuthToken()) && phoneNumber && passcode && tempAuthStoreId) {
    await login(phoneNumber, passcode, tempAuthStoreId).catch((cause) => {
      // The failed sign-in has emptied the wizard, and the next try needs it.
      updateData(data);
      throw new SignInRefusedError('Could not authenticate with your credentials. Please try logging in again.', {
        cause,
      });
    });
  }
  await requireToken('Authentication required');
}

const placeOf = ({ storeTypeScope, openMarketId }: OnboardingData) =>
  storeTypeScopeBody({ storeTypeScope: storeTypeScope ?? null, openMarketId: openMarketId ?? null });

function requestFor(details: StoreDetails, currentUserRoad: boolean, stores: UserStoreEntry[] = []) {
  const { data } = wizard();
  const { merchantId } = data;
  const open = useAuthStore.getState().selectedStore;
  const selected = data.isAddingStoreForSelf && (!merchantId || open?.merchant_id === merchantId) ? open : null;
  const siblings = stores.filter((store) => !merchantId || store.merchantId === merchantId);
  const ofSiblings = data.isAddingStoreForSelf ? siblings.map((store) => store.platformChannelId) : [];
  const common = {
    merchant_id: merchantId,
    ...placeOf(data),
    ...(data.products && outletProductsBody(data.products)),
    address: details.address,
    target: ['b2c'],
    platform_channel_id: firstText(
      data.platformChannelId,
      data.platformCategoryId,
      selected?.platform_channel_id,
      selected?.platform_category_id,
      ...ofSiblings,
    ),
  };
  if (currentUserRoad) {
    const body = {
      ...common,
      storeName: details.name,
      storePhone: details.phone,
      countryCode: data.countryCode,
      currencyCode: data.currency,
      town: details.town,
      gpsLat: details.latitude,
      gpsLng: details.longitude,
      taxRate: data.taxPercentage,
      inherit_channel_from_store_id: selected?.id ?? null,
      username: data.username,
      userCountryCode: data.countryCode,
    };
    return { path: '/stores/add-for-current-user', body };
  }
  const body = {
    ...common,
    name: details.name,
    currency: data.currency,
    tax_percentage: data.taxPercentage,
    store_code: details.code,
    phone: details.phone,
    town_area: details.town,
    latitude: details.latitude,
    longitude: details.longitude,
    country_code: data.countryCode,
  };
  return { path: '/stores', body };
}

const fromEntry = (entry: UserStoreEntry): SelectedStore => ({
  id: entry.id,
  name: entry.name,
  merchant_id: entry.merchantId,
  store_code: entry.storeCode,
  logo_url: entry.logoUrl,
  platform_channel_id: entry.platformChannelId,
});

const TRY_KEY = 'signup:stores-before-try';

const userId = () => useAuthStore.getState().user?.id ?? '';

/** What the user owned when they first sent the form. A lost answer and a reload must not make a second store. */
function storesBeforeTry(): string[] | undefined {
  const noted = asRecord(tabStorage.getJson(TRY_KEY));
  return noted.userId === userId() && Array.isArray(noted.ids) ? noted.ids : undefined;
}

const noteTry = (ids: string[]): void =>
  attemptSync('[StoreSetup] Could not note the try', () => tabStorage.setJson(TRY_KEY, { userId: userId(), ids }));

/** What is sent from now on is another store. */
export const forgetStoreTry = (): void => tabStorage.removeItem(TRY_KEY);

/** Selected and remembered, but not on the device yet: the download step brings it. */
async function select(store: SelectedStore): Promise<void> {
  forgetStoreTry();
  const { data, updateData } = wizard();
  const { user } = useAuthStore.getState();
  await attempt('[StoreSetup] Could not remember the new store', () => rememberOutlet(userId(), store.id));
  updateData({ createdStoreId: store.id });
  setSelectedStore({
    ...store,
    currency_code: store.currency_code ?? data.currency,
    tax_rate: store.tax_rate ?? data.taxPercentage,
    country_code: data.countryCode ?? user?.country_code,
    ...placeOf(data),
    owner_id: userId(),
    is_active: true,
    created_at: nowIso(),
    awaitsDownload: true,
  });
}

interface Creation {
  id: string;
  phoneSharedWith: string[];
}

/** Shared by all forms: signing in on the way mounts a new one, which can be sent again. */
let underWay: Promise<Creation> | undefined;

/** Somebody came back to the form, who has a store by now and did not ask for another. */
export class OwnsStoreError extends UserError {}

/** Somebody chose to add one to a business, or is still making it. */
export function isStoreWanted({ data, isDemoMode }: { data: OnboardingData; isDemoMode: boolean }): boolean {
  const { isAddingStoreForSelf, merchantId, tempAuthStoreId, createdStoreId } = data;
  return Boolean(
    isDemoMode || isAddingStoreForSelf || merchantId || tempAuthStoreId || createdStoreId || storesBeforeTry(),
  );
}

const ownStores = (stores: UserStoreEntry[]) => stores.filter(({ role }) => role === 'owner');

export const ownsStore = async (): Promise<boolean> => ownStores(await getUserStores()).length > 0;

/** The business that came with a first store is called after it. */
async function renameBusiness({ merchantId, name: before }: UserStoreEntry, name: string): Promise<void> {
  const isAdded = wizard().data.merchantId !== undefined;
  if (!merchantId || isAdded || name === before || storesBeforeTry()?.length !== 0) return;
  await attempt('[StoreSetup] Could not rename the business', () => updateBusinessProfile(merchantId, { name }));
}

/** One for each opened form. However often it is called, it makes one store. */
export function storeCreation() {
  const formId = newSyncUuid();

  /** The store of an earlier try whose answer was lost. */
  function madeEarlier(stores: UserStoreEntry[]): UserStoreEntry | undefined {
    const { merchantId } = wizard().data;
    // Whoever runs somebody else's business owns none of its outlets.
    const owned = merchantId ? stores.filter((store) => store.merchantId === merchantId) : ownStores(stores);
    const before = storesBeforeTry();
    if (before) return owned.find(({ id }) => !before.includes(id));
    if (owned.length > 0 && !isStoreWanted(wizard())) throw new OwnsStoreError();
    noteTry(owned.map(({ id }) => id));
  }

  async function create(details: StoreDetails, currentUserRoad: boolean): Promise<Creation> {
    await ensureSignedIn();
    const stores = await attempt('[StoreSetup] could not inherit channel from existing outlets', () =>
      getUserStores({ force: true }),
    );
    const earlier = stores && madeEarlier(stores);
    if (earlier) {
      // It may have been corrected since.
      await correctNewStore(earlier.id, details);
      await renameBusiness(earlier, details.name);
      await select({ ...fromEntry(earlier), name: details.name });
      return { id: earlier.id, phoneSharedWith: [] };
    }
    const { path, body } = requestFor(details, currentUserRoad, stores);
    const reply = apiClient.post(path, body, oncePerForm(formId, body));
    const { store, duplicatePhoneWarning } = await checked(Created, reply);
    invalidateUserStoresCache();
    const { id, name, currency_code, tax_rate, merchant_id, store_code } = store;
    await select({ id, name, currency_code, tax_rate, merchant_id, store_code });
    return { id, phoneSharedWith: duplicatePhoneWarning?.stores.map((other) => other.name) ?? [] };
  }

  return (details: StoreDetails, currentUserRoad: boolean): Promise<Creation> => {
    underWay ??= create(details, currentUserRoad).finally(() => {
      underWay = undefined;
    });
    return underWay;
  };
}

/** Signs the owner in to the new store, which lets their passcode open it here without a network. */
export async function provisionOwnerPasscode(storeId: string): Promise<void> {
  const { passcode } = wizard().data;
  const phone = accountPhone(useAuthStore.getState().user);
  // A reload forgets the passcode. The download then brings its record.
  if (passcode && phone) await adoptLogin(await requestLogin({ phone, passcode, storeId }), passcode, phone);
}

/** After a reload: selects the store that was being set up. False when the account has none. */
export async function resumeNewStore(): Promise<boolean> {
  const owned = (await getUserStores()).filter(({ role }) => role === 'owner');
  const { currentStoreId } = useAuthStore.getState();
  const store = owned.find(({ id }) => id === currentStoreId) ?? (owned.length === 1 ? owned[0] : undefined);
  if (!store) return false;
  // The list leaves the banner out, and the branding step would save over it.
  const { banner_image_url } = await getStore(store.id);
  await select({ ...fromEntry(store), banner_image_url: firstText(banner_image_url) });
  return true;
}
