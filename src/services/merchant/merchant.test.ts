/*
 * Checks which business the control centre works in and what name it shows. The first cases give
 * `chooseActiveMerchantId` plain values; the later ones go through storage, the router and the
 * selected outlet, and read the result from `useRememberedMerchant`. That state is shared between
 * tests, so each one sets what it depends on before it acts.
 */
import { expect, test } from 'vitest';
import { router, useAddress } from '#platform/navigation.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { tabStorage } from '#platform/storage.ts';
import { captureInitialDeepLink, clearDeepLinkIntent } from '#services/navigation/deep-link.ts';
import { setSelectedStore } from '#state/auth-store.ts';
import {
  chooseActiveMerchantId,
  followOutletIntoControlCentre,
  loadRememberedMerchant,
  persistActiveMerchantId,
  settleOnMerchant,
  useRememberedMerchant,
} from './active-merchant.ts';
import { merchantIdentityLabel } from './identity.ts';

// A remembered business counts only while an outlet of it is listed: 'left' gives way to the
// selected store's B, or else to the first outlet that has a business, past the null. With no
// outlets at all, the selected store's business still counts but a remembered one does not.
test.each([
  { remembered: 'B', ofSelectedStore: 'A', member: ['A', 'B'], active: 'B' },
  { remembered: 'left', ofSelectedStore: 'B', member: ['A', 'B'], active: 'B' },
  { remembered: 'left', ofSelectedStore: null, member: [null, 'A', 'B'], active: 'A' },
  { remembered: null, ofSelectedStore: 'A', member: [], active: 'A' },
  { remembered: 'A', ofSelectedStore: null, member: [], active: null },
])('remembered $remembered, at an outlet of $ofSelectedStore: $active', ({ member, active, ...known }) => {
  expect(chooseActiveMerchantId({ ...known, outlets: member.map((merchantId) => ({ merchantId })) })).toBe(active);
});

const atOwn = { merchantId: 'own', role: 'owner' };
const atEmployers = { merchantId: 'employer', role: 'manager' };

test.each([
  ['begins at their own business, though they last worked at the other', null, null, 'own'],
  ['does so at the next sign-in too', 'employer', null, 'own'],
  ['stays at the other once it was chosen', 'employer', 'chosen', 'employer'],
] as const)('who owns a shop and works in another %s', (_, remembered, hold, active) => {
  // The employer stands first and is also the selected store's business, so 'own' can win only
  // through the owner role.
  const outlets = [atEmployers, atOwn];
  expect(chooseActiveMerchantId({ remembered, hold, ofSelectedStore: 'employer', outlets })).toBe(active);
});

test('a choice in another window, or an outlet that it opens, moves no window that has its business', async () => {
  // Replaces the state as a fresh page load would and leaves both storages alone.
  const begin = () => useRememberedMerchant.setState({ id: undefined, hold: null }, true);
  begin();
  await loadRememberedMerchant();
  settleOnMerchant('A');
  // Stands for a choice made in another window. This tab still holds A, so A comes back; once
  // `tabStorage` is cleared, as in a new window, B is read.
  await secureStorage.setItem('active_merchant_id', 'B');
  begin();
  await loadRememberedMerchant();
  expect(useRememberedMerchant.getState().id).toBe('A');
  tabStorage.clear();
  begin();
  await loadRememberedMerchant();
  expect(useRememberedMerchant.getState().id).toBe('B');
});

// Both names are trimmed before they are judged, so a legal name of one space counts as none.
test('a placeholder is no name', () => {
  expect(merchantIdentityLabel({ name: ' My Business ', legal_name: ' Nyamekye Ltd ' })).toBe('Nyamekye Ltd');
  expect(merchantIdentityLabel({ name: 'merchant', legal_name: ' ' })).toBeNull();
});

/** As after a start that passed through the till. */
function takeUpSuppliersAgain(): void {
  captureInitialDeepLink('/merchant/suppliers');
  router.replace('/merchant/suppliers');
}

// Only the first case moves to A: a push from the till to a page inside the control centre. Going
// to its front page, coming from an address that names B or from inside the centre, a return, and
// a deep link taken up again all keep B.
test.each([
  ['/store', () => router.push('/merchant/suppliers'), 'A'],
  ['/store', () => router.push('/merchant'), 'B'],
  ['/product/create?mode=master&merchantId=B', () => router.push('/merchant/suppliers'), 'B'],
  ['/merchant', () => router.push('/merchant/suppliers'), 'B'],
  ['/store', () => useAddress.setState({ pathname: '/merchant/suppliers', isReturn: true }), 'B'],
  ['/store', takeUpSuppliersAgain, 'B'],
] as const)('from %s of A, with B chosen before (%#)', async (from, go, business) => {
  await persistActiveMerchantId('B');
  setSelectedStore({ id: 'a', name: 'Adum', merchant_id: 'A' });
  router.replace(from);
  // Starts after the `replace`, so that arriving at `from` is not itself followed.
  const stop = followOutletIntoControlCentre();
  go();
  stop();
  // The deep link that `takeUpSuppliersAgain` captured would otherwise still stand in the next
  // case.
  clearDeepLinkIntent();
  expect(useRememberedMerchant.getState().id).toBe(business);
});
