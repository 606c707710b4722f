/*
 * Sends the sign-in, session, one-time code and sign-up calls to a test cloud and checks their
 * statuses and replies. Most cases turn on who is asking: the address of a request, the device id
 * in its `X-Device-Id` header and the secret in its body decide whose wrong tries are counted
 * together. Waits and expiries are reached with `cloud.advanceClock`, so the order of clock steps
 * and calls within a test matters. `cloud.lastCode` stands in for reading the text message.
 */
import { describe, expect, test } from 'vitest';
import { sha256Hex } from '#lib/ids.ts';
import { DAY_MS, MINUTE_MS } from '#lib/time.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, demoMemberId, demoUnitId, useTestCloud } from '#tests/cloud.ts';
import { cloudCalls } from '#tests/cloud-calls.ts';
import { backUp } from '../testing/backup.ts';

/**
 * Tests here change the passcode of a demo person and use up tries, and later ones sign in with
 * the demo passcode again, so they count on starting from fresh demo data.
 */
const cloud = useTestCloud();
const { abena, akosua, esi } = DEMO_PEOPLE;
const { adum } = DEMO_OUTLETS;

const post = (path: string, body: object) => cloud.call('POST', path, body);
/**
 * All optional, so that a case can leave one out: the unknown phone is sent without a passcode and
 * must still get 401.
 */
type Credentials = Partial<Record<'phone' | 'passcode' | 'storeId', string>>;
const login = ({ phone, passcode, storeId }: Credentials) => post('/auth/login-passcode', { phone, passcode, storeId });
/**
 * A probe for whether a session lives: 200 while its token is good, 401 once the token has expired
 * or the session was ended.
 */
const profileStatus = async (token: string) =>
  (await cloud.call('GET', '/auth/profile', undefined, { Authorization: `Bearer ${token}` })).status;

// Esi appears twice to show that suspension belongs to a membership and not to the account:
// without `storeId` she gets a session bound to no outlet, and by naming the outlet she gets 403.
test.each([
  {
    who: 'a cashier, by her national number',
    sent: { ...akosua, phone: '024 481 2703' },
    status: 200,
    body: { store: { id: adum.id } },
  },
  {
    who: 'the owner of two outlets',
    sent: abena,
    status: 409,
    body: { choices: [{ role: 'owner' }, { role: 'owner' }] },
  },
  { who: 'a member who is suspended everywhere', sent: esi, status: 200, body: { store: null, membershipId: null } },
  {
    who: 'a suspended member at their outlet',
    sent: { ...esi, storeId: adum.id },
    status: 403,
    body: { reason: 'suspended' },
  },
  {
    who: 'a cashier at another outlet',
    sent: { ...akosua, storeId: DEMO_OUTLETS.tafo.id },
    status: 403,
    body: { reason: 'not_member' },
  },
  { who: 'a wrong passcode', sent: { ...akosua, passcode: '000000' }, status: 401, body: {} },
  { who: 'an unknown phone', sent: { phone: '+233200000000' }, status: 401, body: {} },
])('sign-in of $who', async ({ sent, status, body }) => {
  // `toMatchObject` allows further fields, so `body: {}` checks the status alone, but an array
  // must have the same length: the owner has to be offered exactly two choices.
  expect(await login(sent)).toMatchObject({ status, body });
});

test('the tenth wrong try locks both ways in for a while, but only for whoever made them', async () => {
  const till = await cloud.signIn();
  const statuses = [];
  for (let tries = 0; tries < 10; tries += 1) statuses.push((await login({ ...akosua, passcode: '000000' })).status);
  // The tenth wrong try is itself answered with 429, because `judge` adds it to the list before it
  // compares the length with ten.
  expect(statuses).toEqual([...Array(9).fill(401), 429]);

  // Signs in by member id instead of phone, yet meets the same lock: tries are counted per user
  // and address, whichever call they came through.
  const byName = () =>
    post('/auth/store/store-login', { member_id: demoMemberId('akosua'), passcode: akosua.passcode });
  // The wait lasts until the oldest try leaves the 15-minute window, at most 900 seconds, so a
  // value above 800 shows that nearly all of it is still ahead.
  expect(Number((await byName()).headers.get('Retry-After'))).toBeGreaterThan(800);
  // Another address makes another key for the tries. The till gets through for a different reason:
  // she has signed in on it, so it has a count of its own.
  const elsewhere = cloudCalls(cloud.apiUrl, (request) => cloud.fetch(request, '10.0.0.9'));
  const { phone, passcode } = akosua;
  for (const device of [elsewhere, till])
    expect((await device.call('POST', '/auth/login', { phone, passcode })).status).toBe(200);
  // A try counts only while it is younger than 15 minutes, so after exactly that long the list is
  // empty again.
  await cloud.advanceClock(15 * MINUTE_MS);
  expect((await byName()).status).toBe(200);
});

test('who guesses outlet codes gets no staff list for a while, also not between right ones', async () => {
  const look = async (code: string, headers = {}) =>
    (await cloud.call('GET', `/auth/store/${code}/members`, undefined, headers)).status;
  const statuses = [];
  for (let code = 0; code < 10; code += 1) {
    statuses.push(await look(`233-90${code}-GH`));
    // A right code halfway must not clear the count. Five wrong ones come before it and four after
    // it get 404, which makes nine, and the last is the tenth and gets 429.
    if (code === 4) statuses.push(await look(adum.code));
  }
  expect(statuses).toEqual([...Array(5).fill(404), 200, ...Array(4).fill(404), 429]);
  expect(await look(adum.code)).toBe(429);
  // A device that the outlet already knows is let through before any tries are looked at, so staff
  // at a real till are not locked out by guesses from their address.
  expect(await look(adum.code, { 'X-Device-Id': (await cloud.signIn()).deviceId })).toBe(200);
});

describe('sessions', () => {
  test('a refresh token is replaced at each use, and the old one repeats the answer for a minute', async () => {
    const { token, refresh_token } = (await login(akosua)).body;
    // One minute past a day, the access token has run out while the refresh token still works.
    await cloud.advanceClock(DAY_MS + MINUTE_MS);
    expect(await profileStatus(token)).toBe(401);

    const renewed = (await post('/auth/refresh', { refresh_token })).body;
    expect(await profileStatus(renewed.token)).toBe(200);
    await cloud.advanceClock(MINUTE_MS / 2);
    // Half a minute after its first use the old token gives the very same pair, which serves a
    // client that lost the answer. A minute later, 90 seconds after that use, it is refused.
    expect((await post('/auth/refresh', { refresh_token })).body).toEqual(renewed);
    await cloud.advanceClock(MINUTE_MS);
    expect((await post('/auth/refresh', { refresh_token })).status).toBe(401);
    // A refresh token is no bearer token, even while it is good for a refresh.
    expect(await profileStatus(renewed.refresh_token)).toBe(401);
  });

  test("logout ends the session of the token in its body, not the caller's", async () => {
    const [leaving, staying] = [await cloud.signIn(), await cloud.signIn('kwabena')];
    // The caller's bearer and the token in the body belong to different sessions on purpose; with
    // one session for both, the test could not tell which of them was ended.
    await staying.succeed('POST', '/auth/logout', { refresh_token: leaving.login.refresh_token });
    expect([await profileStatus(leaving.token), await profileStatus(staying.token)]).toEqual([401, 200]);
  });

  test('whoever works on a device next ends the one that was left there without a network, and no other', async () => {
    // `left` and `next` share a device id, while `phone` is the same person as `left` on another
    // device. Only the first of these may end, so neither the person nor the outlet can be what
    // decides.
    const [left, phone] = [await cloud.signIn('kwabena', 'adum', 'S1_WEB_FRONT'), await cloud.signIn('kwabena')];
    const next = await cloud.signIn('akosua', 'adum', 'S1_WEB_FRONT');
    const states = () =>
      Promise.all(
        [left, phone, next].map(async (till) => (await till.call('POST', '/sync/schema-handshake', {})).status),
      );
    // Its last request may have been held up on the line.
    expect(await states()).toEqual([200, 200, 200]);
    // Signing in did not end the session left behind, as the first round shows. That round held a
    // request from `next`, and after it the left session is refused.
    expect(await states()).toEqual([401, 200, 200]);
  });
});

test('a changed passcode reaches devices in the form they check offline; a wrong current one is no lost session', async () => {
  const till = await cloud.signIn();
  const change = (currentPasscode: string) =>
    till.call('PATCH', '/auth/change-passcode', { currentPasscode, newPasscode: '135790' });
  // The order matters: the third call repeats the second, as a client does that got no answer. Its
  // current passcode is outdated by then, but the new one is already in place, so it succeeds.
  const inTurn = [await change('000000'), await change(akosua.passcode), await change(akosua.passcode)];
  expect(inTurn.map(({ status }) => status)).toEqual([400, 200, 200]);

  const passcodeOf = (members: any[], id: string) => members.find(({ user_id }) => user_id === id).passcode;
  const { members } = await till.snapshot();
  const passcode = passcodeOf(members, akosua.id);
  // The salt comes from the same snapshot, so this is the sum a till does offline: hash the salt,
  // a colon and the typed digits, and compare.
  expect(passcode).toMatchObject({ passcode_hash: sha256Hex(`${passcode.passcode_salt}:135790`), version: 3 });
  // Esi is suspended at this outlet, so her passcode is not handed to its devices.
  expect(passcodeOf(members, esi.id)).toBeNull();
});

test('a stranger who guesses at the code of a phone, or asks for another, keeps nobody from using theirs', async () => {
  const phone = '+233201234567';
  // Both callers share one address by default, so only the device id tells them apart.
  const from = (deviceId: string, address = '10.0.0.1') => {
    const { call } = cloudCalls(cloud.apiUrl, (request) => cloud.fetch(request, address));
    return (path: string, body = {}) => call('POST', path, { phone, ...body }, { 'X-Device-Id': deviceId });
  };
  const [newcomer, stranger] = [from('NEW_WEB'), from('STRANGE_WEB')];
  await newcomer('/auth/send-otp');
  const code = await cloud.lastCode(phone);
  // Codes are random, so a fixed wrong one could happen to be right; this picks one that differs.
  const wrong = { code: code === '000000' ? '000001' : '000000' };
  const statuses = [];
  for (let tries = 0; tries < 10; tries += 1) statuses.push((await stranger('/auth/verify-otp', wrong)).status);
  expect(statuses).toEqual([...Array(9).fill(400), 429]);
  expect((await stranger('/auth/verify-otp', { code })).status).toBe(429);

  await cloud.advanceClock(MINUTE_MS);
  expect((await stranger('/auth/send-otp')).status).toBe(200);
  // The newcomer's device asked for the code and so has its own tries. The stranger's request
  // added a second code without replacing the first, which is one minute old and lives for five.
  expect((await newcomer('/auth/verify-otp', { code })).status).toBe(200);
});

test('strangers share ten guesses at a reset code and wait longer for each next one; a device of hers has its own', async () => {
  const { phone, passcode } = akosua;
  const from = (deviceId: string, address: string) => {
    const { call } = cloudCalls(cloud.apiUrl, (request) => cloud.fetch(request, address));
    return async (path: string, body = {}) =>
      (await call('POST', `/auth/${path}`, { phone, ...body }, { 'X-Device-Id': deviceId })).status;
  };
  const own = from('HERS_WEB', '10.0.0.1');
  const hers = { device_secret: 'kept by her phone' };
  // Signing in with the secret is what later proves this device to be hers; its id alone does not.
  expect(await own('login-passcode', { passcode, ...hers })).toBe(200);

  // Each number gives a new device and a new address, so a count kept by either would never reach
  // ten here.
  const newDevice = (nth: number) => from(`NEW${nth}_WEB`, `10.0.1.${nth}`);
  expect(await newDevice(0)('request-passcode-reset')).toBe(200);
  const code = await cloud.lastCode(phone);
  const wrong = { code: code === '000000' ? '000001' : '000000' };
  const statuses = [];
  for (let nth = 0; nth < 10; nth += 1) statuses.push(await newDevice(nth)('verify-passcode-reset', wrong));
  expect(statuses).toEqual([...Array(9).fill(400), 429]);
  // The guesses were counted on the code itself, so even the right digits no longer open it from a
  // device that is new to her.
  expect(await newDevice(11)('verify-passcode-reset', { code })).toBe(429);

  const waits = [];
  // The wait doubles with each request: after 1 minute the next is 2, then 4, then 8, which allows
  // requests at minutes 1, 3, 7 and 15.
  for (let minutes = 0; waits.length < 4; minutes += 1) {
    await cloud.advanceClock(MINUTE_MS);
    if ((await newDevice(minutes)('request-passcode-reset')) === 200) waits.push(minutes + 1);
  }
  expect(waits).toEqual([1, 3, 7, 15]);

  // Whoever knows the id of her phone has none of its codes.
  expect(await own('request-passcode-reset')).toBe(429);
  expect(await own('request-passcode-reset', hers)).toBe(200);
  const ownCode = { code: await cloud.lastCode(phone) };
  expect(await newDevice(12)('verify-passcode-reset', ownCode)).toBe(400);
  expect(await own('verify-passcode-reset', { ...ownCode, ...hers })).toBe(200);
  // Sign-up codes are kept apart from reset codes, so no reset wait applies here, and the code
  // sent does not open a reset.
  expect(await own('send-otp')).toBe(200);
  expect(await newDevice(13)('verify-passcode-reset', { code: await cloud.lastCode(phone) })).toBe(400);
});

test('a reset takes the code of that phone, works once and ends the sessions', async () => {
  const { token } = await cloud.signIn();
  const { phone } = akosua;
  await post('/auth/request-passcode-reset', { phone });
  const { verification_token } = (
    await post('/auth/verify-passcode-reset', { phone, code: await cloud.lastCode(phone) })
  ).body;
  const reset = async (phone: string) =>
    (await post('/auth/reset-passcode', { phone, verification_token, new_passcode: '112233' })).status;

  // The refused attempt with another phone must come first: it shows that it does not use up the
  // token, which then works once.
  expect([await reset(abena.phone), await reset(phone), await reset(phone)]).toEqual([400, 200, 400]);
  expect([await profileStatus(token), (await login({ phone, passcode: '112233' })).status]).toEqual([401, 200]);
});

test('whoever gets no answer to a code or a new passcode tries again on the same device, and nobody else does', async () => {
  const { phone } = akosua;
  const from = (deviceId: string) => (path: string, body: object) =>
    cloud.call('POST', path, { phone, ...body }, { 'X-Device-Id': deviceId });
  const [own, other] = [from('OWN_WEB'), from('OTHER_WEB')];
  await own('/auth/request-passcode-reset', {});
  const code = await cloud.lastCode(phone);
  const verify = async (call: typeof own) => (await call('/auth/verify-passcode-reset', { code })).status;
  // A used code remembers the device that used it, and goes on answering that device but no other.
  expect([await verify(own), await verify(own), await verify(other)]).toEqual([200, 200, 400]);

  const { verification_token } = (await own('/auth/verify-passcode-reset', { code })).body;
  const reset = async (call: typeof own, new_passcode: string) =>
    (await call('/auth/reset-passcode', { verification_token, new_passcode })).status;
  // Only an exact repeat counts as a retry: the same device with another passcode is refused, and
  // so is another device with the same one.
  expect([
    await reset(own, '112233'),
    await reset(own, '112233'),
    await reset(own, '445566'),
    await reset(other, '112233'),
  ]).toEqual([200, 200, 400, 400]);
  expect((await login({ phone, passcode: '112233' })).status).toBe(200);
});

test('a newcomer signs up, opens an outlet and downloads it, and sees nothing of another business', async () => {
  const phone = '+233201234567';
  const account = { phone, username: 'abena', password: 'a long secret' };
  expect((await post('/auth/register', account)).status).toBe(403);
  await post('/auth/send-otp', { phone });
  expect((await post('/auth/send-otp', { phone })).status).toBe(429);
  const { verificationToken } = (await post('/auth/verify-otp', { phone, code: await cloud.lastCode(phone) })).body;
  const { token, user } = (await post('/auth/register', { ...account, otp_verification_token: verificationToken }))
    .body;
  expect(user.username).toBe('abena2');

  // `Authorization` comes last so that it replaces the bearer of the demo till, whose other
  // headers are kept.
  const headers = { ...(await cloud.signIn()).headers, Authorization: `Bearer ${token}` };
  const call = (method: string, path: string, body?: object) => cloud.call(method, path, body, headers);
  await call('POST', '/auth/complete-onboarding', { firstName: 'Ama', passcode: '121212', accountKind: 'business' });
  const changed = (currentPassword: string) =>
    call('PATCH', '/auth/change-password', { currentPassword, newPassword: 'another secret' });
  expect([(await changed('a guess')).status, (await changed(account.password)).status]).toEqual([400, 200]);
  const { store } = (
    await call('POST', '/stores/add-for-current-user', {
      storeName: 'Ama Stores',
      storePhone: '0201234567',
      taxRate: 20,
      target: 'b2c',
    })
  ).body;

  // The rate is sent as a percentage and stored as a fraction, 20 becoming 0.2, and the single
  // `target` comes back as a list.
  expect((await call('GET', `/stores/${store.id}/bootstrap`)).body).toMatchObject({
    store: { tax_rate: 0.2, target: ['b2c'], currency_code: 'GHS' },
    merchant: { name: 'Ama Stores' },
    members: [{ role: 'owner' }],
    inventory_locations: [{}, {}],
    products: [],
    customer_profiles: [],
  });
  expect((await call('GET', `/stores/${adum.id}/bootstrap`)).body.reason).toBe('not_member');
  // A label of another outlet: the new owner may write products in her own catalogue, but not
  // point them at rows of somebody else.
  const [label] = await cloud.rows('product_categories', { store_id: adum.id });
  const labelled = { name: 'Kenkey', price_cents: 500, shelf_label_id: label.id };
  const products = `/merchants/${store.merchant_id}/catalogs/${store.catalog_id}/products`;
  expect((await call('POST', products, labelled)).body.errors).toHaveProperty('shelf_label_id');
  const there = { ...headers, 'X-Store-Id': store.id };
  const rename = cloud.call('PATCH', `/global-units/${demoUnitId('Bag')}`, { name: 'Handful' }, there);
  expect((await rename).status).toBe(409);
  expect((await login({ phone, passcode: '121212' })).body.store.id).toBe(store.id);
});

test('a session goes on after the cloud was set back to a backup that knows an earlier token', async () => {
  const { refresh_token } = (await login(akosua)).body;
  // The backup is taken between sign-in and refresh, so after `setBack` the cloud knows only the
  // first refresh token, while the client holds the second. That newer token must still be
  // accepted.
  const setBack = backUp(cloud.cloud);
  const renewed = (await post('/auth/refresh', { refresh_token })).body;
  setBack();
  const again = await post('/auth/refresh', { refresh_token: renewed.refresh_token });
  expect(await profileStatus(again.body.token)).toBe(200);
});
