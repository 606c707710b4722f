/*
 * Keeps a business's library of pictures and puts photos on products. Both product routes end in
 * addPhoto, one with file fields from the form and the other with those of a library picture. The
 * library routes work on rows of the caller's business, and those for a single picture find it
 * through assetOf. productsUsing connects the two sides: it makes a second use ask for
 * confirmation and holds back a deletion.
 */
import { wordsOf } from '#db/schema/index.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { clamp, firstNumber, firstText, isFlagOn, type JsonRecord } from '#lib/values.ts';
import { ofProduct, productOf } from '../catalog/catalog-routes.ts';
import { type Call, described, oncePerForm } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick, pickTyped, requireOneOf, requireText, slugOf } from '../core/input.ts';
import { conflict, found } from '../core/refusal.ts';
import { create, remove, save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { wire } from '../core/wire.ts';
import { inBusiness, type WorkCall } from '../members/entries.ts';
import { mediaCalls } from './calls.ts';
import { photosOf, savePhoto } from './photos.ts';

type Asset = Row<'business_media_assets'>;

/**
 * Pictures and product photos name these columns alike, which is why a plain pick can copy a file
 * from one to the other.
 */
const FILE_FIELDS = ['image_path', 'imagekit_file_id', 'image_url', 'thumbnail_url'];

const assetRecord = (asset: Asset) => pick(asset, ['id', 'name', 'slug', ...FILE_FIELDS, 'status', 'created_at']);

const businessOf = ({ actor }: WorkCall): string => actor.store.merchant_id ?? '';

/**
 * Looks for the id and the business together, so the id of another business's picture is answered
 * as not found.
 */
const assetOf = (call: WorkCall): Asset =>
  found(
    call.cloud.db.find('business_media_assets', { id: call.params.mediaId, business_id: businessOf(call) }),
    'Picture',
  );

/**
 * Deleted products and deleted photos do not count as use. A photo counts by its media_asset_id,
 * so one added from a form, even of the same file, is not seen here.
 */
const productsUsing = (cloud: Cloud, assetId: string) =>
  cloud.db.all<{ id: string; name: string }>(
    `SELECT id, name FROM products WHERE deleted_at IS NULL
     AND id IN (SELECT product_id FROM product_images WHERE media_asset_id = ? AND deleted_at IS NULL)`,
    assetId,
  );

/** The same file again is the same photo. */
function addPhoto({ cloud, body }: Call, productId: string, file: JsonRecord): JsonRecord {
  const photos = photosOf(cloud, productId);
  // The first test matters: two photos that both lack a file id would otherwise pass for the same
  // one.
  const known = photos.find(({ imagekit_file_id: fileId }) => fileId && fileId === file.imagekit_file_id);
  // A position in the form wins, otherwise the photo goes after the last one. If that stands at 4
  // the new one gets 5, and the first photo of a product gets -1 + 1 = 0. This counts on photosOf
  // returning them in display order.
  const display_order = firstNumber(body.display_order) ?? (photos.at(-1)?.display_order ?? -1) + 1;
  // A known photo keeps its file, position and upload time; repeating the call can still make it
  // the primary one.
  const fields = known ? {} : { ...file, display_order, uploaded_at: cloud.nowIso() };
  const photo = savePhoto(cloud, known?.id ?? newSyncUuid(), productId, fields, isFlagOn(body.make_primary));
  return wire(cloud.db, 'product_images', photo);
}

export const mediaRoutes = described(mediaCalls, {
  'POST /products/:productId/images': ofProduct('product_media:create', (call) => {
    const product = productOf(call);
    // Called for its check alone, since the value itself is taken by the pick below.
    requireText(call.body, 'image_url');
    return { image: addPhoto(call, product.id, pick(call.body, FILE_FIELDS)) };
  }),

  'POST /products/:productId/images/from-media': ofProduct('product_media:create', (call) => {
    const { cloud, body } = call;
    const product = productOf(call);
    const filter = { id: requireText(body, 'media_asset_id'), business_id: product.merchant_id ?? '' };
    const asset = found(cloud.db.find('business_media_assets', filter), 'Picture');
    // The product itself is left out, so adding the picture to it again needs no confirmation.
    const linked_products = productsUsing(cloud, asset.id).filter(({ id }) => id !== product.id);
    if (linked_products.length > 0 && !isFlagOn(body.confirm_reuse)) {
      // The linked products travel with the refusal, so that the client can name them when it asks
      // whether to go on.
      throw conflict('Other products already use this picture.', 'MEDIA_REUSE_CONFIRM_REQUIRED', { linked_products });
    }
    // Without media_asset_id, productsUsing would miss this photo and the picture could be deleted
    // while in use.
    return addPhoto(call, product.id, { ...pick(asset, FILE_FIELDS), media_asset_id: asset.id });
  }),

  'GET /merchants/:merchantId/media': inBusiness('product_media:read', (call) => {
    const { q = '', status, limit, cursor } = call.query;
    const filter = {
      business_id: businessOf(call),
      status: status || 'active',
      deleted_at: null,
    };
    const assets = call.cloud.db
      .where('business_media_assets', filter)
      .filter(({ name, slug }) => `${name} ${slug}`.toLowerCase().includes(q.trim().toLowerCase()))
      .reverse();
    // The cursor is an offset written as text. With 120 matches and a limit of 50, the pages start
    // at 0, 50 and 100, and the last one returns null. A negative or unreadable cursor starts from
    // the beginning.
    const start = Math.max(0, firstNumber(cursor) ?? 0);
    // A limit of 500 is cut to 200, one of 0 is raised to 1, and none at all means 50.
    const end = start + clamp(firstNumber(limit) ?? 50, 1, 200);
    return { items: assets.slice(start, end).map(assetRecord), next_cursor: end < assets.length ? String(end) : null };
  }),

  'POST /merchants/:merchantId/media': inBusiness('product_media:create', (call) => {
    const business_id = businessOf(call);
    const name = requireText(call.body, 'name');
    const slug = firstText(call.body.slug) ?? slugOf(name);
    const form = { ...pick(call.body, FILE_FIELDS), business_id, name, slug };
    // The row is created inside the callback, with the id that oncePerForm hands over, so that a
    // form sent twice can lead to one picture.
    return oncePerForm(call, 'business_media_assets', { business_id }, (id) =>
      assetRecord(create(call.cloud, 'business_media_assets', { ...form, id })),
    );
  }),

  'PATCH /merchants/:merchantId/media/:mediaId': inBusiness('product_media:update', (call) => {
    // The id comes from the row that was found and is set after the picked fields, so the body
    // cannot direct the change at another picture.
    const { id } = assetOf(call);
    const status = call.body.status
      ? requireOneOf(call.body, 'status', wordsOf('business_media_assets', 'status'))
      : undefined;
    return assetRecord(
      save(call.cloud, 'business_media_assets', { ...pickTyped(call.body, ['name', 'slug']), id, status }),
    );
  }),

  'DELETE /merchants/:merchantId/media/:mediaId': inBusiness('product_media:delete', (call) => {
    const { id } = assetOf(call);
    // Has to come before the removal, or products would be left with photos that point to a
    // deleted picture.
    if (productsUsing(call.cloud, id).length > 0) throw conflict('Products still use this picture.');
    remove(call.cloud, 'business_media_assets', { id });
  }),
});
