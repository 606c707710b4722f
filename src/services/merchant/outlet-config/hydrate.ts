/*
 * Gathers what is needed to edit one outlet. `hydrateOutlet` reads the store first and checks
 * whose it is, then reads the other sources side by side and merges them into one form with its
 * lists of choices. The reads share a `sourceReader`, whose `failed` tells an empty list from one
 * that did not load. `loadOutletSetup` takes the short way, with the store and its basics alone.
 */
import { ApiError } from '#services/cloud/api-error.ts';
import { listMerchantCatalogs } from '#services/cloud/business/catalogs.ts';
import {
  getOutletAssets,
  listMerchantSuppliers,
  listMerchantWarehouses,
} from '#services/cloud/business/outlet-assets.ts';
import { STORE_TYPE_SCOPES } from '#services/outlets/store-type-scope.ts';
import { toWizardCatalogOption, toWizardSupplierOption, toWizardWarehouseOption } from '../outlet-wizard/options.ts';
import type { OutletForm } from './form.ts';
import { ACCOUNT_PAYMENT_OPTIONS, POS_PAYMENT_OPTIONS } from './payment-options.ts';
import { readOutletBasics, readStore, readTenders, readVisibility, sourceReader } from './sources.ts';

/**
 * Used when the tenders cannot be read: every payment option then appears.
 */
const DEFAULT_TENDERS = {
  posPayments: POS_PAYMENT_OPTIONS,
  accountPayments: ACCOUNT_PAYMENT_OPTIONS,
};

/**
 * Keeps warehouses that name no business and drops those that name another one.
 */
export const listOwnWarehouseRows = async (merchantId: string) =>
  (await listMerchantWarehouses(merchantId)).filter(({ merchant_id }) => !merchant_id || merchant_id === merchantId);

export const listOwnWarehouses = async (merchantId: string) =>
  (await listOwnWarehouseRows(merchantId)).map(toWizardWarehouseOption);

/** Fails only when the outlet itself cannot be read. Any other source gives its defaults and is listed in `failed`. */
export async function hydrateOutlet(merchantId: string, storeId: string) {
  // Read outside the `reader`, so that an error here reaches the caller. The basics below also
  // need this row.
  const store = await readStore(storeId);
  if (store.merchant_id && store.merchant_id !== merchantId) {
    throw new ApiError('This outlet belongs to another organisation.');
  }
  const reader = sourceReader();
  const { read, failed } = reader;
  // These wait only for the store and not for each other, so they can run together.
  const [basics, tenders, catalogs, suppliers, warehouses, assets, visibility] = await Promise.all([
    readOutletBasics(storeId, store, reader),
    read('tenders', () => readTenders(storeId)),
    read('catalogs', () => listMerchantCatalogs(merchantId)),
    read('suppliers', () => listMerchantSuppliers(merchantId)),
    read('warehouses', () => listOwnWarehouses(merchantId)),
    read('assignments', () => getOutletAssets(merchantId, storeId)),
    read('visibility', () => readVisibility(storeId)),
  ]);
  // The basics come first, so that the keys below them win. A store type that is not on the list
  // becomes '', and any listing mode but 'pick_listings' becomes 'auto_all'.
  const form: OutletForm = {
    ...basics.form,
    storeTypeScope: STORE_TYPE_SCOPES.find(({ id }) => id === basics.form.storeTypeScope)?.id ?? '',
    catalogId: assets?.catalog_id ?? '',
    catalogListingMode: assets?.catalog_listing_mode === 'pick_listings' ? 'pick_listings' : 'auto_all',
    marketplaceVisibility: visibility ?? 'public',
  };
  // `form` must follow `...basics`, which carries a `form` of its own without the catalog and
  // visibility. Catalogs are shown in the outlet's currency, whatever their own rows say.
  return {
    ...basics,
    ...(tenders ?? DEFAULT_TENDERS),
    form,
    catalogs: (catalogs ?? []).map((catalog) => toWizardCatalogOption({ ...catalog, currency: form.currencyCode })),
    warehouses: warehouses ?? [],
    suppliers: (suppliers ?? []).map(toWizardSupplierOption),
    warehouseIds: assets?.warehouse_ids ?? [],
    supplierIds: assets?.supplier_ids ?? [],
    failed,
  };
}

export type HydratedOutlet = Awaited<ReturnType<typeof hydrateOutlet>>;

export async function loadOutletSetup(storeId: string) {
  const reader = sourceReader();
  // The spread waits for the basics before `reader.failed` is looked at, so their failures are in
  // it.
  return { ...(await readOutletBasics(storeId, await readStore(storeId), reader)), failed: reader.failed };
}

export type OutletSetup = Awaited<ReturnType<typeof loadOutletSetup>>;
