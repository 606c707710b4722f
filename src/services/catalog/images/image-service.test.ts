/*
 * Drives product photos end to end against a test cloud: through the photo service, the upload
 * queue and the outbox sync, and in places onto a fresh device. The tests take the line away or
 * make the cloud refuse, queue photos, then compare the queue's list, the kept bytes in app state
 * and the cloud's rows or request log. Syncs and queue passes are awaited explicitly, because a
 * photo may go up only after its product has, so the order of those calls matters.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { listAppState } from '#db/app-state.ts';
import { KEPT_PHOTO_PREFIX } from '#platform/images/image-paths.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { DEMO_BUSINESS, demoProductId, demoUnitId } from '#tests/cloud.ts';
import { signInAs } from '#tests/session.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { productService } from '../product-service.ts';
import { uploadProductImage } from './cdn-upload.ts';
import { productImageService as images } from './image-service.ts';
import { editUploads, patchUpload } from './upload-items.ts';
import { imageUploadQueue as queue } from './upload-queue.ts';

const { cloud, storeId, sync, setOnline, newDevice } = useSyncedDevice();
const gari = demoProductId('NP-105');

/**
 * The first three bytes are the JPEG signature and the rest stay zero, so the file passes as a
 * picture while its size can be chosen to the byte.
 */
function jpeg(size = 2000): string {
  const bytes = new Uint8Array(size);
  bytes.set([0xff, 0xd8, 0xff]);
  return URL.createObjectURL(new Blob([bytes]));
}

const add = (more = {}) => images.add({ productId: gari, storeId, localUri: jpeg(), ...more });
const waiting = () => queue.getUploadsForProduct(gari);
/**
 * Deleted rows stay in the cloud with deleted_at set, so they are filtered out before anything is
 * counted.
 */
const onCloud = async (product_id = gari) =>
  (await cloud.rows('product_images', { product_id })).filter((row) => !row.deleted_at);
const mainUrl = async (id = gari) => (await productService.getById(id))?.image_url;

/**
 * A retry waits 5 s times the retry count, so 5 s after the first failure and 10 s after the
 * second; 10 s covers both. The awaited call then joins the pass that the timer started.
 */
async function afterTimers(): Promise<void> {
  vi.advanceTimersByTime(10_000);
  await queue.processQueue();
}

afterEach(async () => {
  // Joins a pass that is still running, so that it does not reach into the next test.
  await queue.processQueue();
  vi.useRealTimers();
});

test('a photo of a product made offline outlives its page, waits for the product, and then stands once', async () => {
  setOnline(false);
  const { id } = await productService.create({ storeId, name: 'Tuna', priceCents: 900, baseUomId: demoUnitId('Tin') });
  const localUri = jpeg();
  const { image_path } = await images.add({ productId: id, storeId, localUri });
  await productService.update({ id, name: 'Tuna flakes' });
  expect(await productService.getById(id)).toMatchObject({ image_path, image_url: null });
  // From here on the bytes can come only from the database.
  URL.revokeObjectURL(localUri);
  await queue.processQueue();
  // Imitates a page that ended in the middle of an upload. The next pass has to turn the entry
  // back to pending, since it sends nothing else.
  await patchUpload(queue.getUploadsForProduct(id)[0]!.id, { status: 'uploading' });

  setOnline(true);
  await queue.processQueue();
  // The product's create still waits in the outbox, so the queue holds the photo back even though
  // the line is up.
  expect(await cloud.requests('/media/upload')).toEqual([]);
  await sync();
  expect((await cloud.row('products', id)).image_path).toBeNull();
  await queue.resume();
  await sync();
  const [photo, ...doubles] = await onCloud(id);
  expect([doubles, await listAppState(KEPT_PHOTO_PREFIX)]).toEqual([[], []]);
  expect(await images.getAll(id)).toMatchObject([{ id: photo.id, display_order: 0 }]);
  await newDevice('akosua');
  expect(await mainUrl(id)).toBe(photo.image_url);
});

test('a photo that another tab is sending is not sent a second time', async () => {
  const otherTab = Promise.withResolvers<void>();
  // Takes the lock under the name that the queue's own pass asks for, as a second tab would.
  const sending = navigator.locks.request('image-upload-queue', () => otherTab.promise);
  await queue.enqueue({ productId: gari, storeId, localUri: jpeg() });
  const pass = queue.processQueue();
  await sync();
  expect([waiting().length, await cloud.requests('/media/upload')]).toEqual([1, []]);
  // The list as the other tab would leave it after sending. The pass rereads it once it has the
  // lock and finds nothing to do.
  await editUploads(() => []);
  otherTab.resolve();
  await Promise.all([sending, pass]);
  expect([waiting(), await cloud.requests('/media/upload')]).toEqual([[], []]);
});

test('a registration whose answers are lost is repeated without the file, also after a sync', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
  // Three lost answers use up the three attempts an entry has, which is why it ends as failed with
  // a retryCount of 3.
  await cloud.addRule({ when: { path: '/products/*/images' }, do: { drop: 'after' }, times: 3 });
  expect((await add()).image_url).toContain('/products/');
  expect(waiting()).toMatchObject([{ status: 'pending', retryCount: 1 }]);
  await afterTimers();
  await afterTimers();
  expect(waiting()).toMatchObject([{ status: 'failed', retryCount: 3 }]);
  await sync();
  await queue.resume();
  // The upload result stays on the entry, so the repeated registrations need no second transfer of
  // the file.
  expect([waiting(), (await cloud.requests('/media/upload')).length]).toEqual([[], 1]);
  expect((await images.getAll(gari)).map(({ id }) => id)).toEqual((await onCloud()).map(({ id }) => id));
  expect(await onCloud()).toHaveLength(1);
});

test('a photo that somebody may not add fails at once, and leaves nothing when it is removed', async () => {
  await newDevice('akosua');
  await add();
  await queue.resume();
  // A 403 is recorded before the retry count is raised, hence 0, and resume leaves the entry alone
  // while the session that was refused is still signed in.
  expect(waiting()).toMatchObject([{ status: 'failed', errorCode: 'FORBIDDEN', retryCount: 0 }]);
  await queue.removeFromQueue(waiting()[0]!.id);
  expect([await images.getAll(gari), await mainUrl(), await listAppState(KEPT_PHOTO_PREFIX)]).toEqual([[], null, []]);
});

test('a photo that a cashier may not send goes up once a manager is signed in', async () => {
  setOnline(false);
  await add();
  setOnline(true);
  await signInAs('akosua', 'adum');
  await queue.resume();
  await queue.resume();
  expect(waiting()).toMatchObject([{ status: 'failed', errorCode: 'FORBIDDEN' }]);
  expect(await cloud.requests('/products/*/images')).toHaveLength(1);
  // A different user id makes a different session from the one in refusedTo, so resume gives the
  // entry new attempts.
  await signInAs('kwabena', 'adum');
  await queue.resume();
  expect([waiting(), (await onCloud()).length]).toEqual([[], 1]);
});

test('a waiting photo stays in the lists when the product changes elsewhere, and goes with a deleted product', async () => {
  setOnline(false);
  const { image_path } = await add();
  setOnline(true);
  // Keeps the photo in the queue while the product's own changes still sync.
  await cloud.addRule({ when: { path: '/media/*' }, do: { status: 503 } });
  const owner = await cloud.signIn('abena');
  await owner.succeed('PUT', `/products/${gari}`, { name: 'Gari, fine' });
  await sync();
  expect(await productService.getById(gari)).toMatchObject({ name: 'Gari, fine', image_path });
  await owner.succeed('DELETE', `/merchants/${DEMO_BUSINESS.id}/products/${gari}`, { confirm_name: 'Gari, fine' });
  await sync();
  expect([waiting(), await listAppState(KEPT_PHOTO_PREFIX)]).toEqual([[], []]);
});

test('the product follows its primary photo through adding, reordering and deleting', async () => {
  const [first, second] = [await add(), await add()];
  // The entry asks for place 2, but makePrimary outweighs that: the photo comes out first below.
  await queue.enqueue({ productId: gari, storeId, localUri: jpeg(), displayOrder: 2, makePrimary: true });
  await queue.processQueue();
  const [third, ...others] = await images.getAll(gari);
  expect([await mainUrl(), others.map(({ id }) => id)]).toEqual([third!.image_url, [first.id, second.id]]);

  await images.reorder(
    gari,
    [second, first, third!].map(({ id }, displayOrder) => ({ id, displayOrder })),
  );
  expect(await mainUrl()).toBe(second.image_url);
  expect([await images.delete(second.id), await images.delete('none')]).toEqual([true, false]);
  await sync();
  expect([await mainUrl(), (await cloud.row('products', gari)).image_url]).toEqual([first.image_url, first.image_url]);

  setOnline(false);
  await images.delete((await add()).id);
  expect(waiting()).toEqual([]);
  await add();
  // The three are the first photo, the third, and the one just added offline, which has a row
  // although it was never sent.
  expect(await images.deleteAll(gari)).toBe(3);
  setOnline(true);
  await sync();
  await queue.resume();
  expect(await onCloud()).toEqual([]);
});

test('what is too large or no picture is refused before anything is saved or sent', async () => {
  // The declared type says JPEG but the bytes are text, so the check has to look at the content.
  const letter = URL.createObjectURL(new Blob(['Dear Sir'], { type: 'image/jpeg' }));
  await expect(add({ localUri: letter })).rejects.toThrow('not a picture');
  // 410,112 bytes are 400.5 KB, reported as 401KB. The 409,800 bytes further down are about 400.2
  // KB and go through unchanged.
  await expect(add({ localUri: jpeg(410_112) })).rejects.toThrow('(401KB). Maximum allowed is 400KB.');
  expect([await images.getAll(gari), await cloud.requests('/media/*')]).toEqual([[], []]);
  const { path } = await uploadProductImage(jpeg(409_800), { folder: '/stores/adum' });
  expect((await (await fetch(`${cloud.apiUrl}/media/files${path}`)).arrayBuffer()).byteLength).toBe(409_800);
});

test('a token that has run out is renewed, and nobody is signed out', async () => {
  await cloud.addRule({ when: { path: '/media/imagekit/auth' }, do: { status: 401 } });
  expect((await add()).image_url).not.toBeNull();
  expect(useAuthStore.getState().isAuthenticated).toBe(true);
});
