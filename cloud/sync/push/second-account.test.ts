/*
 * Pushes a sale far below the usual price from the cashier's till with somebody else's id as its
 * cashier, and checks whose name the manager's report on agreed prices gives it. The Sales Rep,
 * signed in on that till beforehand, is named together with who sent the sale, and gets one
 * message about it. An account that merely bears his name is passed over for the sender, and the
 * rep hears nothing. In both cases the person must have signed in on the cashier's device before
 * the push.
 */
import { expect, test } from 'vitest';
import { cashier, cloud, manager, messages, rep } from '#tests/adum.ts';
import { DEMO_OUTLETS } from '#tests/cloud.ts';
import { ofSale, sale } from '../../testing/operations.ts';

const PASSCODE = '135790';

/** Anybody can open an account, and join by the code that stands in the shop. Nobody has given this one a job. */
async function namesakeOfRep(): Promise<string> {
  const phone = '+233200000199';
  await cloud.succeed('POST', '/auth/send-otp', { phone });
  const { verificationToken } = await cloud.succeed('POST', '/auth/verify-otp', {
    phone,
    code: await cloud.lastCode(phone),
  });
  const account = { phone, username: 'yaw2', password: 'long enough', otp_verification_token: verificationToken };
  const { token, user } = await cloud.succeed('POST', '/auth/register', account);
  const own = { Authorization: `Bearer ${token}` };
  const profile = { firstName: 'Yaw', passcode: PASSCODE, accountKind: 'personal' };
  await cloud.succeed('POST', '/auth/complete-onboarding', profile, own);
  await cloud.succeed('PATCH', '/auth/profile', { last_name: 'Darko' }, own);
  await cloud.succeed('POST', '/stores/join', { storeCode: DEMO_OUTLETS.adum.code, passcode: PASSCODE }, own);
  const login = { phone, passcode: PASSCODE, storeId: cashier.storeId };
  // Signs in on the cashier's own device, so that this account differs from the rep by having no
  // job, and not by never having been on that till.
  await cloud.succeed('POST', '/auth/login-passcode', login, { 'X-Device-Id': cashier.deviceId });
  return user.id;
}

test.each([
  ['a colleague who has sold there without a network, and reads of it', 'Yaw Darko, says Akosua Mensah', 1],
  ['an account without a job, whose name is made up', 'Akosua Mensah', 0],
])('a cheap sale is said to be that of %s', async (whose, seller, told) => {
  const isColleagues = whose.startsWith('a colleague');
  if (isColleagues) await cloud.signIn('yaw', 'adum', cashier.deviceId);
  const cashier_id = isColleagues ? rep.userId : await namesakeOfRep();
  const cheap = sale('cheap', 20, { total_cents: 2000, cashier_id, metadata: { cashier_id } });
  // The line has to agree with the total: 20 at 100 cents make the 2000 of the sale.
  Object.assign(cheap.payload.items[0] ?? {}, { unit_price_cents: 100, subtotal_cents: 2000 });
  await cashier.push(cheap, ofSale('cheap', -20));

  const days = 'from=2020-01-01&to=2099-01-01';
  const { data } = await manager.succeed('GET', `/stores/${manager.storeId}/agreed-prices/report?${days}`);
  const line = data.rows.find(({ sale_id }: { sale_id: string }) => sale_id === 'cheap');
  expect([line.cashier_name, (await messages(rep)).filter(({ type }) => type === 'named_sales').length]).toEqual([
    seller,
    told,
  ]);
});
