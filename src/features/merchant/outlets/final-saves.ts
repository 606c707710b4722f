// Saves of an outlet's settings that nobody in the shop can take back say first what they end.
import { catalogChangeMessage, isCatalogPreview } from '#services/merchant/outlet-config/catalog-preview.ts';
import type { OutletForm } from '#services/merchant/outlet-config/form.ts';
import type { OutletKey } from '#services/merchant/outlet-config/queries.ts';
import { confirm } from '#ui/index.ts';

/**
 * Asks only when a saved b2b outlet is about to become something else. An outlet that was not b2b,
 * or that stays so, gets true without a dialog.
 */
export const agreesToAudience = async (saved: OutletForm, { audience }: OutletForm): Promise<boolean> =>
  saved.audience !== 'b2b' ||
  audience === 'b2b' ||
  confirm(
    'Turn this trade outlet into a shop?',
    'Its Sales Reps are shut out at once: no more visits, routes and sales from their vans here. There is no way back on this page: only support can make it a trade outlet again.',
    { cancelText: 'Keep it wholesale', confirmText: 'Make it retail', destructive: true },
  );

/**
 * The message is awaited before the dialog opens, so if it cannot be made the promise rejects and
 * nothing is asked.
 */
export const agreesToCatalog = async ({ merchantId, storeId }: OutletKey, catalogId: string): Promise<boolean> =>
  confirm('Change this outlet’s catalog?', await catalogChangeMessage(merchantId, storeId, catalogId), {
    confirmText: 'Save and list them',
  });

export const agreesToSellAll = (): Promise<boolean> =>
  confirm(
    'Sell the whole catalog here?',
    'Every product of the catalog goes on sale at this outlet, also those that were turned off here. To stop selling some again, you turn them off one by one.',
    { confirmText: 'Save and list them' },
  );

/**
 * Puts at most one question. A new catalog comes first, so a form that changes both the catalog
 * and the listing mode asks only about the catalog.
 */
export async function agreesToListings(outlet: OutletKey, saved: OutletForm, form: OutletForm): Promise<boolean> {
  if (isCatalogPreview(form.catalogId, saved.catalogId)) return agreesToCatalog(outlet, form.catalogId);
  // Only a switch to auto_all needs consent. Keeping auto_all, or leaving it for another mode,
  // passes without a question.
  if (form.catalogListingMode === saved.catalogListingMode || form.catalogListingMode !== 'auto_all') return true;
  return agreesToSellAll();
}
