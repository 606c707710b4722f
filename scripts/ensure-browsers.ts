/*
 * Makes sure a Chromium is there for the browser tests, and tries for a Firefox where apt can be
 * used. A failed Chromium install throws and ends the script, while a failed Firefox install only
 * warns. Both are looked up again afterwards, so the last lines tell what is there now.
 */
import { execSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { findChromium, findFirefox } from './find-browsers.ts';

const canUseApt = process.getuid?.() === 0 && existsSync('/etc/debian_version');
const installByApt = (name: string) =>
  `apt-get update -qq && DEBIAN_FRONTEND=noninteractive apt-get install -y -qq ${name}`;

if (!findChromium()) {
  const command = canUseApt ? installByApt('chromium') : 'playwright-core install chromium';
  console.log(`The browser tests need a Chromium and none was found. Getting one with: ${command}`);
  execSync(command, { stdio: 'inherit' });
}
if (!findFirefox() && canUseApt) {
  try {
    execSync(installByApt('firefox-esr'), { stdio: 'inherit', timeout: 90_000 });
  } catch (error) {
    console.warn('Firefox could not be installed:', error);
  }
}
const firefox = findFirefox();
console.log(`Browser tests use ${findChromium()}`);
console.log(
  firefox ? `One journey also runs in ${firefox}` : 'The journey in Firefox is left out: there is none here.',
);
