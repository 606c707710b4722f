// Stands in for the image service: signed uploads, and the files for anybody who has their address.

import { randomHex } from '#lib/ids.ts';
import { HOUR_MS } from '#lib/time.ts';
import { firstText } from '#lib/values.ts';
import { type Call, described, open, withAccount } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { requireText } from '../core/input.ts';
import { found, invalid, Refusal } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import { digest, sameSecret, signature } from '../core/signing.ts';
import { fileCalls } from './calls.ts';

/**
 * Comes to 10485760 bytes. It is compared with the decoded bytes, not with the longer Base64 text,
 * and a file of exactly this size passes.
 */
export const MAX_FILE_BYTES = 10 * 1024 * 1024;

const MIME_TYPES: Record<string, string> = {
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  png: 'image/png',
  webp: 'image/webp',
  gif: 'image/gif',
  svg: 'image/svg+xml',
  pdf: 'application/pdf',
};

/**
 * Caching for a year suits uploads, because uniquePath gives every one a new path and so the bytes
 * behind an address do not change. servePaper replaces that header.
 */
const FILE_HEADERS = {
  'Cache-Control': 'public, max-age=31536000, immutable',
  'Cross-Origin-Resource-Policy': 'cross-origin',
  // A drawing that somebody uploaded must not run scripts at the pages' address.
  'Content-Security-Policy': "default-src 'none'; style-src 'unsafe-inline'; sandbox",
  'X-Content-Type-Options': 'nosniff',
};

export function storeFile(cloud: Cloud, filePath: string, bytes: Buffer) {
  // The type follows from the ending alone, in any case: "a.JPG" gives image/jpeg. An unknown
  // ending, or a path without a dot, becomes a plain byte stream.
  const mime_type = MIME_TYPES[filePath.split('.').pop()?.toLowerCase() ?? ''] ?? 'application/octet-stream';
  save(cloud, 'media_files', { id: filePath, mime_type, base64: bytes.toString('base64') });
  const url = cloud.mediaUrl + filePath;
  // The thumbnail is the same file: the route that serves it does not read "tr", so both addresses
  // give the full picture.
  return { fileId: digest(filePath).slice(0, 24), filePath, url, thumbnailUrl: `${url}?tr=w-200,h-200` };
}

/**
 * Columns that hold whole addresses of files. A new column of that kind must be added here, or its
 * pictures are lost when the media address changes.
 */
const ADDRESS_COLUMNS = {
  stores: ['logo_url', 'banner_image_url', 'placeholder_image_url'],
  product_images: ['image_url', 'image_thumbnail_url'],
  products: ['image_url', 'image_thumbnail_url'],
  business_media_assets: ['image_url', 'thumbnail_url'],
};

/** A cloud that starts at another port than last time tells its devices where the pictures are now. */
export function followMediaUrl(cloud: Cloud): void {
  // Has to be read before the next line overwrites it, or the old address would be gone and
  // nothing could be rewritten.
  const former = cloud.db.get('cloud_state', 'media_url')?.value;
  save(cloud, 'cloud_state', { id: 'media_url', value: cloud.mediaUrl });
  if (!former || former === cloud.mediaUrl) return;
  for (const table of Object.keys(ADDRESS_COLUMNS) as (keyof typeof ADDRESS_COLUMNS)[]) {
    for (const column of ADDRESS_COLUMNS[table]) {
      // Position 1 means that the address begins with the former one, so pictures hosted elsewhere
      // are left alone.
      const sql = `SELECT id, ${column} AS url FROM ${table} WHERE instr(${column}, ?) = 1`;
      for (const { id, url } of cloud.db.all<{ id: string; url: string }>(sql, former)) {
        save(cloud, table, { id, [column]: cloud.mediaUrl + url.slice(former.length) });
      }
    }
  }
  // In a payload the address can stand anywhere and more than once, hence a replacement throughout
  // the text instead of a cut at the front. The numbered parameters let the former address be
  // bound once and used twice.
  const withPhotos =
    'SELECT id, replace(payload, ?1, ?2) AS payload FROM agent_visit_activities WHERE instr(payload, ?1)';
  for (const activity of cloud.db.all<{ id: string; payload: string }>(withPhotos, former, cloud.mediaUrl)) {
    save(cloud, 'agent_visit_activities', activity);
  }
}

export function uploadPermit({ cloud }: Call, uploadFolder: string) {
  // One hour from now, rounded down to whole seconds; the upload route multiplies by 1000 before
  // it compares.
  const [token, expire] = [randomHex(16), Math.floor((cloud.now() + HOUR_MS) / 1000)];
  return {
    token,
    expire,
    signature: signature(cloud, 'upload', `${token}:${expire}`),
    publicKey: 'local',
    uploadFolder,
  };
}

/** Names are always made unique, so no upload replaces another's file and no address can be guessed. */
function uniquePath(folder: string, fileName: string): string {
  // Slashes and other unusual characters become underscores, then leading dots do, so a part can
  // neither add a folder nor climb out of one. "..my photo!.png" becomes "_my_photo_.png".
  const safe = (name: string) => name.replace(/[^\w.-]+/g, '_').replace(/^\.+/, '_');
  const folders = folder.split('/').filter(Boolean).map(safe);
  return `/${[...folders, `${randomHex(8)}_${safe(fileName)}`].join('/')}`;
}

/**
 * A file counts as a paper by its folder or because a business document refers to it. The second
 * test asks the database each time, so a file stops being public once a document names it.
 */
const isPaper = ({ db }: Cloud, file_key: string): boolean =>
  file_key.startsWith('/identity/') || Boolean(db.find('business_documents', { file_key }));

/** For a caller who has shown a right to it. A browser's PDF viewer does not run in a sandbox. */
export function servePaper(cloud: Cloud, filePath: string | null): Response {
  const { base64, mime_type } = found(cloud.db.get('media_files', filePath), 'File');
  // The later keys win, so no-store must come after the shared headers: papers must not stay in
  // caches.
  const headers = new Headers({ ...FILE_HEADERS, 'Cache-Control': 'no-store', 'Content-Type': mime_type });
  if (mime_type === MIME_TYPES.pdf) headers.delete('Content-Security-Policy');
  return new Response(Buffer.from(base64, 'base64'), { headers });
}

export const fileRoutes = described(fileCalls, {
  'GET /media/imagekit/auth': withAccount((call) => uploadPermit(call, '/products')),

  'GET /auth/identity/imagekit-auth': withAccount((call) => uploadPermit(call, `/identity/${call.caller.userId}`)),

  'POST /media/upload': open(({ cloud, body }) => {
    // Computed afresh from the token and expiry that were sent, so changing either one breaks the
    // match. No permit is stored.
    const isSigned = sameSecret(String(body.signature), signature(cloud, 'upload', `${body.token}:${body.expire}`));
    if (!isSigned || Number(body.expire) * 1000 < cloud.now()) throw invalid('signature', 'This upload is not signed.');
    const { file } = body;
    // A form may carry raw bytes or text. From "data:image/png;base64,AAAA" the part up to the
    // comma is cut and "AAAA" decoded. A missing file ends as zero bytes, which the next line
    // refuses.
    const bytes = Buffer.isBuffer(file) ? file : Buffer.from(String(file ?? '').replace(/^data:[^,]*,/, ''), 'base64');
    if (bytes.length === 0) throw invalid('file', 'The file is missing.');
    if (bytes.length > MAX_FILE_BYTES) throw new Refusal(413, 'The file is larger than 10 MB.');
    return storeFile(cloud, uniquePath(firstText(body.folder) ?? '', requireText(body, 'fileName')), bytes);
  }),

  'GET /media/files/:path{.+}': open(({ cloud, params }) => {
    const path = `/${params.path}`;
    // A paper gets the same answer as a file that does not exist, so this public route does not
    // reveal that it is there.
    const file = found(isPaper(cloud, path) ? undefined : cloud.db.get('media_files', path), 'File');
    return new Response(Buffer.from(file.base64, 'base64'), {
      headers: { ...FILE_HEADERS, 'Content-Type': file.mime_type },
    });
  }),
});
