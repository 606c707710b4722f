/*
 * Follows the product's own picture while gallery photos are attached, promoted and removed, and
 * checks the wording for failed uploads. The first test works through one product in sequence, so
 * each step depends on the photos left by the one before.
 */
import { expect, test } from 'vitest';
import { demoProductId } from '#tests/cloud.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { createBusinessMedia } from '../media-library.ts';
import { productService } from '../product-service.ts';
import { getProductImages } from './image-rows.ts';
import { addGalleryPhoto, makePhotoPrimary, removePhoto, removePrimaryPhoto } from './product-photos.ts';
import { describeUploadFailure } from './upload-words.ts';

const { storeId, sync, newDevice } = useSyncedDevice();
const gari = demoProductId('NP-105');
const product = async () => (await productService.getById(gari))!;

test('the product keeps a picture until its last photo is removed', async () => {
  for (const name of ['a', 'b', 'c']) {
    const file = {
      image_path: `/${name}`,
      imagekit_file_id: name,
      image_url: `https://cdn.test/${name}`,
      thumbnail_url: null,
    };
    const asset = await createBusinessMedia((await product()).merchant_id!, { ...file, name, slug: name }, storeId);
    await addGalleryPhoto(gari, asset, false);
    // The repeat finds the asset's id among the photos and returns before it asks the cloud.
    await addGalleryPhoto(gari, asset, false);
  }
  const [a, b, c, ...doubles] = await getProductImages(gari);
  expect([(await product()).image_url, doubles]).toEqual([a!.image_url, []]);
  // The order becomes c, a, b, so removing c hands the picture to a, and removing a hands it to b.
  await makePhotoPrimary(c!);
  await removePhoto(c!);
  await sync();
  await newDevice();
  expect((await product()).image_url).toBe(a!.image_url);
  await removePrimaryPhoto(await product());
  expect([(await product()).image_url, (await getProductImages(gari)).length]).toEqual([b!.image_url, 1]);
  await removePhoto(b!);
  // With b gone no photo is left and the picture is null; a was removed earlier, hence false.
  expect([(await product()).image_url, await removePhoto(a!)]).toEqual([null, false]);
});

// The network message is recognised in either case, but a status of 403 outweighs it.
test.each([
  [{ error: 'Failed To Fetch' }, 'could not reach'],
  [{ error: 'Upload failed' }, 'did not complete: Upload failed.'],
  [{ error: 'Failed to fetch', errorStatusCode: 403 }, 'Sign in again'],
  [{ errorCode: 'IMAGEKIT_AUTH_FAILED' }, 'is unavailable'],
  [{ errorStatusCode: 500 }, 'server could not finish'],
])('%j', (failure, words) => {
  expect(describeUploadFailure(failure).message).toContain(words);
});
