/*
 * Supplies the wording around an outlet's product reset and its undo, and the check on who may do
 * it. The texts branch on the reset mode: one mode turns listings off in place, the other moves
 * the outlet to a new catalog.
 */
import { counted } from '#lib/quantity.ts';
import { OWNER_OR_MANAGER } from '#lib/trade/people/rights.ts';
import type { ProductReset, ProductResetMode } from '#services/cloud/business/outlet-assets.ts';

export const canResetOutletProducts = (role: string | null): boolean => OWNER_OR_MANAGER.includes(role);

export { deleteNameMatches as outletNameConfirmed } from '#services/catalog/products/delete-product.ts';

/**
 * Takes any string; every value except `unlist_all` gets the label of the new catalog.
 */
export const resetModeLabel = (mode: string): string =>
  mode === 'unlist_all'
    ? 'Turn off everything at this outlet (keep the catalog)'
    : 'Move this outlet to a new empty catalog';

/**
 * With the names A and B this gives “2 other outlets share this catalog (A, B). They are not
 * changed.”
 */
export function sharingOutletsLine(names: readonly string[]): string {
  if (names.length === 0) return 'No other outlet uses this catalog.';
  const subject = names.length === 1 ? '1 other outlet shares' : `${names.length} other outlets share`;
  return `${subject} this catalog (${names.join(', ')}). They are not changed.`;
}

export const productCountLabel = (count: number): string => counted(count, 'product');

/**
 * The catalog's name can be missing or empty, and a general phrase then takes its place.
 */
export function resetDoneMessage({ mode, new_catalog, unlisted_count }: ProductReset): string {
  const products = productCountLabel(unlisted_count);
  return mode === 'new_catalog'
    ? `This outlet now uses “${new_catalog?.name || 'the new catalog'}”. ${products} turned off here. Add new products with Bulk add.`
    : `${products} turned off at this outlet. Turn products on below, or add new ones with Bulk add.`;
}

export const undoQuestion = (mode: ProductResetMode, count: number): string =>
  mode === 'new_catalog'
    ? `Moves this outlet back to its previous catalog and turns the ${productCountLabel(count)} the reset switched off back on.`
    : `Turns the ${productCountLabel(count)} the reset switched off back on, and restores the listing setting.`;

/**
 * The second sentence appears only when something was skipped: 5 and 0 gives just the first, 5 and
 * 2 adds “2 could not be (deleted since).”
 */
export const undoneMessage = (restored: number, skipped: number): string =>
  `${productCountLabel(restored)} turned back on.${skipped > 0 ? ` ${skipped} could not be (deleted since).` : ''}`;
