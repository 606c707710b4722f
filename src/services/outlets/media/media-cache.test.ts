/*
 * Runs the media cache against a folder that is only a map in memory and a fetch that answers from
 * the URL. The tests call the cache several times over the same map, so what one call leaves
 * behind, the manifest included, is what the next one finds. Expectations look at the file names
 * in the map and at the counts in the result.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AppFolder } from '#platform/app-folder.ts';
import { newMediaFileName } from './file-names.ts';
import { cacheStoreMedia, type MediaAsset } from './media-cache.ts';

const files = new Map<string, Blob>();

// Vitest lifts this above the imports, which is fine because `files` is read only once a folder
// method is called.
vi.mock('#platform/app-folder.ts', () => ({
  openAppFolder: async (): Promise<AppFolder> => ({
    path: '/upos-media/s',
    list: async () => [...files.keys()],
    read: async (name) => files.get(name) ?? null,
    write: async (name, contents) => void files.set(name, contents),
    move: async (name, newName) => void files.set(newName, files.get(name)!).delete(name),
    remove: async (name) => void files.delete(name),
  }),
}));

beforeEach(() => {
  files.clear();
  // A URL with "gone" in it answers 404, which is how a test picks the download that fails.
  vi.stubGlobal('fetch', async (url: string) => new Response(url, { status: url.includes('gone') ? 404 : 200 }));
});
afterEach(() => vi.unstubAllGlobals());

const cache = (...assets: MediaAsset[]) => cacheStoreMedia('s', assets, () => {});
const photo = (id: string, more?: MediaAsset) => ({
  id,
  url: `https://cdn.example/${id}`,
  filename: 'photo.jpg',
  checksum: '1',
  ...more,
});

// The 3 is the asset's place in the list. It shows up where the file name gives nothing to start
// with, as '..' becomes asset-3.
test.each([
  [{ filename: 'logo', url: 'https://a/logo.PNG?w=1' }, 'logo.png'],
  [{ url: 'https://a/b c', mimeType: 'image/jpeg' }, 'b_c.jpg'],
  [{ filename: '../abc', url: 'https://a/b' }, 'asset-3._abc'],
  [{ filename: '..', url: 'https://a/b' }, 'asset-3'],
  [{ url: 'https://a/', productId: 'p1' }, 'p1'],
])('%o is stored as %s', (asset, name) => expect(newMediaFileName(asset, 3, new Set())).toBe(name));

test('only what changed is fetched again, and what is no longer listed goes', async () => {
  // Asset c asks for the manifest's own name and must get manifest-1.json, or it would overwrite
  // the manifest.
  await cache(photo('a'), photo('b'), photo('c', { filename: 'manifest.json' }));
  expect([...files.keys()].sort()).toEqual(['manifest-1.json', 'manifest.json', 'photo-1.jpg', 'photo.jpg']);
  // Stands for a download that was cut off before its move; the next run has to clear it away.
  files.set('photo.jpg.tmp-1', new Blob());
  expect(await cache(photo('a'), photo('b', { checksum: '2' }))).toMatchObject({ reused: 1, downloaded: 1 });
  expect([...files.keys()].sort()).toEqual(['manifest.json', 'photo-1.jpg', 'photo.jpg']);
});

test('one failure stops nothing, nor does a torn manifest', async () => {
  files.set('manifest.json', new Blob(['{"entr']));
  // Four assets: a and b download, "gone" fails, and x has no URL and is skipped, hence 2/4 with
  // one file to retry.
  expect(await cache(photo('a'), photo('gone'), { id: 'x' }, photo('b'))).toMatchObject({
    skipped: 1,
    failedAssets: ['photo.jpg'],
    finalMessage: "Cached 2/4 media files. 1 file will retry when you're back online.",
  });
});
