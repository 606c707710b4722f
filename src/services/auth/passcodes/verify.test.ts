/*
 * Runs offline passcode checks against a test database that is filled through the same seeding
 * functions that a sign-in uses. Before each test, one user gets a passcode and a cashier's job at
 * outlet s0; the tests then change jobs, rows or the clock and look at what the check gives. Most
 * of them read the result as one plain value: an outlet id, an error code or a waiting time.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { DAY_MS, MINUTE_MS, setClock } from '#lib/time.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { reinforceAllOfflineLoginPhones } from '../offered.ts';
import type { OfflinePasscodeQuery } from './match.ts';
import { seedOfflineMembershipsForUser, seedOfflinePasscodeAfterLogin } from './seed.ts';
import { verifyOfflinePasscode } from './verify.ts';

const db = useTestDatabase();
/**
 * The local form of the number that the account holds as +233244000001, so each successful check
 * also proves that the two forms meet.
 */
const RIGHT = { phone: '0244000001', passcode: '111111' };
const WRONG = { ...RIGHT, passcode: '999999' };
const ama = { id: 'ama', username: 'ama', phone: '+233244000001', role: 'owner' };

/**
 * Position decides the ids: two roles give outlets s0 and s1 with memberships m0 and m1. Each call
 * passes a whole list, so a shorter one closes the outlets it leaves out.
 */
const jobs = (...roles: string[]) =>
  seedOfflineMembershipsForUser(
    'ama',
    roles.map((role, n) => ({ id: `s${n}`, name: `Shop ${n}`, membershipId: `m${n}`, role })),
  );

/**
 * A lockout yields its remaining milliseconds, since retryAfterMs goes before the code; other
 * refusals yield their code.
 */
const outcome = (query: OfflinePasscodeQuery) =>
  verifyOfflinePasscode(query).then(
    (match) => match.store?.id ?? 'no outlet',
    (error) => error.retryAfterMs ?? error.code,
  );

beforeEach(async () => {
  resetDevice();
  // No outlet is passed, so this seeds only the user and the passcode; the membership comes from
  // the next call.
  await seedOfflinePasscodeAfterLogin({ user: ama, passcode: RIGHT.passcode });
  await jobs('cashier');
});
// A clock set by one test must not carry over into the next.
afterEach(() => setClock());

test.each([
  [['cashier'], {}, 's0'],
  [['cashier', 'cashier'], {}, 'ambiguous'],
  [['cashier', 'cashier'], { memberId: 'm1' }, 's1'],
  [['cashier', 'owner'], {}, 'no outlet'],
  [['cashier', 'owner'], { storeId: 's0', username: 'AMA' }, 's0'],
  [['cashier'], { storeId: 'elsewhere' }, 'not-found'],
])('jobs %o asked with %o give %s', async (roles, query, expected) => {
  await jobs(...roles);
  expect(await outcome({ ...RIGHT, ...query })).toBe(expected);
});

test.each([
  [`UPDATE store_members SET status = 'suspended'`, 'not-found'],
  ['UPDATE store_members SET is_active = 0', 'not-found'],
  ['UPDATE users SET is_active = 0', 'not-found'],
  [`UPDATE user_passcodes SET algorithm = 'md5'`, 'invalid'],
  [`UPDATE users SET phone = NULL`, 's0'],
  [`INSERT INTO store_members (id, store_id, user_id, role) VALUES ('member-s0-ama', 's0', 'ama', 'cashier')`, 's0'],
])('after %s the right passcode gives %s', async (sql, expected) => {
  // The changed algorithm makes even a fitting hash invalid, and a second membership row at the
  // same outlet does not make the answer ambiguous.
  await db.run(sql);
  expect(await outcome(RIGHT)).toBe(expected);
});

test("an unknown phone learns nothing about anybody's passcode", async () => {
  const refusal = (passcode: string) => verifyOfflinePasscode({ phone: '0200000000', passcode }).catch(String);
  expect(await refusal(RIGHT.passcode)).toBe(await refusal(WRONG.passcode));
});

test('every third wrong passcode locks for longer, until a day has passed or the right one comes', async () => {
  let now = Date.now();
  setClock(() => now);
  const threeWrong = async () => [await outcome(WRONG), await outcome(WRONG), await outcome(WRONG)];
  // The wait grows with each round of three and stays at 60 minutes from the fourth on.
  for (const minutes of [1, 5, 15, 60, 60]) {
    expect(await threeWrong()).toEqual(['invalid', 'invalid', minutes * MINUTE_MS]);
    now += minutes * MINUTE_MS - 1;
    // One millisecond is left, so even the right passcode is refused. Typing the number in its
    // other form does not get round the lock.
    expect(await outcome({ ...RIGHT, phone: ama.phone })).toBe(1);
    now += 1;
  }
  // After a quiet day the count starts afresh: the next lock is 1 minute, not 60.
  now += DAY_MS;
  expect(await threeWrong()).toContain(MINUTE_MS);
  // Sign-in is locked at this point, but approval has a lock of its own.
  expect(await outcome({ ...RIGHT, lockScope: 'approval' })).toBe('s0');
  now += MINUTE_MS;
  await outcome(RIGHT);
  expect(await threeWrong()).toContain(MINUTE_MS);
  // The clock jumps back while a lock is running, and that must not shut the user out for 1000
  // days.
  now -= 1000 * DAY_MS;
  expect(await outcome(RIGHT)).toBe('s0');
});

test("a sign-in leaves the job and the permissions of a known membership, whatever the account's role", async () => {
  await db.run(`UPDATE store_members SET permissions = '{"discount":true}'`);
  // No role is passed, so the row keeps cashier although the account's role is owner.
  await seedOfflinePasscodeAfterLogin({ user: ama, passcode: RIGHT.passcode, store: { id: 's0' }, membershipId: 'm0' });
  const { member, store } = await verifyOfflinePasscode(RIGHT);
  expect(member).toMatchObject({ role: 'cashier', permissions: { discount: true } });
  expect(store?.owner_id).toBeNull();
});

test('the real membership takes the place of the one that the device made up, and ends with nothing left', async () => {
  // Turns m0 into a row with a device-made id. If it survived the next seeding, it would still
  // open s0 after m0 is revoked.
  await db.run(`UPDATE store_members SET id = 'member-s0-ama'`);
  await jobs('cashier');
  await db.run(`UPDATE store_members SET status = 'revoked' WHERE id = 'm0'`);
  expect(await outcome(RIGHT)).toBe('not-found');
});

test('an outlet that has left the list no longer opens offline', async () => {
  await jobs('cashier', 'cashier');
  await jobs('cashier');
  expect(await outcome({ ...RIGHT, storeId: 's1' })).toBe('not-found');
});

test('only six digits are seeded, and the typed phone can be put back into the user', async () => {
  // Five digits end the seeding before anything is written, so the earlier passcode still works.
  await seedOfflinePasscodeAfterLogin({ user: ama, passcode: '12345' });
  expect(await outcome(RIGHT)).toBe('s0');
  await db.run(`UPDATE users SET phone = '1'`);
  await reinforceAllOfflineLoginPhones();
  expect(await db.first('SELECT phone FROM users')).toEqual({ phone: '233244000001' });
});
