import { expect, test } from 'vitest';
import { cashier, cloud, manager, pass, readBy } from '#tests/adum.ts';
import { newDeviceId } from '#tests/cloud-calls.ts';

test.each([
  ['a manager on a device on which he has never worked', 'kwabena', () => newDeviceId(), 1],
  ['the owner on a second device', 'abena', () => newDeviceId(), 1],
  ['a manager on his own till', 'kwabena', () => manager.deviceId, 0],
  ['a cashier on another till', 'akosua', () => newDeviceId(), 0],
  ['a cashier on her own', 'akosua', () => cashier.deviceId, 0],
] as const)(
  'whoever runs the outlet reads of a sign-in in their name elsewhere: %s',
  async (_, person, device, count) => {
    await cloud.signIn('abena');
    await pass(24);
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
  await pass(2);
  await cashier.push();
  expect((await readBy(manager, 'new_places')).length - before).toBe(count);
});
