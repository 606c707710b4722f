/*
 * Checks that the installer's configuration refuses to load while an address is wanting, and that
 * it otherwise points updates at the feed. Each case stubs the environment and then imports the
 * configuration anew.
 */
import { afterEach, expect, test, vi } from 'vitest';

const [API_URL, DESKTOP_UPDATE_URL] = ['https://api.shop.test', 'https://downloads.shop.test'];
const VITE_DOWNLOAD_HOST = 'https://pos.shop.test';

async function configure(settings: Record<string, string>) {
  // Empty values hide what the machine has set itself; a case's own settings come last and win.
  const none = { API_URL: '', VITE_API_ENDPOINT: '', DESKTOP_UPDATE_URL: '', DESKTOP_UPDATE_CHANNEL: '' };
  const all = { ...none, VITE_DOWNLOAD_HOST: '', VITE_UPDATE_CHANNEL: 'production', ...settings };
  for (const [name, value] of Object.entries(all)) vi.stubEnv(name, value);
  // An imported module is kept, so without this a later case would get the outcome of an earlier
  // one.
  vi.resetModules();
  return (await import('../../electron-builder.config.ts')).default;
}

afterEach(() => void vi.unstubAllEnvs());

test.each<[Record<string, string>, RegExp]>([
  [{}, /Set API_URL.*\nSet DESKTOP_UPDATE_URL/],
  [{ API_URL }, /Set DESKTOP_UPDATE_URL/],
  [{ API_URL, DESKTOP_UPDATE_URL: 'http://downloads.shop.test' }, /Set DESKTOP_UPDATE_URL/],
  [{ API_URL, DESKTOP_UPDATE_URL }, /Set VITE_DOWNLOAD_HOST/],
  [
    { API_URL, DESKTOP_UPDATE_URL, VITE_DOWNLOAD_HOST, VITE_UPDATE_CHANNEL: 'preview' },
    /Set VITE_PREVIEW_DOWNLOAD_HOST/,
  ],
  [{ API_URL: '/api', DESKTOP_UPDATE_URL }, /Set API_URL/],
])('packaging with %o is refused', async (settings, message) => {
  await expect(configure(settings)).rejects.toThrow(message);
});

test('with all addresses the installer follows the feed', async () => {
  expect((await configure({ API_URL, DESKTOP_UPDATE_URL, VITE_DOWNLOAD_HOST })).publish.url).toBe(
    `${DESKTOP_UPDATE_URL}/latest`,
  );
});
