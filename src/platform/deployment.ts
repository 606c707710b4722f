/** What differs between deployments of one build. A script in the start page sets it before the app loads. */
interface RuntimeConfig {
  API_URL?: string;
  MARKETPLACE_BASE_URL?: string;
  VAPID_PUBLIC_KEY?: string;
  vapidPublicKey?: string;
  SENTRY_DSN?: string;
  GEOCODER_URL?: string;
  TILE_URL?: string;
}

declare global {
  var __RUNTIME_CONFIG__: RuntimeConfig | undefined;
  /** What the start page put in its place when the script did not load. */
  var __RUNTIME_CONFIG_FALLBACK__: RuntimeConfig | undefined;
}

export const getRuntimeConfig = (): RuntimeConfig => globalThis.__RUNTIME_CONFIG__ ?? {};

const CONFIG_SCRIPT = '/config.js';

/** Whether the start page asked for a configuration that never came. */
export const isRuntimeConfigMissing = (): boolean =>
  globalThis.__RUNTIME_CONFIG__ === globalThis.__RUNTIME_CONFIG_FALLBACK__ &&
  Boolean(globalThis.document?.querySelector(`script[src="${CONFIG_SCRIPT}"]`));

/** Fetches what did not load with the page. Fails unless it came, or the site has answered that there is none. */
export async function loadRuntimeConfig(): Promise<void> {
  const { ok, status, headers } = await fetch(CONFIG_SCRIPT, {
    cache: 'no-cache',
    signal: AbortSignal.timeout(15_000),
  });
  const isPage = headers.get('Content-Type')?.includes('text/html');
  if (status === 404 || (ok && isPage)) return;
  if (!ok) throw new Error(`The configuration was answered with ${status}`);
  await new Promise((resolve, reject) => {
    const script = Object.assign(document.createElement('script'), { src: CONFIG_SCRIPT });
    script.addEventListener('load', resolve);
    script.addEventListener('error', () => reject(new Error('The configuration did not load')));
    document.head.append(script);
  });
  if (isRuntimeConfigMissing()) throw new Error('The configuration could not be read');
}

const list = (text: string): string[] => text.split(/[\s,]+/).filter(Boolean);

/** Fixed when the pages are built, from the environment variables named here. */
export const BUILD_SETTINGS = {
  /** Used where the runtime configuration names no API. */
  apiEndpoint: String(import.meta.env?.VITE_API_ENDPOINT || 'https://api.tavo.example'),
  /** Hosts under this domain are development deployments. */
  devDomain: String(import.meta.env?.VITE_DEV_DOMAIN || 'dev.tavo.example'),
  /** Used where the runtime configuration names no error server. */
  errorReportsDsn: String(import.meta.env?.VITE_SENTRY_DSN ?? ''),
  idleLogoutHours: String(import.meta.env?.VITE_POS_IDLE_LOGOUT_HOURS ?? ''),
  reloadPasscodeLock: String(import.meta.env?.VITE_POS_RELOAD_PASSCODE_LOCK ?? ''),
  /** Used where the runtime configuration names no key for web push. Without either, push is off. */
  vapidPublicKey: String(import.meta.env?.VITE_VAPID_PUBLIC_KEY ?? ''),
  /** Where shoppers order and sign up. */
  storefrontUrl: String(import.meta.env?.VITE_STOREFRONT_URL || 'https://shop.tavo.example'),
  /** The origins from which the back-office console may embed the page. */
  consoleOrigins: list(import.meta.env?.VITE_CONSOLE_ORIGINS || ''),
  /** Asked after a failed sign-in, to tell a dead network from a dead cloud. */
  internetProbeUrls: list(
    import.meta.env?.VITE_INTERNET_PROBE_URLS ||
      'https://www.gstatic.com/generate_204, https://cp.cloudflare.com/generate_204',
  ),
  productionHealthUrl: String(import.meta.env?.VITE_PRODUCTION_HEALTH_URL || 'https://api.tavo.example/healthz'),
  stagingHealthUrl: String(import.meta.env?.VITE_STAGING_HEALTH_URL || 'https://api.dev.tavo.example/healthz'),
  /** Where pictures are served and taken in. Left empty, the API's own `/media` routes do both. */
  imageCdnUrl: String(import.meta.env?.VITE_IMAGE_CDN_URL ?? ''),
  imageUploadUrl: String(import.meta.env?.VITE_IMAGE_UPLOAD_URL ?? ''),
  /** Both for an upload whose permit names none. */
  imageCdnPublicKey: String(import.meta.env?.VITE_IMAGE_CDN_PUBLIC_KEY ?? ''),
  imageRootFolder: String(import.meta.env?.VITE_IMAGE_ROOT_FOLDER ?? ''),
  /** The hosts of the download page and the installers, and which of them serves this build. */
  downloadHost: String(import.meta.env?.VITE_DOWNLOAD_HOST || 'https://pos.tavo.example'),
  previewDownloadHost: String(import.meta.env?.VITE_PREVIEW_DOWNLOAD_HOST || 'https://pos.dev.tavo.example'),
  /** Publishes `/releases/downloads.json` and the packages. Left empty, the site's own API does. */
  objectStoreUrl: String(import.meta.env?.VITE_OBJECT_STORE_URL ?? ''),
  /** A code-hosting service, whose release pages are not packages. */
  codeHost: String(import.meta.env?.VITE_CODE_HOST || 'code.tavo.example'),
  /** On a host whose name holds one of these, the download page offers that channel alone. */
  previewSiteWord: String(import.meta.env?.VITE_PREVIEW_SITE_WORD || 'dev.tavo'),
  productionSiteWord: String(import.meta.env?.VITE_PRODUCTION_SITE_WORD || 'pos.tavo'),
  updateChannel: String(import.meta.env?.VITE_UPDATE_CHANNEL || 'production'),
  /** On these hosts and those under them, no stand-in position is ever used. */
  productionHosts: list(import.meta.env?.VITE_PRODUCTION_HOSTS || 'pos.tavo.example'),
  /** What a demo sign-up types in place of a texted code. */
  demoVerificationCode: String(import.meta.env?.VITE_DEMO_VERIFICATION_CODE || '123456'),
  geocoderUrl: String(import.meta.env?.VITE_GEOCODER_URL || 'https://nominatim.openstreetmap.org'),
  tileUrl: String(import.meta.env?.VITE_TILE_URL || 'https://tile.openstreetmap.org/{z}/{x}/{y}.png'),
};
