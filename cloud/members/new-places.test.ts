/*
 * Signs people in on known and unknown devices and checks what the manager then reads under
 * new_places. The first two tests compare counts from before and after, so messages that were
 * there already do not matter.
 */
import { expect, test } from 'vitest';
import { cashier, cloud, manager, pass, readBy, rep } from '#tests/adum.ts';
import { DEMO_PEOPLE } from '#tests/cloud.ts';
import { newDeviceId } from '#tests/cloud-calls.ts';

// The last column is how many messages the sign-in adds. Devices are functions, so an id is read
// or made only when its case runs.
test.each([
  ['a manager on a device on which he has never worked', 'kwabena', () => newDeviceId(), 1],
  ['the owner on a second device', 'abena', () => newDeviceId(), 1],
  ['a manager on his own till', 'kwabena', () => manager.deviceId, 0],
  ['a Sales Rep on another phone', 'yaw', () => newDeviceId(), 1],
  ['a cashier on another till', 'akosua', () => manager.deviceId, 0],
  ["a cashier on a colleague's phone", 'akosua', () => rep.deviceId, 1],
  ['a cashier on a phone that nobody has used for the shop', 'akosua', () => newDeviceId(), 1],
  ['a cashier on her own', 'akosua', () => cashier.deviceId, 0],
] as const)(
  'whoever runs the outlet reads of a sign-in where somebody has never worked, and another may have their passcode: %s',
  async (_, person, device, count) => {
    await cloud.signIn('abena');
    await pass(24);
    // Counted after abena's sign-in, so that only the one under test makes the difference.
    const before = (await readBy(manager, 'new_places')).length;
    await cloud.signIn(person, 'adum', device());
    expect((await readBy(manager, 'new_places')).length - before).toBe(count);
  },
);

test.each([
  ['it is his own', () => manager.deviceId, 0],
  ['he has never worked on it', () => newDeviceId(), 1],
  ['it never says', () => '', 1],
])('a till of an earlier version says only after the sign-in which it is: %s', async (_, device, count) => {
  await pass(24);
  const before = (await readBy(manager, 'new_places')).length;
  const till = await cloud.signIn('kwabena', 'adum', '');
  await till.call('GET', `/messages/inbox?storeId=${till.storeId}`, undefined, { 'X-Device-Id': device() });
  // A sign-in without a device id is gathered first and told of later, hence the wait and another
  // till's request before counting.
  await pass(2);
  await cashier.push();
  expect((await readBy(manager, 'new_places')).length - before).toBe(count);
});

test('the device is named as people know it: what it calls itself, and its browser', async () => {
  const { phone, passcode } = DEMO_PEOPLE.kwabena;
  const browser = 'Mozilla/5.0 (Linux; Android 14; SM-A155F) AppleWebKit/537.36 Chrome/139.0 Mobile Safari/537.36';
  const headers = { 'X-Device-Id': 'K1_WEB_WEB0A77', 'User-Agent': browser };
  await cloud.succeed('POST', '/auth/login-passcode', { phone, passcode, storeId: manager.storeId }, headers);
  // The pattern is tied to the end of the line: "on" marks a first sign-in, where "as" would mean
  // another device's name.
  expect(await readBy(manager, 'new_places')).toEqual([expect.stringMatching(/, on WEB0A77 · Chrome on Android$/)]);
});
