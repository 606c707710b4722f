/*
 * Checks how the two compression functions walk through their steps, and how references turn into
 * paths and addresses. The encoder is mocked, so no picture is decoded: the size of a fake result
 * depends on the requested width alone. Measuring stays real, through object URLs of blobs filled
 * with zeros.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { buildImageUrl, normalizeImagePath } from '../offered.ts';
import { encodeJpeg } from './encode-jpeg.ts';
import { pendingLocalImagePath } from './image-paths.ts';
import { compressImageUnderCap, optimiseImageAsset } from './prepare-image.ts';

vi.mock('./encode-jpeg.ts');
const encode = vi.mocked(encodeJpeg);

const photo = (kb: number) => URL.createObjectURL(new Blob([new Uint8Array(kb * 1024)]));
/**
 * A step without a width counts as 4000 wide, so with the limits used here it gives 900KB, over
 * the 400KB cap.
 */
const fitsFrom = (limit: number) =>
  encode.mockImplementation(async (_, { width = 4000 }) => photo(width <= limit ? 350 : 900));

// Vitest runs a function returned from this hook as its cleanup, and the mock is itself a
// function, so void drops it.
beforeEach(() => void encode.mockReset());

test('each step starts from the original, and the first that fits is taken', async () => {
  const original = photo(2048);
  fitsFrom(1000);
  expect((await optimiseImageAsset(original)).size).toBe(350 * 1024);
  expect(encode.mock.calls).toEqual([
    [original, { width: 1200, quality: 0.6 }],
    [original, { width: 1000, quality: 0.5 }],
  ]);
  fitsFrom(318).mockClear().mockRejectedValueOnce(new Error('Out of memory'));
  await compressImageUnderCap(original);
  // The failed first step counts too: 15 steps of the ladder, then 440, 374 and 318.
  expect(encode).toHaveBeenCalledTimes(18);
});

test('a photo that no step brings under the cap is refused', async () => {
  fitsFrom(0);
  await expect(optimiseImageAsset(photo(2048))).rejects.toThrow('too large (2048KB). Maximum allowed is 400KB.');
  await expect(compressImageUnderCap(photo(2048))).rejects.toThrow('Try another photo.');
});

test('a small file that cannot be decoded passes as it is', async () => {
  encode.mockRejectedValue(new Error('HEIC'));
  const uri = photo(380);
  expect(await optimiseImageAsset(uri)).toEqual({ uri, size: 380 * 1024 });
  expect(await compressImageUnderCap(uri)).toEqual({ uri, size: 380 * 1024 });
});

test.each([
  ['a/b.jpg', '/a/b.jpg', 'https://cdn/x/a/b.jpg', null],
  ['HTTPS://host/a.jpg?w=1', '/a.jpg?w=1', 'HTTPS://host/a.jpg?w=1', null],
  [' ', null, null, null],
  [' BLOB:1 ', '/BLOB:1', 'https://cdn/x/BLOB:1', 'BLOB:1'],
])('the reference "%s"', (value, ...expected) => {
  const url = buildImageUrl(value, 'https://cdn/x/');
  expect([normalizeImagePath(value), url, pendingLocalImagePath(value)]).toEqual(expected);
});
