// A catalog that is chosen for an outlet, but not saved yet.

import { attempt } from '#lib/attempt.ts';
import { dotted } from '#lib/values.ts';
import { previewOutletCatalogAssign } from '#services/cloud/business/outlet-assets.ts';

export const OUTLET_CATEGORY_PREVIEW_NOTE =
  'These categories stay with this outlet. The product list below is a preview until you save.';
export const EMPTY_CATALOG_PREVIEW = 'There are no products on that catalog yet.';

/**
 * Clearing the choice is no preview, and neither is picking the saved catalog again.
 */
export const isCatalogPreview = (chosenId: string, savedId: string): boolean =>
  chosenId.trim() !== '' && chosenId.trim() !== savedId.trim();

export const catalogPreviewNotice = (savedName: string): string =>
  savedName.trim()
    ? `This outlet still sells ${savedName.trim()} until you save.`
    : 'This outlet has no catalog until you save.';

export const catalogPreviewRowMeta = (category: string | null | undefined, first?: string | null): string =>
  dotted(first, category?.trim() || 'No category');

/**
 * The order here is the order in the message, and each name must be a key of the counts that the
 * preview returns.
 */
const CONSEQUENCES = [
  ['products_leaving', 'products leave'],
  ['products_joining', 'products join'],
  ['stranded_floor_stock', 'floor stock lines stay'],
  ['stranded_van_stock', 'van stock lines stay'],
  ['booked_orders_with_old_lines', 'open orders still have the old catalog'],
] as const;

/**
 * Gives a message in any case: when the counts cannot be loaded, the general sentence at the end
 * is used.
 */
export async function catalogChangeMessage(merchantId: string, storeId: string, catalogId: string): Promise<string> {
  const counts = await attempt('[OutletConfig] No catalog preview', () =>
    previewOutletCatalogAssign(merchantId, storeId, catalogId),
  );
  // Only what is not a number is left out, so a zero is told: 3 leaving and 0 joining give '3
  // products leave. 0 products join.' before the closing sentence.
  const parts = CONSEQUENCES.flatMap(([name, text]) =>
    typeof counts?.[name] === 'number' ? `${counts[name]} ${text}` : [],
  );
  return parts.length > 0
    ? `${parts.join('. ')}. New products on the catalog will be listed here.`
    : 'This outlet will sell the catalog you picked. New products on that catalog will be listed here.';
}
