/** The bytes behind a blob, data, file or http reference; null when they cannot be had. */
export async function readImage(uri: string): Promise<Blob | null> {
  try {
    const response = await fetch(uri);
    return response.ok ? await response.blob() : null;
  } catch {
    return null;
  }
}

export const getImageSizeBytes = async (uri: string): Promise<number | null> =>
  (uri ? (await readImage(uri))?.size : null) ?? null;

export function ensureFileUri(uri: string | null | undefined): string {
  if (!uri) throw new Error('Empty image URI received');
  return uri;
}

// JPEG, PNG, GIF, BMP, WebP, HEIC or AVIF, and SVG.
const PICTURE_SIGNATURE = /^(\xFF\xD8\xFF|\x89PNG|GIF8|BM|RIFF.{4}WEBP|.{4}ftyp(hei|hev|mif|msf|avi))|<svg[\s>]/s;

/** By its first bytes: a file's type is only the ending of its name. */
export const isPicture = (bytes: Uint8Array): boolean =>
  PICTURE_SIGNATURE.test(String.fromCharCode(...bytes.subarray(0, 512)));

/** In slices, since a call takes only so many arguments. */
export function toBase64(bytes: Uint8Array): string {
  const SLICE = 32768;
  let binary = '';
  for (let start = 0; start < bytes.length; start += SLICE) {
    binary += String.fromCharCode(...bytes.subarray(start, start + SLICE));
  }
  return btoa(binary);
}
