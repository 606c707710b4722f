import { expect, test } from 'vitest';
import { DEMO_OUTLETS, type TestTill, useTestCloud } from '#tests/cloud.ts';
import { sale } from '../testing/operations.ts';

const cloud = useTestCloud();
const outlet = `/stores/${DEMO_OUTLETS.adum.id}`;

async function denials(till: TestTill) {
  const answers = [
    await till.call('GET', `${outlet}/bootstrap`),
    await till.call('POST', '/sync/pull', { protocol: 'oplog' }),
    await till.call('POST', '/sync/push', till.pushBody([sale('s')])),
  ];
  return [...new Set(answers.map(({ status, body }) => (status === 200 ? 'admitted' : `${status} ${body.reason}`)))];
}

test('a blocked device gets nothing, under whatever label and whoever signs in', async () => {
  const manager = await cloud.signIn('kwabena');
  await (await cloud.signIn('akosua', 'adum', 'A1_WEB_FRONT')).pull();
  const block = (currentDeviceId: string) =>
    manager.call('PATCH', `${outlet}/devices/A1_WEB_FRONT`, { status: 'blocked', currentDeviceId });
  expect((await block('A1_WEB')).body.reason).toBe('cannot_block_current_device');
  await block(manager.deviceId);

  const renamed = await cloud.signIn('abena', 'adum', 'A1_WEB_BACK');
  await renamed.succeed('POST', `${outlet}/devices/register`, { deviceId: renamed.deviceId, label: 'BACK' });
  expect(await denials(renamed)).toEqual(['403 device_blocked']);
  expect(await cloud.row('sales', 's')).toBeUndefined();
});

test('under a strict policy a new device is listed and waits for approval', async () => {
  const [owner, till] = [await cloud.signIn('abena'), await cloud.signIn()];
  await owner.succeed('PATCH', `${outlet}/devices/policy`, { mode: 'strict' });
  expect([await denials(till), await denials(owner)]).toEqual([['403 device_pending'], ['admitted']]);

  await owner.succeed('PATCH', `${outlet}/devices/${till.deviceId}`, { status: 'active' });
  expect(await denials(till)).toEqual(['admitted']);
});

test("a code hands a lost device's place and backup to a new one, once", async () => {
  const [manager, lost, fresh] = [await cloud.signIn('kwabena'), await cloud.signIn(), await cloud.signIn()];
  const backup = `${outlet}/devices/${lost.deviceId}/pending-upload-backup`;
  await lost.pull();
  await lost.succeed('PUT', backup, { pack: { queue: [{ id: 'q' }] } });
  const { code } = await manager.succeed('POST', `${outlet}/devices/${lost.deviceId}/generate-code`, {});
  const reclaim = () => fresh.call('POST', `${outlet}/devices/reclaim`, { code, deviceId: fresh.deviceId });

  expect((await reclaim()).body.identity.deviceId).toBe(lost.deviceId);
  expect((await reclaim()).status).toBe(400);
  expect(await fresh.succeed('GET', backup)).toEqual({ pack: { queue: [{ id: 'q' }] } });
});
