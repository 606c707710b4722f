import { type Browser, chromium, type LaunchOptions } from 'playwright-core';
import { findChromium } from '../../scripts/find-chromium.ts';

export function launchOptions(): LaunchOptions {
  const executablePath = findChromium();
  if (!executablePath) throw new Error('No Chromium found. Run `npm test`, or name one in CHROMIUM_PATH.');
  return { executablePath, args: ['--disable-gpu', '--disable-quic'] };
}

export const launchBrowser = (): Promise<Browser> => chromium.launch(launchOptions());
