/*
 * Checks when the manager of an outlet is told that a cashier has signed in on a device. Yaw, then
 * somebody else, then Akosua sign in under one fresh device id, and the `new_places` entries that
 * name her are counted before and after her own sign-in.
 */
import { expect, test } from 'vitest';
import { cloud, manager, pass, readBy, signInKeeper } from '#tests/adum.ts';
import { DEMO_OUTLETS } from '#tests/cloud.ts';
import { newDeviceId } from '#tests/cloud-calls.ts';

const PASSCODE = '135790';

/** Anybody can open a second account, and join by the code that stands in the shop. Nobody has given it a job. */
async function signInSecondAccount(deviceId: string): Promise<void> {
  const phone = '+233200000199';
  await cloud.succeed('POST', '/auth/send-otp', { phone });
  // Each step lives on the answer before it: the code earns a verification token, registering
  // needs that token, and its answer gives the session under which the account is completed and
  // joins the outlet.
  const code = await cloud.lastCode(phone);
  const { verificationToken } = await cloud.succeed('POST', '/auth/verify-otp', { phone, code });
  const account = { phone, username: 'kojo', password: 'long enough', otp_verification_token: verificationToken };
  const own = { Authorization: `Bearer ${(await cloud.succeed('POST', '/auth/register', account)).token}` };
  const profile = { firstName: 'Kojo', passcode: PASSCODE, accountKind: 'personal' };
  await cloud.succeed('POST', '/auth/complete-onboarding', profile, own);
  await cloud.succeed('POST', '/stores/join', { storeCode: DEMO_OUTLETS.adum.code, passcode: PASSCODE }, own);
  const login = { phone, passcode: PASSCODE, storeId: manager.storeId };
  await cloud.succeed('POST', '/auth/login-passcode', login, { 'X-Device-Id': deviceId });
}

test.each([
  ['two colleagues have worked', async (id: string) => void (await cloud.signIn('esi', 'adum', id)), 0],
  ['a colleague has signed in with a second account of their own', signInSecondAccount, 1],
])(
  'whoever runs the outlet reads that a cashier has signed in on a device on which %s',
  async (_, signInAnother, told) => {
    await signInKeeper();
    await pass(24);
    const deviceId = newDeviceId();
    await cloud.signIn('yaw', 'adum', deviceId);
    await signInAnother(deviceId);
    const read = async () =>
      (await readBy(manager, 'new_places')).filter((body) => body.includes('Akosua Mensah')).length;
    // Only the difference is compared, so entries from before her sign-in do not matter: with 1
    // before and 2 after, the result is 1.
    const before = await read();
    await cloud.signIn('akosua', 'adum', deviceId);
    expect((await read()) - before).toBe(told);
  },
);
