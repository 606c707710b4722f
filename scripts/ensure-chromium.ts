/*
 * Looks for a Chromium and installs one if there is none, by apt for root on Debian, else through
 * Playwright. A failed install throws before the last line.
 */
import { execSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { findChromium } from './find-chromium.ts';

if (!findChromium()) {
  const canUseApt = process.getuid?.() === 0 && existsSync('/etc/debian_version');
  const command = canUseApt
    ? 'apt-get update -qq && DEBIAN_FRONTEND=noninteractive apt-get install -y -qq chromium'
    : 'playwright-core install chromium';
  console.log(`The browser tests need a Chromium and none was found. Getting one with: ${command}`);
  execSync(command, { stdio: 'inherit' });
}
console.log(`Browser tests use ${findChromium()}`);
