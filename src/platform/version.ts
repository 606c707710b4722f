/*
 * Gives the app's version and build number in the forms that are shown, and tells whether it runs
 * against the development domain.
 */
import { API_BASE_URL } from './api-base-url.ts';
import { APP_CONFIG } from './app-config.ts';
import { BUILD_SETTINGS } from './deployment.ts';

export const APP_VERSION: string = APP_CONFIG.version;
export const BUILD_NUMBER = String(APP_CONFIG.buildNumber);
export const VERSION_STRING = `v${APP_VERSION}`;
export const FULL_VERSION_STRING = `${VERSION_STRING} (${BUILD_NUMBER})`;

export function isDevEnvironment(): boolean {
  const { devDomain } = BUILD_SETTINGS;
  // Either the API's address or the page's own host is enough.
  return API_BASE_URL.includes(devDomain) || Boolean(globalThis.location?.hostname.endsWith(devDomain));
}

export const getVersionLabel = (): string => FULL_VERSION_STRING;
