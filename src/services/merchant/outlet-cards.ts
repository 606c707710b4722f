/*
 * Turns the user's stores into cards for one business and picks the one to select; time zone,
 * terminal counts and status are fixed values, not readings.
 */
import { knownCurrency } from '#lib/money.ts';
import { getUserStores } from '#services/auth/user-stores.ts';

/**
 * 'Adum - Main' gives 'Adum'. A name that begins with a separator leaves '' and is then kept
 * whole.
 */
export const outletShortName = (name: string): string => name.split(/[-–|]/)[0]?.trim() || name;

export const toDemoOutlet = (store: {
  id: string;
  name: string;
  storeCode?: string | null;
  logoUrl?: string | null;
  currencyCode?: string | null;
}) => ({
  id: store.id,
  name: store.name,
  shortName: outletShortName(store.name),
  code: store.storeCode || '—',
  logoUrl: store.logoUrl,
  currency: knownCurrency(store.currencyCode),
  timezone: 'UTC+0',
  terminalsOnline: 0,
  terminalsTotal: 0,
  status: 'online',
});

export type DemoOutlet = ReturnType<typeof toDemoOutlet>;

/** The business's outlets, and the one to select. */
export async function loadMerchantOutlets(merchantId: string | null, preferredStoreId?: string | null) {
  const outlets: DemoOutlet[] = (await getUserStores())
    .filter((store) => store.merchantId === merchantId)
    .map(toDemoOutlet);
  // A preferred outlet of another business is not in the list, so the first one is taken, or null
  // when there is none.
  return { outlets, storeId: (outlets.find(({ id }) => id === preferredStoreId) ?? outlets[0])?.id ?? null };
}
