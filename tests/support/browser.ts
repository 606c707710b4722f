import { type Browser, chromium, firefox, type LaunchOptions } from 'playwright-core';
import { findChromium, findFirefox } from '../../scripts/find-browsers.ts';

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

/** Playwright writes a field's value past React, which then takes it for unchanged. */
function insertTextAsTyped(): void {
  Object.defineProperty(window, '__pw_bidiInsertText', {
    get: () => (text: string) => void document.execCommand('insertText', false, text),
    set() {},
  });
}

interface Session {
  send(method: string, params?: object): Promise<unknown>;
}

/** Playwright sets a colour scheme for every page, which no released Firefox knows how to do. */
function leaveOutColourScheme(browser: Browser): void {
  const { _connection } = browser as unknown as {
    _connection: { toImpl(browser: Browser): { _browserSession: Session } };
  };
  const session: Session = Object.getPrototypeOf(_connection.toImpl(browser)._browserSession);
  const { send } = session;
  session.send = async function (method, params) {
    return method === 'emulation.setMediaFeaturesOverride' ? {} : send.call(this, method, params);
  };
}

/** An installed Firefox, over the standard protocol. */
export async function launchFirefox(): Promise<Browser> {
  const browser = await firefox.launch({ channel: 'moz-firefox', executablePath: findFirefox() ?? undefined });
  leaveOutColourScheme(browser);
  browser.on('context', (context) => context.addInitScript(insertTextAsTyped));
  return browser;
}
