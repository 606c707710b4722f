// The rules by which the service worker keeps pictures for offline use, and the size of what it has kept.
import { sumBy } from '#lib/values.ts';

export const CDN_CACHE_NAME = 'tavo-pos-cdn-v1';
export const CDN_CACHE_MAX_ENTRIES = 400;

/**
 * `bytes` is null when no size could be read, which is not the same as an empty cache with its 0.
 */
export interface CdnCacheMeasurement {
  bytes: number | null;
  entries: number;
  measurable: boolean;
}

const UNMEASURED: CdnCacheMeasurement = { bytes: null, entries: 0, measurable: false };

async function sizeOf(cache: Cache, key: Request): Promise<number | null> {
  // The entry may have been dropped since the keys were listed; it then has no size, like an
  // opaque one.
  const response = await cache.match(key);
  return response && response.type !== 'opaque' ? (await response.clone().blob()).size : null;
}

export async function measureCdnCache(storage: CacheStorage | null | undefined): Promise<CdnCacheMeasurement> {
  if (!storage) return UNMEASURED;
  try {
    // Asked first because `open` would create the cache.
    if (!(await storage.has(CDN_CACHE_NAME))) return { bytes: 0, entries: 0, measurable: true };
    const cache = await storage.open(CDN_CACHE_NAME);
    const keys = await cache.keys();
    // One unreadable entry gives null and doesn't spoil the whole measurement.
    const sizes = await Promise.all(keys.map((key) => sizeOf(cache, key).catch(() => null)));
    const known = sizes.filter((size) => size !== null);
    // Three entries of which one is readable give that one's size, a lower bound; three opaque
    // ones give null bytes and still count as three.
    const measurable = known.length > 0 || keys.length === 0;
    return { bytes: measurable ? sumBy(known, (size) => size) : null, entries: keys.length, measurable };
  } catch {
    return UNMEASURED;
  }
}

export const measureCdnCacheFromWindow = (scope: { caches?: CacheStorage } = globalThis) =>
  measureCdnCache(scope.caches);
