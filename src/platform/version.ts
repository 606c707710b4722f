import { API_BASE_URL } from './api-base-url.ts';
import { APP_CONFIG } from './app-config.ts';
import { BUILD_SETTINGS } from './deployment.ts';

export const APP_VERSION: string = APP_CONFIG.version;
export const BUILD_NUMBER = String(APP_CONFIG.buildNumber);
export const VERSION_STRING = `v${APP_VERSION}`;
export const FULL_VERSION_STRING = `${VERSION_STRING} (${BUILD_NUMBER})`;

/** 1.31.6 gives 13106. Release comparisons use a wider scale of their own; never mix the two. */
export function getNumericVersion(version: string = APP_VERSION): number {
  const [major = 0, minor = 0, patch = 0] = version.split('.').map((piece) => Number(piece) || 0);
  return major * 10_000 + minor * 100 + patch;
}

/** @public */
export const NUMERIC_VERSION = getNumericVersion();

export function isDevEnvironment(): boolean {
  const { devDomain } = BUILD_SETTINGS;
  return API_BASE_URL.includes(devDomain) || Boolean(globalThis.location?.hostname.endsWith(devDomain));
}

export const getVersionLabel = (): string => FULL_VERSION_STRING;

/** @public */
export const getVersionComponents = () => ({
  isDev: isDevEnvironment(),
  version: APP_VERSION,
  buildNumber: BUILD_NUMBER,
  fullLabel: FULL_VERSION_STRING,
});
