import { sumBy } from '#lib/values.ts';

/** The service worker keeps product pictures under this name. */
export const CDN_CACHE_NAME = 'tavo-pos-cdn-v1';

interface CacheMeasurement {
  bytes: number | null;
  entries: number;
  measurable: boolean;
}

const UNKNOWN: CacheMeasurement = { bytes: null, entries: 0, measurable: false };

/** Answers from another origin are opaque: they count as entries, but their size can't be read. */
export async function measureCdnCache(storage: CacheStorage): Promise<CacheMeasurement> {
  try {
    const answers = (await storage.has(CDN_CACHE_NAME)) ? await (await storage.open(CDN_CACHE_NAME)).matchAll() : [];
    const bodies = await Promise.all(answers.filter(({ type }) => type !== 'opaque').map((answer) => answer.blob()));
    const measurable = answers.length === 0 || bodies.length > 0;
    return { bytes: measurable ? sumBy(bodies, ({ size }) => size) : null, entries: answers.length, measurable };
  } catch (error) {
    console.warn('[CdnCache] Could not measure the cache:', error);
    return UNKNOWN;
  }
}

export const measureCdnCacheFromWindow = async (scope: { caches?: CacheStorage } = globalThis) =>
  scope.caches ? measureCdnCache(scope.caches) : UNKNOWN;
