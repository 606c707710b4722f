/*
 * Signs the manager in on a fresh device, first at another place and then at the shop, and counts
 * the new notices that he reads there.
 */
import { expect, test } from 'vitest';
import { cashier, cloud, manager, readBy } from '#tests/adum.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE } from '#tests/cloud.ts';
import { newDeviceId } from '#tests/cloud-calls.ts';

test.each([
  ["a cashier's own business", 1],
  ['the other outlet, whose people have read of it', 0],
])('a leader who signs in on a device that he has used only at %s is read about %i times', async (where, count) => {
  const [device, { phone, passcode }] = [newDeviceId(), DEMO_PEOPLE.kwabena];
  // Tafo is the first place unless a notice is expected. For that case the cashier opens a
  // business and hires him, so that he can sign in there.
  let storeId: string = DEMO_OUTLETS.tafo.id;
  if (count > 0) {
    const own = { storeName: 'Akosua Provisions', countryCode: 'GH' };
    const { store } = await cashier.succeed('POST', '/stores/add-for-current-user', own);
    const hired = { firstName: 'K', phone, role: 'cashier' };
    await cashier.succeed('POST', `/stores/${store.id}/staff/create-member`, hired);
    storeId = store.id;
  }
  // Counted before both sign-ins, so a notice caused by either would show.
  const before = (await readBy(manager, 'new_places')).length;
  await cloud.succeed('POST', '/auth/login-passcode', { phone, passcode, storeId }, { 'X-Device-Id': device });
  await cloud.signIn('kwabena', 'adum', device);
  expect((await readBy(manager, 'new_places')).length - before, where).toBe(count);
});
