/*
 * Checks two aids of the picture cache: the order in which pictures are fetched ahead, and the
 * measuring of what the cache holds.
 */
import { expect, test } from 'vitest';
import { measureCdnCache } from '#platform/images/cdn-cache.ts';
import { orderImageUrlsForPrefetch } from '../offered.ts';
import { releaseVisibleImageUrl, retainVisibleImageUrl } from './visible-images.ts';

test('a picture is fetched first for as long as something shows it', () => {
  const [one, two] = ['https://cdn/1', 'https://cdn/2'];
  // The second address is held twice, as the leading space is ignored, so it takes two releases to
  // let it go. The blob address is not counted.
  for (const url of [one, ` ${two}`, two, 'blob:3']) retainVisibleImageUrl(url);
  releaseVisibleImageUrl(two);
  expect(orderImageUrlsForPrefetch(['a', two, 'a', 'b'])).toEqual([one, two, 'a', 'b']);
  expect(orderImageUrlsForPrefetch(['a'])).toEqual([two, one, 'a']);
  releaseVisibleImageUrl(two);
  expect(orderImageUrlsForPrefetch([])).toEqual([one]);
});

const opaque = { type: 'opaque' };

test.each([
  [[], { bytes: 0, entries: 0, measurable: true }],
  [[opaque], { bytes: null, entries: 1, measurable: false }],
  [[opaque, new Response('abc')], { bytes: 3, entries: 2, measurable: true }],
])('the cache is measured by what can be read (%#)', async (responses, measurement) => {
  // The stored responses serve as their own keys, so match simply hands back what it is given.
  const cache = { keys: async () => responses, match: async (response: unknown) => response };
  const storage = { has: async () => true, open: async () => cache } as unknown as CacheStorage;
  expect(await measureCdnCache(storage)).toEqual(measurement);
});
