/*
 * Checks that a picked file is a picture of acceptable size, asks the cloud for a signed permit
 * and posts the file to the CDN as a form. One entry point starts from a URI and does all of this;
 * the other starts from Base64 and skips the permit request when the caller brings one. Nothing is
 * remembered between uploads, so repeating one sends the whole file again. Failures are mostly
 * told apart by the code on the error, while a file over the limit has an error class of its own.
 */
import * as v from 'valibot';
import { newSyncUuid } from '#lib/ids.ts';
import { MINUTE_MS, nowMs } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, errorMessage, firstText } from '#lib/values.ts';
import { API_BASE_URL } from '#platform/api-base-url.ts';
import { BUILD_SETTINGS } from '#platform/deployment.ts';
import { isPicture, toBase64 } from '#platform/images/image-files.ts';
import { DEFAULT_TARGET_MAX_FILE_SIZE_KB, ImageTooLargeError, toKB } from '#platform/images/prepare-image.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { refreshSession } from '#services/cloud/api-client.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { withQuery } from '#services/cloud/api-request.ts';
import { apiHooks } from '#services/cloud/hooks.ts';
import { checked, textOrNull } from '#services/cloud/reply.ts';
import { apiFetch } from '#services/cloud/transport.ts';

const TAG = '[ImageKit]';
/** 400 KB on a poor line. Without a limit one stalled upload would hold up every photo behind it. */
const TIMEOUT_MS = 2 * MINUTE_MS;

export class ImageUploadError extends UserError {
  override name = 'ImageUploadError';
  readonly code: string;
  readonly statusCode?: number;
  readonly help?: string;

  constructor(message: string, code: string, statusCode?: number, help?: string | null) {
    super(message);
    this.code = code;
    this.statusCode = statusCode;
    // Null and empty text both become undefined, so there is one way to have no help.
    this.help = help || undefined;
  }
}

/**
 * The schema checks the reply at run time, and the type of the same name is drawn from it, so the
 * two cannot drift apart. `expire` may be a number or text, as it is sent on as text anyway.
 */
export const ImageUploadAuth = v.object({
  token: v.string(),
  signature: v.string(),
  expire: v.union([v.number(), v.string()]),
  publicKey: textOrNull,
  uploadFolder: textOrNull,
});

export type ImageUploadAuth = v.InferOutput<typeof ImageUploadAuth>;

/**
 * Fields not named here are dropped from the reply, so they do not reach the result.
 */
const Uploaded = v.object({ fileId: v.string(), filePath: v.string(), url: v.string(), thumbnailUrl: textOrNull });

export interface ImageUploadResult {
  fileId: string;
  path: string;
  url: string;
  thumbnailUrl: string | null;
}

interface UploadOptions {
  fileName?: string;
  tags?: string[];
  folder?: string;
  maxSizeKB?: number;
}

/** The bytes of a picked file, once it is known to be a picture and small enough. */
export async function readUploadableImage(
  uri: string,
  maxSizeKB = DEFAULT_TARGET_MAX_FILE_SIZE_KB,
): Promise<Uint8Array> {
  if (!uri) throw new ImageUploadError('No file URI provided for ImageKit upload', 'IMAGE_URI_MISSING');
  // A URI that cannot be fetched at all is made null, so that it ends in the same error as a bad
  // status, only without a status code.
  const response = await fetch(uri).catch(() => null);
  if (!response?.ok) {
    const message = `Failed to read selected image (${response?.status ?? 'unreadable'})`;
    throw new ImageUploadError(message, 'LOCAL_IMAGE_READ_FAILED', response?.status);
  }
  const bytes = new Uint8Array(await response.arrayBuffer());
  // Judged by the bytes, whatever the name or extension says.
  if (!isPicture(bytes)) {
    throw new ImageUploadError('That file is not a picture. Choose a JPEG, PNG or WebP photo.', 'NOT_AN_IMAGE');
  }
  if (toKB(bytes.length) > maxSizeKB) throw new ImageTooLargeError(maxSizeKB, toKB(bytes.length));
  return bytes;
}

/** The browser's own words for a dead line say nothing to a shopkeeper. */
function lineBroke(cause: unknown): never {
  const message = 'Network error: the file did not get through. Check the connection and try again.';
  // Because this never returns, it can stand in a `catch` without changing the type of the awaited
  // response. The original error stays as `cause`.
  throw Object.assign(new ImageUploadError(message, 'IMAGEKIT_UPLOAD_FAILED'), { cause });
}

async function askForPermit(): Promise<Response> {
  // Read afresh on each call, so that the second request after a session refresh need not repeat
  // the old token.
  const token = await secureStorage.getAuthToken();
  // The changing query and `no-store` keep a cache from answering with an earlier permit.
  return apiFetch(API_BASE_URL + withQuery('/media/imagekit/auth', { ts: nowMs(), nonce: newSyncUuid() }), {
    method: 'GET',
    headers: token ? { Authorization: `Bearer ${token}` } : {},
    cache: 'no-store',
    signal: AbortSignal.timeout(TIMEOUT_MS),
  }).catch(lineBroke);
}

async function requestUploadAuth(): Promise<ImageUploadAuth> {
  let response = await askForPermit();
  // After hours offline the token has run out but the session has not: a waiting photo must not sign the till out.
  if (response.status === 401 && (await refreshSession())) response = await askForPermit();
  if (response.ok) return checked(ImageUploadAuth, response.json());

  const { status } = response;
  const text = await response.text().catch(() => '');
  // Reached with 401 when the refresh failed or the second request was refused too. The prompt
  // does not replace the error: the upload still fails below.
  if (status === 401) {
    const reason = 'Your session expired. Please sign in again before uploading images.';
    await apiHooks.invalidateSessionAndPrompt({ reason, source: 'imagekit-auth' });
  }
  const message = `Failed to obtain ImageKit auth payload (${status}): ${text}`;
  throw new ImageUploadError(message, 'IMAGEKIT_AUTH_FAILED', status, text);
}

/** Sends a file, given as Base64. Whoever has a permit of another kind, as for business papers, passes it. */
export async function uploadToCdn(
  file: string,
  { fileName, tags = [], folder }: UploadOptions & { fileName: string },
  permit?: ImageUploadAuth,
): Promise<ImageUploadResult> {
  const { token, signature, expire, publicKey, uploadFolder } = permit ?? (await requestUploadAuth());
  // The caller's folder wins, then the permit's, then the build's. Empty text counts as no folder.
  const place = { fileName, folder: folder || uploadFolder || `${BUILD_SETTINGS.imageRootFolder}/products` };
  const signed = { token, signature, expire, publicKey: publicKey || BUILD_SETTINGS.imageCdnPublicKey };
  const body = new FormData();
  // Form fields are text, so the tags are joined by commas: `product:7` and `store:3` go as
  // `product:7,store:3`.
  for (const [name, value] of Object.entries({ file, ...place, useUniqueFileName: true, tags, ...signed })) {
    body.set(name, String(value));
  }
  // Four Base64 characters carry three bytes, so 400,000 characters are about 300,000 bytes.
  console.debug(`${TAG} Uploading to ImageKit`, { ...place, length: file.length, sizeKB: toKB(file.length * 0.75) });

  const failure = (cause: unknown, help?: string | null) =>
    new ImageUploadError(errorMessage(cause, 'ImageKit upload failed'), 'IMAGEKIT_UPLOAD_FAILED', undefined, help);
  try {
    const address = BUILD_SETTINGS.imageUploadUrl || `${API_BASE_URL}/media/upload`;
    const response = await apiFetch(address, { method: 'POST', body, signal: AbortSignal.timeout(TIMEOUT_MS) });
    // Read before the status is checked, because a refusal's own message and help are in the body.
    const reply = asRecord(await response.text());
    if (!response.ok) throw failure(firstText(reply.message, reply.error), firstText(reply.help));
    const { filePath: path, ...result } = await checked(Uploaded, Promise.resolve(reply));
    console.debug(`${TAG} Upload successful`, result.fileId, result.url);
    return { ...result, path };
  } catch (error) {
    // The order matters. An error made above already has its message and code; an `ApiError` keeps
    // its message and is wrapped; what remains, a timeout included, is reported as a broken line.
    if (error instanceof ImageUploadError) throw error;
    throw error instanceof ApiError ? Object.assign(failure(error), { cause: error }) : lineBroke(error);
  }
}

/** Puts any picture on the CDN: a product's, an outlet's logo, a cheque. Needs the network. */
export async function uploadProductImage(uri: string, options: UploadOptions = {}): Promise<ImageUploadResult> {
  const bytes = await readUploadableImage(uri, options.maxSizeKB);
  // `a/b.png` gives `png`; a URI that does not end in an extension, such as a blob's, gives `jpg`.
  const fileName = options.fileName || `product-${nowMs()}.${/\.([a-z0-9]+)$/i.exec(uri)?.[1] ?? 'jpg'}`;
  // A `data:` URI holds the whole picture, so only its start is logged.
  console.debug(`${TAG} Starting upload`, { uri: uri.slice(0, 100), size: bytes.length, fileName });
  return uploadToCdn(toBase64(bytes), { ...options, fileName });
}
