/*
 * Declares the cloud queries behind the outlet screens, each with a cache name, a fetch function
 * and in some cases a message for failure. Several pass straight through to one service call; the
 * others join several calls into what one screen needs. Where a part is merely helpful, such as
 * set-up gaps or product counts, its failure is caught and shown as null so that the rest still
 * loads.
 */
import { attempt } from '#lib/attempt.ts';
import { getUserStores } from '#services/auth/user-stores.ts';
import {
  getCatalogDetail,
  listCatalogDetailProducts,
  listMerchantCatalogs,
} from '#services/cloud/business/catalogs.ts';
import { fetchOutletCatalogListings, getBusinessShelfLabels } from '#services/cloud/business/listings.ts';
import { listMerchantWarehouses, listOutletProductResets } from '#services/cloud/business/outlet-assets.ts';
import { cloudQuery } from '#services/cloud/query.ts';
import { newOutletDefaults } from '../add-outlet.ts';
import { loadMerchantOutlets } from '../outlet-cards.ts';
import { outletSetupGapLabel, outletSetupGaps } from '../outlet-wizard/steps.ts';
import { hydrateOutlet, listOwnWarehouses, loadOutletSetup } from './hydrate.ts';

export interface OutletKey {
  merchantId: string;
  storeId: string;
}

type Page = { search?: string; limit: number; offset?: number };

export const outletConfigQuery = cloudQuery({
  name: 'merchant/outlet-config',
  fetch: ({ merchantId, storeId }: OutletKey) => hydrateOutlet(merchantId, storeId),
  failure: 'Could not load outlet.',
});

export const outletSetupQuery = cloudQuery({
  name: 'merchant/outlet-setup',
  fetch: ({ storeId }: { storeId: string }) => loadOutletSetup(storeId),
  failure: 'Could not load outlet.',
});

/** Each outlet with what its set-up still lacks. */
export const outletCardsQuery = cloudQuery({
  name: 'merchant/outlet-cards',
  // The outlets are required and their failure fails the query. Catalogs and warehouses serve only
  // the gap label, so they are fetched together under `attempt`.
  async fetch({ merchantId }: { merchantId: string }) {
    const [{ outlets }, assets] = await Promise.all([
      loadMerchantOutlets(merchantId),
      attempt('[Outlets] Could not tell the set-up gaps', () =>
        Promise.all([listMerchantCatalogs(merchantId), listMerchantWarehouses(merchantId)]),
      ),
    ]);
    return outlets.map((outlet) => {
      // Null means that the gaps are unknown. Running the check without the assets would report
      // every outlet as lacking a catalog and a warehouse.
      if (!assets) return { ...outlet, gap: null };
      const serves = (asset: { assigned_stores?: { id: string }[] }) =>
        asset.assigned_stores?.some(({ id }) => id === outlet.id);
      // The first catalog assigned to the outlet is taken as its own, whereas all matching
      // warehouses are counted.
      const catalog = assets[0].find(serves);
      // The count is the one for this outlet, not for the whole catalog, which several outlets may
      // share.
      const listedCount = catalog?.assigned_stores.find(({ id }) => id === outlet.id)?.listed_count;
      const warehouseCount = assets[1].filter(serves).length;
      // Spreading an undefined `catalog` adds nothing, so an outlet without one goes in with no
      // `catalogId`.
      const gaps = outletSetupGaps({ ...catalog, catalogId: catalog?.id, listedCount, warehouseCount });
      return { ...outlet, gap: outletSetupGapLabel(gaps) };
    });
  },
});

/** By catalog id; null where the count could not be had. */
export const catalogCountsQuery = cloudQuery({
  name: 'merchant/catalog-counts',
  async fetch({ merchantId, catalogIds }: { merchantId: string; catalogIds: string[] }) {
    const countOf = async (id: string) => (await getCatalogDetail(merchantId, id)).counts?.products ?? 0;
    // Each count has its own `attempt`, so one catalog that fails does not cost the others their
    // numbers.
    const counts = await Promise.all(
      catalogIds.map((id) => attempt('[OutletConfig] No product count', () => countOf(id))),
    );
    // `Promise.all` keeps the order of the ids, which makes pairing by index valid. A real 0 stays
    // 0, and only a failed count becomes null.
    return Object.fromEntries(catalogIds.map((id, index) => [id, counts[index] ?? null]));
  },
});

export const catalogPreviewQuery = cloudQuery({
  name: 'merchant/catalog-preview',
  // The search, limit and offset stay in `page`, so they are part of the query's input along with
  // the catalog.
  fetch: ({
    merchantId,
    catalogId,
    ...page
  }: { merchantId: string; catalogId: string; soldAtStoreId?: string | null } & Page) =>
    listCatalogDetailProducts(merchantId, catalogId, page),
});

export const outletListingsQuery = cloudQuery({
  name: 'merchant/outlet-listings',
  fetch: ({ merchantId, storeId, ...page }: OutletKey & Page) => fetchOutletCatalogListings(merchantId, storeId, page),
});

export const shelfLabelsQuery = cloudQuery({
  name: 'merchant/outlet-shelf-labels',
  fetch: async ({ merchantId }: { merchantId: string }) => (await getBusinessShelfLabels(merchantId)).shelf_labels,
  failure: 'Could not load categories',
});

export const productResetsQuery = cloudQuery({
  name: 'merchant/product-resets',
  fetch: async ({ merchantId, storeId }: OutletKey) => (await listOutletProductResets(merchantId, storeId)).resets,
});

/** What a new outlet of this business can take over. */
export const addOutletQuery = cloudQuery({
  name: 'merchant/add-outlet',
  async fetch({ merchantId }: { merchantId: string | null }) {
    // Without a business, all the user's stores are kept and the two lists below stay empty.
    const outlets = (await getUserStores()).filter((outlet) => !merchantId || outlet.merchantId === merchantId);
    // Catalogs are asked for only when the business already has an outlet among the user's stores.
    // The defaults depend on that filtered list, so the stores are awaited first.
    const [defaults, warehouses, catalogs] = await Promise.all([
      newOutletDefaults(outlets),
      merchantId ? listOwnWarehouses(merchantId) : [],
      merchantId && outlets.length > 0 ? listMerchantCatalogs(merchantId) : [],
    ]);
    // A catalog with no `is_active` value counts as active; only an explicit false removes it.
    return { outlets, warehouses, catalogs: catalogs.filter(({ is_active }) => is_active !== false), defaults };
  },
});
