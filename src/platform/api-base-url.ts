import { singleFlight } from '#lib/async.ts';
import { BUILD_SETTINGS, getRuntimeConfig, isRuntimeConfigMissing, loadRuntimeConfig } from './deployment.ts';
import { isDesktopHost } from './runtime.ts';

const UNSET = ['', 'same-origin', '/api'];
const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]'];

export function chooseApiBaseUrl(): { url: string; source: string } {
  const configured = getRuntimeConfig().API_URL;
  if (configured && !UNSET.includes(configured.trim())) return { url: configured, source: 'runtime configuration' };
  if (isDesktopHost()) return { url: BUILD_SETTINGS.apiEndpoint, source: 'desktop endpoint' };
  const page: Location | undefined = globalThis.location;
  if (page?.protocol === 'https:' && !LOOPBACK_HOSTS.includes(page.hostname)) {
    return { url: `${page.origin}/api`, source: 'same-origin proxy' };
  }
  return { url: BUILD_SETTINGS.apiEndpoint, source: 'built-in endpoint' };
}

/** No such name exists, so that what does not wait for the configuration goes nowhere. */
const NOWHERE = { url: 'https://unknown-cloud.invalid', source: 'stand-in until the configuration has loaded' };

function choose(isMissing: boolean): string {
  const { url, source } = isMissing ? NOWHERE : chooseApiBaseUrl();
  if (globalThis.location) console.info(`[API Config] Using the ${source}:`, url);
  return url;
}

let isUnknown = isRuntimeConfigMissing();
let chosen = choose(isUnknown);

/** The address that every API path is appended to. It stays the same while the page lives, once the cloud is known. */
export let API_BASE_URL = chosen;

/** Points the device at another cloud, for tests; without an argument the page's own is back. */
export function setApiBaseUrl(url: string = chosen): void {
  API_BASE_URL = url;
}

let tellKnown: () => void;

/** Resolves when it is known which cloud this device belongs to. Without a network that may take hours. */
export const cloudKnown = new Promise<void>((resolve) => {
  tellKnown = resolve;
  if (!isUnknown) resolve();
});

/**
 * To be awaited before anything is sent: a page that started without its configuration fetches it first, or its sales and
 * passcodes would go to another cloud. Fails while it can't be had.
 */
export const findCloud = singleFlight(async () => {
  if (!isUnknown) return;
  await loadRuntimeConfig();
  isUnknown = false;
  chosen = choose(false);
  setApiBaseUrl();
  tellKnown();
});

/** An address that was made from `API_BASE_URL`, at the cloud that this device turns out to belong to. */
export async function atKnownCloud(url: string): Promise<string> {
  await findCloud();
  return url.replace(NOWHERE.url, API_BASE_URL);
}
