/*
 * Signs in one person for each standing towards the outlet Adum, from its owner to a stranger.
 * Demo people sign in through the cloud, while the others are first registered over its API with a
 * code sent to their phone. The owner's session comes first, because it is needed to change the
 * staff. Any of these sessions can then be repeated on a second device, with the old login where a
 * new one is refused.
 */
import { DEMO_OUTLETS, DEMO_PEOPLE, demoMemberId, type TestCloud, type TestTill } from './cloud.ts';
import { cloudCalls, newDeviceId } from './cloud-calls.ts';

const { adum } = DEMO_OUTLETS;
const PASSCODE = '135790';

/** Everybody who could be at a till of Adum, each signed in on a device of their own. */
export async function signInEverybody(cloud: TestCloud) {
  const { succeed, till } = cloudCalls(cloud.apiUrl, cloud.fetch);

  async function signUp(phone: string) {
    await succeed('POST', '/auth/send-otp', { phone });
    const code = await cloud.lastCode(phone);
    const { verificationToken } = await succeed('POST', '/auth/verify-otp', { phone, code });
    const account = { phone, username: phone, password: 'long enough', otp_verification_token: verificationToken };
    const person = till(await succeed('POST', '/auth/register', account), adum.id);
    const profile = { firstName: 'Efe', passcode: PASSCODE, accountKind: 'personal' };
    await person.succeed('POST', '/auth/complete-onboarding', profile);
    return person;
  }

  const owner = await cloud.signIn('abena');
  const staff = `/stores/${adum.id}/staff`;
  // Lifts the suspension ahead of esi's sign-in below.
  await owner.succeed('POST', `${staff}/${demoMemberId('esi')}/unsuspend`, {});

  const withoutJob = await signUp('+233200000101');
  await withoutJob.succeed('POST', '/stores/join', { storeCode: adum.code, passcode: PASSCODE });

  const dismissed = await signUp('+233200000102');
  const job = { firstName: 'Efe', phone: '+233200000102', role: 'manager' };
  const { member } = await owner.succeed('POST', `${staff}/create-member`, job);
  // The session in dismissed was opened before the job was given, and is returned after it was
  // taken away.
  await owner.succeed('DELETE', `${staff}/${member.id}`);

  return {
    owner,
    manager: await cloud.signIn('kwabena'),
    cashier: await cloud.signIn('akosua'),
    agent: await cloud.signIn('yaw'),
    storekeeper: await cloud.signIn('esi'),
    withoutJob,
    dismissed,
    stranger: await signUp('+233200000103'),
  };
}

/** The same person on another device. Whoever does not work there can't sign in anew, and tries the session they have. */
export async function signInElsewhere(cloud: TestCloud, { login, storeId }: TestTill): Promise<TestTill> {
  const { call, till } = cloudCalls(cloud.apiUrl, cloud.fetch);
  const { id, phone } = login.user;
  const passcode = Object.values(DEMO_PEOPLE).find((person) => person.id === id)?.passcode ?? PASSCODE;
  const deviceId = newDeviceId();
  // Uses call instead of succeed, as a refusal is an expected answer here: without a token the
  // known login goes on under the new device id.
  const again = await call('POST', '/auth/login-passcode', { phone, passcode, storeId }, { 'X-Device-Id': deviceId });
  return till(again.body.token ? again.body : login, storeId, deviceId);
}
