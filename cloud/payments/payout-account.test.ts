/*
 * Checks that a new payout number is reported to both the owner who changed it and the manager,
 * while a change of the account name alone reports nothing.
 */
import { expect, test } from 'vitest';
import { cloud, manager, readBy } from '#tests/adum.ts';

const account = { account_name: 'Abena Boateng', mobile_network: 'mtn-gh' };

test.each([
  ['another number', { ...account, account_number: '0244999888' }, 1],
  ['only another name', { ...account, account_name: 'Nyamekye Wholesale' }, 0],
])(
  'the owner reads where the money is paid out from now on, also if it was done in their own name: %s',
  async (_, profile, count) => {
    // Each case saves the profile once, so one message is the most to expect.
    const owner = await cloud.signIn('abena');
    await owner.succeed('PUT', `/stores/${owner.storeId}/payout-profile`, profile);
    for (const reader of [owner, manager]) expect(await readBy(reader, 'payout_account')).toHaveLength(count);
  },
);
