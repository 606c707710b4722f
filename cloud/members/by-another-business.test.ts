// Whoever has somebody's passcode can sign in as them at a business of their own, and name the shop with each request.
import { expect, test } from 'vitest';
import { cashier, cloud, manager, pass, readBy } from '#tests/adum.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE } from '#tests/cloud.ts';
import { cloudCalls, newDeviceId } from '#tests/cloud-calls.ts';
import { RICE, sale } from '../testing/operations.ts';

/**
 * The cashier opens an outlet of their own, and its id comes back.
 */
async function otherBusiness(): Promise<string> {
  const own = { storeName: 'Akosua Provisions', countryCode: 'GH' };
  return (await cashier.succeed('POST', '/stores/add-for-current-user', own)).store.id;
}

/** A device with its secret. */
async function signInOn(
  deviceId: string,
  device_secret: string,
  storeId: string,
  worksAt = storeId,
  { phone, passcode }: (typeof DEMO_PEOPLE)['akosua' | 'kwabena'] = DEMO_PEOPLE.akosua,
) {
  // `storeId` is the outlet that the login names and `worksAt` the one that the till is made for
  // afterwards. Where they differ, a phone signs in at one business and sends its work to another.
  const { succeed, till } = cloudCalls(cloud.apiUrl, cloud.fetch);
  const login = { phone, passcode, storeId, device_secret };
  return till(await succeed('POST', '/auth/login-passcode', login, { 'X-Device-Id': deviceId }), worksAt, deviceId);
}

// The columns after the title say whether the phone sells, whether its till is made for the other
// business, and how many more `new_places` notices the manager then reads.
test.each([
  ['works for that business alone, which is no news here', false, false, 0],
  ['uploads for the shop', true, false, 1],
  ['uploads rows of the shop among those of the other business', true, true, 1],
])('a cashier signs in on a new phone at another business, and %s', async (_, sells, isAmongOthers, told) => {
  await pass(24);
  const other = await otherBusiness();
  // Counted before the phone signs in, so that notices from earlier do not blur the difference.
  const before = (await readBy(manager, 'new_places')).length;
  const phone = await signInOn(newDeviceId(), 'own', other, isAmongOthers ? other : manager.storeId);
  // Two sales but one notice expected: the second sale from the same phone must not add another.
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
    // The first sign-in and pull bring the id into use with one secret. The later sign-in sends
    // the same id with another secret, and that is what the notice is about.
    await (await signInOn(deviceId, 'of the till', DEMO_OUTLETS.adum.id)).pull();
    await pass(24);
    const phone = await signInOn(deviceId, 'own', isByOther ? await otherBusiness() : manager.storeId, manager.storeId);
    for (const id of ['sold', 'sold-too']) expect(await phone.push(sale(id))).toMatchObject([{ success: true }]);
    // Both sales must lead to a single notice that contains ", as " once. A second notice would
    // land in `others` and fail the comparison.
    const [told, ...others] = await readBy(manager, 'other_device');
    expect([told?.match(/, as /g)?.length, others]).toEqual([1, []]);
  },
);

test('a phone works as the manager, under the id of his till, by calls alone', async () => {
  const other = await otherBusiness();
  const job = { firstName: 'Kwabena', phone: DEMO_PEOPLE.kwabena.phone, role: 'cashier' };
  // Gives the manager's account a job at the other business, so that the later login can name that
  // outlet while the till works at the shop.
  await cashier.succeed('POST', `/stores/${other}/staff/create-member`, job);
  const deviceId = newDeviceId();
  await (await signInOn(deviceId, 'of the till', manager.storeId, manager.storeId, DEMO_PEOPLE.kwabena)).pull();
  await pass(24);
  const phone = await signInOn(deviceId, 'own', other, manager.storeId, DEMO_PEOPLE.kwabena);
  const taken = { product_id: RICE, quantity_change: -50, adjustment_type: 'damage', reason: 'Wet' };
  // Nothing is pushed from this phone: a plain call to adjust the stock must be enough to raise
  // the notice.
  await phone.succeed('POST', '/inventory/adjust', taken);
  expect(await readBy(await cloud.signIn('abena'), 'other_device')).toHaveLength(1);
});
