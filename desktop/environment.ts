import { join } from 'node:path';
import { app } from 'electron';

export const IS_DEVELOPMENT = !app.isPackaged;

/** The folder of the built host, which is one file: every module sees the same folder here. */
export const HOST_FOLDER = import.meta.dirname;
export const PAGES_FOLDER = join(HOST_FOLDER, '..', 'dist');

export const APP_ORIGIN = 'app://bundle';
export const DESKTOP_HOST_HTTP_CACHE_MAX_BYTES = 256 * 1024 * 1024;

const DEVELOPMENT_SERVER = 'http://localhost:8082';
export const DEVELOPMENT_URL = process.env.DESKTOP_HOST_START_URL || DEVELOPMENT_SERVER;

export function getDesktopHostRendererOrigin(): string {
  return IS_DEVELOPMENT ? (URL.parse(DEVELOPMENT_URL)?.origin ?? DEVELOPMENT_SERVER) : APP_ORIGIN;
}
