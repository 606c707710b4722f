/*
 * Declares what the media calls accept and answer, in two groups that share no handler file.
 * fileCalls covers signing, uploading and serving files, and is handled in files.ts; mediaCalls
 * covers product photos and a business's pictures, and is handled in media-routes.ts. A client
 * first asks for a permit, sends its token, signature and expiry along with the upload, and can
 * then pass the returned addresses to the calls of the second group.
 */
import { wordsOf } from '#db/schema/index.ts';
import { columnsOf, row } from '../contract/rows.ts';
import {
  anything,
  type CallShapes,
  file,
  flag,
  form,
  integer,
  leftAlone,
  maybe,
  note,
  oneOf,
  orNull,
  record,
  text,
} from '../contract/words.ts';

/**
 * Token, signature and expire belong together: the upload has to send back all three unchanged.
 * There expire is declared as text, and the handler turns it into a number.
 */
export const uploadPermit = record('UploadPermit', {
  token: text,
  signature: text,
  expire: note(integer, 'seconds since 1970'),
  publicKey: text,
  uploadFolder: text,
});

/**
 * Accepted in the query, though uploadPermit in files.ts reads neither.
 */
export const onceOnly = leftAlone({ ts: maybe(text), nonce: maybe(text) });

export const fileCalls = {
  'GET /media/imagekit/auth': {
    about: 'Signs an upload of a picture. It comes without store headers and device.',
    query: onceOnly,
    reply: uploadPermit,
  },
  'GET /auth/identity/imagekit-auth': {
    about: 'Signs an upload of the papers that show who somebody is.',
    query: onceOnly,
    reply: uploadPermit,
  },
  'POST /media/upload': {
    about: 'Its signature counts instead of a bearer.',
    body: form({
      file: note(anything, 'the bytes, or their Base64'),
      fileName: text,
      folder: maybe(text),
      token: text,
      signature: text,
      expire: text,
      ...leftAlone({ useUniqueFileName: maybe(text), tags: maybe(text), publicKey: maybe(text) }),
    }),
    reply: { fileId: text, filePath: text, url: text, thumbnailUrl: text },
    refuses: { 400: 'The signature is wrong or old.', 413: 'The file is larger than 10 MB.' },
  },
  'GET /media/files/:path{.+}': {
    about:
      'A picture, for any origin. Serve it under a host name with "imagekit" in it, such as "imagekit.localhost": by that word clients know what to cache.',
    query: { ...leftAlone({ tr: note(maybe(text), 'asks for a size, as "w-200,h-200"') }) },
    reply: file('*/*'),
  },
} satisfies CallShapes;

/**
 * Optional by default. The call that adds a photo directly spreads this first and then sets
 * image_url to required, so the order of the two matters.
 */
const FILE = {
  image_path: maybe(text),
  imagekit_file_id: maybe(text),
  image_url: maybe(text),
  thumbnail_url: maybe(text),
};

/**
 * Has to agree with assetRecord in media-routes.ts, which picks the columns of the reply by name.
 */
const asset = record('Picture', columnsOf('business_media_assets', 'version', 'updated_at', 'deleted_at'));

const TAKEN_TWICE =
  'MEDIA_REUSE_CONFIRM_REQUIRED: `linked_products` have it too. It is asked again with `confirm_reuse`.';

/**
 * Read from the schema, as the PATCH handler does for its check, so a status added there is known
 * in both places.
 */
const STATUS = oneOf(...wordsOf('business_media_assets', 'status'));

export const mediaCalls = {
  'POST /products/:productId/images': {
    about: 'The same `imagekit_file_id` again is the same photo.',
    body: { ...FILE, image_url: text, display_order: maybe(integer), make_primary: maybe(flag) },
    reply: { image: row('product_images') },
  },
  'POST /products/:productId/images/from-media': {
    body: { media_asset_id: text, confirm_reuse: maybe(flag), make_primary: maybe(flag) },
    reply: row('product_images'),
    refuses: { 409: TAKEN_TWICE },
  },
  'GET /merchants/:merchantId/media': {
    query: { q: maybe(text), status: maybe(STATUS), limit: maybe(integer), cursor: maybe(text) },
    reply: { items: [asset], next_cursor: orNull(text) },
  },
  'POST /merchants/:merchantId/media': {
    isRepeatable: true,
    body: {
      id: note(maybe(text), 'from the client; the same again is the same picture'),
      name: text,
      slug: maybe(text),
      ...FILE,
    },
    reply: asset,
  },
  'PATCH /merchants/:merchantId/media/:mediaId': {
    body: { name: maybe(text), slug: maybe(text), status: maybe(STATUS) },
    reply: asset,
  },
  'DELETE /merchants/:merchantId/media/:mediaId': { refuses: { 409: 'Products still use it.' } },
} satisfies CallShapes;
