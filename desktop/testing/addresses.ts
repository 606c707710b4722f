// Chromium can't load a scheme of ours, so the pages live on an HTTPS address that never reaches the network.
const HOST_ORIGIN = 'app://bundle';
export const CHROMIUM_ORIGIN = 'https://bundle.app';

export const forChromium = (text: string): string => text.replaceAll(HOST_ORIGIN, CHROMIUM_ORIGIN);

export const forHost = (url: string): string =>
  `${url}/`.startsWith(`${CHROMIUM_ORIGIN}/`) ? url.replace(CHROMIUM_ORIGIN, HOST_ORIGIN) : url;
