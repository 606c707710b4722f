/*
 * Carries out the photo changes of a product's detail page and tells the user how each ended. A
 * new photo goes from the picker to the upload, while library pictures, primary changes and
 * deletions go straight to the photo services. The changes go through one shared `run`, whose
 * `busy` flag the screen gets back. `upload` and `attach` report their own failures; the other
 * actions throw, and the wrapper shows the text passed along with them.
 */
import { counted } from '#lib/quantity.ts';
import { asRecord, asRecords } from '#lib/values.ts';
import { ensureCameraPermissionWithRecovery } from '#platform/capabilities/permissions.ts';
import { pickImageFromCamera, pickImageFromGallery } from '#platform/capabilities/pickers.ts';
import { ImageTooLargeError } from '#platform/images/prepare-image.ts';
import { ImageUploadError } from '#services/catalog/images/cdn-upload.ts';
import type { ProductImageRow } from '#services/catalog/images/image-rows.ts';
import {
  addGalleryPhoto,
  makePhotoPrimary,
  removeAllPhotos,
  removePhoto,
  removePrimaryPhoto,
  uploadImageForProduct,
} from '#services/catalog/images/product-photos.ts';
import { describeQueuedUpload, describeUploadFailure } from '#services/catalog/images/upload-words.ts';
import type { MediaAsset } from '#services/catalog/media-library.ts';
import type { DetailedProduct } from '#services/catalog/products/product-details.ts';
import { ApiError, apiErrorMessage } from '#services/cloud/api-error.ts';
import { confirm, showInfo, useAction } from '#ui/index.ts';

const TAG = '[ProductDetailScreen]';

/** Null when the user backs out, and after a failure that they have been told of. */
async function pickPhoto(source: 'camera' | 'gallery'): Promise<string | null> {
  try {
    if (source === 'gallery') return await pickImageFromGallery();
    // The permission is asked for before the camera opens. A refusal gives null, just as backing
    // out does, so no message is shown from here.
    return (await ensureCameraPermissionWithRecovery()) ? await pickImageFromCamera({ quality: 0.55 }) : null;
  } catch (error) {
    console.error(`${TAG} Could not pick a photo:`, error);
    showInfo('Image Error', 'Unable to capture or select that photo.');
    return null;
  }
}

async function upload(product: DetailedProduct, uri: string, source: 'camera' | 'gallery'): Promise<void> {
  try {
    // An empty result means that the image is already uploaded. Otherwise the result is an entry
    // still waiting: with an `error` it is told as a failure, without one as queued.
    const waiting = await uploadImageForProduct(product, uri, source);
    if (!waiting) return showInfo('Success', 'Image uploaded successfully.');
    if (waiting.error) {
      const { title, message } = describeUploadFailure(waiting);
      return showInfo(title, message);
    }
    // Offline, or on a slow line: nothing has failed.
    const { badge, detail } = describeQueuedUpload({ ...waiting, status: 'pending' });
    showInfo(badge, detail);
  } catch (error) {
    console.error(`${TAG} Could not save the photo:`, error);
    // Only these two kinds of error have their own message shown to the user. Anything else gets
    // the general text, with the details left to the console.
    const isAboutTheFile = error instanceof ImageTooLargeError || error instanceof ImageUploadError;
    showInfo('Image Error', isAboutTheFile ? error.message : 'Unable to process that photo. Please try again.');
  } finally {
    // Runs on every way out, the early returns included, so the picked image's URL is released
    // once. The `uri` can't be read again after this function ends, and the upload must be done
    // with it by then.
    URL.revokeObjectURL(uri);
  }
}

/**
 * Tries without consent first. When the refusal asks for confirmation and the user agrees, it
 * calls itself once more with `confirmReuse` true; the `!confirmReuse` test then keeps a second
 * such refusal from asking again and shows it as an error.
 */
async function attach(productId: string, asset: MediaAsset, confirmReuse = false): Promise<void> {
  try {
    await addGalleryPhoto(productId, asset, confirmReuse);
  } catch (error) {
    const refusal = asRecord(error instanceof ApiError && error.payload);
    if (refusal.code === 'MEDIA_REUSE_CONFIRM_REQUIRED' && !confirmReuse) {
      const names = asRecords(refusal.linked_products).map(({ name }) => name);
      // Linked products named Tea and Milk give "It is already on Tea, Milk."; an empty list joins
      // to an empty string, so "another product" stands in.
      const question = `It is already on ${names.join(', ') || 'another product'}.`;
      if (await confirm('Use this picture here too?', question, { confirmText: 'Use it' })) {
        await attach(productId, asset, true);
      }
      return;
    }
    console.error(`${TAG} Could not attach the picture:`, error);
    showInfo('Image Error', apiErrorMessage(error, 'Unable to attach that gallery image.'));
  }
}

/** One change at a time. */
export function usePhotoActions(product: DetailedProduct) {
  // `failure` is left out for `upload` and `attach`, which catch their own errors. Work that can
  // throw must pass it, since it is the only text the user sees.
  const { run, busy } = useAction(async (work: () => Promise<void>, failure?: string) => {
    try {
      await work();
    } catch (error) {
      console.error(`${TAG} ${failure}`, error);
      showInfo('Error', failure);
    }
  });

  return {
    busy,
    async add(source: 'camera' | 'gallery'): Promise<void> {
      // Picking happens before `run`, so the time spent in the camera or gallery is not part of
      // the action. A null here ends quietly, as `pickPhoto` has already said what there was to
      // say.
      const uri = await pickPhoto(source);
      if (uri) await run(() => upload(product, uri, source));
    },
    attach: (asset: MediaAsset) => run(() => attach(product.id, asset)),
    makePrimary: (photo: ProductImageRow) => run(() => makePhotoPrimary(photo), 'Failed to change the primary image.'),
    handleDeleteImage: (photo: ProductImageRow) =>
      run(async () => {
        if (await removePhoto(photo)) showInfo('Success', 'Image deleted.');
        else showInfo('Error', 'Image not found.');
      }, 'Failed to delete image.'),
    handleDeletePrimaryImage: () =>
      run(async () => {
        await removePrimaryPhoto(product);
        showInfo('Success', 'Primary image deleted. You can upload a new one now.');
      }, 'Failed to delete primary image.'),
    handleWipeAllImages: () =>
      run(async () => {
        const removed = counted(await removeAllPhotos(product.id), 'image');
        showInfo('Success', `Removed ${removed}. You can upload a new primary image now.`);
      }, 'Failed to remove all images.'),
  };
}
