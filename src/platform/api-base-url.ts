import { BUILD_SETTINGS, getRuntimeConfig } from './deployment.ts';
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

const chosen = chooseApiBaseUrl();
if (globalThis.location) console.info(`[API Config] Using the ${chosen.source}:`, chosen.url);

/** The address that every API path is appended to. It stays the same while the page lives. */
export let API_BASE_URL = chosen.url;

/** Points the device at another cloud, for tests; without an argument the page's own is back. */
export function setApiBaseUrl(url: string = chosen.url): void {
  API_BASE_URL = url;
}
