/*
 * Checks which versions, package links and channel the download page gets from its sources and its
 * address. Fetch is replaced for each load, so the real merging code runs on made-up answers.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { fixedChannel, loadPublishedVersions } from './published-versions.ts';

afterEach(() => void vi.unstubAllGlobals());

/** A source that is not given fails. */
function load(sources: { manifest?: object; version?: object; 'downloads.json'?: object }) {
  // Only the three sources are asked with "?t=". The checks for missing packages therefore get
  // 503, which does not count as missing; only 404 does.
  vi.stubGlobal('fetch', async (url: string) => {
    const answer = Object.entries(sources).find(([name]) => url.includes(`/${name}?t=`))?.[1];
    return Response.json(answer ?? {}, { status: answer ? 200 : 503 });
  });
  return loadPublishedVersions();
}

/**
 * Three different numbers show which entry was read. Windows has none of its own, so it must take
 * the channel's 3.0.
 */
const staging = {
  channels: { staging: { version: '3.0', apps: { android: { version: '3.1' }, mac: { version: '3.2' } } } },
};

// In the third row "0.0.0" counts as no version, so "2" fills in. Its empty list still counts as
// an answer, which lets Windows take the preview version; in the second row there is no list and
// Windows stays blank.
test.each([
  [{}, '', '', ''],
  [{ manifest: { production: { version: 'v01.25.00' } }, version: { appVersion: '2.0.0' } }, '1.25.0', '2.0.0', ''],
  [{ manifest: { production: { version: '0.0.0' } }, version: { version: '2' }, 'downloads.json': {} }, '2', '2', '2'],
  [{ 'downloads.json': staging }, '3.1', '3.1', '3.0'],
])('%j gives stable "%s", preview "%s" and Windows "%s"', async (sources, ...shown) => {
  const { versionsData, desktopHostVersions } = await load(sources);
  expect([versionsData.production.version, versionsData.preview.version, desktopHostVersions.windows]).toEqual(shown);
});

// The version is needed here, because a release without one loses its link anyway. Browsers drop
// the tab in the last row, which leaves "//other.example".
test.each([
  ['/files/pos.apk', true],
  ['https://other.example/x.apk', false],
  ['//other.example/x.apk', false],
  ['/\\other.example/x.apk', false],
  ['/\t/other.example/x.apk', false],
])('the package at %j is linked: %s', async (apkUrl, isLinked) => {
  const { versionsData } = await load({ manifest: { production: { version: '1.0.0', apkUrl } } });
  expect(versionsData.production.apkUrl).toBe(isLinked ? apkUrl : '/api/downloads/android');
});

// The second row shows that the query can ask for preview only; "production" in it does not
// override the host.
test.each([
  ['pos.tavo.example', '?channel=preview', 'preview'],
  ['pos.dev.tavo.example', '?channel=production', 'preview'],
  ['pos.tavo.example', '', 'production'],
  ['pos.localhost', '', null],
])('%s%s offers %s', (hostname, search, channel) => {
  expect(fixedChannel({ hostname, search })).toBe(channel);
});
