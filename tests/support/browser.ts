import { type Browser, chromium, type LaunchOptions } from 'playwright-core';
import { findChromium } from '../../scripts/find-chromium.ts';

// This replaces Playwright's own list, so it repeats what matters of that. The address bar's popups are pages too,
// loaded for every new window, and cost as much as the app itself.
const DISABLED_FEATURES = [
  'AvoidUnnecessaryBeforeUnloadCheckSync',
  'AvoidCorsURLLoaderRestartOnRedirect',
  'DestroyProfileOnBrowserClose',
  'HttpsUpgrades',
  'HttpsFirstBalancedModeAutoEnable',
  'LensOverlay',
  'MediaRouter',
  'NetworkTimeServiceQuerying',
  'OptimizationHints',
  'PaintHolding',
  'Translate',
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
];

export function launchOptions(): LaunchOptions {
  const executablePath = findChromium();
  if (!executablePath) throw new Error('No Chromium found. Run `npm test`, or name one in CHROMIUM_PATH.');
  return { executablePath, args: ['--disable-gpu', '--disable-quic', `--disable-features=${DISABLED_FEATURES}`] };
}

export function launchBrowser(...args: string[]): Promise<Browser> {
  const options = launchOptions();
  return chromium.launch({ ...options, args: [...options.args!, ...args] });
}
