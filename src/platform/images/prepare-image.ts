// Brings a photo under the upload cap. Every step starts from the original, so losses do not add up.
import { UserError } from '#lib/user-error.ts';
import { type EncodingStep, encodeJpeg } from './encode-jpeg.ts';
import { ensureFileUri, getImageSizeBytes } from './image-files.ts';

export const DEFAULT_TARGET_MAX_FILE_SIZE_KB = 400;
export const MERCHANDISING_UPLOAD_MAX_KB = 400;
export const MERCHANDISING_PHOTO_COMPRESS_NOTICE =
  'Photos may be compressed for upload. We keep them looking as sharp as we can.';

const steps = (...pairs: [width: number | undefined, quality: number][]): EncodingStep[] =>
  pairs.map(([width, quality]) => ({ width, quality }));

const FALLBACK_STEPS = steps([1000, 0.5], [800, 0.4], [700, 0.3], [600, 0.2]);

/**
 * Order matters, because the first step that fits wins: quality falls at full size before any
 * width is given up. Where the width drops, quality may rise again, as from 1600 at 0.74 to 1280
 * at 0.8.
 */
export const MERCHANDISING_COMPRESSION_LADDER: readonly EncodingStep[] = [
  ...steps([undefined, 0.88], [undefined, 0.8], [undefined, 0.74]),
  ...steps([1600, 0.82], [1600, 0.74], [1280, 0.8], [1280, 0.72], [1024, 0.78], [1024, 0.68]),
  ...steps([900, 0.74], [800, 0.72], [720, 0.68], [640, 0.64], [560, 0.58], [480, 0.54]),
];

/**
 * The 15 steps of the ladder and four last resorts, 19 in all, in a new array for each call.
 */
export const merchandisingCompressionPlan = (): EncodingStep[] => [
  ...MERCHANDISING_COMPRESSION_LADDER,
  ...steps([440, 0.52], [374, 0.5], [318, 0.48], [270, 0.48]),
];

export class ImageTooLargeError extends UserError {
  override name = 'ImageTooLargeError';
  readonly maxSizeKB: number;
  readonly actualSizeKB?: number;

  constructor(maxSizeKB: number, actualSizeKB?: number) {
    super(`Image is too large${actualSizeKB ? ` (${actualSizeKB}KB)` : ''}. Maximum allowed is ${maxSizeKB}KB.`);
    this.maxSizeKB = maxSizeKB;
    this.actualSizeKB = actualSizeKB;
  }
}

export interface PreparedImage {
  uri: string;
  /** In bytes; null when it could not be measured. */
  size: number | null;
}

/**
 * Rounded, so here it serves messages and logs only, while the cap is compared in bytes: 409,700
 * bytes read as 400KB but exceed 400 * 1024 = 409,600.
 */
export const toKB = (bytes: number): number => Math.round(bytes / 1024);

/** Null when the result is too large. One that cannot be measured passes. */
async function encodeUnder(uri: string, step: EncodingStep, capKB: number): Promise<PreparedImage | null> {
  const encoded = await encodeJpeg(uri, step);
  const size = await getImageSizeBytes(encoded);
  // The cap itself still fits. The object URL now belongs to the caller, and nothing here revokes
  // it.
  if (size === null || size <= capKB * 1024) return { uri: encoded, size };
  // An object URL keeps its blob in memory until it is revoked, so rejected tries would pile up
  // from step to step.
  URL.revokeObjectURL(encoded);
  return null;
}

// A data address is the whole picture.
const forLog = (uri: string) => uri.slice(0, 100);

/** Always re-encodes. A file that the browser cannot decode, such as HEIC, passes as it is when under the target. */
export async function optimiseImageAsset(
  uri: string,
  options: { maxDimension?: number; initialQuality?: number; targetSizeKB?: number; source?: string } = {},
): Promise<PreparedImage> {
  const { maxDimension = 1200, initialQuality = 0.6, targetSizeKB = DEFAULT_TARGET_MAX_FILE_SIZE_KB, source } = options;
  // Stays outside the try, so that an empty reference fails at once instead of being handed back
  // as the original.
  ensureFileUri(uri);
  try {
    // The try encloses the whole loop: an encoder error skips the remaining steps and goes
    // straight to the original.
    for (const step of [{ width: maxDimension, quality: initialQuality }, ...FALLBACK_STEPS]) {
      const result = await encodeUnder(uri, step, targetSizeKB);
      if (!result) continue;
      const details = { source, from: forLog(uri), ...result, withinTarget: result.size !== null };
      console.debug('[image-helpers][optimiseImageAsset] Optimized asset', details);
      return result;
    }
    // Caught just below, where the original is measured. The caller gets a new error with the real
    // size, such as 2048KB, or the original itself when that is within the target or cannot be
    // measured.
    throw new ImageTooLargeError(targetSizeKB);
  } catch (error) {
    console.warn('[image-helpers][optimiseImageAsset] Optimization failed, using original asset', { source, error });
    const size = await getImageSizeBytes(uri);
    if (size !== null && size > targetSizeKB * 1024) throw new ImageTooLargeError(targetSizeKB, toKB(size));
    return { uri, size };
  }
}

/** Leaves a photo that fits untouched, and takes from any other as little as it must. */
export async function compressImageUnderCap(
  uri: string,
  { maxSizeKB = MERCHANDISING_UPLOAD_MAX_KB, source }: { maxSizeKB?: number; source?: string } = {},
): Promise<PreparedImage> {
  const size = await getImageSizeBytes(ensureFileUri(uri));
  // An unmeasured photo is not assumed to fit and goes through the steps.
  if (size !== null && size <= maxSizeKB * 1024) return { uri, size };
  for (const step of merchandisingCompressionPlan()) {
    // Inside the loop, unlike in optimiseImageAsset: after a failure at full size, a smaller step
    // may still succeed.
    try {
      const result = await encodeUnder(uri, step, maxSizeKB);
      if (!result) continue;
      // A size that is null stays null in the log.
      const sizes = { beforeKB: size && toKB(size), afterKB: result.size && toKB(result.size) };
      const details = { source, from: forLog(uri), uri: result.uri, ...step, ...sizes };
      console.debug('[image-helpers][compressImageUnderCap] Fitted under cap', details);
      return result;
    } catch (error) {
      console.warn('[image-helpers][compressImageUnderCap] Step failed, trying next', { step, error });
    }
  }
  // Reached when each step failed or stayed too large. The original is not handed back here, even
  // if its size is unknown.
  throw new UserError('Could not prepare that photo for upload. Try another photo.');
}
