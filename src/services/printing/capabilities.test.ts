/*
 * Simulates six platforms by stubbing globals, then checks what the printing code concludes from
 * them. A row lists the expected runtime, recommended method, digitalOnly flag and answer of
 * prefersDigitalReceiptDelivery, in that order. The stubs are removed after a case, so none leaks
 * into the next row.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { getPlatformPrintCapabilities, prefersDigitalReceiptDelivery } from './capabilities.ts';

const chrome = { userAgent: 'Chrome/140 Safari/537', serial: {}, bluetooth: {} };

afterEach(() => vi.unstubAllGlobals());

test.each([
  ['an iPhone', { navigator: { userAgent: 'iPhone CriOS' } }, ['ios', 'fallback_pdf', true, true]],
  ['Firefox', { navigator: { userAgent: 'Firefox/140' } }, ['pwa', 'fallback_pdf', true, true]],
  ['Chrome', { navigator: chrome }, ['pwa', 'usb_serial', false, false]],
  ['Chrome over HTTP', { navigator: chrome, isSecureContext: false }, ['pwa', 'fallback_pdf', false, true]],
  ['Android', { navigator: { userAgent: 'Chrome', bluetooth: {} } }, ['pwa', 'bluetooth_ble', false, false]],
  ['the desktop', { __DESKTOP_HOST__: true }, ['desktop_host', 'usb_serial', false, false]],
])('knows how %s prints', (_, globals, expected) => {
  // The user agent and browser APIs are read at call time, so stubbing after the import still
  // takes effect.
  for (const [name, value] of Object.entries(globals)) vi.stubGlobal(name, value);
  const { runtime, recommended, digitalOnly } = getPlatformPrintCapabilities();
  expect([runtime, recommended, digitalOnly, prefersDigitalReceiptDelivery()]).toEqual(expected);
});
