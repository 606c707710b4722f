/*
 * Pushes rows to a test cloud the way tills do, then checks what became of the outlet's customers:
 * who is merged with whom, who owns them, who may be switched off or deleted, and what brings a
 * deleted one back. Most tests sign in as a demo person, push a batch of operations in order, and
 * read the stored rows or the answers. The last part goes through the HTTP routes for covers,
 * transfers, deletion queues and institutions. The expected amounts count on the demo data being
 * in its starting state, such as Akua owing nothing.
 */
import { expect, test } from 'vitest';
import { HOUR_MS } from '#lib/time.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, demoCustomerId, useTestCloud } from '#tests/cloud.ts';
import { ledgerRow, operation, sale } from '../testing/operations.ts';

const cloud = useTestCloud();
const customers = `/stores/${DEMO_OUTLETS.adum.id}/customers`;
/**
 * Akua is also the customer whom ledgerRow books on when no customer_id is given, which several
 * tests below lean on.
 */
const [akua, walkIn] = [demoCustomerId('akua'), demoCustomerId('walkin')];

test('a phone with a word behind it is the same phone', async () => {
  const till = await cloud.signIn('kwabena');
  // The spaces, the leading 0 and the trailing word all drop out of the key, so this number and
  // +233200111222 compare as equal. The later entry, twin, then yields to the one already there.
  await till.push(operation('customers', { id: 'noted', name: 'Efua', phone: '020 011 1222 (shop)' }));
  await till.push(operation('customers', { id: 'twin', name: 'Efua A.', phone: '+233200111222' }));
  expect(await cloud.row('customers', 'noted')).toMatchObject({ deleted_at: null });
  expect((await cloud.rows('customers', { deleted_at: null })).map(({ id }) => id)).not.toContain('twin');
});

test('the same phone and kind is one customer, and the merged id stays valid before and after', async () => {
  const till = await cloud.signIn('kwabena');
  // The order within the batch matters: one debit names twin before that customer has been sent,
  // and one after the merge. Both have to land on Akua.
  const [, merged, business] = await till.push(
    ledgerRow('debit', 500, { customer_id: 'twin' }),
    operation('customers', { id: 'twin', name: 'Akua D.', phone: '024 481 2718', town: 'Bomso' }),
    operation('customers', { name: 'Akua Stores', phone: '+233244812718', kind: 'business', credit_limit_cents: 9000 }),
    ledgerRow('debit', 200, { customer_id: 'twin' }),
    sale('s', 1, { customer_id: 'twin' }),
  );
  // The answer carries the winner's row, so the till sees the name already on record, Akua Donkor,
  // and not the Akua D. it sent.
  expect(merged).toMatchObject({
    success: true,
    code: 'CUSTOMER_MERGED',
    winner_id: akua,
    row: { name: 'Akua Donkor', town: 'Bomso' },
  });
  // 500 from before the merge and 200 from after it make 700, and the sale under the merged id
  // counts as her one visit.
  expect(await cloud.row('customers', akua)).toMatchObject({ credit_balance_cents: 700, total_visits: 1 });
  // Merging compares the kind as well as the phone, so the business with Akua's number stays a
  // customer of its own, and its limit is kept on its business profile.
  expect(await cloud.row('customer_profiles', business.row.profile_id)).toMatchObject({
    kind: 'business',
    credit_limit_cents: 9000,
  });
});

// Each row gives who makes the change, what Friend owes in cents, and whether a joined_accounts
// message is expected. Akua has 900 of credit in every case, so the case with 0 shows that her
// credit alone brings no message.
test.each([
  ['yaw', 500, true],
  ['yaw', 0, false],
  ['kwabena', 500, true],
  ['abena', 500, false],
] as const)('two accounts become one by the change of %s, %i owed on one of them', async (who, owed, isTold) => {
  const till = await cloud.signIn('kwabena');
  await till.push(
    operation('customers', { id: 'friend', name: 'Friend', phone: '0200000001', primary_owner_id: DEMO_PEOPLE.yaw.id }),
    ...(owed ? [ledgerRow('debit', owed, { customer_id: 'friend' })] : []),
    ledgerRow('credit', -900, { customer_id: akua }),
  );
  // Read only after the push, because a ledger row raises the version of its customer too, and the
  // update has to name the current one.
  const { version } = await cloud.row('customers', 'friend');
  const [merged] = await (await cloud.signIn(who)).push(
    operation('customers', { id: 'friend', phone: '0244812718', version }, 'update'),
  );
  expect(merged).toMatchObject({ code: 'CUSTOMER_MERGED' });
  const told = await cloud.rows('messages', { type: 'joined_accounts' });
  expect(told.map(({ body }) => body)).toEqual(isTold ? [expect.stringContaining('Friend')] : []);
});

test('a rep who records a customer of the pool again has them in the book; another rep’s customer stays theirs', async () => {
  const [rep, manager] = [await cloud.signIn('yaw'), await cloud.signIn('kwabena')];
  const again = { name: 'Akua', phone: '0244812718', primary_owner_id: DEMO_PEOPLE.yaw.id };
  // Akua has no owner yet, so entering her again under her phone number gives her to the rep
  // instead of making a second customer.
  const [{ row }] = await rep.push(operation('customers', again));
  expect(row).toMatchObject({ id: akua, primary_owner_id: DEMO_PEOPLE.yaw.id });
  // The same entry by the manager names another owner, but Akua is in Yaw's book by now and stays
  // there.
  await manager.push(operation('customers', { ...again, primary_owner_id: DEMO_PEOPLE.kwabena.id }));
  expect(await cloud.row('customers', akua)).toMatchObject({ primary_owner_id: DEMO_PEOPLE.yaw.id });
});

test('a person who is made a business gets a profile of that kind, which takes the limit', async () => {
  const { profile_id: own, version } = await cloud.row('customers', akua);
  // The change still names the person's own profile. It must not be turned into a business or take
  // the limit: a business profile is found or made, and the person becomes its owner.
  const change = { id: akua, version, profile_id: own, party_type: 'business', credit_limit_cents: 9000 };
  const [{ row }] = await (await cloud.signIn('kwabena')).push(operation('customers', change, 'update'));
  expect(await cloud.row('customer_profiles', row.profile_id)).toMatchObject({
    kind: 'business',
    credit_limit_cents: 9000,
  });
  expect(await cloud.row('customer_profiles', own)).toMatchObject({ kind: 'person', credit_limit_cents: null });
});

test('a new customer has the profile of their own phone, and not the one that their till names', async () => {
  const { profile_id } = await cloud.row('customers', akua);
  const elsewhere = await cloud.signIn('kwabena', 'tafo');
  // Both entries name Akua's profile from another outlet. Only the one with her phone number ends
  // up with it, as profiles are shared across the business by phone; Friend gets another, or they
  // would share Akua's.
  const [known, friend] = await elsewhere.push(
    operation('customers', { name: 'Akua Donkor', phone: '0244812718', profile_id }),
    operation('customers', { name: 'Friend', phone: '0200000001', profile_id }),
  );
  expect(known.row).toMatchObject({ profile_id });
  expect(friend.row.profile_id).not.toBe(profile_id);
});

test("the customer's row follows each ledger row in the feed", async () => {
  const till = await cloud.signIn('kwabena');
  const { cursor } = await till.pull();
  await till.push(ledgerRow('debit', 500), ledgerRow('cheque', -500, { cheque_details: { status: 'pending' } }));
  const { changes } = await till.pull(cursor);
  // The customer starts at version 1, and each ledger row is followed by her row one version
  // higher. The debit brings the balance to 500; the pending cheque of -500 doesn't count yet, so
  // it stays at 500 although the version still rises to 3. Ledger rows have no balance of their
  // own, hence undefined.
  expect(changes.map(({ table, version, data }) => [table, version, data.credit_balance_cents])).toEqual([
    ['credit_transactions', 1, undefined],
    ['customers', 2, 500],
    ['credit_transactions', 1, undefined],
    ['customers', 3, 500],
  ]);
});

test('an outlet keeps one walk-in customer, and everybody who owes', async () => {
  // Removal here is an update that sets deleted_at, not a delete operation, so the rules against
  // removing the walk-in or a debtor must hold on this path too.
  const removal = (id: string) =>
    operation('customers', { id, deleted_at: '2026-01-01T00:00:00Z', is_active: 0 }, 'update');
  const results = await (await cloud.signIn('kwabena')).push(
    operation('customers', { id: 'second', name: 'Walk-in', is_default: 1 }),
    operation('customers', { id: walkIn, merge_into_customer_id: 'second' }, 'delete'),
    removal(walkIn),
    removal(demoCustomerId('adwoa')),
    removal(akua),
  );
  // The first two succeed without replacing the walk-in, as the next check shows. Removing the
  // walk-in and Adwoa, who owes, is refused; Akua owes nothing and goes. A refusal doesn't stop
  // the operations after it.
  expect(results.map(({ success }) => success)).toEqual([true, true, false, false, true]);
  expect(
    await cloud.rows('customers', { store_id: DEMO_OUTLETS.adum.id, is_default: true, deleted_at: null }),
  ).toMatchObject([{ id: walkIn }]);
});

// The rows of a case go in one request, and restoring is judged on the balance at its end. A debt
// of 500 alone brings Akua back, while 500 and -500 leave her at 0, as before, so she stays
// deleted.
test.each([
  { late: 'a debt', rows: () => [ledgerRow('debit', 500)], live: [[akua, 500]] },
  { late: 'a debt and its payment', rows: () => [ledgerRow('debit', 500), ledgerRow('payment', -500)], live: [] },
  {
    late: 'a debt, after the customer was added anew',
    // The new entry doesn't match the deleted Akua, so it becomes a customer of its own. The debt
    // still names Akua, who is then merged into the live customer with her phone, and the 500
    // moves there.
    rows: () => [operation('customers', { id: 'anew', name: 'Akua', phone: '+233244812718' }), ledgerRow('debit', 500)],
    live: [['anew', 500]],
  },
])('nothing owed is lost when a deleted customer gets $late', async ({ rows, live }) => {
  await (await cloud.signIn('kwabena')).push(operation('customers', { id: akua }, 'delete'));
  await (await cloud.signIn('kwabena')).push(...rows());
  const found = await cloud.rows('customers', { phone: '+233244812718', deleted_at: null, is_active: true });
  expect(found.map(({ id, credit_balance_cents }) => [id, credit_balance_cents])).toEqual(live);
});

test('store credit that comes to a deleted customer brings them back; what they had before does not', async () => {
  const till = await cloud.signIn('kwabena');
  const cheque = ledgerRow('cheque', -5000, { cheque_details: { status: 'pending' } });
  // The payment leaves her with a balance of -500, which doesn't prevent deletion, and the pending
  // cheque counts for nothing so far.
  await till.push(ledgerRow('payment', -500), cheque);
  await till.push(operation('customers', { id: akua }, 'delete'));
  // An unrelated request must not bring her back for the 500 of credit she already had when she
  // was deleted.
  await till.push(operation('customers', { id: 'somebody', name: 'Esi' }));
  expect(await cloud.row('customers', akua)).toMatchObject({ deleted_at: expect.any(String) });
  const cleared = { ...cheque.payload, cheque_details: { status: 'cleared' } };
  // Clearing moves the balance from -500 to -5500. It changed within this request and isn't 0, so
  // she is restored.
  await till.push(operation('credit_transactions', cleared, 'update'));
  expect(await cloud.row('customers', akua)).toMatchObject({ deleted_at: null, is_active: true });
});

test('a customer stays switched off, also when a till that knows it takes their payment, until they are added anew', async () => {
  const till = await cloud.signIn('kwabena');
  const seen = await cloud.row('customers', akua);
  const [{ row }] = await till.push(operation('customers', { ...seen, is_active: 0 }, 'update'));
  expect(row).toMatchObject({ is_active: false, deleted_at: null });

  // Spreading the returned row sends its latest version along, and the unchanged is_active must
  // not switch her on again.
  const later = operation('customers', { ...row, is_active: 0, town: 'Bomso' }, 'update');
  // A customer who is switched off but not deleted still matches by phone, so this entry merges
  // into Akua and switches her on, where a deleted one would be passed over.
  const anew = operation('customers', { id: 'anew', name: 'Akua', phone: row.phone, is_active: true });
  const inactive = operation('customers', { id: 'imported', name: 'Esi', is_active: false });
  expect(await till.push(later, inactive)).toMatchObject([
    { success: true, row: { is_active: false, town: 'Bomso' } },
    { success: true, row: { is_active: false } },
  ]);
  await till.succeed('POST', '/sync/customers/check-phone', { phone: row.phone });
  expect(await till.push(anew)).toMatchObject([{ winner_id: akua, row: { is_active: true } }]);
});

// The last value is the is_active expected afterwards. Somebody without the right gets an answer
// with the row still active, for an existing customer and a new one alike.
test.each([
  ['who may delete customers', 'kwabena', false],
  ['who may not', 'yaw', true],
] as const)('customers are switched off by somebody %s', async (_, person, is_active) => {
  const off = operation('customers', { id: akua, is_active: false }, 'update');
  const entered = operation('customers', { id: 'entered', name: 'Esi', is_active: false });
  const results = await (await cloud.signIn(person)).push(off, entered);
  expect(results).toMatchObject([{ row: { is_active } }, { row: { is_active } }]);
});

test('a cover opens the book until it ends, by itself or with a transfer, and a claimed customer is taken', async () => {
  const [manager, rep] = [await cloud.signIn('kwabena'), await cloud.signIn('yaw')];
  const canteen = `${customers}/${demoCustomerId('canteen')}`;
  const owing = async () =>
    (await rep.succeed('GET', `${customers}/outstanding`)).customers.map(({ due_cents }: any) => due_cents);
  const cover = { rep_user_id: DEMO_PEOPLE.yaw.id };

  expect((await rep.call('POST', `${canteen}/covers`, cover)).body.permission).toBe('agents:manage');
  const { data } = await manager.succeed('POST', `${canteen}/covers`, cover);
  expect((await manager.call('POST', `${canteen}/covers`, cover)).body.code).toBe('OPEN_COVER_EXISTS');
  // The canteen's 228000 joins the three debts of the rep's own book only while the cover is open.
  expect(await owing()).toEqual([228000, 38500, 31600, 26000]);

  await manager.succeed('POST', `${canteen}/covers/${data.id}/end`, {});
  expect(await owing()).toEqual([38500, 31600, 26000]);
  await manager.succeed('POST', `${canteen}/covers`, cover);
  // Nobody ends the second cover by hand here; the transfer alone must take the canteen out of the
  // rep's list.
  await manager.succeed('POST', `${canteen}/transfer`, { to_owner_id: DEMO_PEOPLE.akosua.id });
  expect(await owing()).toEqual([38500, 31600, 26000]);
  expect((await rep.call('POST', `${canteen}/claim`, {})).body.code).toBe('CUSTOMER_ALREADY_CLAIMED');
});

test('a rep recommends deleting a customer of their book, and a manager decides once', async () => {
  const [manager, rep] = [await cloud.signIn('kwabena'), await cloud.signIn('yaw')];
  const queue = `/stores/${DEMO_OUTLETS.adum.id}/customer-delete-recommendations`;
  const recommend = (customer_id: string) => rep.call('POST', queue, { customer_id, reason: 'Moved to Tamale' });

  // Akua is in the store pool at first, so the rep has to claim her before recommending anything
  // about her.
  expect((await recommend(akua)).body).toMatchObject({ code: 'CUSTOMER_COVER_REQUIRED', refresh: true });
  await rep.succeed('POST', `${customers}/${akua}/claim`, {});
  const { id } = (await recommend(akua)).body.data;
  // Recommending the same customer again returns the open recommendation, so the queue holds her
  // once.
  expect((await recommend(akua)).body.data.id).toBe(id);
  // The newest comes first; the other one is already in the demo data and is dismissed below to
  // empty the queue.
  const [newest, other] = (await manager.succeed('GET', queue)).data;
  expect(newest).toMatchObject({ id, customer_name: 'Akua Donkor' });

  await manager.succeed('POST', `${queue}/${id}/approve`, {});
  expect(await cloud.row('customers', akua)).toMatchObject({ deleted_at: expect.any(String) });
  expect((await manager.call('POST', `${queue}/${id}/dismiss`, {})).status).toBe(409);
  await manager.succeed('POST', `${queue}/${other.id}/dismiss`, {});
  expect((await manager.succeed('GET', queue)).data).toEqual([]);
});

test('an institution stays while customers stand under it, and they outlive its departments', async () => {
  const manager = await cloud.signIn('kwabena');
  const { id, slug } = await manager.succeed('POST', '/institutions', { name: 'Prempeh College' });
  expect((await manager.call('POST', '/institutions', { name: 'Other', slug })).status).toBe(409);
  const departments = `/institutions/${id}/departments`;
  const science = await manager.succeed('POST', departments, { name: 'Science' });
  // The dates are sent out of order and with a duplicate: [15, 1, 15] is stored as [1, 15].
  const plan = { assigned_dates: [15, 1, 15], sms_slot_1: 'Your goods come today.', sms_slot_2: null };
  await manager.succeed('PATCH', `${departments}/${science.id}/settings`, plan);
  expect((await manager.succeed('GET', departments)).data).toMatchObject([{ ...plan, assigned_dates: [1, 15] }]);

  await manager.push(
    operation('customers', { id: 'teacher', name: 'Mr Osei', employer_institution_id: id, department_id: science.id }),
  );
  expect((await manager.call('DELETE', `/institutions/${id}`)).status).toBe(409);
  await manager.succeed('DELETE', `${departments}/${science.id}`);
  // Deleting the department clears only that link. The teacher still belongs to the institution,
  // so it can't be deleted until the teacher is.
  expect(await cloud.row('customers', 'teacher')).toMatchObject({ department_id: null, employer_institution_id: id });
  await manager.push(operation('customers', { id: 'teacher' }, 'delete'));
  await manager.succeed('DELETE', `/institutions/${id}`);
  expect((await manager.succeed('GET', '/institutions/me')).data.map((each: any) => each.id)).not.toContain(id);
});

test('a customer whom a manager has given to a colleague stays theirs, whatever older entry gets their number', async () => {
  const [rep, manager] = [await cloud.signIn('yaw'), await cloud.signIn('kwabena')];
  const enter = (id: string, phone: string) =>
    rep.push(operation('customers', { id, name: 'Ama', phone, primary_owner_id: DEMO_PEOPLE.yaw.id }));
  await enter('older', '0244000101');
  // An hour between the two makes it certain which entry is older, so that age speaks for the
  // rep's customer and the manager's transfer has to outweigh it.
  await cloud.advanceClock(HOUR_MS);
  await enter('given', '0244000102');
  const form = { to_owner_id: DEMO_PEOPLE.kwabena.id, reason: 'Closer' };
  await manager.succeed('POST', `/stores/${manager.storeId}/customers/given/transfer`, form);
  const { version } = await cloud.row('customers', 'older');
  await rep.push(operation('customers', { id: 'older', phone: '0244000102', version }, 'update'));
  expect(await cloud.row('customers', 'given')).toMatchObject({ primary_owner_id: DEMO_PEOPLE.kwabena.id });
});
