// The device keeps no picture files of its own: the service worker's cache serves them offline. So there is never a
// copy to find, fetch or clear, and these answer accordingly.

type Url = string | null | undefined;

export const IMAGE_CACHE_MAX_BYTES = 350 * 1024 * 1024;
export const getCachedImageUriSync = (_url: Url): string | null => null;
export const resolveCachedImageUri = async (_url: Url): Promise<string | null> => null;
export const ensureCachedImage = async (_url: Url, _productId?: string): Promise<string | null> => null;
export const downloadAndCacheImage = ensureCachedImage;
export const prefetchStoreProductThumbnails = async (_storeId: string): Promise<number> => 0;
export const cleanupOrphanedFiles = async (): Promise<number> => 0;
export const enforceImageCacheLru = async (_maxBytes = IMAGE_CACHE_MAX_BYTES): Promise<number> => 0;

export const resolveNativeProductImageUri = async (image: { localPath?: Url; thumbnailUrl?: Url; imageUrl?: Url }) =>
  image.localPath || null;
