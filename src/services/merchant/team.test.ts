import { beforeEach, expect, test } from 'vitest';
import { registerActionSheet } from '#platform/alerts.ts';
import { staffService } from '#services/auth/staff/staff-service.ts';
import { invalidateUserStoresCache } from '#services/auth/user-stores.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, DEMO_PEOPLE, demoMemberId, useTestCloud } from '#tests/cloud.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { resetSession, signInAs } from '#tests/session.ts';
import { addAccountToTeam, createTeamMember, emptyPhoneFor } from './hiring.ts';
import { type JobAssignment, loadJobChoices, MERCHANT_JOB_WORDS, saveJobChange } from './job-change.ts';
import { listUserOutlets } from './outlets.ts';
import { createRolePack, rolePackService, saveRolePack } from './role-packs.ts';
import { loadTeamGroups, loadTeamGroupsByOutlet, type TeamGroup } from './team.ts';

const cloud = useTestCloud();
const db = useTestDatabase();
const [merchantId, storeId] = [DEMO_BUSINESS.id, DEMO_OUTLETS.adum.id];
/**
 * The titles of questions and messages in the order they appeared, which lets a test check that a
 * question came before its outcome.
 */
let told: string[];

beforeEach(async () => {
  resetDevice(cloud.apiUrl);
  resetSession();
  await signInAs('abena');
  told = [];
  // Agrees to every question.
  registerActionSheet((request) => {
    // A call without a request is skipped. The last button counts as agreement, so a sheet with
    // its refusal last would be refused here.
    if (request) told.push(request.title);
    request?.buttons.at(-1)?.onPress?.();
  });
});

/**
 * Reads the member afresh at each call, so it also serves to check a change. It throws with the
 * person's key, which is clearer than a failure on undefined later.
 */
async function memberOf(person: keyof typeof DEMO_PEOPLE, at = storeId) {
  const { members } = await loadJobChoices({ merchantId, storeId: at });
  const member = members.find(({ userId }) => userId === DEMO_PEOPLE[person].id);
  if (!member) throw new Error(`${person} is no member`);
  return member;
}

/**
 * The number lacks its dial code: with that of Ghana it becomes +233244000111, which a later test
 * signs in with.
 */
const efua = { firstName: 'Efua', lastName: 'Sarpong', phone: { ...emptyPhoneFor('GH'), nationalNumber: '244000111' } };

// The rows show the order of the checks: empty fields first, then a mismatch, and only then the
// form of the passcode. Five digits and six letters both fail; six digits pass.
test.each([
  ['', '', 'Missing fields'],
  ['12345', '54321', 'Passcode mismatch'],
  ['12345', '12345', 'Invalid passcode'],
  ['abcdef', 'abcdef', 'Invalid passcode'],
  ['123456', '123456', 'Success'],
])('a new member with the passcode "%s" and "%s": %s', async (passcode, confirmation, title) => {
  expect(await createTeamMember(storeId, { ...efua, passcode, confirmation }, 'form')).toBe(title === 'Success');
  expect(told).toEqual([title]);
});

test('a member whose answer was lost on the way is there once, and the next press says so', async () => {
  const form = { ...efua, passcode: '123456', confirmation: '123456' };
  // The member is created, but the answer to this one request is lost. The second press carries
  // the same form id, by which the cloud can tell it is the same hiring.
  await cloud.addRule({ when: { path: '*/create-member' }, times: 1, do: { drop: 'after' } });
  const outcomes = [await createTeamMember(storeId, form, 'form'), await createTeamMember(storeId, form, 'form')];
  expect([outcomes, told]).toEqual([
    [false, true],
    ['Failed', 'Success'],
  ]);
});

// slice(4) takes the +233 off, since the form wants the number without its dial code.
test.each([
  ['another number', '244000112', '+233244000112'],
  ['that of somebody who has an account', DEMO_PEOPLE.yaw.phone.slice(4), DEMO_PEOPLE.yaw.phone],
])('a phone number that is corrected after a lost answer makes no second account: %s', async (_, number, phone) => {
  const tafo = DEMO_OUTLETS.tafo.id;
  const press = (nationalNumber: string) => {
    const form = { ...efua, phone: { ...efua.phone, nationalNumber }, passcode: '123456', confirmation: '123456' };
    return createTeamMember(tafo, form, 'form');
  };
  const before = (await cloud.rows('store_members', { store_id: tafo })).length;
  await cloud.addRule({ when: { path: '*/create-member' }, times: 1, do: { drop: 'after' } });
  // The first press creates an account whose answer is lost, the second corrects the number, and
  // the third repeats the second. Together they may add only one member.
  expect([await press('244000111'), await press(number), await press(number)]).toEqual([false, true, true]);
  const members = await cloud.rows('store_members', { store_id: tafo });
  expect(members).toHaveLength(before + 1);
  // Takes the last row as the newly hired one, which relies on the cloud listing rows in the order
  // they were added.
  const hired = await cloud.row('users', members.at(-1).user_id);
  expect(hired).toMatchObject({ phone });
  const signIn = (phone: string, passcode: string) =>
    cloud.call('POST', '/auth/login-passcode', { phone, passcode, storeId: tafo });
  // An existing account keeps its own passcode; only a new one gets the passcode typed in the
  // form.
  const own = phone === DEMO_PEOPLE.yaw.phone ? DEMO_PEOPLE.yaw.passcode : '123456';
  // The corrected number signs in, and the first, mistaken one must be refused.
  expect([(await signIn(phone, own)).status, (await signIn('+233244000111', '123456')).status]).toEqual([200, 401]);
});

test('somebody with an account joins without a name or passcode being made up for them', async () => {
  const { id, phone, passcode } = DEMO_PEOPLE.akosua;
  expect(
    await addAccountToTeam(DEMO_OUTLETS.tafo.id, { id, firstName: 'Akosua', username: 'akosua' }, phone, 'form'),
  ).toBe(true);
  const login = { phone, passcode, storeId: DEMO_OUTLETS.tafo.id };
  // Signing in with the old passcode proves that joining did not replace it.
  expect((await cloud.call('POST', '/auth/login-passcode', login)).status).toBe(200);
});

test("an empty phone has the dial code of the outlet's country", () => {
  // Without a country the dial code falls back to Ghana's.
  expect([emptyPhoneFor('NG').dialCode, emptyPhoneFor(null).dialCode]).toEqual(['+234', '+233']);
});

test('a former member is restored with the job they had, not created again', async () => {
  await staffService.removeMember(storeId, demoMemberId('akosua'));
  // The number is what links the form to the former member; the name typed is still Efua's.
  const phone = { ...efua.phone, nationalNumber: DEMO_PEOPLE.akosua.phone.slice(4) };
  expect(await createTeamMember(storeId, { ...efua, phone, passcode: '123456', confirmation: '123456' }, 'form')).toBe(
    true,
  );
  expect(told).toEqual(['Restore existing member?', 'Member restored']);
  expect(await memberOf('akosua')).toMatchObject({ role: 'cashier', status: 'active' });
});

test('nobody is left without a job unasked', async () => {
  // The team_member role without packs counts as having no job, so saving must ask first.
  const assignment: JobAssignment = { roleKey: 'team_member', packIds: [] };
  const change = { member: await memberOf('akosua'), assignment, van: null, packs: [] };
  expect(await saveJobChange(change)).toBe(true);
  expect(told).toEqual([expect.stringMatching(/^Leave Akosua .* without a job\?$/), 'Role updated']);
});

test("a new Sales Rep needs a van, and takes a colleague's only after a question", async () => {
  const change = { member: await memberOf('akosua'), assignment: { roleKey: 'agent', packIds: [] }, packs: [] };
  // Without a van the change is refused and nothing is saved, so the next line starts from the
  // same member.
  expect(await saveJobChange({ ...change, van: null })).toBe(false);
  expect(await saveJobChange({ ...change, van: { mode: 'assign', id: DEMO_BUSINESS.vanId } })).toBe(true);
  expect(told).toEqual(['Van Inventory required', 'Van Inventory is in use', 'Role updated']);
});

test.each([
  ['a Sales Rep whose van holds stock', 'yaw', storeId, ['Van Inventory is in use', 'Job updated']],
  ['somebody at an outlet that this device never downloaded', 'kwabena', DEMO_OUTLETS.tafo.id, ['Job updated']],
] as const)('%s gets another job', async (_, person, at, titles) => {
  const change = {
    member: await memberOf(person, at),
    assignment: { roleKey: 'cashier', packIds: [] },
    van: null,
    packs: [],
  };
  // The words passed in change the closing title: Job updated here, Role updated without them.
  expect(await saveJobChange(change, MERCHANT_JOB_WORDS)).toBe(true);
  expect(told).toEqual(titles);
  expect((await memberOf(person, at)).role).toBe('cashier');
});

test("a pack's rights come and go with it, and no job can be put into one", async () => {
  const roles = await rolePackService.listRoles(merchantId);
  const idsOf = (key: string) => roles.filter(({ role_key }) => role_key === key).map(({ id }) => id);
  // The spaces around the name are there to be trimmed on saving.
  const draft = { name: ' Books ', description: 'Month end', roleIds: idsOf('stock_counter') };
  const { id } = await createRolePack(merchantId, draft, 'form');
  // As after a lost answer.
  expect(await createRolePack(merchantId, draft, 'form')).toMatchObject({ id });
  // A description of only spaces is saved as null, and the pack's one right is swapped for
  // another.
  await saveRolePack(merchantId, id, draft, { ...draft, description: ' ', roleIds: idsOf('report_reader') });
  // A colleague, who had opened the pack before.
  await saveRolePack(merchantId, id, draft, { ...draft, name: 'Ledgers' });
  // The colleague's form still held the old description and right, but only the name differed from
  // what it was opened with. So the name changes, and the first save's null and report_reader
  // stay.
  expect(await rolePackService.listPacks(merchantId)).toContainEqual(
    expect.objectContaining({
      id,
      name: 'Ledgers',
      description: null,
      items: [expect.objectContaining({ role_key: 'report_reader' })],
    }),
  );
  await expect(rolePackService.setPackItems(merchantId, id, idsOf('owner'))).rejects.toThrow('cannot go into a pack');

  const cashier = await cloud.signIn('akosua');
  // Asks the cloud each time under the cashier's own session, so a change to the pack shows
  // without a new sign-in.
  const rights = async () => (await cashier.succeed('GET', `/stores/${storeId}/staff/me/permissions`)).permissions;
  await saveJobChange({
    member: await memberOf('akosua'),
    assignment: { roleKey: 'cashier', packIds: [id] },
    van: null,
    packs: [],
  });
  expect(await rights()).toContain('reports:view_sales');
  // The empty path is the business itself. The pack lets the cashier see sales reports, but opens
  // none of the business's own pages.
  for (const path of ['', '/kyc', '/team', '/roles', '/role-packs']) {
    expect((await cashier.call('GET', `/merchants/${merchantId}${path}`)).status).toBe(403);
  }
  expect((await cashier.call('DELETE', `/merchants/${merchantId}/role-packs/${id}`)).status).toBe(403);
  // The pack is deleted while the cashier still has it, so the right must vanish without the job
  // being saved again.
  await rolePackService.deletePack(merchantId, id);
  expect(await rights()).not.toContain('reports:view_sales');
});

test("the business's team starts with the unassigned, then lists each outlet", async () => {
  const groups = await loadTeamGroups(merchantId);
  expect(groups.map(({ outlet, members }) => [outlet.name, members.length])).toEqual([
    ['Unassigned', 0],
    [DEMO_OUTLETS.adum.name, 5],
    [DEMO_OUTLETS.tafo.name, 2],
  ]);
  // Reduces the groups to ids but keeps their sequence, so both the outlets and the members within
  // them must be in the same order.
  const order = (all: TeamGroup[]) =>
    all.map(({ outlet, members }) => [outlet.id, members.map(({ userId }) => userId)]);
  // The list by outlet has no group of unassigned people, so the first one is left out of the
  // comparison.
  expect(order(await loadTeamGroupsByOutlet(merchantId, true))).toEqual(order(groups.slice(1)));
});

test('a lost cloud leaves the owner her outlets, downloaded or not, and gives them to nobody else', async () => {
  // Must run while the cloud still answers: this call fills the remembered list that the later
  // ones fall back on.
  const listed = await listUserOutlets();
  const adum = { id: storeId, name: DEMO_OUTLETS.adum.name, merchantId, currencyCode: 'GHS', role: 'owner' };
  expect(listed).toContainEqual(adum);
  resetDevice('http://127.0.0.1:1');
  // Without this, the stores cached by the earlier call could answer in place of the lost cloud.
  invalidateUserStoresCache();
  expect(await listUserOutlets()).toEqual(listed);
  // The remembered list belongs to a user id. With nobody signed in it no longer matches, and the
  // stores on the device are used.
  useAuthStore.setState({ user: null });
  expect(await listUserOutlets()).not.toEqual(listed);
  // Where none is known, nobody is told that there are none.
  await db.run('DELETE FROM stores');
  // With no remembered list and no stored outlet, the cloud's own failure is passed on in place of
  // an empty list.
  await expect(listUserOutlets()).rejects.toThrow();
});
