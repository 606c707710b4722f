/*
 * Runs the device services against a test cloud and a test database, from registration through
 * blocking, renaming and removal to reclaiming an identity. Each test starts with a reset device
 * on which abena is signed in and which is registered at the outlet `adum`. Where a change has to
 * come from elsewhere, the tests act on the cloud directly, so that the device learns of it only
 * through its own requests.
 */
import { beforeEach, expect, test } from 'vitest';
import { getOrCreateDeviceId, saveDeviceLabel } from '#platform/device-identity.ts';
import { setNetworkOnline } from '#platform/network.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, useTestCloud } from '#tests/cloud.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { resetSession, signInAs } from '#tests/session.ts';
import { authorizeDevice } from '../offered.ts';
import { logout } from '../session/sign-out.ts';
import { login } from '../sign-in/login.ts';
import { checkDeviceAuth } from './device-authorization.ts';
import { deviceService } from './device-service.ts';
import { normalizeStoreDevice } from './store-device.ts';

useTestDatabase();
const cloud = useTestCloud();
const { adum, tafo } = DEMO_OUTLETS;
/**
 * Set anew before each test, since the reset gives the device another identity.
 */
let deviceId: string;

async function setUpDevice(): Promise<void> {
  resetDevice(cloud.apiUrl);
  resetSession();
  await signInAs('abena');
}

beforeEach(async () => {
  await setUpDevice();
  // Registration with a label is what creates the id, so it has to follow the sign-in and comes
  // before any use of `deviceId`.
  deviceId = (await deviceService.registerCurrentDevice(adum.id, 'front')).identity.deviceId!;
});

const cached = async () => (await deviceService.listCachedDevices(adum.id)).find((each) => each.deviceId === deviceId);

test('a blocked device stays blocked at all outlets after a sign-out, without a network and under a new label', async () => {
  // The block comes from a separate sign-in straight to the cloud, because the server refuses a
  // device that blocks itself.
  const owner = await cloud.signIn('abena');
  await owner.succeed('PATCH', `/stores/${adum.id}/devices/${deviceId}`, { status: 'blocked' });
  // This online check is what puts the block in the cache; the offline checks below depend on it.
  expect((await checkDeviceAuth(adum.id)).isAuthorized).toBe(false);
  await logout();
  setNetworkOnline(false);
  expect((await checkDeviceAuth(adum.id)).isAuthorized).toBe(false);
  // The device never asked about `tafo`, so this passes only because the block at `adum` was
  // copied to the other outlets.
  expect((await checkDeviceAuth(tafo.id)).isAuthorized).toBe(false);

  await saveDeviceLabel('back');
  // The label changes the device id but not the fingerprint, and the cache key uses the
  // fingerprint.
  expect((await checkDeviceAuth(adum.id)).isAuthorized).toBe(false);
  setNetworkOnline(true);
  await signInAs('abena');
  // Back online, the server itself must know the device under its new label.
  await expect(deviceService.registerCurrentDevice(adum.id)).rejects.toMatchObject({ reason: 'device_blocked' });
  expect((await checkDeviceAuth(adum.id)).isAuthorized).toBe(false);
});

test('each browser on which somebody has only signed in is told from the others', async () => {
  // Each round wipes the device and signs in without registering explicitly, so the label read
  // from the cloud is one that the sign-in produced.
  const labels = [];
  for (let browser = 0; browser < 2; browser++) {
    resetDevice(cloud.apiUrl);
    resetSession();
    await login(DEMO_PEOPLE.akosua.phone, DEMO_PEOPLE.akosua.passcode);
    labels.push((await cloud.rows('store_devices', { store_id: adum.id })).at(-1)?.label);
  }
  expect(labels).toEqual([expect.stringMatching(/^WEB/), expect.stringMatching(/^WEB/)]);
  expect(labels[0]).not.toBe(labels[1]);
});

test('the local list follows what the server has accepted', async () => {
  await deviceService.listDevices(adum.id);
  expect(await cached()).toMatchObject({ hardwareLabel: 'FRONT' });
  await deviceService.renameDevice(adum.id, deviceId, 'Front counter');
  // The refusal throws before the cache is touched, which is why the status below is still
  // 'active' while the accepted rename shows.
  await expect(deviceService.updateStatus(adum.id, deviceId, 'blocked')).rejects.toMatchObject({
    reason: 'cannot_block_current_device',
  });
  expect(await cached()).toMatchObject({ deviceName: 'Front counter', label: 'FRONT', status: 'active' });
  await deviceService.removeDevice(adum.id, deviceId);
  expect(await cached()).toBeUndefined();
});

test('a cloud without device management stops nothing and empties nothing', async () => {
  // The list is cached before the endpoints disappear, so that there is something the later 404
  // could wrongly empty.
  await deviceService.listDevices(adum.id);
  await cloud.addRule({ when: { path: '*/devices*' }, times: 0, do: { status: 404, body: 'Not found' } });
  expect(await checkDeviceAuth(adum.id)).toMatchObject({ isAuthorized: true, status: 'unknown' });
  // The caller gets an empty list, yet the cached row checked next must survive.
  expect(await deviceService.listDevices(adum.id)).toEqual([]);
  expect(await cached()).toBeDefined();
});

test('a reclaim code, however it is typed, gives a wiped device its old identity', async () => {
  const { code } = await deviceService.generateReclaimCode(adum.id, deviceId);
  // The reset gives the device a new identity, so the old id can come back only through the code.
  await setUpDevice();
  // Lower case and surrounding spaces stand for careless typing.
  await authorizeDevice(adum.id, ` ${code.toLowerCase()} `);
  expect(await getOrCreateDeviceId()).toBe(deviceId);
});

test('a bare device id is read into its parts', () => {
  // Only `id` is given, so the other parts must be cut from it at the underscores. The number 2 is
  // dropped from the outlets because it is not text.
  expect(normalizeStoreDevice({ id: 'R_P_L', allowedStoreIds: ['a', 2] })).toMatchObject({
    deviceId: 'R_P_L',
    fingerprint: 'R_P',
    platformId: 'P',
    label: 'L',
    allowedStoreIds: ['a'],
  });
});
