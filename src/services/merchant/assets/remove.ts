// Switching off, archiving and deleting. The cloud decides; the device copies what it accepted.
import { attempt } from '#lib/attempt.ts';
import { UserError } from '#lib/user-error.ts';
import { deleteMaster } from '#services/catalog/masters.ts';
import {
  applyListActivatedProductLocally,
  applyListDeactivatedProductLocally,
} from '#services/catalog/products/listing-status.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { archiveMerchantCatalog } from '#services/cloud/business/catalogs.ts';
import { deleteMerchantSupplierLibrary } from '#services/cloud/business/outlet-assets.ts';
import type { MerchantAsset } from './records.ts';

/**
 * Words for the dialog shown before a removal. The label falls back to “Delete” only when
 * `deleteLabel` is undefined, and the same label goes on the confirm button. With the label
 * “Remove” and a type that has no branch of its own, the last line gives “Remove?” and “Confirm
 * remove for …”.
 */
export function assetConfirmCopy({ type, name, deleteLabel: confirmLabel = 'Delete' }: MerchantAsset) {
  const copy = (title: string, message: string) => ({ title, message, confirmLabel });
  if (type === 'product') {
    // Every label but “Activate” reads as switching off. `deleteMerchantAsset` makes the same
    // comparison, so the two must change together or the dialog would announce the opposite of
    // what is sent.
    const [verb, state] = confirmLabel === 'Activate' ? ['Activate', 'active'] : ['Deactivate', 'inactive'];
    return copy(
      `${verb} product?`,
      `“${name}” will be set ${state} on the organisation catalog. Outlet listings stay until managed separately.`,
    );
  }
  if (type === 'catalog') {
    return copy(
      'Archive catalog?',
      `“${name}” will be archived (PATCH is_active=false). Fails if outlets or active products still reference it.`,
    );
  }
  if (type === 'supplier') {
    return copy('Delete supplier?', `“${name}” will be soft-deleted from the organisation supplier library.`);
  }
  return copy(`${confirmLabel}?`, `Confirm ${confirmLabel.toLowerCase()} for “${name}”.`);
}

/**
 * Carries out what the dialog confirmed and resolves with the sentence to show. A refusal by the
 * cloud is not caught here, so the caller gets the error and the device's copy stays as it was.
 */
export async function deleteMerchantAsset(merchantId: string, asset: MerchantAsset): Promise<{ message: string }> {
  const { type, name, entityId } = asset;
  if (!asset.canDelete || !entityId) throw new UserError('This asset type cannot be deleted from Demo Hub.');
  if (type === 'product') {
    const is_active = asset.deleteLabel === 'Activate';
    // Awaited before the local copy is touched: if the request rejects, the mirror below is not
    // reached.
    await apiClient.put(apiPath`/products/${entityId}`, { is_active });
    const mirror = is_active ? applyListActivatedProductLocally : applyListDeactivatedProductLocally;
    // The cloud has already accepted the change, so a failed local write is only reported and the
    // success message still goes out.
    await attempt('[AssetHub] Local product status apply failed', () => mirror(entityId));
    return { message: `Product “${name}” ${is_active ? 'activated' : 'deactivated'}.` };
  }
  if (type === 'catalog') {
    await archiveMerchantCatalog(merchantId, entityId);
    return { message: `Catalog “${name}” archived.` };
  }
  // Reached by types that are marked deletable but have no branch above. What gets past this line
  // is a supplier.
  if (type !== 'supplier') throw new UserError('No delete API for this asset type.');
  await deleteMerchantSupplierLibrary(merchantId, entityId, asset.shown);
  return { message: `Supplier “${name}” deleted.` };
}

/**
 * Takes a product out of the catalog through `deleteMaster`, whereas `deleteMerchantAsset` only
 * flips its `is_active`. `confirmName` is handed on and not compared here.
 */
export async function retireMerchantProduct(merchantId: string, asset: MerchantAsset, confirmName: string) {
  if (asset.type !== 'product' || !asset.entityId) {
    throw new UserError('Only catalog products can be deleted from this list.');
  }
  await deleteMaster(merchantId, asset.entityId, confirmName, asset.shown);
  return { message: `Product “${asset.name}” deleted from the catalog.` };
}
