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
