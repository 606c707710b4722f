/*
 * Runs the customer service against a test database and checks both what it returns and what it
 * leaves in the outbox. The database and the device are shared by the tests, and the device is
 * reset before each of them, so that no queue or cloud answer carries over. Customers are seeded
 * straight into the table, which queues nothing, so whatever the outbox holds afterwards came from
 * the service call under test. Where the cloud matters, a test resets the device again with a
 * handler that plays its reply.
 */
import { beforeEach, expect, test } from 'vitest';
import { getRow, insertRow, upsertRows } from '#db/rows.ts';
import { PHONE_COLUMNS } from '#db/schema/customer-phones.ts';
import type { Row } from '#db/schema/index.ts';
import { listOpenQueueItems } from '#services/outbox/queries.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import type { BookScope } from './books/scope.ts';
import { filterCustomerOutstandingRows, listCustomerOutstandingRows } from './collecting/debtors.ts';
import { customerService as service } from './customer-service.ts';
import { validateCustomersCsv } from './offered.ts';

useTestDatabase();
beforeEach(() => void resetDevice());

/**
 * The defaults come before the spread row, so a test can override them. An unnamed customer is
 * called by their id, which is why results can be checked by name as well as by id.
 */
const seed = (...rows: Partial<Row<'customers'>>[]) =>
  upsertRows(
    'customers',
    rows.map((row) => ({ store_id: 's', name: row.id, ...row })),
  );
const ids = (rows: { id: string }[]) => rows.map(({ id }) => id);
/**
 * The payload is stored as JSON text; it is parsed and laid flat beside the operation, so one
 * expectation can cover both.
 */
const queued = async () =>
  (await listOpenQueueItems()).map((row) => ({ operation: row.operation, ...JSON.parse(row.payload) }));

// Each case is laid over a valid customer called "New", so only the named field can cause the
// refusal. The phone differs from the seeded one in spacing and prefix, and the email and name in
// case, yet they count as the same. 256 characters is one more than the limit.
test.each([
  [{ phone: '024 481 2717' }, 'phone number already exists'],
  [{ email: 'KOFI@mail.test' }, 'email address already exists'],
  [{ name: 'ESI' }, 'exact name and no contact info'],
  [{ name: ' ' }, 'Customer name cannot be empty'],
  [{ name: 'A'.repeat(256) }, 'Customer name is too long'],
  [{ party_type: 'institution' as const }, 'require an institution'],
])('a new customer with %o is refused', async (fields, message) => {
  // Esi has neither phone nor email, which the refusal by name alone depends on.
  await seed({ id: 'kofi', phone: '+233 24 481 27 17', email: 'kofi@mail.test' }, { id: 'esi' });
  await expect(service.createCustomer({ store_id: 's', name: 'New', ...fields })).rejects.toThrow(message);
  // A refused customer must leave nothing behind that would still be uploaded.
  expect(await queued()).toEqual([]);
});

// Runs once for each phone column, so a column added to that list is covered here without a
// change.
test.each(PHONE_COLUMNS)('whoever has a number as their %s is found by it everywhere', async (column) => {
  // The number is stored in its international form but typed in the local one below. The balance
  // of 100 is needed for the debtors' list, which would otherwise not hold this customer.
  await seed({ id: 'kofi', [column]: '+233244812717', credit_balance_cents: 100 });
  const typed = '024 481 2717';
  const found = {
    form: await service.findOutletPhoneLabels('s', typed),
    list: (await service.getCustomersByStore({ store_id: 's', query: typed })).customers,
    till: await service.quickSearch('s', typed),
    owners: await service.searchOutletPersonOwners('s', typed),
    debtors: filterCustomerOutstandingRows(await listCustomerOutstandingRows('s'), typed),
  };
  // The key is passed as the message, so a failure tells which of the five lookups missed the
  // customer.
  for (const [where, rows] of Object.entries(found)) expect(rows, where).toMatchObject([{ name: 'kofi' }]);
  await expect(service.createCustomer({ store_id: 's', name: 'New', phone: typed })).rejects.toThrow('already exists');
  // An import does not refuse the row as the form does; it marks it for review and names the
  // customer who has the number.
  const { outcomes } = await validateCustomersCsv('s', `Name,Phone\nAma,${typed}`);
  expect(outcomes).toMatchObject([{ status: 'review', reason: 'Phone already used by existing customer "kofi".' }]);
});

test('a double tap adds one customer, and a business may share their phone', async () => {
  const kofi = { store_id: 's', name: 'Kofi', phone: '0244812717' };
  // Both calls start before either has finished. One of them is refused as a duplicate, and
  // allSettled keeps that rejection from failing the test.
  await Promise.allSettled([service.createCustomer(kofi), service.createCustomer(kofi)]);
  await service.createCustomer({ ...kofi, party_type: 'business', credit_limit_cents: 500 });
  // Two entries for three calls: one person and the business. The credit limit must travel in the
  // business's upload.
  expect(await queued()).toMatchObject([{ phone: '+233244812717' }, { credit_limit_cents: 500 }]);
});

test('the cloud is asked only about a changed phone, and only its "taken" stops an edit', async () => {
  await seed({ id: 'kofi', phone: '+233244812717' });
  // From here on the cloud answers every request with a conflict.
  resetDevice(() => Response.json({ message: 'Conflict' }, { status: 409 }));
  // This is the stored number in its local spelling. It becomes +233244812717 again and so counts
  // as unchanged; had the cloud been asked, its 409 would have stopped the edit.
  await service.updateCustomer('kofi', { phone: '0244812717' });
  await expect(service.updateCustomer('kofi', { phone: '+233200000001' })).rejects.toThrow('already exists');
  // A server error says nothing about the number, so the edit must go through.
  resetDevice(() => new Response('', { status: 500 }));
  expect(await service.updateCustomer('kofi', { phone: '+233200000001' })).toMatchObject({ phone: '+233200000001' });
});

test('an edit changes what it names, and an empty one sends nothing', async () => {
  await seed({ id: 'kofi', town: 'Tafo', notes: 'x', latitude: 6, longitude: -1, department_id: 'd' });
  await service.updateCustomer('kofi', {});
  expect(await queued()).toEqual([]);
  // Only latitude is given, which makes half a pin, so both sides are cleared although a longitude
  // of -1 was stored. Turning the person into a business drops the department, the empty note
  // becomes null, and the town, which is not named, stays.
  expect(await service.updateCustomer('kofi', { notes: '', latitude: 7, party_type: 'business' })).toMatchObject({
    town: 'Tafo',
    notes: null,
    latitude: null,
    longitude: null,
    department_id: null,
  });
});

// One cent owed is enough to block a removal, while a balance of -5, money the customer has in
// hand, is not.
test('neither the walk-in nor somebody who owes can be removed', async () => {
  await seed(
    { id: 'walk', is_default: 1 },
    { id: 'owes', credit_balance_cents: 1 },
    { id: 'ahead', credit_balance_cents: -5 },
  );
  await expect(service.deleteCustomer('walk')).rejects.toThrow('Cannot delete the default customer');
  await expect(service.deleteCustomer('owes')).rejects.toThrow('still owes money');
  // An unknown id is passed over without an error, and the queue below shows no trace of it.
  await service.deleteCustomer('unknown');
  await service.deleteCustomer('ahead');
  expect(await queued()).toMatchObject([
    { id: 'ahead', operation: 'update', is_active: false, deleted_at: expect.any(String) },
  ]);
});

test('two callers at the first start make one walk-in', async () => {
  const [first, second] = await Promise.all(['s', 's'].map((storeId) => service.getOrCreateDefaultCustomer(storeId)));
  expect(await queued()).toMatchObject([{ id: first?.id, is_default: true }]);
  expect(second).toEqual(first);
});

// "removed" is the oldest but was deleted, and "named" is older than "old" but only bears the name
// without the flag. That leaves "old" from 2021 ahead of "young" from 2022.
test('several walk-ins fold into the oldest flagged one that was not removed', async () => {
  await seed(
    { id: 'removed', is_default: 1, created_at: '2019', is_active: 0, deleted_at: '2020' },
    { id: 'named', name: 'Walk-in Customer', created_at: '2020', credit_balance_cents: 1 },
    { id: 'young', is_default: 1, created_at: '2022', credit_balance_cents: 20 },
    { id: 'old', is_default: 1, created_at: '2021', credit_balance_cents: 300 },
  );
  await insertRow('credit_transactions', { id: 'row', store_id: 's', customer_id: 'young', amount_cents: 20 });
  // The survivor takes over the balances: 300 + 20 + 1 = 321.
  expect(await service.getOrCreateDefaultCustomer('s')).toMatchObject({ id: 'old', credit_balance_cents: 321 });
  // The ledger row must follow its balance to the survivor.
  expect((await getRow('credit_transactions', 'row'))?.customer_id).toBe('old');
  expect(await queued()).toMatchObject([
    { operation: 'delete', id: 'young', merge_into_customer_id: 'old', loser_is_default: true },
    { operation: 'delete', id: 'removed' },
    { operation: 'delete', id: 'named', loser_is_default: false },
  ]);
});

test('a removed customer who becomes the walk-in is there again', async () => {
  await seed({ id: 'named', name: 'Walk-in Customer', is_active: 0, deleted_at: '2020' });
  await service.getOrCreateDefaultCustomer('s');
  // The till lists only active customers, so being found here shows that the walk-in was switched
  // on again.
  expect(ids(await service.quickSearch('s', ''))).toEqual(['named']);
});

test('the list pages, and sums over all that match', async () => {
  await seed(
    { id: 'a', credit_balance_cents: 700 },
    { id: 'b', credit_balance_cents: -200 },
    { id: 'off', credit_balance_cents: 50, is_active: 0 },
    { id: 'walk', is_default: 1 },
    { id: 'elsewhere', store_id: 'other', credit_balance_cents: 9 },
  );
  // The edit leaves an upload waiting, which is what turns has_pending_sync on for "a" alone.
  await service.updateCustomer('a', { town: 'Tafo' });
  // Three customers match: "walk", "a" and "b". The page holds two, but the summary also counts
  // the 200 that "b" has in credit. Neither the switched-off customer nor the one of another
  // outlet is in it.
  expect(await service.getCustomersByStore({ store_id: 's', limit: 2 })).toMatchObject({
    customers: [
      { id: 'walk', has_pending_sync: false },
      { id: 'a', has_pending_sync: true },
    ],
    totalCount: 3,
    hasMore: true,
    balanceSummary: { owingCount: 1, dueCents: 700, creditCents: 200 },
  });
  const switchedOff = await service.getCustomersByStore({ store_id: 's', creditFilter: 'switched_off_owing' });
  expect(ids(switchedOff.customers)).toEqual(['off']);
  // The outlet's total does include the switched-off debtor, 700 + 50, and the credit of "b" is
  // not taken off.
  expect(await service.getTotalOutstandingCredit('s')).toBe(750);
});

// Blank text lists the walk-in, then the latest buyer, then whoever never bought. A part of a
// local number finds the international one, "%" matches only a real percent sign, and an
// institution's name finds its customer whatever the case.
test.each([
  ['  ', ['walk', 'recent', 'never']],
  ['024 481', ['never']],
  ['%', ['recent']],
  ['CLINIC', ['recent']],
])('the till searches for "%s"', async (text, found) => {
  await insertRow('institutions', { id: 'i', name: 'Ashtown Clinic' });
  await seed(
    { id: 'never', phone: '+233244812717' },
    { id: 'recent', name: 'Zed 100%', last_purchase_at: '2026', institution_id: 'i' },
    { id: 'walk', is_default: 1 },
    { id: 'off', is_active: 0 },
  );
  expect(ids(await service.quickSearch('s', text))).toEqual(found);
});

// The teller has no institution of their own, so the flag has to come from the employer.
test("a person's department is a branch where their employer has branches", async () => {
  await insertRow('institutions', { id: 'bank', name: 'Rural Bank', is_branch: 1 });
  await seed({ id: 'teller', employer_institution_id: 'bank' });
  expect(await service.getCustomerById('teller')).toMatchObject({ institution_is_branch: 1 });
});

// Yaw is the viewer. His own book includes whom he covers but not the walk-in, even though he is
// its owner. A covering scope without an owner finds nobody. The scope keys find the customer
// without an owner and Efua's covered one, but not Yaw's own.
test.each<[BookScope, string[]]>([
  [{ ownerBook: 'book' }, ['covered', 'own']],
  [{ ownerBook: 'covering', coveringOwnerId: null }, []],
  [{ ownerBook: 'covering_scopes', coveringScopeKeys: ['unclaimed', 'covering:efua'] }, ['covered', 'pool']],
])('a rep sees %j', async (scope, found) => {
  await seed(
    { id: 'own', primary_owner_id: 'yaw' },
    { id: 'walk', is_default: 1, primary_owner_id: 'yaw' },
    { id: 'covered', primary_owner_id: 'efua' },
    { id: 'ended', primary_owner_id: 'efua' },
    { id: 'pool' },
  );
  const cover = { store_id: 's', rep_user_id: 'yaw', starts_at: '2026' };
  await insertRow('customer_service_covers', { ...cover, id: '1', customer_id: 'covered' });
  // This cover has an end, so its customer must stay out of every result.
  await insertRow('customer_service_covers', { ...cover, id: '2', customer_id: 'ended', ends_at: '2026' });
  expect(ids(await service.quickSearch('s', '', { ...scope, viewerUserId: 'yaw' }))).toEqual(found);
});
