/*
 * Tells the desktop host from a browser by globals that are read anew on each call.
 */
import type { DesktopHostApi } from './bridge/api.ts';

export type RuntimeTarget = 'web-desktop-host' | 'web-browser';

export const isDesktopHost = (): boolean =>
  Boolean(globalThis.__DESKTOP_HOST__) || globalThis.desktopHostAPI?.isDesktopHost === true;

export const isWebBrowser = (): boolean => typeof document !== 'undefined' && !isDesktopHost();

export const getRuntimeTarget = (): RuntimeTarget => (isDesktopHost() ? 'web-desktop-host' : 'web-browser');

/**
 * Null also when only the flag is set and the API object is absent.
 */
export const getDesktopHostApi = (): DesktopHostApi | null => (isDesktopHost() && globalThis.desktopHostAPI) || null;
