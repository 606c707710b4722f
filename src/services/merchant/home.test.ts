/*
 * Checks the home's loading, the naming of businesses, the channel reminder and two parsers for
 * institutions. The tests run against a test database and a device that is reset before each one,
 * so no test may rely on what another stored. Cloud, network and status reads are replaced through
 * the parameters that the functions offer, or by switching the device offline.
 */
import { beforeEach, expect, test } from 'vitest';
import { getRow } from '#db/rows.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { dismissChannelPrompt, findOutletWithoutChannel, hydrateHubOutlets, loadMembershipStores } from './home.ts';
import { persistMerchantIdentityLocally } from './identity.ts';
import { institutionSlug, parseMinimumOrderCents } from './institutions.ts';

useTestDatabase();
beforeEach(() => void resetDevice());

/**
 * The name equals the id and the role is owner unless a test says otherwise.
 */
const outlet = (id: string, merchantId: string, role = 'owner') => ({ id, name: id, role, merchantId });

test("the saved outlets stand in for the cloud's list, but an empty device doesn't hide its failure", async () => {
  // Online with a failing cloud, so that the fallback is reached and not the offline shortcut.
  const sources = { online: async () => true, remote: () => Promise.reject(new Error('Down')) };
  const saved = await loadMembershipStores('online', { ...sources, cached: async () => [outlet('a', 'A')] });
  // The null `storeCode`, which the helper doesn't set, shows that saved outlets are converted to
  // summaries as well.
  expect(saved).toMatchObject([{ id: 'a', storeCode: null }]);
  await expect(loadMembershipStores('online', { ...sources, cached: async () => [] })).rejects.toThrow('Down');
});

test('with two businesses the home is about the chosen one, and waits for no slow outlet', async () => {
  // Both businesses are stored, so their names come from the device and no cloud list is needed.
  for (const id of ['A', 'B']) await persistMerchantIdentityLocally({ id, name: `Shop ${id}`, owner_user_id: 'u' });
  const home = await hydrateHubOutlets([outlet('a', 'A'), outlet('b', 'B')], {
    merchantId: 'B',
    // Never settles. Only the time limit of 1 ms can end the wait, and the unread outlet must then
    // show as not available offline.
    readStatus: () => new Promise(() => {}),
    timeoutMs: 1,
  });
  expect(home).toMatchObject({ merchant: { name: 'Shop B' }, outlets: [{ id: 'b', offlineAvailable: false }] });
});

test("without a network the outlet of somebody else's business is found, though the till knows only one's own", async () => {
  // Keeps the cloud list out of reach, so business A, which isn't stored, has to take the name of
  // its outlet, “Corner Shop”.
  resetDevice().setOnline(false);
  await persistMerchantIdentityLocally({ id: 'B', name: 'Shop B', owner_user_id: 'u' });
  const outlets = [outlet('b', 'B'), { ...outlet('a', 'A', 'cashier'), name: 'Corner Shop' }];
  const { merchants } = await hydrateHubOutlets(outlets, { merchantId: 'B' });
  expect(merchants).toMatchObject([{ name: 'Shop B' }, { id: 'A', name: 'Corner Shop' }]);
  // Choosing A must still show its outlet, even though A has no row on the device.
  expect((await hydrateHubOutlets(outlets, { merchantId: 'A' })).outlets).toMatchObject([{ id: 'a' }]);
});

test('a placeholder never replaces a name', async () => {
  await persistMerchantIdentityLocally({ id: 'A', name: 'Nyamekye', owner_user_id: 'u' });
  // The spaces around the placeholder must not make it pass for a name. The legal name in the same
  // call is still saved, without an owner, because the row exists already.
  await persistMerchantIdentityLocally({ id: 'A', name: ' My Business ', legal_name: 'Nyamekye Ltd' });
  expect(await getRow('merchants', 'A')).toMatchObject({ name: 'Nyamekye', legal_name: 'Nyamekye Ltd' });
});

test('the channel reminder goes from one owned outlet without a channel to the next', async () => {
  // The first is skipped for its role and the second for its channel, which leaves “a” and then
  // “b”.
  const outlets = [
    outlet('run', 'A', 'manager'),
    { ...outlet('set', 'A'), platformChannelId: 'c' },
    outlet('a', 'A'),
    outlet('b', 'A'),
  ];
  expect((await findOutletWithoutChannel(outlets))?.id).toBe('a');
  dismissChannelPrompt('a');
  expect((await findOutletWithoutChannel(outlets))?.id).toBe('b');
});

test("an institution's slug and minimum order, as people type them", () => {
  expect(institutionSlug(' North  Ridge College ')).toBe('north-ridge-college');
  // Whole amounts are multiplied by 100, so “50” gives 5000. Zero is valid; a negative, a
  // fraction, a word and an empty text give null.
  expect([' 50 ', '0', '-5', '2.5', 'abc', ''].map(parseMinimumOrderCents)).toEqual([5000, 0, null, null, null, null]);
});
