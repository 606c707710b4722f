// Papers go straight to the image service. The caller registers the returned path with the cloud.
import { nowMs } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import { errorMessage } from '#lib/values.ts';
import { getImageSizeBytes, isPicture, toBase64 } from '#platform/images/image-files.ts';
import { ImageTooLargeError, optimiseImageAsset, toKB } from '#platform/images/prepare-image.ts';
import { ImageUploadAuth, uploadToCdn } from '#services/catalog/images/cdn-upload.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { apiHooks } from '#services/cloud/hooks.ts';
import { checked } from '#services/cloud/reply.ts';

const KYC_MAX_FILE_SIZE_KB = 1024;

/**
 * The code tells callers which step failed. The statusCode stays undefined where no HTTP status
 * was at hand, as with a file that is too large.
 */
class KycUploadError extends UserError {
  override name = 'KycUploadError';
  readonly code: string;
  readonly statusCode?: number;

  constructor(message: string, code: string, statusCode?: number) {
    super(message);
    this.code = code;
    this.statusCode = statusCode;
  }
}

export interface KycUploadOptions {
  fileName?: string | null;
  mimeType?: string | null;
  maxSizeKB?: number;
}

interface KycUploadResult {
  fileId: string;
  path: string;
  fileName: string;
  mimeType: string | null;
}

/**
 * Whole megabytes lose their decimal: 200 gives 200KB, 1024 gives 1MB and 1536 gives 1.5MB.
 */
const limitLabel = (kb: number) => (kb < 1024 ? `${kb}KB` : `${(kb / 1024).toFixed(kb % 1024 === 0 ? 0 : 1)}MB`);

/**
 * Settles what will be sent. A PDF goes as it is or is refused, an image within the limit goes as
 * it is, and any other image is compressed to JPEG. The returned name and type describe the
 * returned uri, so the three have to be used together.
 */
async function prepare(uri: string, docType: string, options: KycUploadOptions) {
  const { maxSizeKB = KYC_MAX_FILE_SIZE_KB, mimeType } = options;
  const stem = `${docType}-${nowMs()}`;
  // Without a picked name the extension comes from the end of the uri, or is 'jpg' when there is
  // none there.
  const fileName = options.fileName || `${stem}.${/\.([a-z0-9]+)$/i.exec(uri)?.[1] ?? 'jpg'}`;
  const size = await getImageSizeBytes(uri);

  // The type or the extension is enough. The uri is looked at only when no name was picked, and
  // may carry a query after '.pdf'.
  if (mimeType === 'application/pdf' || /\.pdf($|\?)/i.test(options.fileName || uri)) {
    // Nothing here can shrink a PDF, so one over the limit is refused, while one of unknown size
    // goes through. The size is compared in the unit of toKB, whereas the image check below counts
    // exact bytes.
    if (size === null || toKB(size) <= maxSizeKB) return { uri, fileName, mimeType: mimeType || 'application/pdf' };
    const message = `This file is too large. Maximum allowed is ${limitLabel(maxSizeKB)}. Please try a different file.`;
    throw new KycUploadError(message, 'FILE_TOO_LARGE');
  }
  // An image of unknown size does not pass here and is compressed.
  if (size !== null && size <= maxSizeKB * 1024) return { uri, fileName, mimeType: mimeType || null };
  try {
    const settings = { targetSizeKB: maxSizeKB, maxDimension: 1600, initialQuality: 0.72, source: 'gallery' };
    const smaller = await optimiseImageAsset(uri, settings);
    // Only the last extension is cut: 'id.front.png' becomes 'id.front.jpg'. A name such as '.png'
    // leaves nothing, so the generated stem takes its place.
    return { uri: smaller.uri, fileName: `${fileName.replace(/\.[^.]*$/, '') || stem}.jpg`, mimeType: 'image/jpeg' };
  } catch (error) {
    // Just the failure to reach the target size gets the advice to pick another photo; other
    // errors keep their own message.
    if (!(error instanceof ImageTooLargeError)) throw error;
    const message = `We couldn't compress this image under ${limitLabel(maxSizeKB)}. Please try a different photo.`;
    throw new KycUploadError(message, 'IMAGE_TOO_LARGE');
  }
}

/** A reviewer can open nothing else, and a file dialog offers every kind of file. */
const isPaper = (bytes: Uint8Array): boolean =>
  isPicture(bytes) || new TextDecoder('latin1').decode(bytes.subarray(0, 1024)).includes('%PDF-');

/**
 * The content is judged from the bytes and not from the name or type, which prepare takes as
 * given. A small text called id.png therefore gets past prepare and is refused here.
 */
async function readAsBase64(uri: string): Promise<string> {
  const response = await fetch(uri).catch(() => null);
  if (response?.ok) {
    const bytes = new Uint8Array(await response.arrayBuffer());
    if (isPaper(bytes)) return toBase64(bytes);
    throw new KycUploadError('That file is neither a photo nor a PDF. Please try a different file.', 'NOT_A_PAPER');
  }
  const message = `Failed to read selected file (${response?.status ?? 'unreadable'})`;
  throw new KycUploadError(message, 'LOCAL_FILE_READ_FAILED', response?.status);
}

interface Destination {
  docType: string;
  tags: string[];
  permit: { path: string; source: string; code: string; failure: string };
}

/**
 * A failure in here, the missing folder included, leaves as a KycUploadError with the code of its
 * destination.
 */
async function requestPermit({ path, source, code, failure }: Destination['permit']): Promise<ImageUploadAuth> {
  try {
    const permit = await checked(ImageUploadAuth, apiClient.get(path, undefined, { skipSessionInvalidation: true }));
    // Without a folder of its own the paper would land among the product photos.
    if (!permit.uploadFolder) throw new UserError(failure);
    return permit;
  } catch (error) {
    const status = error instanceof ApiError ? error.statusCode : undefined;
    // The request itself was told to skip session invalidation, so a 401 is handled here, with a
    // reason that speaks of documents. The hook is awaited before the error is thrown.
    if (status === 401) {
      const reason = 'Your session expired. Please sign in again before uploading documents.';
      await apiHooks.invalidateSessionAndPrompt({ reason, source });
    }
    throw new KycUploadError(errorMessage(error, failure), code, status);
  }
}

async function upload(picked: string, to: Destination, options: KycUploadOptions): Promise<KycUploadResult> {
  if (!picked) throw new KycUploadError('No file selected', 'FILE_URI_MISSING');
  const { uri, fileName, mimeType } = await prepare(picked, to.docType, options);
  // The permit and the file are fetched side by side, and uploadToCdn starts only when both have
  // succeeded. prepare has to come first, because it decides which uri is read.
  const [permit, file] = await Promise.all([requestPermit(to.permit), readAsBase64(uri)]);
  const { fileId, path } = await uploadToCdn(file, { fileName, tags: to.tags }, permit);
  return { fileId, path, fileName, mimeType };
}

export async function uploadKycDocument(
  businessId: string,
  uri: string,
  docType: string,
  options: KycUploadOptions = {},
): Promise<KycUploadResult> {
  // The id becomes part of the permit path and one of the tags, so an empty one is refused before
  // any work is done.
  if (!businessId) throw new KycUploadError('Business ID is required', 'BUSINESS_ID_MISSING');
  const permit = {
    path: apiPath`/merchants/${businessId}/imagekit-auth`,
    source: 'kyc-imagekit-auth',
    code: 'KYC_AUTH_FAILED',
    failure: 'Failed to obtain KYC upload credentials',
  };
  return upload(uri, { docType, tags: ['kyc', docType, businessId], permit }, options);
}

/**
 * The path names no user and the paper type is fixed, so callers pick only the file.
 */
export function uploadUserIdentityDocument(uri: string, options: KycUploadOptions = {}): Promise<KycUploadResult> {
  const permit = {
    path: '/auth/identity/imagekit-auth',
    source: 'identity-imagekit-auth',
    code: 'IDENTITY_AUTH_FAILED',
    failure: 'Failed to obtain identity upload credentials',
  };
  return upload(uri, { docType: 'photo_id', tags: ['identity', 'photo_id'], permit }, options);
}
