/** What a new outlet of a business begins to sell, as every form that opens one asks it. */
export interface OutletProducts {
  catalogStrategy: 'new_catalog' | 'share_pick';
  newCatalogName: string;
  /** To share, where no listings are copied; those bring their own. */
  catalogId: string | null;
  copyListings: boolean;
  sourceOutletId: string | null;
}

export const outletProductsProblem = ({ catalogStrategy, newCatalogName }: OutletProducts): string | null =>
  catalogStrategy === 'new_catalog' && !newCatalogName.trim() ? 'Enter a name for the new catalog' : null;

/** The fields of the request. Without them the outlet shares the catalog and sells nothing of it yet. */
export function outletProductsBody(products: OutletProducts) {
  const { catalogStrategy, newCatalogName, catalogId, copyListings, sourceOutletId } = products;
  const isShared = catalogStrategy === 'share_pick';
  const copiedFrom = isShared && copyListings ? sourceOutletId : null;
  return {
    catalog_strategy: catalogStrategy,
    catalog_id: (isShared && !copiedFrom && catalogId) || undefined,
    new_catalog_name: isShared ? '' : newCatalogName.trim(),
    copy_listings_from_store_id: copiedFrom,
  };
}
