// Offered to callers to come: the way to a business's catalogs, and one photo's upload.
import type { Path } from '#platform/navigation.ts';
import type { ImageUploadItem } from '#services/catalog/images/upload-items.ts';
import { catalogsOrNone } from '#services/catalog/outlet-catalog.ts';
import { catalogProductsHref } from './catalog-links.ts';
import { useImageUploadQueue } from './form/use-image-upload-queue.ts';

/** A business with one catalog skips the list. */
export async function resolveCatalogsEntryHref(merchantId: string | null | undefined): Promise<Path> {
  const catalogs = await catalogsOrNone(merchantId);
  return catalogProductsHref(catalogs.length === 1 ? catalogs[0]?.id : null);
}

export function useUploadStatus(uploadId: string | null | undefined): ImageUploadItem['status'] | null {
  const { getUploadStatus } = useImageUploadQueue();
  return (uploadId && getUploadStatus(uploadId)?.status) || null;
}
