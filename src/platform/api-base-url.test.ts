/*
 * Replaces the configured address, the page's location and the desktop bridge as globals, then
 * checks which API address is chosen from them.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { chooseApiBaseUrl } from './api-base-url.ts';
import { BUILD_SETTINGS } from './deployment.ts';

const BUILT_IN = BUILD_SETTINGS.apiEndpoint;

afterEach(() => void vi.unstubAllGlobals());

// A padded ' /api ' counts as unset once trimmed, so the page's origin is used. Loopback and plain
// http pages get the built-in endpoint.
test.each([
  ['http://pos.localhost:81/api', 'https://shop.test', undefined, 'http://pos.localhost:81/api'],
  [' /api ', 'https://shop.test', undefined, 'https://shop.test/api'],
  ['same-origin', 'https://shop.test', {}, 'https://shop.test/api'],
  ['', 'https://shop.test', { isDesktopHost: true }, BUILT_IN],
  ['', 'https://[::1]:8443', undefined, BUILT_IN],
  [undefined, 'http://shop.test', undefined, BUILT_IN],
])('API_URL %j on %s with the bridge %j gives %s', (API_URL, page, bridge, url) => {
  vi.stubGlobal('__RUNTIME_CONFIG__', { API_URL });
  vi.stubGlobal('location', new URL(page));
  vi.stubGlobal('desktopHostAPI', bridge);
  expect(chooseApiBaseUrl().url).toBe(url);
});
