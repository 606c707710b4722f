// What the business's outlets draw on, each as one row of the asset hub.
import { getCurrencySymbol } from '#lib/money.ts';
import { firstText } from '#lib/values.ts';
import { type Path, pathOf } from '#platform/navigation.ts';
import { formatCents } from '#services/catalog/money-cells.ts';
import { productCatalogLabel } from '#services/catalog/outlet-catalog.ts';
import { type CatalogProduct, type MerchantCatalog, shownOfProduct } from '#services/cloud/business/catalogs.ts';
import type { MerchantSupplier, MerchantWarehouse, SupplierText } from '#services/cloud/business/outlet-assets.ts';
import { filledNames, storeNamesFromRefs } from '../outlet-wizard/options.ts';

export type AssetType = 'product' | 'catalog' | 'warehouse' | 'supplier' | 'staff';

/**
 * Works from the first underscore onwards: `contact_name` gives `contactName`, and a name without
 * one stays as it is. It ties the supplier editor's keys to the cloud's field names.
 */
type CamelCase<Text> = Text extends `${infer First}_${infer Rest}` ? `${First}${Capitalize<CamelCase<Rest>>}` : Text;

/**
 * The plain values that an edit form starts from, kept apart from the row's texts, which are
 * worded for display. `kind` tells which fields there are.
 */
export type MerchantAssetEditor =
  | { kind: 'catalog'; name: string; code: string; isDefault: boolean }
  | {
      kind: 'warehouse';
      name: string;
      code: string;
      address: string;
      /**
       * Null means that no pin was set. 0 is a valid coordinate.
       */
      latitude: number | null;
      longitude: number | null;
    }
  | ({ kind: 'supplier' } & Record<'name' | CamelCase<SupplierText>, string>);

export interface MerchantAsset {
  /** Unique across types; `entityId` is the cloud's. */
  id: string;
  /**
   * What requests must use. `id` has the type in front, so that a catalog and a supplier with the
   * same cloud id remain two rows.
   */
  entityId: string;
  type: AssetType;
  name: string;
  code: string;
  /**
   * This and `param2` are display texts whose meaning depends on the type: a price for a product,
   * a contact for a supplier.
   */
  param1: string;
  param2: string;
  store: string;
  /**
   * The names behind `store`, given for catalogs and warehouses only.
   */
  assignedStoreNames?: string[];
  status: string;
  href?: Path;
  catalogId?: string | null;
  catalogLabel?: string;
  editor?: MerchantAssetEditor;
  /**
   * For a product this offers switching it off or on, as `deleteLabel` says. Deleting it for good
   * is `canRetire`.
   */
  canDelete: boolean;
  deleteLabel?: string;
  canRetire?: boolean;
  retireLabel?: string;
  /** The fields that whoever deletes it has seen. */
  shown?: object;
}

export const CATALOG_SETUP_OPEN_LABEL = 'Products';

/**
 * The code is the first of `codes` with text in it, else the first eight characters of the id. A
 * product without SKU or barcode and with id '12345678-90ab' gets the code '12345678'.
 */
const identity = (type: AssetType, { id, name }: { id: string; name: string }, ...codes: unknown[]) => ({
  id: `${type}-${id}`,
  entityId: id,
  type,
  name,
  code: firstText(...codes) ?? id.slice(0, 8),
});

/**
 * Only an explicit false is inactive. A record that says nothing counts as active.
 */
const activeWord = ({ is_active }: { is_active?: boolean }) => (is_active === false ? 'Inactive' : 'Active');

function assignment({ assigned_stores }: Pick<MerchantWarehouse, 'assigned_stores'>) {
  const assignedStoreNames = storeNamesFromRefs(assigned_stores);
  return { assignedStoreNames, store: assignedStoreNames.join(', ') || 'None assigned' };
}

/**
 * Label and next state come from the same flag, so the button cannot promise one thing and do the
 * other: an active product gives 'Deactivate' and false.
 */
export const productListStatusAction = (isActive: boolean) => ({
  deleteLabel: isActive ? 'Deactivate' : 'Activate',
  nextIsActive: !isActive,
});

export function productToAsset(
  product: CatalogProduct,
  catalogNames: ReadonlyMap<string, string>,
  currency: string,
): MerchantAsset {
  // With five listings of which three are on, the row says 'Listings: 3/5' and '3 of 5 outlets'.
  // With none on it says '0 of 5 outlets', and 'Unlisted' is kept for a product without listings.
  const total = product.listings.length;
  const listed = product.listings.filter(({ is_listed }) => is_listed).length;
  const price = formatCents(product.base_price_cents);
  const catalogId = firstText(product.catalog_id);
  // Status and label both take a missing `is_active` as active, so they agree. A price that
  // formats to nothing shows as a dash, without a currency symbol.
  return {
    ...identity('product', product, product.sku, product.barcode),
    param1: `Price: ${price ? `${getCurrencySymbol(currency)} ${price}` : '—'}`,
    param2: `Listings: ${listed}/${total}`,
    store: total ? `${listed} of ${total} outlets` : 'Unlisted',
    status: activeWord(product),
    catalogId,
    catalogLabel: productCatalogLabel(catalogId, catalogNames.get(catalogId ?? '')),
    href: '/merchant/products',
    canDelete: true,
    deleteLabel: productListStatusAction(product.is_active !== false).deleteLabel,
    canRetire: true,
    retireLabel: 'Delete',
    shown: shownOfProduct(product),
  };
}

/**
 * Being the default comes before activity in `status`, while `param2` keeps the plain word. A
 * catalog that is already inactive cannot be archived again.
 */
export const catalogToAsset = (catalog: MerchantCatalog): MerchantAsset => ({
  ...identity('catalog', catalog, catalog.code),
  ...assignment(catalog),
  param1: catalog.is_default ? 'Default catalog' : 'Secondary catalog',
  param2: activeWord(catalog),
  status: catalog.is_default ? 'Active Main' : activeWord(catalog),
  href: pathOf({ pathname: '/merchant/catalogs/[catalogId]', params: { catalogId: catalog.id } }),
  editor: { kind: 'catalog', name: catalog.name, code: catalog.code ?? '', isDefault: Boolean(catalog.is_default) },
  canDelete: catalog.is_active !== false,
  deleteLabel: 'Archive',
});

export function warehouseToAsset(warehouse: MerchantWarehouse): MerchantAsset {
  // The defaults turn a missing coordinate into null, so the checks below need to look for null
  // only.
  const { name, code, latitude = null, longitude = null } = warehouse;
  const address = firstText(warehouse.address_line1) ?? '';
  // Compared with null because 0 would fail a plain truth test: 5.603716 and 0 give '5.6037,
  // 0.0000'. The rounding is for display, and the editor below gets the full numbers.
  const pin = latitude !== null && longitude !== null && `${latitude.toFixed(4)}, ${longitude.toFixed(4)}`;
  // An address wins the first text and a pin the second. With a pin alone the row reads 'GPS
  // pinned' and the coordinates, with neither 'No address' and whether it is the default.
  return {
    ...identity('warehouse', warehouse, code),
    ...assignment(warehouse),
    param1: address || (pin ? 'GPS pinned' : 'No address'),
    param2: pin || (warehouse.is_default ? 'Default warehouse' : 'Additional warehouse'),
    status: 'Operational',
    editor: { kind: 'warehouse', name, code: code ?? '', address, latitude, longitude },
    canDelete: false,
  };
}

/**
 * The second text is the first filled one of email, address and description. The editor gets each
 * field separately, with null turned into empty text for the inputs.
 */
export const supplierToAsset = (supplier: MerchantSupplier): MerchantAsset => ({
  ...identity('supplier', supplier),
  param1: filledNames([supplier.contact_name, supplier.contact_phone]).join(' · ') || 'No contact',
  param2: firstText(supplier.contact_email, supplier.address, supplier.description) ?? '—',
  store: assignment(supplier).store,
  status: activeWord(supplier),
  editor: {
    kind: 'supplier',
    name: supplier.name,
    contactName: supplier.contact_name ?? '',
    contactPhone: supplier.contact_phone ?? '',
    contactEmail: supplier.contact_email ?? '',
    address: supplier.address ?? '',
    description: supplier.description ?? '',
  },
  canDelete: true,
  deleteLabel: 'Delete',
  shown: supplier,
});

export function catalogRowDetailHref({ type, href }: MerchantAsset): Path | null {
  // Only a path with exactly one segment after the catalogs passes, so a deeper page gives null.
  // So does a product, although its row has an `href`.
  return type === 'catalog' && href && /^\/merchant\/catalogs\/[^/]+$/.test(href) ? href : null;
}
