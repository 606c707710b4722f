/*
 * Checks that a session left on a till ends when a colleague works there, even if it was bound to
 * another business in between.
 */
import { expect, test } from 'vitest';
import { cashier, cloud, manager } from '#tests/adum.ts';
import { newDeviceId } from '#tests/cloud-calls.ts';

test.each([
  ['ends once a colleague works there', true, 401],
  ['goes on elsewhere', false, 200],
])(
  'a session that was left on a till %s, also where it has looked into another business since',
  async (_, isSameTill, status) => {
    const { store } = await cashier.succeed('POST', '/stores/add-for-current-user', {
      storeName: 'Akosua Provisions',
      countryCode: 'GH',
    });
    const staff = `/stores/${store.id}/staff`;
    const { phone } = manager.login.user;
    const { member } = await cashier.succeed('POST', `${staff}/create-member`, {
      firstName: 'K',
      phone,
      role: 'cashier',
    });
    // Both sign-ins at the outlet use this id in the first case; in the second the colleague gets
    // a fresh one.
    const till = newDeviceId();
    const left = await cloud.signIn('kwabena', 'adum', till);
    // Moves the session to the other business, whose membership is then deleted.
    await left.succeed('POST', '/auth/context', { store_id: store.id });
    await cashier.succeed('DELETE', `${staff}/${member.id}`);

    const next = await cloud.signIn('akosua', 'adum', isSameTill ? till : newDeviceId());
    // The colleague's request has to come before the check, since working there is what ends the
    // session.
    await next.succeed('POST', '/sync/schema-handshake', {});
    expect((await left.call('GET', `/stores/${left.storeId}/staff/me/permissions`)).status).toBe(status);
  },
);
