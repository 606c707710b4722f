/*
 * Puts the photo chosen in the wizard on a product that is already saved. A photo with
 * `mediaAssetId` goes the gallery route and is attached by that id; a plain file goes to
 * productImageService. The gallery route turns into the file route when the product is still
 * unsent after one push. Errors of either route end in a message and a false result, so the caller
 * need not catch them.
 */
import { withTimeoutOr } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { nowMs, SECOND_MS } from '#lib/time.ts';
import { showInfo } from '#platform/alerts.ts';
import { resolveMerchantId } from '#services/auth/selected-store.ts';
import { productImageService } from '#services/catalog/images/image-service.ts';
import { isProductUnsent } from '#services/catalog/images/upload-queue.ts';
import { attachMediaToProduct, createBusinessMedia, slugifyMediaName } from '#services/catalog/media-library.ts';
import { apiErrorMessage } from '#services/cloud/api-error.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import type { ChosenPhoto } from './product-form.ts';

const TAG = '[CreateProductWizard]';
/**
 * Caps the wait for the push at 8 seconds; after that the queue is asked again, whatever the push
 * is doing.
 */
const PUSH_WAIT_MS = 8 * SECOND_MS;

interface Product {
  id: string;
  store_id: string | null;
  name: string;
  sku: string | null;
}

async function attachFromGallery(product: Product, assetId: string, uri: string): Promise<void> {
  // The cloud cannot attach a picture to a product that is still on its way there.
  if (await isProductUnsent(product.id)) await withTimeoutOr(triggerForegroundSync(), PUSH_WAIT_MS, null);
  // Still not there: a copy of the picture waits for it in the upload queue.
  if (await isProductUnsent(product.id)) await addFromDevice(product, uri);
  else await attachMediaToProduct(product.id, assetId, { confirmReuse: true, makePrimary: true });
}

async function addFromDevice({ id, store_id, name, sku }: Product, localUri: string): Promise<void> {
  const fileName = `${sku}-${nowMs()}-primary.jpg`;
  const image = await productImageService.add({
    productId: id,
    storeId: store_id ?? '',
    localUri,
    fileName,
    displayOrder: 0,
    makePrimary: true,
  });
  const { imagekit_file_id, image_url } = image;
  // The picture is already added here. Without a file id and a URL there is only nothing to list
  // in the gallery, so this is not a failure.
  if (!imagekit_file_id || !image_url) return;
  // Not awaited, so the save does not wait for the gallery copy and its outcome does not change
  // what attachPhoto returns.
  void attempt(`${TAG} Setup Images gallery mirror failed`, async () => {
    const merchantId = await resolveMerchantId(store_id);
    const file = {
      image_path: image.image_path || imagekit_file_id,
      imagekit_file_id,
      image_url,
      thumbnail_url: image.image_thumbnail_url,
    };
    // The time in the slug keeps two products of the same name apart.
    if (merchantId)
      await createBusinessMedia(merchantId, { ...file, name, slug: `${slugifyMediaName(name)}-${nowMs()}` }, store_id);
  });
}

/** False when it failed, which the user has then been told. The product stays saved either way. */
export async function attachPhoto(product: Product, { uri, mediaAssetId }: ChosenPhoto): Promise<boolean> {
  try {
    // Awaited inside the try, or a rejection would pass the catch below by.
    await (mediaAssetId ? attachFromGallery(product, mediaAssetId, uri) : addFromDevice(product, uri));
    return true;
  } catch (error) {
    console.error(mediaAssetId ? `${TAG} Failed to attach gallery image:` : `${TAG} Failed to save image:`, error);
    const fallback = mediaAssetId
      ? 'Failed to attach gallery image.'
      : 'The product saved, but the photo did not upload. You can add it from the product page.';
    showInfo('Image', apiErrorMessage(error, fallback));
    return false;
  }
}
