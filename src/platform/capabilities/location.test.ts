/*
 * Covers typed coordinates, the mapping of browser errors to error classes, and the address
 * lookups against a stubbed `fetch`. No case needs a real position or a network.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { forwardGeocodeAddress, reverseGeocodeCoordinates } from './geocoding.ts';
import { captureCurrentCoordinates, parseCoordinateInput } from './location.ts';

afterEach(() => void vi.unstubAllGlobals());

// The limits themselves are allowed, as -180 shows. In '-0,187' the comma is a decimal sign, but
// in '5.6037,-0.187' it separates two numbers and the first one is taken.
test.each([
  ['91', 'latitude', null],
  ['-180', 'longitude', -180],
  [' 12.5N', 'latitude', 12.5],
  ['-0,187', 'longitude', -0.187],
  ['5.6037,-0.187', 'latitude', 5.6037],
  ['', 'latitude', null],
] as const)('%j as a %s is %s', (text, axis, degrees) => {
  expect(parseCoordinateInput(text, axis)).toBe(degrees);
});

// Code 1 is a refusal; the timeout, code 3, stands for the other failures.
test.each([
  [1, 'LocationPermissionDeniedError'],
  [3, 'LocationCaptureError'],
])('a reading that fails with code %i is a %s', async (code, name) => {
  const getCurrentPosition = (_: unknown, fail: (error: unknown) => void) => fail({ code, message: '' });
  vi.stubGlobal('navigator', { geolocation: { getCurrentPosition } });
  await expect(captureCurrentCoordinates()).rejects.toMatchObject({ name });
});

test('an address is looked up only when it is long enough, and a failure is no answer', async () => {
  const fetch = vi.fn(async (_url: string) => Response.json([{ lat: '5.6037168', lon: '-0.1869644' }]));
  vi.stubGlobal('fetch', fetch);
  expect(await forwardGeocodeAddress(' Osu ')).toBeNull();
  expect(await forwardGeocodeAddress('Tema', 'GH')).toEqual({ latitude: 5.603717, longitude: -0.186964 });
  // A single recorded query proves that the short ' Osu ' never reached `fetch`.
  expect(fetch.mock.calls.map(([url]) => new URL(url).searchParams.get('q'))).toEqual(['Tema, GH']);

  // This reply serves one call only; the rejection set afterwards applies to the last lookup.
  fetch.mockResolvedValueOnce(Response.json({ address: { country_code: 'gh', town: 'Aburi' } }));
  expect(await reverseGeocodeCoordinates(5, 0)).toMatchObject({ isoCountryCode: 'GH', city: 'Aburi', street: null });
  fetch.mockRejectedValue(new TypeError('Failed to fetch'));
  expect((await reverseGeocodeCoordinates(5, 0)).city).toBeNull();
});
