/** Which release this is, and how the installed web app presents itself. */
export const APP_CONFIG = {
  name: 'Tavo POS',
  slug: 'vuno-pos',
  scheme: 'vunopos',
  appId: 'com.vuno.pos',
  version: '1.31.6',
  buildNumber: 165,
  web: {
    name: 'Tavo POS',
    shortName: 'Tavo',
    description: 'Offline-first POS System for retail and wholesale businesses',
    lang: 'en',
    startUrl: '/',
    scope: '/',
    display: 'standalone',
    orientation: 'any',
    backgroundColor: '#4169E1',
    themeColor: '#4169E1',
    icons: [
      { src: '/icon-192.png', sizes: '192x192', type: 'image/png' },
      { src: '/icon-512.png', sizes: '512x512', type: 'image/png' },
      { src: '/icon-512.png', sizes: '512x512', type: 'image/png', purpose: 'maskable' },
    ],
  },
} as const;
