import type { Configuration } from 'electron-builder';
import { assertReleaseAddresses } from './scripts/desktop/release-addresses.ts';
import { APP_CONFIG } from './src/platform/app-config.ts';

assertReleaseAddresses(process.env);
const channel = process.env.DESKTOP_UPDATE_CHANNEL || 'latest';
const feed = process.env.DESKTOP_UPDATE_URL;

export default {
  appId: APP_CONFIG.appId,
  productName: APP_CONFIG.name,
  // biome-ignore lint/suspicious/noTemplateCurlyInString: electron-builder fills these in
  artifactName: 'tavo-pos-${version}-${os}-${arch}.${ext}',
  icon: 'public/icon-512.png',
  directories: { output: 'release' },
  extraMetadata: { main: 'dist-host/main.cjs', author: { name: 'Tavo' } },
  files: ['dist/**', 'dist-host/**', '!dist/service-worker.js', '!dist/**/*.br'],
  // The native packages come built, koffi for the machine that installed it: package each system on that system.
  npmRebuild: false,
  asarUnpack: ['**/*.node'],
  publish: { provider: 'generic', url: `${feed}/${channel}`, channel },

  win: { target: 'nsis' },
  // The data folder holds sales that may not have reached the cloud.
  nsis: { oneClick: true, deleteAppDataOnUninstall: false },
  mac: {
    // Updates are installed from the zip.
    target: ['dmg', 'zip'],
    category: 'public.app-category.business',
    entitlements: 'desktop/entitlements.mac.plist',
    entitlementsInherit: 'desktop/entitlements.mac.plist',
    extendInfo: {
      NSCameraUsageDescription: 'Tavo POS uses the camera to scan barcodes and photograph products.',
      NSLocalNetworkUsageDescription: 'Tavo POS sends receipts to printers on this network.',
    },
  },
  linux: { target: 'AppImage', category: 'Office' },
} satisfies Configuration;
