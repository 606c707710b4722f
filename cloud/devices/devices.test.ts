/*
 * Tries the rules for devices from outside, by calls to a test cloud with its demo people, mostly
 * at the Adum outlet. Most tests sign in two or three devices, let one change the standing of
 * another, and then look at what the other is still answered. `denials` sums up four typical calls
 * in one list, and `block` sets a status. The later tests on backups and notices use `signInWith`
 * instead, where several people or gadgets bear one till's id and only the secret tells them
 * apart.
 */
import { expect, test } from 'vitest';
import { DAY_MS } from '#lib/time.ts';
import {
  DEMO_BUSINESS,
  DEMO_OUTLETS,
  DEMO_PEOPLE,
  type DemoPersonKey,
  type TestTill,
  useTestCloud,
} from '#tests/cloud.ts';
import { cloudCalls } from '#tests/cloud-calls.ts';
import { ROUTES } from '../routes.ts';
import { RICE, sale } from '../testing/operations.ts';

const cloud = useTestCloud();
const outlet = `/stores/${DEMO_OUTLETS.adum.id}`;

/** One's own account, and lists that are the same for everybody. */
const OF_NO_BUSINESS =
  /^\w+ \/(auth|platform-catalog|media\/imagekit|open-markets|payments\/config|returns|global-units|settings\/store-codes|users)\b/;

/**
 * Sends no usable id in the header, so a refusal has to come from what the session remembers.
 */
const NAMELESS = { 'X-Device-Id': '' };

/**
 * Asks for the bootstrap, a pull, a push and the staff list. Equal answers fall together, so
 * `['admitted']` means that all four were let in, and two entries mean that the calls disagree.
 */
async function denials(till: TestTill, headers = {}) {
  const { operations } = till.pushBody([sale('s')]);
  const answers = [
    await till.call('GET', `${outlet}/bootstrap`, undefined, headers),
    await till.call('POST', '/sync/pull', { protocol: 'oplog' }, headers),
    await till.call('POST', '/sync/push', { operations }, headers),
    await till.call('GET', `${outlet}/staff`, undefined, headers),
  ];
  return [...new Set(answers.map(({ status, body }) => (status === 200 ? 'admitted' : `${status} ${body.reason}`)))];
}

/**
 * Uses `call` and not `succeed`, so that tests can read a refusal too. With "active" as the status
 * it lifts the block.
 */
const block = (by: TestTill, deviceId: string, status = 'blocked') =>
  by.call('PATCH', `${outlet}/devices/${deviceId}`, { status, currentDeviceId: by.deviceId });

test('a blocked device gets nothing, whichever id it sends, whoever signs in', async () => {
  const manager = await cloud.signIn('kwabena');
  const till = await cloud.signIn('akosua', 'adum', 'A1_WEB_FRONT');
  // A manager's own device must be refused, or they could shut themselves out.
  expect((await block(manager, manager.deviceId)).body.reason).toBe('cannot_block_current_device');
  await block(manager, 'A1_WEB_FRONT');

  // The same session with its own header, an empty one and a foreign id: three times the same
  // refusal, so changing the header does not help.
  expect([
    await denials(till),
    await denials(till, NAMELESS),
    await denials(till, { 'X-Device-Id': 'B2_WEB' }),
  ]).toEqual(Array(3).fill(['403 device_blocked']));
  // Another person and another label, but the same first two parts of the id, hence the same
  // device.
  const renamed = await cloud.signIn('abena', 'adum', 'A1_WEB_BACK');
  expect(await denials(renamed)).toEqual(['403 device_blocked']);
  // The call to unblock is itself refused when it comes from the blocked device, whoever is signed
  // in there.
  expect((await block(renamed, 'A1_WEB_FRONT', 'active')).body.reason).toBe('device_blocked');
  // Named here without its label, and still found. Removing the record would lift the block, hence
  // 409.
  expect((await manager.call('DELETE', `${outlet}/devices/A1_WEB`)).status).toBe(409);
  // Every `denials` above also tried to push this sale; none of them may have left it behind.
  expect(await cloud.row('sales', 's')).toBeUndefined();
});

test('a till whose version names itself only when it syncs works on, and is known from then on', async () => {
  const { phone, passcode } = DEMO_PEOPLE.akosua;
  // The login is a bare call without a device id, unlike `cloud.signIn`, so its session starts
  // with no device.
  const [owner, login] = [
    await cloud.signIn('abena'),
    await cloud.succeed('POST', '/auth/login-passcode', { phone, passcode }),
  ];
  const headers = {
    Authorization: `Bearer ${login.token}`,
    'X-Store-Id': DEMO_OUTLETS.adum.id,
    'X-Max-Store-Protocol-Version': '1',
  };
  const staff = () => cloud.call('GET', `${outlet}/staff`, undefined, headers);
  expect((await staff()).status).toBe(200);
  // The id stands in the body of the pull alone. The headers never carry it, so the refusal at the
  // end shows that the session has kept it.
  await cloud.call('POST', '/sync/pull', { protocol: 'oplog', device_id: 'OLD_WEB' }, headers);
  await block(owner, 'OLD_WEB');
  expect((await staff()).body.reason).toBe('device_blocked');
});

test("no call gives a blocked owner's device more than the account itself", async () => {
  const [manager, stolen] = [await cloud.signIn('kwabena'), await cloud.signIn('abena')];
  await block(manager, stolen.deviceId);
  // The block is set at Adum but the calls go to Tafo, so this also shows that a block holds at
  // the business's other outlet.
  const ids = {
    storeId: DEMO_OUTLETS.tafo.id,
    outletId: DEMO_OUTLETS.tafo.id,
    merchantId: DEMO_BUSINESS.id,
    productId: RICE,
  };
  const answered: Record<string, unknown> = {};
  for (const name of Object.keys(ROUTES).sort()) {
    // Leaves out routes marked `open`, and those that concern the account itself or lists common
    // to everybody.
    if ('open' in ROUTES[name]! || OF_NO_BUSINESS.test(name)) continue;
    const [method = '', path = ''] = name.split(' ');
    // Fills in the path: `/stores/:storeId/devices/:deviceId` gets the id of Tafo and then "x", as
    // does every parameter without an entry in `ids`. A pattern in braces after the name is
    // dropped with it.
    const filled = path.replace(/:(\w+)(\{.*?\})?/g, (_, id: keyof typeof ids) => ids[id] ?? 'x');
    // Bodies are empty, and only a 200 is collected; it does not matter here how the other calls
    // are refused.
    const { status, body } = await stolen.call(method, filled, method === 'GET' ? undefined : {});
    if (status === 200) answered[name] = body;
  }
  // The full list of what may still answer. A new route that lets a blocked device in turns up
  // here as an extra key and fails the test.
  expect(answered).toEqual({
    'GET /merchants/mine': [],
    'GET /settings/stores': [],
    'GET /stores/:storeId/devices/:deviceId/status': expect.objectContaining({ status: 'blocked' }),
    'GET /stores/:storeId/staff/me/status': expect.objectContaining({ status: 'active' }),
  });
});

test('a new passcode ends all other sessions; that of a blocked device still hears why, 40 days later', async () => {
  const [owner, office, stolen] = [
    await cloud.signIn('abena'),
    await cloud.signIn('abena'),
    await cloud.signIn('abena'),
  ];
  // Blocked before the passcode changes, because the test is about how that change treats a
  // session whose device is blocked already.
  await block(owner, stolen.deviceId);
  const passcodes = { currentPasscode: DEMO_PEOPLE.abena.passcode, newPasscode: '135790' };
  await owner.succeed('PATCH', '/auth/change-passcode', passcodes);

  const profile = async (till: TestTill) => (await till.call('GET', '/auth/profile')).status;
  // The session that changed the passcode goes on, the other one is ended with 401, and the
  // blocked one gets 403, which tells it apart from a session that has merely ended.
  expect([await profile(owner), await profile(office), await profile(stolen)]).toEqual([200, 401, 403]);
  await cloud.advanceClock(40 * DAY_MS);
  const refresh = ({ login: { refresh_token } }: TestTill) => cloud.call('POST', '/auth/refresh', { refresh_token });
  // The reason must outlast the wait as well: the blocked device still reads `device_blocked`
  // where the other gets a plain 401.
  expect([(await refresh(office)).status, (await refresh(stolen)).body.reason]).toEqual([401, 'device_blocked']);
});

test('a till is listed by the name it was given last, then by its system, whichever contact told of them', async () => {
  const till = await cloud.signIn('akosua', 'adum', 'T1_WEB');
  const metadata = { modelName: 'Mozilla/5.0 (X11; Linux x86_64)' };
  // The sign-in named `T1_WEB`, this push adds the label. The user agent names none of the known
  // browsers, so `systemOf` falls back to "Browser" and finds "Linux": "Browser on Linux".
  await till.succeed('POST', '/sync/push', { device: { id: 'T1_WEB_FRONT1', metadata }, operations: [] });
  const { devices } = await till.succeed('GET', `${outlet}/devices`);
  // The list must have exactly one entry, so the longer id has not made a second device.
  expect(devices).toMatchObject([{ deviceId: 'T1_WEB_FRONT1', hardwareLabel: 'FRONT1 · Browser on Linux' }]);
  const named = { deviceName: 'Front desk' };
  const manager = await cloud.signIn('kwabena');
  // A name given by a manager goes before the label, so "Front desk" takes the place of "FRONT1".
  expect(await manager.succeed('PUT', `${outlet}/devices/T1_WEB`, named)).toMatchObject({
    ...named,
    hardwareLabel: 'Front desk · Browser on Linux',
  });
});

test('under a strict policy a new device is listed and waits for approval', async () => {
  const owner = await cloud.signIn('abena');
  await owner.succeed('PATCH', `${outlet}/devices/policy`, { mode: 'strict' });
  const till = await cloud.signIn();
  // The owner's device was there before the policy became strict and works on; the new one waits.
  expect([await denials(till), await denials(owner)]).toEqual([['403 device_pending'], ['admitted']]);
  // Succeeds while the device is still pending, which is what `atDoor` is for.
  await till.succeed('POST', `${outlet}/devices/register`, { deviceId: till.deviceId, label: 'NEW1' });

  await owner.succeed('PATCH', `${outlet}/devices/${till.deviceId}`, { status: 'active' });
  expect(await denials(till)).toEqual(['admitted']);
  // This device is new as well, yet nobody has to approve it for the owner, whereas the till above
  // had to wait.
  expect(await denials(await cloud.signIn('abena', 'adum', 'B2_WEB_NEW'))).toEqual(['admitted']);
});

test.each([
  ['tafo', '403 device_allowlist'],
  ['adum', 'admitted'],
] as const)('a device that is kept to %s is answered at Adum with "%s"', async (kept, answer) => {
  const [owner, till] = [await cloud.signIn('abena'), await cloud.signIn('akosua', 'adum', 'C3_WEB_FRONT')];
  const allowed_store_ids = [DEMO_OUTLETS[kept].id];
  // Sends the outlets without a status, so the device stays active and the list alone decides the
  // answer.
  await owner.succeed('PATCH', `${outlet}/devices/${till.deviceId}`, { allowed_store_ids });
  expect(await denials(till)).toEqual([answer]);
});

test("a code hands a lost device's place and backup to a new one, once", async () => {
  const [manager, lost, fresh] = [await cloud.signIn('kwabena'), await cloud.signIn(), await cloud.signIn()];
  const backup = `${outlet}/devices/${lost.deviceId}/pending-upload-backup`;
  await lost.pull();
  await lost.succeed('PUT', backup, { pack: { queue: [{ id: 'q' }] } });
  const { code } = await manager.succeed('POST', `${outlet}/devices/${lost.deviceId}/generate-code`, {});
  // A function, since the same code is tried twice.
  const reclaim = () => fresh.call('POST', `${outlet}/devices/reclaim`, { code, deviceId: fresh.deviceId });

  expect((await reclaim()).body.identity.deviceId).toBe(lost.deviceId);
  // The first use cleared the stored signature, so the same code now finds no device.
  expect((await reclaim()).status).toBe(400);
  // The address still names the lost device. The new one may read it because `reclaim` moved both
  // its session and its proof to that place.
  expect(await fresh.succeed('GET', backup)).toEqual({ pack: { queue: [{ id: 'q' }] } });
});

/**
 * Shared by the till and by the phone that poses as it, so the id alone cannot tell them apart.
 */
const TILL = 'ab12cd34_WEB_TILL';

/** Tills send a secret of their own with each sign-in. Their id is on their screen. */
async function signInWith(person: DemoPersonKey, device_secret?: string) {
  const { succeed, till } = cloudCalls(cloud.apiUrl, cloud.fetch);
  const { id: storeId } = DEMO_OUTLETS.adum;
  const { phone, passcode } = DEMO_PEOPLE[person];
  const login = { phone, passcode, storeId, device_secret };
  return till(await succeed('POST', '/auth/login-passcode', login, { 'X-Device-Id': TILL }), storeId, TILL);
}

/** What a backup holds goes up from the till, in the names of those who work there. */
test.each([
  ['a colleague on the same till', 'of the till', true],
  ['somebody whose phone says that it is the till', 'of a phone', false],
])('a till gets back the backup of %s', async (_, secret, isBack) => {
  // Signs in first, so that the till's own secret is known before the second person comes with the
  // same or another one.
  const owner = await signInWith('abena', 'of the till');
  const cashier = await signInWith('akosua', secret);
  const backup = `${outlet}/devices/${TILL}/pending-upload-backup`;
  await cashier.succeed('PUT', backup, { pack: { queue: [{ id: 'q' }] } });
  // 404 and not 403: the id is right in both cases, but the phone's backup lies under a key of its
  // own where the owner does not find it.
  expect((await owner.call('GET', backup)).status).toBe(isBack ? 200 : 404);
});

test('of what a till has lost, its backup brings only what its uploads say of records that are not here', async () => {
  const till = await cloud.signIn();
  // These two are on the server already, so the backup has nothing to add to them.
  await till.push(sale('known', 5), sale('12345', 5));
  const { payload, ...operation } = sale('new', 1);
  // Built as a till keeps it in its queue, with the payload as JSON text.
  const queue = [{ ...operation, id: 'q', entity_id: 'new', payload: JSON.stringify(payload) }];
  // Four rows with a false total and outcome: two are known to the server, one of them with a
  // number for its id, one has an upload in the queue, and one has none.
  const rows = ['known', 12345, 'new', 'of nobody'].map((id) => ({ id, synced: 0, total_cents: 1, outcome: 'voided' }));
  const backup = `${outlet}/devices/${till.deviceId}/pending-upload-backup`;
  await till.succeed('PUT', backup, { pack: { queue, related: { transactions: rows } } });
  const { pack } = await till.succeed('GET', backup);
  // Only "new" comes back, and with the figures of its upload instead of the false ones in the
  // row. "of nobody" is dropped, as no upload vouches for it.
  expect(pack.related.transactions).toEqual([{ ...payload.transaction, id: 'new', synced: 0 }]);
});

// The last column is the number of notices expected. The secret "anew" comes twice but is told
// once, since the second sign-in is no longer something else.
test.each([
  ['the till itself', ['of the till', 'of the till'], 0],
  ['a till that has lost its memory, once', ['anew', 'anew'], 1],
  ['a phone that names no secret', ['of the till', undefined], 1],
])('those who run the outlet read who signs in as a till on something else: %s', async (_, secrets, count) => {
  await signInWith('akosua');
  const owner = await signInWith('abena', 'of the till');
  for (const secret of secrets) {
    const till = await signInWith('akosua', secret);
    await till.succeed('POST', '/auth/context', { store_id: till.storeId });
  }
  // Read by the owner, whose sign-in above used the till's own secret and so gives no cause for a
  // notice.
  const { messages } = await owner.succeed('GET', `/messages/inbox?storeId=${owner.storeId}`);
  const told = messages.flatMap(({ body }: { body: string }) => body.match(/Akosua Mensah, as .*/g));
  expect(told).toEqual(Array(count).fill('Akosua Mensah, as TILL'));
});

test('only those who manage devices learn their ids, and nobody speaks for another device', async () => {
  const [owner, cashier] = [await cloud.signIn('abena', 'adum', 'O1_WEB_OFFICE'), await cloud.signIn()];
  // Gives the number of devices listed, and whether the owner's id occurs anywhere in the list,
  // the snapshot or the pull, so a leak by way of the sync is noticed too.
  const known = async (till: TestTill) => {
    const { devices } = await till.succeed('GET', `${outlet}/devices`);
    const answers = JSON.stringify([devices, await till.snapshot(), await till.pull()]);
    return [devices.length, answers.includes('O1_WEB')];
  };
  expect([await known(owner), await known(cashier)]).toEqual([
    [2, true],
    [1, false],
  ]);

  // Succeeds, but for the cashier's own device: `register` goes by the session's id when the body
  // names another.
  await cashier.succeed('POST', `${outlet}/devices/register`, { deviceId: 'O1_WEB_OFFICE', label: 'MINE' });
  const setAddress = (till: TestTill) =>
    till.call('PUT', `${outlet}/devices/O1_WEB_OFFICE/push-token`, { push_token: '{}' });
  // The same address from both: the cashier's session belongs to another device, the owner's to
  // this one.
  expect([(await setAddress(cashier)).status, (await setAddress(owner)).status]).toEqual([403, 200]);
  await owner.succeed('POST', `${outlet}/devices/register`, { deviceId: 'O1_WEB_HOME', label: 'HOME' });
  const { devices } = await owner.succeed('GET', `${outlet}/devices`);
  // Still two devices. The owner's has changed its label from OFFICE to HOME and kept its record,
  // and the cashier's attempt has neither renamed it nor added a third.
  expect(devices.map(({ deviceId }: any) => deviceId).sort()).toEqual([cashier.deviceId, 'O1_WEB_HOME'].sort());
});
