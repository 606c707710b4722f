// Whoever has somebody's passcode can sign in as them at a business of their own, and name the shop with each request.
import { expect, test } from 'vitest';
import { cashier, cloud, manager, pass, readBy } from '#tests/adum.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE } from '#tests/cloud.ts';
import { cloudCalls, newDeviceId } from '#tests/cloud-calls.ts';
import { sale } from '../testing/operations.ts';

const { phone, passcode } = DEMO_PEOPLE.akosua;

async function otherBusiness(): Promise<string> {
  const own = { storeName: 'Akosua Provisions', countryCode: 'GH' };
  return (await cashier.succeed('POST', '/stores/add-for-current-user', own)).store.id;
}

/** A device with its secret, on which somebody signs in as Akosua. */
async function signInOn(deviceId: string, device_secret: string, storeId: string, worksAt = storeId) {
  const { succeed, till } = cloudCalls(cloud.apiUrl, cloud.fetch);
  const login = { phone, passcode, storeId, device_secret };
  return till(await succeed('POST', '/auth/login-passcode', login, { 'X-Device-Id': deviceId }), worksAt, deviceId);
}

test.each([
  ['works for that business alone, which is no news here', false, false, 0],
  ['uploads for the shop', true, false, 1],
  ['uploads rows of the shop among those of the other business', true, true, 1],
])('a cashier signs in on a new phone at another business, and %s', async (_, sells, isAmongOthers, told) => {
  await pass(24);
  const other = await otherBusiness();
  const before = (await readBy(manager, 'new_places')).length;
  const phone = await signInOn(newDeviceId(), 'own', other, isAmongOthers ? other : manager.storeId);
  for (const id of sells ? ['sold', 'sold-too'] : [])
    expect(await phone.push(sale(id))).toMatchObject([{ success: true }]);
  expect((await readBy(manager, 'new_places')).length - before).toBe(told);
});

test.each([
  ['at the shop', false],
  ['at another business', true],
])(
  'a phone works under the id of a till of the shop, and whoever runs the outlet reads of it: signed in %s',
  async (_, isByOther) => {
    const deviceId = newDeviceId();
    await (await signInOn(deviceId, 'of the till', DEMO_OUTLETS.adum.id)).pull();
    await pass(24);
    const phone = await signInOn(deviceId, 'own', isByOther ? await otherBusiness() : manager.storeId, manager.storeId);
    for (const id of ['sold', 'sold-too']) expect(await phone.push(sale(id))).toMatchObject([{ success: true }]);
    const [told, ...others] = await readBy(manager, 'other_device');
    expect([told?.match(/, as /g)?.length, others]).toEqual([1, []]);
  },
);
