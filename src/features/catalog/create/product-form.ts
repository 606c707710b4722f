import { withEach } from '#lib/values.ts';
import type { ExpiryKind } from '#services/catalog/products/expiry.ts';
import { PRODUCT_TEXTS } from '#services/catalog/products/product-columns.ts';
import { EMPTY_PRODUCT_TAXONOMY } from '#services/catalog/taxonomy/spec-values.ts';
import type { CatalogUnit } from '#services/catalog/units/unit-catalog.ts';
import type { WaysToSell } from './wizard-rules.ts';

/** A file of this device, or with `mediaAssetId` a picture of the business's gallery. */
export interface ChosenPhoto {
  uri: string;
  mediaAssetId?: string;
}

/** Texts stand as they were typed. */
export const EMPTY_PRODUCT_FORM = {
  ...withEach({ name: '' }, PRODUCT_TEXTS, () => ''),
  skuConflictName: null as string | null,
  barcodeConflictName: null as string | null,
  lowStockThreshold: '',
  taxonomy: EMPTY_PRODUCT_TAXONOMY,
  categoryLabel: '',
  taxExempt: false,
  expiresOn: '',
  expiryKind: null as ExpiryKind | null,
  alsoListAtStoreIds: [] as string[],
  photo: null as ChosenPhoto | null,
  price: '',
  cost: '',
  unit: null as CatalogUnit | null,
  waysToSell: 'ask' as WaysToSell,
  addStockNow: false,
  openingStock: 0 as number | null,
  catalogId: '',
};

export type ProductForm = typeof EMPTY_PRODUCT_FORM;

export type SetProductForm = (changes: Partial<ProductForm>) => void;

/** Where the product is made. */
export interface ProductHome {
  isMaster: boolean;
  storeId: string | null;
  /** The outlet that a master is made for, where that is not the open one. */
  originStoreId?: string;
  merchantId: string | null;
}
