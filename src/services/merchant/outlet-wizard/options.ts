// A business's catalogs, warehouses and suppliers, as an outlet chooses among them.
import { counted } from '#lib/quantity.ts';
import { firstText } from '#lib/values.ts';
import type { MerchantCatalog } from '#services/cloud/business/catalogs.ts';
import type { MerchantSupplier, MerchantWarehouse } from '#services/cloud/business/outlet-assets.ts';

/**
 * Gaps are allowed in the list; filledNames takes them out.
 */
type Names = readonly (string | null | undefined)[];
/**
 * Only the id and the name are required. The converters below supply a default for whatever else a
 * row lacks.
 */
type Named<Row> = Partial<Row> & { id: string; name: string };

export const ASSIGNED_STORES_PREVIEW_COUNT = 2;

/**
 * Drops missing and blank names. Order and duplicates are kept.
 */
export const filledNames = (names: Names): string[] => names.flatMap((name) => firstText(name) ?? []);

export const storeNamesFromRefs = (stores: readonly { name?: string | null }[] | null | undefined): string[] =>
  filledNames((stores ?? []).map(({ name }) => name));

/**
 * With five names and the default preview, two are shown and three are counted as hidden. Without
 * names the preview is empty and nothing can be expanded.
 */
export function summarizeAssignedStores(all: Names, previewCount = ASSIGNED_STORES_PREVIEW_COUNT) {
  const names = filledNames(all);
  // At least one name is previewed, even for a previewCount of 0 or less.
  const previewNames = names.slice(0, Math.max(1, previewCount));
  const hiddenCount = names.length - previewNames.length;
  return { names, expandable: hiddenCount > 0, previewNames, hiddenCount };
}

/**
 * Gives 2 for 2.9, and 0 for -2, NaN and Infinity.
 */
export const wholeCount = (count: number): number => (Number.isFinite(count) ? Math.max(0, Math.trunc(count)) : 0);

export function formatCatalogProductCount(count: number): string {
  const whole = wholeCount(count);
  return counted(whole, 'product');
}

/**
 * A productCount of 0 may be only the default, so look at productCountKnown before calling a
 * catalog empty. A catalog without is_active counts as active.
 */
export const toWizardCatalogOption = (catalog: Named<MerchantCatalog> & { currency?: string }) => ({
  id: catalog.id,
  name: catalog.name,
  code: catalog.code ?? null,
  productCount: catalog.productCount ?? 0,
  productCountKnown: catalog.productCountKnown ?? false,
  currency: catalog.currency ?? 'GHS',
  role: catalog.is_default ? 'main' : 'secondary',
  isDefault: Boolean(catalog.is_default),
  isActive: catalog.is_active !== false,
  assignedStoreNames: storeNamesFromRefs(catalog.assigned_stores),
});

/**
 * `location` holds the warehouse's code. warehouseLine in review.ts falls back on it when the
 * address is blank.
 */
export const toWizardWarehouseOption = (warehouse: Named<MerchantWarehouse>) => ({
  id: warehouse.id,
  name: warehouse.name,
  location: warehouse.code || '—',
  role: warehouse.is_default ? 'primary' : 'backup',
  detail: warehouse.is_default ? 'Default warehouse' : 'Linked location',
  isDefault: Boolean(warehouse.is_default),
  address: firstText(warehouse.address_line1) ?? '',
  assignedStoreNames: storeNamesFromRefs(warehouse.assigned_stores),
});

/**
 * Only an explicit false makes a supplier 'Pending'. The contact is the name with one number or
 * address after it, the phone before the email, and null if there is none of these. Lead time and
 * minimum order are always a dash.
 */
export const toWizardSupplierOption = (supplier: Named<MerchantSupplier>) => ({
  id: supplier.id,
  name: supplier.name,
  leadTime: '—',
  minOrder: '—',
  status: supplier.is_active === false ? 'Pending' : 'Approved',
  contact:
    filledNames([supplier.contact_name, firstText(supplier.contact_phone, supplier.contact_email)]).join(' · ') || null,
  address: firstText(supplier.address),
  assignedStoreNames: storeNamesFromRefs(supplier.assigned_stores),
});

/**
 * The option types follow from the converters, so a field added there shows up here by itself.
 */
export type CatalogOption = ReturnType<typeof toWizardCatalogOption>;
export type WarehouseOption = ReturnType<typeof toWizardWarehouseOption>;
export type SupplierOption = ReturnType<typeof toWizardSupplierOption>;

/** An outlet's own catalog stays on offer after it was archived. */
export const wizardCatalogChoices = (catalogs: readonly CatalogOption[], selectedId: string): CatalogOption[] =>
  catalogs.filter(({ id, isActive }) => isActive || id === selectedId);

/**
 * Compares without regard to case or outer spaces, so ' ADUM ' counts as the outlet 'Adum'.
 */
export const namesOtherThanOutlet = (names: Names, outletName: string): string[] =>
  filledNames(names).filter((name) => name.toLowerCase() !== outletName.trim().toLowerCase());

/**
 * Null when no other outlet shares it. A single other outlet is named, while three become '3 other
 * outlets'.
 */
export function sharedBindingNote(kind: 'catalog' | 'warehouse', names: Names, outletName: string): string | null {
  const others = namesOtherThanOutlet(names, outletName);
  if (others.length === 0) return null;
  const subject = others.length === 1 ? others[0] : `${others.length} other outlets`;
  return `This ${kind} is also used by ${subject}. Stock and products stay shared.`;
}
