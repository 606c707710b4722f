// What a till notes about its outlet's catalog. Apart, as the first pull of a new till needs no more of the catalogs.

export const storeCatalogNameKey = (storeId: string): string => `store_catalog_name:${storeId}`;

/** Set while the outlet needs a download to get its catalog's products. */
export const catalogDownloadKey = (storeId: string): string => `catalog_switch_bootstrap:${storeId}`;
