import { describe, expect, test } from 'vitest';
import { DAY_MS, toIso } from '#lib/time.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, demoMemberId, type TestTill, useTestCloud } from '#tests/cloud.ts';
import { signToken } from '../../core/signing.ts';
import { operation, sale } from '../../testing/operations.ts';

const cloud = useTestCloud();
const SHARED_TILL = 'S1_WEB_FRONT';

const signIn = (person: 'akosua' | 'kwabena' | 'abena', deviceId = SHARED_TILL) =>
  cloud.signIn(person, 'adum', deviceId);

async function tokenOf(till: TestTill): Promise<string> {
  return (await till.snapshot()).outbox_author_token;
}

/** How a product fares that the manager made, `afterMs` from now, when the cashier sends it. */
async function sendAsManager(sender: TestTill, outbox_author_token: unknown, afterMs = 0): Promise<string> {
  const client_timestamp = toIso(Date.now() + afterMs);
  const [result] = await sender.push({
    ...operation('products', { name: 'Kenkey' }),
    outbox_author_token,
    client_timestamp,
  });
  return result.success ? 'taken' : result.code;
}

describe("a manager's row that a cashier sends", () => {
  test('is taken from their shared till, and from no other device or with a forged token', async () => {
    const token = await tokenOf(await signIn('kwabena'));
    const [here, elsewhere] = [await signIn('akosua'), await signIn('akosua', 'E2_WEB')];
    expect([
      await sendAsManager(here, token),
      await sendAsManager(here, `${token}x`),
      await sendAsManager(here, here.token),
      await sendAsManager(elsewhere, token),
    ]).toEqual(['taken', ...Array(3).fill('PERMISSION_DENIED')]);
  });

  test('is taken however late it comes, if it was made while the token held', async () => {
    const token = await tokenOf(await signIn('kwabena'));
    await cloud.advanceClock(200 * DAY_MS);
    const sender = await signIn('akosua');
    expect([await sendAsManager(sender, token, DAY_MS), await sendAsManager(sender, token, 199 * DAY_MS)]).toEqual([
      'taken',
      'PERMISSION_DENIED',
    ]);
  });

  test('is taken with a token of an earlier version, which names no device, for two months after the update', async () => {
    const updated = "UPDATE cloud_state SET value = ? WHERE id = 'author_tokens_name_devices'";
    cloud.cloud.db.run(updated, cloud.cloud.nowIso());
    const token = signToken(cloud.cloud, 'author', { sub: DEMO_PEOPLE.kwabena.id, store_id: DEMO_OUTLETS.adum.id });
    expect(await sendAsManager(await signIn('akosua'), token)).toBe('taken');
    await cloud.advanceClock(61 * DAY_MS);
    expect(await sendAsManager(await signIn('akosua'), token)).toBe('PERMISSION_DENIED');
  });

  const staff = `/stores/${DEMO_OUTLETS.adum.id}/staff/${demoMemberId('kwabena')}`;
  const passcodes = { currentPasscode: DEMO_PEOPLE.kwabena.passcode, newPasscode: '135790' };

  test.each([
    { end: 'a new passcode', by: 'kwabena', request: ['PATCH', '/auth/change-passcode', passcodes] },
    { end: 'his suspension', by: 'abena', request: ['POST', `${staff}/suspend`, {}] },
    { end: 'he got another job', by: 'abena', request: ['PATCH', `${staff}/role`, { role: 'storekeeper' }] },
    { end: 'his removal', by: 'abena', request: ['DELETE', staff] },
  ] as const)('is taken only if it was made before $end', async ({ by, request: [method, path, body] }) => {
    const token = await tokenOf(await signIn('kwabena'));
    await (await signIn(by, 'O4_WEB')).succeed(method, path, body);
    const sender = await signIn('akosua');
    expect([await sendAsManager(sender, token, -DAY_MS), await sendAsManager(sender, token, DAY_MS)]).toEqual([
      'taken',
      'PERMISSION_DENIED',
    ]);
  });
});

test('what somebody did in an earlier job is taken from their own till, and nothing that they do afterwards', async () => {
  const [cashier, owner] = [await signIn('akosua'), await signIn('abena', 'O4_WEB')];
  const outbox_author_token = await tokenOf(cashier);
  const made = { ...sale('made'), outbox_author_token, client_timestamp: toIso(Date.now()) };
  const job = `/stores/${DEMO_OUTLETS.adum.id}/staff/${demoMemberId('akosua')}/role`;
  await owner.succeed('PATCH', job, { role: 'storekeeper' });
  const late = { ...sale('late'), outbox_author_token, client_timestamp: toIso(Date.now() + DAY_MS) };
  expect(await cashier.push(made, late)).toMatchObject([{ success: true }, { code: 'PERMISSION_DENIED' }]);

  // A token of today proves nothing of yesterday.
  const backdated = { ...sale('backdated'), outbox_author_token: await tokenOf(cashier), client_timestamp: toIso(0) };
  expect(await cashier.push(backdated)).toMatchObject([{ code: 'PERMISSION_DENIED' }]);
});

test("a suspended cashier's sales go up with the next colleague, also those of after her suspension", async () => {
  const [cashier, owner] = [await signIn('akosua'), await signIn('abena', 'O4_WEB')];
  const outbox_author_token = await tokenOf(cashier);
  await owner.succeed('POST', `/stores/${DEMO_OUTLETS.adum.id}/staff/${demoMemberId('akosua')}/suspend`, {});
  const rows = [-DAY_MS, DAY_MS].map((ms) => ({
    ...sale(`at ${ms}`),
    outbox_author_token,
    client_timestamp: toIso(Date.now() + ms),
  }));
  expect(await (await signIn('kwabena')).push(...rows)).toMatchObject([{ success: true }, { success: true }]);
});
