/*
 * Runs the staff service against a test cloud and a test database, mainly to check that offline
 * sign-in on this device agrees with what was last changed on the server. The setup leaves two
 * people's passcodes on the device and the owner signed in, and most tests then make a change as
 * the owner and try the colleague's passcode offline.
 */
import { beforeEach, expect, test } from 'vitest';
import { secureStorage } from '#platform/secure-storage.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, demoMemberId, useTestCloud } from '#tests/cloud.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { resetSession, signInAs } from '#tests/session.ts';
import { migrateLegacyOfflinePasscodes } from '../passcodes/legacy-migration.ts';
import { verifyOfflinePasscode } from '../passcodes/verify.ts';
import { logout } from '../session/sign-out.ts';
import { staffService } from './staff-service.ts';

const db = useTestDatabase();
const cloud = useTestCloud();
const { abena, akosua } = DEMO_PEOPLE;
const { adum, tafo } = DEMO_OUTLETS;
const memberId = demoMemberId('akosua');

// The order matters. The colleague signs in first, so that the device holds their passcode, and
// the owner second, so that the owner is the one who makes the changes.
beforeEach(async () => {
  resetDevice(cloud.apiUrl);
  resetSession();
  await signInAs('akosua');
  await signInAs('abena');
  await staffService.fetchMembersFromServer(adum.id);
});

/**
 * Turns both outcomes into a string, the role on success and the error code on refusal, so that a
 * test can compare them directly.
 */
const offlineJob = (passcode = akosua.passcode, phone = akosua.phone) =>
  verifyOfflinePasscode({ phone, passcode, storeId: adum.id }).then(
    (match) => match.member?.role,
    (error) => error.code,
  );

test('offline sign-in follows each change to a member at once', async () => {
  // Each step builds on the one before. Lifting the suspension gives `storekeeper` because the
  // role from the first step outlived it, while restoring a removed member takes the role passed
  // in.
  const steps: [() => Promise<unknown>, string][] = [
    [() => staffService.changeRole(adum.id, memberId, 'storekeeper'), 'storekeeper'],
    [() => staffService.suspendMember(adum.id, memberId, 'Till short'), 'not-found'],
    [() => staffService.unsuspendMember(adum.id, memberId), 'storekeeper'],
    [() => staffService.removeMember(adum.id, memberId), 'not-found'],
    [() => staffService.restoreMember(adum.id, memberId, 'cashier'), 'cashier'],
  ];
  for (const [change, job] of steps) {
    await change();
    expect(await offlineJob()).toBe(job);
  }
});

test('a change that the server refuses changes nothing here', async () => {
  await cloud.addRule({ when: { path: '*/suspend' }, do: { status: 500, body: { error: 'Down' } } });
  await expect(staffService.suspendMember(adum.id, memberId, 'Till short')).rejects.toThrow('Down');
  expect(await staffService.getMember(adum.id, memberId)).toMatchObject({ displayName: akosua.name, status: 'active' });
});

test('a new passcode from the owner lifts the lockout', async () => {
  // Three wrong passcodes lock the member out, so even the right one is then answered with
  // `locked`.
  for (const _ of [1, 2, 3]) await offlineJob('000000');
  expect(await offlineJob()).toBe('locked');
  await staffService.rotatePasscode(adum.id, memberId, '135790');
  // The old passcode now gives `invalid` instead of `locked`, which shows that the lockout is
  // gone. That single wrong try does not bring it back before the new passcode is tested.
  expect([await offlineJob(), await offlineJob('135790')]).toEqual(['invalid', 'cashier']);
});

test('an invited member can sign in offline on the device that invited them', async () => {
  const phone = '+233201112223';
  await staffService.inviteMember(adum.id, { displayName: 'Kofi Adu', phone, role: 'cashier', passcode: '135790' });
  expect(await offlineJob('135790', phone)).toBe('cashier');
  expect((await staffService.listMembers(adum.id)).map((member) => member.phone)).toContain(phone);
});

test('invitations are cached for one user only, and until they answer one', async () => {
  await staffService.sendInvitation(tafo.id, { userId: akosua.id, role: 'cashier' }, 'form');
  // Puts an empty list in the cache under the owner's id, which the colleague must not be given
  // after signing in.
  expect(await staffService.listMyInvitations('pending')).toEqual([]);
  await signInAs('akosua');
  const [[invitation]] = (await Promise.all([1, 2].map(() => staffService.listMyInvitations('pending')))) as any[];
  // One request for the owner and one shared by the colleague's two simultaneous calls.
  expect(await cloud.requests('/users/me/invitations')).toHaveLength(2);
  await staffService.declineInvitation(invitation.id);
  expect(await staffService.listMyInvitations('pending')).toEqual([]);
});

test('a passcode that an older version kept in the clear goes, and never replaces the one that is in use', async () => {
  const migrate = async () => {
    await secureStorage.setItem('offline_passcode_old', '135790');
    const counts = await migrateLegacyOfflinePasscodes({ username: 'old', userId: abena.id });
    expect(await secureStorage.getItem('offline_passcode_old')).toBeNull();
    return counts;
  };
  // The account still has a passcode, so the old one is deleted without being tried, and the
  // current one keeps working.
  expect(await migrate()).toEqual({ rotated: 0, attempted: 0 });
  expect(await offlineJob(abena.passcode, abena.phone)).toBe('owner');

  // The passcode has to go from both the server and the device before the old one may take its
  // place.
  cloud.cloud.db.run('DELETE FROM user_passcodes WHERE user_id = ?', abena.id);
  await db.run('DELETE FROM user_passcodes');
  // One of the two outlets refuses, hence two attempts and one rotation. That one success is
  // enough for the old passcode to work offline.
  await cloud.addRule({ when: { path: `/stores/${tafo.id}/staff/*` }, do: { status: 500 } });
  expect(await migrate()).toEqual({ rotated: 1, attempted: 2 });
  expect(await offlineJob('135790', abena.phone)).toBe('owner');
});

test('signed out, nothing is sent', async () => {
  await logout();
  await expect(staffService.leaveStore(adum.id, '123456')).rejects.toMatchObject({
    statusCode: 401,
    message: 'You must be signed in to leave a store.',
  });
});
