/** What differs between deployments of one build. A script in the start page sets it before the app loads. */
export interface RuntimeConfig {
  API_URL?: string;
  MARKETPLACE_BASE_URL?: string;
  VAPID_PUBLIC_KEY?: string;
  vapidPublicKey?: string;
  SENTRY_DSN?: string;
}

declare global {
  var __RUNTIME_CONFIG__: RuntimeConfig | undefined;
}

export const getRuntimeConfig = (): RuntimeConfig => globalThis.__RUNTIME_CONFIG__ ?? {};

/** Fixed when the pages are built, from the environment variables named here. */
export const BUILD_SETTINGS = {
  /** Used where the runtime configuration names no API. */
  apiEndpoint: String(import.meta.env?.VITE_API_ENDPOINT || 'https://api.tavo.example'),
  /** Hosts under this domain are development deployments. */
  devDomain: String(import.meta.env?.VITE_DEV_DOMAIN || 'dev.tavo.example'),
  geocoderUrl: String(import.meta.env?.VITE_GEOCODER_URL || 'https://nominatim.openstreetmap.org'),
};
