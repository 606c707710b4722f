/*
 * Drives a test cloud through its HTTP calls to settle who may give, change, see or take away a
 * job, a passcode or an invitation. Tests sign in demo people, send requests in their sessions and
 * compare what comes back. `call` gives status and body, so that refusals can be checked, while
 * `succeed` gives the body of a step that has to work. Steps within a test build on each other: a
 * sign-in, a removal or a reset changes what later requests may do.
 */
import { expect, test } from 'vitest';
import { newSyncUuid, sha256Hex } from '#lib/ids.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, demoId, demoMemberId, type TestTill, useTestCloud } from '#tests/cloud.ts';
import { cloudCalls } from '#tests/cloud-calls.ts';
import { signInEverybody } from '#tests/people.ts';

const cloud = useTestCloud();
const { adum, tafo } = DEMO_OUTLETS;
const staff = `/stores/${adum.id}/staff`;
const member = (person: string) => `${staff}/${demoMemberId(person)}`;

test('a new job and its packs hold at once', async () => {
  // `signIn()` without a name signs in akosua. Her session is opened before her job changes, so
  // the rights read below show that she need not sign in again.
  const [manager, cashier] = [await cloud.signIn('kwabena'), await cloud.signIn()];
  await manager.succeed('PATCH', `${member('akosua')}/role`, {
    role: 'storekeeper',
    pack_ids: [demoId('role_packs', 'night-close')],
  });
  const { permissions } = await cashier.succeed('GET', `${staff}/me/permissions`);
  expect(permissions).toEqual(expect.arrayContaining(['warehouse:read', 'reports:export']));
  // The new job replaces the old one instead of adding to it, so a right to sell does not linger.
  expect(permissions).not.toContain('sales:create');
});

test('a manager gives no right that only the owner holds, to nobody and by no way round', async () => {
  const [owner, manager] = [await cloud.signIn('abena'), await cloud.signIn('kwabena')];
  const { merchant_id } = await cloud.row('stores', adum.id);
  const packs = `/merchants/${merchant_id}/role-packs`;
  const { roles } = await manager.succeed('GET', `/merchants/${merchant_id}/roles`);
  const idOf = (key: string) => roles.find(({ role_key }: any) => role_key === key).id;
  const [payout, counter] = [idOf('payout_officer'), idOf('stock_counter')];
  const { pack } = await owner.succeed('POST', packs, { name: 'Money', role_ids: [payout] });
  const role = { role: 'cashier', pack_ids: [pack.id] };
  // This has to come before the refusals below: the one about akosua's passcode rests on her
  // holding the payout right through this pack.
  await owner.succeed('PATCH', `${member('akosua')}/role`, role);

  // The permission is compared along with the status, so a 403 for some other reason does not pass
  // as this refusal.
  const refused = async (method: string, path: string, body: object) =>
    expect(await manager.call(method, path, body)).toMatchObject({
      status: 403,
      body: { permission: 'payments:payout' },
    });
  await refused('POST', packs, { name: 'Mine', role_ids: [payout] });
  // One role beyond the manager's own rights is enough to refuse the whole list, though the other
  // role is in it too.
  await refused('PUT', `${packs}/${demoId('role_packs', 'night-close')}/items`, { role_ids: [counter, payout] });
  await refused('PATCH', `${member('kwabena')}/role`, { role: 'manager', pack_ids: [pack.id] });
  await refused('PATCH', `${member('kwabena')}/role`, { role: 'manager', role_ids: [payout] });
  // Whoever sets a passcode could sign in with it, so setting that of somebody with more rights
  // would be a way to those rights.
  await refused('PATCH', `${member('akosua')}/passcode`, { passcode: '111222' });

  // What the owner gave stays while the manager changes something else.
  await manager.succeed('PUT', `${packs}/${pack.id}/items`, { role_ids: [payout, counter] });
  // Akosua keeps the owner's pack because `pack_ids` is sent again unchanged, and only the job
  // differs. Rights that she has already are not counted as given by the manager.
  await manager.succeed('PATCH', `${member('akosua')}/role`, { ...role, role: 'storekeeper' });
});

// A job above the manager's own gives 403, but `owner` gives 400, because `requireJob` first looks
// whether a request may name that job at all and only then whether this person may grant it. The
// 409 rows are refused whoever asks with full rights: the owner too cannot set her own passcode
// this way, nor leave her outlet. `as const` keeps each request a tuple, so that its three parts
// have their own types.
test.each([
  { who: 'akosua', request: ['PATCH', `${member('akosua')}/role`, { role: 'manager' }], status: 403 },
  { who: 'kwabena', request: ['PATCH', `${member('kwabena')}/role`, { role: 'merchant_admin' }], status: 403 },
  { who: 'kwabena', request: ['PATCH', `${member('kwabena')}/role`, { role: 'owner' }], status: 400 },
  { who: 'kwabena', request: ['PATCH', `${member('abena')}/passcode`, { passcode: '111111' }], status: 403 },
  { who: 'kwabena', request: ['PATCH', `${member('kwabena')}/passcode`, { passcode: '111111' }], status: 409 },
  { who: 'kwabena', request: ['PUT', `/stores/${adum.id}/profile`, { name: 'Mine' }], status: 403 },
  { who: 'abena', request: ['PATCH', `${member('abena')}/passcode`, { passcode: '111111' }], status: 409 },
  { who: 'abena', request: ['DELETE', `${staff}/me`, { passcode: DEMO_PEOPLE.abena.passcode }], status: 409 },
  { who: 'abena', request: ['PATCH', `${member('yaw')}/role`, { role: 'cashier' }], status: 409 },
] as const)('$who is refused $request', async ({ who, request: [method, path, body], status }) => {
  expect((await (await cloud.signIn(who)).call(method, path, body)).status).toBe(status);
});

test('a manager gives no right back either, and his invitation ends with his own job', async () => {
  const [owner, manager, invitee] = [await cloud.signIn('abena'), await cloud.signIn('kwabena'), await cloud.signIn()];
  const { merchant_id } = await cloud.row('stores', adum.id);
  const { roles } = await manager.succeed('GET', `/merchants/${merchant_id}/roles`);
  const role_ids = roles.filter(({ role_key }: any) => role_key === 'payout_officer').map(({ id }: any) => id);
  await owner.succeed('PATCH', `${member('akosua')}/role`, { role: 'cashier', role_ids });
  await owner.succeed('POST', `${member('akosua')}/suspend`, {});
  // Ending the suspension would bring the payout right back into force, so it takes the same right
  // as granting it. The owner's suspension therefore stays until somebody who holds that right
  // ends it.
  expect(await manager.call('POST', `${member('akosua')}/unsuspend`)).toMatchObject({
    status: 403,
    body: { permission: 'payments:payout' },
  });

  const invited = { userId: invitee.userId, role: 'manager' };
  const { invitation } = await manager.succeed('POST', `/stores/${tafo.id}/invitations`, invited);
  // A membership belongs to one outlet, hence the second argument: kwabena loses his job at tafo,
  // where he sent the invitation, and not the one at adum.
  await owner.succeed('DELETE', `/stores/${tafo.id}/staff/${demoMemberId('kwabena', 'tafo')}`);
  const accept = { useDefaultPasscode: true };
  expect((await invitee.call('POST', `/stores/invitations/${invitation.id}/accept`, accept)).status).toBe(409);
  // The same person can be invited to the same job by somebody who still may give it, so the 409
  // above was about the inviter and not about her.
  await owner.succeed('POST', `/stores/${tafo.id}/invitations`, invited);
});

test("the van of a rep who is removed is nobody's, and another can have it", async () => {
  const manager = await cloud.signIn('kwabena');
  await manager.succeed('DELETE', member('yaw'));
  const { data } = await manager.succeed('GET', `/stores/${adum.id}/field-stock`);
  // `revokeMember` takes the van from its user and leaves the location itself in place. It is
  // still listed with its 508 units, and `assigned_user_id` is null, so that it can be given to
  // somebody else.
  expect(data).toMatchObject([{ assigned_user_id: null, unit_count: 508 }]);
});

test('nobody sets the passcode of an account that existed before, until its user has signed in here', async () => {
  const { phone, passcode } = DEMO_PEOPLE.yaw;
  const manager = await cloud.signIn('kwabena', 'tafo');
  const yaw = await cloud.signIn('yaw');
  // Removal ends his membership at adum, but neither his account nor the session that he opened
  // before, which is used again below.
  await (await cloud.signIn('abena')).succeed('DELETE', member('yaw'));
  const hired = await manager.succeed('POST', `/stores/${tafo.id}/staff/create-member`, {
    firstName: 'Y',
    phone,
    role: 'cashier',
  });
  // A function, because the same request is sent twice and only a sign-in at tafo lies between the
  // two answers.
  const reset = async () =>
    (await manager.call('PATCH', `/stores/${tafo.id}/staff/${hired.member.id}/passcode`, { passcode: '111222' }))
      .status;
  expect(await reset()).toBe(409);
  // The refused reset has left his session alone.
  expect((await yaw.call('GET', '/auth/profile')).status).toBe(200);
  // `storeId` matters here: it makes this a sign-in at the outlet whose manager wants to set the
  // passcode.
  await cloud.succeed('POST', '/auth/login', { phone, passcode, storeId: tafo.id });
  expect(await reset()).toBe(200);
  // A reset that goes through ends the sessions opened before it, so the same request that gave
  // 200 above now gives 401.
  expect((await yaw.call('GET', '/auth/profile')).status).toBe(401);
});

test('a business that adds somebody unasked makes her choose no outlet and holds up no reset, until she goes there', async () => {
  const { phone, passcode } = DEMO_PEOPLE.akosua;
  const { owner, stranger } = await signInEverybody(cloud);
  const { store } = await stranger.succeed('POST', '/stores/add-for-current-user', {
    storeName: 'Efe Stores',
    storePhone: '0201234567',
    target: 'b2c',
  });
  const hire = { firstName: 'A', phone, role: 'manager' };
  await stranger.succeed('POST', `/stores/${store.id}/staff/create-member`, hire);

  const signIn = () => cloud.call('POST', '/auth/login', { phone, passcode });
  // The reset sets the passcode that she has already, so `signIn` can go on using it after the
  // reset has succeeded.
  const reset = async () =>
    (await owner.call('PATCH', `${member('akosua')}/passcode`, { passcode, requireRotation: false })).status;
  // No `storeId` is sent, so the cloud has to pick the outlet. The one to which the stranger added
  // her does not count yet, and she lands at adum without being asked.
  expect((await signIn()).body.store.id).toBe(adum.id);
  expect(await reset()).toBe(200);

  // She signs in anew because the reset has ended earlier sessions.
  const akosua = await cloud.signIn();
  await akosua.succeed('POST', '/auth/context', { store_id: store.id });
  // Going to the other outlet once makes it hers: signing in now offers both, and the owner of
  // only one of them can no longer reset a passcode that opens the other too.
  expect((await signIn()).body.choices).toHaveLength(2);
  expect(await reset()).toBe(409);
});

test('nobody is in here as a colleague to come, for whose phone number they have made an account elsewhere', async () => {
  const { owner, stranger } = await signInEverybody(cloud);
  const { store } = await stranger.succeed('POST', '/stores/add-for-current-user', {
    storeName: 'Efe Stores',
    storePhone: '0201234567',
    target: 'b2c',
  });
  // No demo person has this number, so the first hire below makes the account, and `made_by` ties
  // it to the stranger's business.
  const phone = '+233209999991';
  const hire = async (till: TestTill, storeId: string, passcode: string) =>
    till.call('POST', `/stores/${storeId}/staff/create-member`, {
      firstName: 'Kofi',
      phone,
      passcode,
      role: 'cashier',
    });
  const signIn = async (passcode: string, storeId: string) =>
    (await cloud.call('POST', '/auth/login', { phone, passcode, storeId })).status;
  const { member: theirs } = (await hire(stranger, store.id, '111111')).body;
  expect(await signIn('111111', store.id)).toBe(200);
  // `assertOwnAccount` compares `made_by` with the merchant of the outlet that hires. They differ
  // here, and the stranger still knows the passcode 111111, so the hire has to wait.
  expect(await hire(owner, adum.id, '222222')).toMatchObject({ status: 409, body: { code: 'PHONE_NOT_PROVEN' } });

  // The code goes to the phone itself, so finishing this reset proves whose number it is. That
  // frees the account from the business that made it, and the same hire goes through afterwards.
  await cloud.succeed('POST', '/auth/request-passcode-reset', { phone });
  const code = await cloud.lastCode(phone);
  const { verification_token } = await cloud.succeed('POST', '/auth/verify-passcode-reset', { phone, code });
  await cloud.succeed('POST', '/auth/reset-passcode', { phone, verification_token, new_passcode: '333333' });
  expect(await hire(owner, adum.id, '222222')).toMatchObject({ status: 200, body: { reusedExistingUser: true } });
  const passcode = `/stores/${store.id}/staff/${theirs.id}/passcode`;
  // The stranger still has her as a member, but can no longer set the passcode, which would open
  // adum as well.
  expect((await stranger.call('PATCH', passcode, { passcode: '111111' })).status).toBe(409);
  // The passcode known to the stranger is dead, and the one chosen by the owner of the phone
  // works. The 222222 in the hire has not replaced it, since the account existed already.
  expect([await signIn('111111', adum.id), await signIn('333333', adum.id)]).toEqual([401, 200]);
});

test('whoever takes another name is read about, and whoever keeps theirs is not', async () => {
  const [akosua, manager] = [await cloud.signIn('akosua'), await cloud.signIn('kwabena')];
  const told = async () =>
    (await manager.succeed('GET', '/messages/inbox')).messages.map(({ subject }: { subject: string }) => subject);
  // Both names are the ones she has already and only the email is new, so the inbox stays empty.
  await akosua.succeed('PATCH', '/auth/profile', { first_name: 'Akosua', last_name: 'Mensah', email: 'a@example.com' });
  expect(await told()).toEqual([]);
  await akosua.succeed('PATCH', '/auth/profile', { first_name: 'Kwabena', last_name: 'Owusu' });
  // The subject gives the old name, by which the manager knows her.
  expect(await told()).toEqual(['Akosua Mensah has another name now']);
  // What somebody did here bears their name after they have left too.
  const yaw = await cloud.signIn('yaw');
  const { passcode } = DEMO_PEOPLE.yaw;
  await yaw.succeed('DELETE', `/stores/${yaw.storeId}/staff/me`, { passcode });
  await yaw.succeed('PATCH', '/auth/profile', { first_name: 'Akosua', last_name: 'Mensah' });
  expect(await told()).toContain('Yaw Darko has another name now');
});

test('whoever hired somebody corrects the form until others have given them more', async () => {
  const [manager, owner] = [await cloud.signIn('kwabena'), await cloud.signIn('abena')];
  // The client chooses the id. Sending the form again under the same id with another passcode
  // corrects the first hire, where a fresh id would stand for a new one.
  const form = { id: newSyncUuid(), firstName: 'Efe', phone: '+233200000777', role: 'cashier' };
  const hire = (passcode: string) =>
    manager.call('POST', `/stores/${adum.id}/staff/create-member`, { ...form, passcode });
  for (const passcode of ['135790', '246801']) expect((await hire(passcode)).status).toBe(200);
  const { phone } = form;
  // JSON leaves out a property that is undefined, so this hire goes without the id of the first
  // form and becomes a membership of its own at tafo.
  const elsewhere = await owner.succeed('POST', `/stores/${tafo.id}/staff/create-member`, { ...form, id: undefined });
  const job = `/stores/${tafo.id}/staff/${elsewhere.member.id}/role`;
  await owner.succeed('PATCH', job, { role: 'merchant_admin' });
  // Her job at tafo now goes beyond what the manager may give, so his form no longer reaches her
  // account. The 401 below shows that the refused passcode was not stored either.
  expect((await hire('357912')).status).toBe(403);
  expect((await cloud.call('POST', '/auth/login-passcode', { phone, passcode: '357912' })).status).toBe(401);
});

test('a former member is restored, not hired again, and a known phone keeps its passcode', async () => {
  const owner = await cloud.signIn('abena');
  const hire = (storeId: string) =>
    owner.call('POST', `/stores/${storeId}/staff/create-member`, {
      firstName: 'A',
      phone: DEMO_PEOPLE.akosua.phone,
      passcode: '999999',
      role: 'cashier',
    });
  await owner.succeed('DELETE', member('akosua'));
  // The answer names the old membership, so that the caller can restore that one. A second one for
  // the same person would part her from her earlier record.
  expect((await hire(adum.id)).body).toMatchObject({
    code: 'MEMBERSHIP_RESTORE_REQUIRED',
    memberId: demoMemberId('akosua'),
  });
  // At tafo she was never removed, so the hire goes through with her existing account, and the
  // 999999 in it is not taken over.
  expect((await hire(tafo.id)).body.reusedExistingUser).toBe(true);

  await owner.succeed('POST', `${member('akosua')}/restore`, {});
  await cloud.signIn('akosua', 'adum');
  const { changes } = await (await cloud.signIn('akosua', 'tafo')).pull();
  // `addMember` touches the user's row as well as making the membership, because devices of the
  // outlet have not heard of this person before.
  expect(changes).toContainEqual(expect.objectContaining({ table: 'users', entity_id: DEMO_PEOPLE.akosua.id }));
});

test("an invitation is the invitee's to accept, once; the outlet's code alone brings no rights", async () => {
  const [owner, invitee, other] = [await cloud.signIn('abena'), await cloud.signIn(), await cloud.signIn('yaw')];
  const { user } = await owner.succeed('POST', '/users/search-by-phone', { phone: DEMO_PEOPLE.akosua.phone });
  const invitations = `/stores/${tafo.id}/invitations`;
  const invite = async () =>
    (await owner.succeed('POST', invitations, { userId: user.id, role: 'manager' })).invitation;
  // An invitation that is withdrawn does not stand in the way of a new one for the same person.
  await owner.succeed('DELETE', `${invitations}/${(await invite()).id}`);
  const invitation = await invite();
  const accept = async (till: typeof owner, body: object = { useDefaultPasscode: true }) =>
    (await till.call('POST', `/stores/invitations/${invitation.id}/accept`, body)).status;
  // For an account that exists, a passcode sent along is refused with 409. That does not use the
  // invitation up, as she accepts it next.
  expect(await accept(invitee, { passcode: '135790' })).toBe(409);
  // The calls run from left to right: somebody else gets 404, as if there were no such invitation,
  // then the invitee succeeds, and her second try finds it used.
  expect([await accept(other), await accept(invitee), await accept(invitee)]).toEqual([404, 200, 409]);

  const joined = await other.succeed('POST', '/stores/join', {
    storeCode: '233102gh',
    passcode: DEMO_PEOPLE.yaw.passcode,
    role: 'manager',
  });
  // The `role` in the request is ignored: whoever joins by code starts as `team_member`, which
  // `holdsJob` does not count as a job.
  expect(joined.membership.role).toBe('team_member');
  const { passcode } = DEMO_PEOPLE.yaw;
  const left = await other.succeed('DELETE', `/stores/${tafo.id}/staff/me`, { passcode });
  expect(left.memberId).toBe(joined.membership.id);
});

test("whoever merely knows the outlet's code reads nothing of it, and all once they are given a job", async () => {
  const { passcode } = DEMO_PEOPLE.yaw;
  const owner = await cloud.signIn('abena', 'tafo');
  await (await cloud.signIn('yaw')).succeed('POST', '/stores/join', { storeCode: tafo.code, passcode });
  // Without his job at adum he has no rights from elsewhere in the business that could explain
  // what he reads at tafo.
  await owner.succeed('DELETE', member('yaw'));

  const joiner = await cloud.signIn('yaw', 'tafo');
  const { members, ...snapshot } = await joiner.snapshot();
  // Gathers whatever lists the snapshot has instead of naming them, so a list added later is
  // checked as well.
  const lists = Object.values(snapshot).filter(Array.isArray);
  expect([members.length, lists.flat(), snapshot.settings, snapshot.merchant]).toEqual([1, [], null, null]);
  const { changes, cursor, server_counts } = await joiner.pull(snapshot.oplog_watermark);
  // The pull goes on from the snapshot's watermark and brings nothing but a membership. The counts
  // are left out, since they too would tell something of the outlet.
  expect([changes.map(({ table }) => table), server_counts]).toEqual([['store_members'], undefined]);
  const read = (path: string) => joiner.succeed('GET', path);
  expect([await read('/products'), await read('/sync/counts')]).toEqual([[], {}]);
  expect((await read(`/stores/${tafo.id}/staff`)).members).toHaveLength(1);
  expect(await read(`/stores/${tafo.id}`)).not.toHaveProperty('tax_configuration');
  const { devices } = await owner.succeed('GET', `/stores/${tafo.id}/devices`);
  // The owner's list of devices does not name the joiner either, although he has signed in at this
  // outlet.
  expect(devices.map(({ lastUsedBy }: any) => lastUsedBy.name)).toEqual([DEMO_PEOPLE.abena.name]);

  await owner.succeed('PATCH', `/stores/${tafo.id}/staff/${members[0].id}/role`, { role: 'cashier' });
  // Goes on from the cursor that he had before he got the job. What was withheld until then has to
  // arrive all the same, without a new snapshot.
  const tables = new Set((await joiner.pull(cursor)).changes.map(({ table }) => table));
  expect([...tables]).toEqual(expect.arrayContaining(['products', 'inventory', 'customers', 'store_settings']));
});

/** Whose passcode records the till gets: in the staff list, and in a snapshot. */
async function passcodesSentTo(till: TestTill): Promise<string[][]> {
  const answers = [await till.succeed('GET', `/stores/${till.storeId}/staff`), await till.snapshot()];
  // A member without a passcode record adds an empty array, which `flatMap` drops. Somebody who
  // gets only their own record gives [[id], [id]].
  return answers.map(({ members }) => members.flatMap(({ passcode }: any) => passcode?.user_id ?? []));
}

test("whoever joins by the outlet's code gets no passcode record but their own", async () => {
  const { id, passcode } = DEMO_PEOPLE.yaw;
  await (await cloud.signIn('yaw')).succeed('POST', '/stores/join', { storeCode: tafo.code, passcode });
  const [joiner, manager] = [await cloud.signIn('yaw', 'tafo'), await cloud.signIn('kwabena', 'tafo')];
  expect(await passcodesSentTo(joiner)).toEqual([[id], [id]]);
  // The snapshot depends on who reads it, so its etag has to differ too. With a shared one, a
  // reader could be told that nothing has changed while holding somebody else's content.
  expect((await joiner.snapshot()).etag).not.toBe((await manager.snapshot()).etag);
});

test("a colleague's passcode record goes only to the devices on which they have signed in here", async () => {
  const { abena, akosua, kwabena } = DEMO_PEOPLE;
  // The same person on two devices: what `counter` gets and `phone` does not comes from the device
  // and not from her rights.
  const [counter, phone] = [await cloud.signIn('akosua', 'adum', 'C1_WEB_FRONT'), await cloud.signIn('akosua')];
  const { etag } = await counter.snapshot();
  await cloud.signIn('kwabena', 'adum', 'C1_WEB_BACK');
  await cloud.signIn('abena', 'tafo', 'C1_WEB_FRONT');
  // The etag is from before kwabena signed in. His record now belongs in the snapshot, so the
  // answer has to be 200 with a body and not 304.
  expect((await counter.call('GET', `/stores/${adum.id}/bootstrap`, undefined, { 'If-None-Match': etag })).status).toBe(
    200,
  );
  // Kwabena used C1_WEB_BACK and is still included, so both ids count as one till. Abena used this
  // very id, but at tafo, and is left out. The order is not promised, hence the sorting.
  for (const sent of await passcodesSentTo(counter)) expect(sent.sort()).toEqual([akosua.id, kwabena.id].sort());
  expect(await passcodesSentTo(phone)).toEqual([[akosua.id], [akosua.id]]);

  // Whoever reads the till's id off its screen is not that till.
  const signInWith = async (person: 'akosua' | 'kwabena', device_secret: string) => {
    const { phone, passcode } = DEMO_PEOPLE[person];
    const body = { phone, passcode, storeId: adum.id, device_secret };
    const login = await cloud.succeed('POST', '/auth/login', body, { 'X-Device-Id': 'C1_WEB' });
    return cloudCalls(cloud.apiUrl, cloud.fetch).till(login, adum.id, 'C1_WEB');
  };
  // Both sign in under the id C1_WEB with different secrets, kwabena first. The secret decides
  // which device it is, so akosua gets only her own record, and the till keeps his.
  const [till, thief] = [await signInWith('kwabena', 'of the till'), await signInWith('akosua', 'of a phone')];
  expect(await passcodesSentTo(thief)).toEqual([[akosua.id], [akosua.id]]);
  for (const sent of await passcodesSentTo(till)) expect(sent).toContain(kwabena.id);

  // The owner goes over from another outlet, and changes her passcode: the till learns of both.
  const owner = await cloud.signIn('abena', 'tafo', 'C1_WEB_FRONT');
  // Changing over to adum in a running session counts for this till like signing in there.
  await owner.succeed('POST', '/auth/context', { store_id: adum.id });
  await owner.succeed('PATCH', '/auth/change-passcode', { currentPasscode: abena.passcode, newPasscode: '135790' });
  const { members } = await counter.snapshot();
  const { passcode, passcode_status } = members.find(({ user_id }: any) => user_id === abena.id);
  // The record carries the hash of the salt, a colon and the new passcode, so a till can check
  // what is typed without asking the cloud. It would be null if abena did not count as signed in
  // here.
  expect(passcode.passcode_hash).toBe(sha256Hex(`${passcode.passcode_salt}:135790`));
  expect(passcode_status).toMatchObject({ version: passcode.version, last_rotated_at: passcode.last_rotated_at });
});
