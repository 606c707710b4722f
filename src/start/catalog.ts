/*
 * Gives the image lists their photo functions, and sends waiting photos after a sync cycle.
 */
import { getCachedImageUriSync } from '#services/catalog/images/file-cache.ts';
import { releaseVisibleImageUrl, retainVisibleImageUrl } from '#services/catalog/images/visible-images.ts';
import { syncCycleEnded } from '#services/sync/signals.ts';
import { imageHooks } from '#ui/lists/hooks.ts';

export function wireCatalog(): void {
  imageHooks.hang({
    getCachedImageUriSync,
    retainVisibleImageUrl,
    releaseVisibleImageUrl,
    // The three above are hung as they are, while this one has to wait for its module.
    keptPhotoUrl: async (reference) =>
      (await import('#services/catalog/images/kept-photos.ts')).keptPhotoUrl(reference),
  });
  // Photos follow a sync: the cloud has just answered, somebody is signed in, and their products have arrived.
  syncCycleEnded.subscribe(async ({ result }) => {
    // After any other status both uploads wait for a later cycle.
    if (result.status !== 'success' && result.status !== 'partial') return;
    await (await import('#services/catalog/images/upload-queue.ts')).imageUploadQueue.resume();
    await (await import('#services/customers/cheques/photo.ts')).uploadWaitingChequePhotos();
  });
}
