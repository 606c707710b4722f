/*
 * Follows one till through a manager's approvals while the cashier stays signed in, switching the
 * network off and on to show which steps need the cloud. The steps build on each other: the online
 * approval leaves behind what the later offline one relies on, and the passcode change at the end
 * replaces it.
 */
import { expect, test } from 'vitest';
import { useAuthStore } from '#state/auth-store.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, demoMemberId, useTestCloud } from '#tests/cloud.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { resetSession, signInAs } from '#tests/session.ts';
import { staffService } from '../staff/staff-service.ts';
import { verifyApproval } from './approval.ts';

useTestDatabase();
const cloud = useTestCloud();
const { akosua, kwabena } = DEMO_PEOPLE;
const { adum } = DEMO_OUTLETS;

/**
 * A refusal becomes its error code, so one value tells the outcome: the approver's user id or the
 * reason for the refusal.
 */
const approve = (passcode = kwabena.passcode) =>
  verifyApproval({ storeId: adum.id, memberId: demoMemberId('kwabena'), passcode }).catch((error) => error.code);

test("a manager's first approval on a till asks the cloud, the next ones need no network until the passcode changes", async () => {
  const device = resetDevice(cloud.apiUrl);
  resetSession();
  await signInAs('akosua');
  await staffService.fetchMembersFromServer(adum.id);
  device.setOnline(false);
  // The member list alone is not enough: no passcode of the manager is known here yet, and the
  // cloud cannot be asked.
  expect(await approve()).toBe('not-found');
  device.setOnline(true);
  // The calls run from left to right. The wrong passcode goes first, while the device still has to
  // ask the cloud; the right one then stores the hash.
  expect([await approve('000000'), await approve()]).toEqual(['invalid', kwabena.id]);
  // The approver's session must not replace the cashier's.
  expect(useAuthStore.getState().user?.id).toBe(akosua.id);
  device.setOnline(false);
  expect(await approve()).toBe(kwabena.id);

  device.setOnline(true);
  const manager = await cloud.signIn('kwabena');
  const change = { currentPasscode: kwabena.passcode, newPasscode: '135790' };
  await manager.succeed('PATCH', '/auth/change-passcode', change);
  // Comes after the change and before the line goes down, so that the device can hear of the new
  // passcode. From then on the old one is refused even offline.
  await staffService.fetchMembersFromServer(adum.id);
  device.setOnline(false);
  expect([await approve(), await approve('135790')]).toEqual(['invalid', kwabena.id]);
});
