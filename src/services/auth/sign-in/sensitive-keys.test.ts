/*
 * Checks that passcodes, phone numbers and outlet lists disappear from the address and from error
 * reports, and that what the address held reaches the pending login. One table of cases runs
 * against both the start page's script and the app's own function, because each has its own copy
 * of the key rules and the two must agree.
 */
import { readFileSync } from 'node:fs';
import { runInNewContext } from 'node:vm';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { adoptPasscodeFromRouteParams, omitSensitiveAuthQueryParams } from '../offered.ts';
import {
  clearPendingStoreLogin,
  readPendingStoreLogin,
  rememberPendingStoreLogin,
  scrubPinFromBrowserLocation,
} from './pending-store-login.ts';
import { redactObservabilityEvent } from './redaction.ts';

const earlyScript = readFileSync('public/scrub-address.js', 'utf8');

afterEach(() => {
  vi.unstubAllGlobals();
  clearPendingStoreLogin();
});

describe.each([
  ['the script of the start page', () => runInNewContext(earlyScript, { window, URLSearchParams })],
  ['the app', scrubPinFromBrowserLocation],
])('%s', (_, scrub) => {
  // 73 + 8 = 81 characters, one more than the longest key that the rules look at, so it stays
  // although it ends in `passcode`.
  const long = `${'x'.repeat(73)}passcode`;
  test.each([
    ['?PIN=123456&tab=2', '?tab=2', { phone: '', passcode: '123456', offline: false }],
    ['?new_pin=1&new_pin=2&Phone-Number=024&offline=1', '?offline=1', { phone: '024', passcode: '1', offline: true }],
    ['?store_list=%5B%5D&mypasscode=9', '', { phone: '', passcode: '9', offline: false, choices: '[]' }],
    ['?pin=', '', null],
    [`?spin=1&lockpin=2&shipping=3&${long}=4`, `?spin=1&lockpin=2&shipping=3&${long}=4`, null],
  ])('turns %s into "%s"', (search, left, handedOver) => {
    let address = `/auth/login${search}#pin=1`;
    // With the global object as window, the two stubs below become its properties, and what the
    // script leaves on window is where readPendingStoreLogin looks.
    vi.stubGlobal('window', globalThis);
    vi.stubGlobal('location', { pathname: '/auth/login', search, hash: '#pin=1' });
    vi.stubGlobal('history', { replaceState: (_state: unknown, _title: string, url: string) => (address = url) });
    scrub();
    expect(address).toBe(`/auth/login${left}#pin=1`);
    // Reading has to come before the next check, since it is the read that takes the script's
    // global away.
    expect(readPendingStoreLogin()).toEqual(handedOver);
    expect('__pendingStoreLogin' in globalThis).toBe(false);
  });
});

test('route parameters fill the gaps of a held hand-off and overwrite nothing', () => {
  rememberPendingStoreLogin({ phone: '024', passcode: '111111' });
  const params = { pin: ['222222', '333333'], stores: '[]', offline: '1', page: 2 };
  adoptPasscodeFromRouteParams(params);
  // Only the empty choices are filled. `offline` stays false despite the '1' in the parameters,
  // because the merge takes it from the held login whenever there is one.
  expect(readPendingStoreLogin()).toEqual({ phone: '024', passcode: '111111', offline: false, choices: '[]' });
  expect(omitSensitiveAuthQueryParams(params)).toEqual({ next: { offline: '1' }, removed: true });
});

test('an error report leaves without credentials', () => {
  const event = {
    request: { url: '/in?pin=1&a=b#top', query_string: 'phone=2&a=b', headers: { Phone: '2', Referer: '/in?pin=1' } },
    transaction: '/in?passcode=1',
    extra: { choices: '[]', note: 'why?' },
    breadcrumbs: [{ message: 'to /in?passcode=1', data: { mobile: '2' } }],
  };
  expect(redactObservabilityEvent(event)).toEqual({
    request: { url: '/in?a=b#top', query_string: 'a=b', headers: { Referer: '/in' } },
    transaction: '/in',
    extra: { note: 'why?' },
    breadcrumbs: [{ message: 'to /in', data: {} }],
  });
});
