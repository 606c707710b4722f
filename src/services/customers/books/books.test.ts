/*
 * Plays through the life of a customer's ownership against a synced device and a cloud: covering,
 * transferring, claiming, and recommending for deletion. The device starts as kwabena, who acts as
 * the manager, and newDevice changes who is signed in. Changes made directly in the cloud stand
 * for a colleague's work and reach the device with a sync, so the order of change, sync and check
 * is part of what is tested.
 */
import { expect, test } from 'vitest';
import { getRow } from '#db/rows.ts';
import { DEMO_PEOPLE, demoCustomerId, demoMemberId } from '#tests/cloud.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { operation } from '../../../../cloud/testing/operations.ts';
import { getCustomerById, getCustomersByStore } from '../customer-list.ts';
import { createCustomer, updateCustomer } from '../customer-records.ts';
import {
  approveCustomerDeleteRecommendation,
  dismissCustomerDeleteRecommendation,
  listCustomerDeleteRecommendations,
  recommendCustomerDelete,
} from '../delete-recommendations.ts';
import { listAssignmentHistory } from '../offered.ts';
import {
  applyAssignmentCovers,
  applyAssignmentTransfers,
  listAssignmentCovers,
  listAssignmentCustomers,
  listAssignmentReps,
  listOutletTransfers,
} from './assignment.ts';
import { claimCustomer } from './claims.ts';
import { canViewerOpenCustomer, listCoveringOwners } from './cover-reads.ts';
import { createCover, endCover, listOwnerHistory, transferOwnership } from './covers.ts';
import { ownerBookSelectionToListScope } from './owner-book.ts';
import { listManagerRepBook } from './rep-book.ts';

const device = useSyncedDevice('kwabena');
const { storeId, cloud } = device;
const [yaw, akosua] = [DEMO_PEOPLE.yaw.id, DEMO_PEOPLE.akosua.id];
const [adwoa, kofi, akua] = [demoCustomerId('adwoa'), demoCustomerId('kofi'), demoCustomerId('akua')];
/**
 * The whole of Yaw's book, which is why his bookCount is 4 below. Adwoa comes first, and the batch
 * test covers her in advance.
 */
const YAWS = ['adwoa', 'efua', 'bantama', 'suame'].map(demoCustomerId);

/**
 * Reads the customer afresh from the device at each call, so the answer follows whatever has been
 * changed or synced by then.
 */
const mayOpen = async (viewer: string, id: string, allowUnclaimed = false) =>
  canViewerOpenCustomer(storeId, viewer, await getCustomerById(id), allowUnclaimed);

/**
 * The role is changed in the cloud, so the device treats her as a rep only after the sync.
 */
async function makeAkosuaARep(): Promise<void> {
  await cloud.change('store_members', 'update', { id: demoMemberId('akosua'), role: 'agent' });
  await device.sync();
}

/**
 * Returns the names that the customer list gives for the picked scopes. With no keys the rep gets
 * the book as a whole, both owned and covered.
 */
async function namesIn(viewer: string, ...keys: string[]): Promise<string[]> {
  const scope = ownerBookSelectionToListScope({ kind: 'scopes', keys }, viewer);
  return (await getCustomersByStore({ store_id: storeId, ...scope })).customers.map(({ name }) => name);
}

test("a rep opens another's customer only while the cover lasts, on a second device too", async () => {
  await makeAkosuaARep();
  // Adwoa belongs to Yaw, so allowing unclaimed customers does not help; Kofi is in the pool and
  // opens only when they are allowed.
  expect([await mayOpen(akosua, adwoa, true), await mayOpen(akosua, kofi), await mayOpen(akosua, kofi, true)]).toEqual([
    false,
    false,
    true,
  ]);
  // The walk-in customer stays closed even when unclaimed customers are allowed.
  expect(await mayOpen(akosua, demoCustomerId('walkin'), true)).toBe(false);
  expect(await canViewerOpenCustomer(storeId, akosua, { id: 'x', store_id: 'other outlet' }, true)).toBe(false);

  const cover = await createCover(storeId, adwoa, akosua, 'Sick');
  await createCover(storeId, kofi, akosua);
  // The covers were made on the manager's device, so Akosua's new one has to learn of them through
  // the cloud.
  await device.newDevice('akosua');
  await device.sync();
  expect(await mayOpen(akosua, adwoa)).toBe(true);
  expect((await listCoveringOwners(storeId, akosua)).map(({ displayName }) => displayName)).toEqual([
    'Store pool',
    'Yaw Darko',
  ]);
  expect(await namesIn(akosua)).toEqual(['Kofi Asante', 'Mama Adwoa Provisions']);
  // She owns nobody, so "mine" adds no one, and "covering:pool" keeps Kofi but leaves out Adwoa,
  // whose owner is Yaw.
  expect(await namesIn(akosua, 'mine', 'covering:pool')).toEqual(['Kofi Asante']);
  // Holding a cover does not allow a rep to end it.
  await expect(endCover(storeId, adwoa, cover.id)).rejects.toMatchObject({ statusCode: 403 });
  await expect(listOwnerHistory(storeId, demoCustomerId('efua'))).rejects.toMatchObject({
    code: 'CUSTOMER_COVER_REQUIRED',
  });

  await device.newDevice('kwabena');
  await endCover(storeId, adwoa, cover.id);
  // Checked before and after the sync: ending the cover has to work on the device at once, and the
  // sync must not bring it back.
  expect(await mayOpen(akosua, adwoa)).toBe(false);
  await device.sync();
  expect(await mayOpen(akosua, adwoa)).toBe(false);
});

test('a batch goes on past a refusal; a rep whose whole book is covered is on leave; a transfer ends the covers', async () => {
  await makeAkosuaARep();
  // Made ahead of the batch so that its first customer is refused and the other three show that it
  // went on.
  await createCover(storeId, adwoa, akosua);
  const chips = async () => (await listManagerRepBook(storeId)).chips.map(({ label }) => label);
  // One of Yaw's four customers is covered here, which is not enough for leave; the label changes
  // once the batch has covered the rest.
  expect(await chips()).toEqual(['All', 'Akosua', 'Yaw', 'Store pool']);
  expect(await applyAssignmentCovers({ storeId, customerIds: YAWS, repUserId: akosua, reason: null })).toEqual({
    ok: 3,
    failed: 1,
    lastError: 'That Sales Rep already has an open cover on this customer.',
  });
  expect(await chips()).toContain('Yaw (leave)');
  // Akosua's 4 covers are the one made in advance and the 3 from the batch. Yaw still owns all
  // four customers, since a cover does not move them.
  expect(await listAssignmentReps(storeId)).toMatchObject([
    { bookCount: 0, coveringCount: 4, onLeave: false },
    { bookCount: 4, coveringCount: 0, onLeave: true },
  ]);

  await applyAssignmentTransfers({ storeId, customerIds: [adwoa], toOwnerId: null, reason: 'Moved' });
  // Four covers were open, and the transfer closed the one on Adwoa.
  expect(await listAssignmentCovers(storeId)).toHaveLength(3);
  await device.sync();
  // The spaces around the query must not matter, and the pool filter keeps out customers who are
  // still Yaw's.
  expect(await listManagerRepBook(storeId, { filter: { kind: 'pool' }, query: ' bantama ' })).toMatchObject({
    totalCount: 1,
    rows: [{ id: adwoa, ownerName: 'Store pool', isCovered: false }],
  });

  // Kept as a function because it runs twice, once online to compare and once offline to see it
  // fail.
  const ofSome = async () =>
    listAssignmentHistory(
      storeId,
      await listAssignmentCustomers(storeId, { kind: 'all' }),
      await listAssignmentReps(storeId),
    );
  const transfers = await listOutletTransfers(storeId);
  // The history gathered from a list of customers and the one read for the whole outlet have to
  // agree entry by entry.
  expect(transfers).toEqual(await ofSome());
  expect(transfers[0]).toMatchObject({
    customerId: adwoa,
    fromName: 'Yaw Darko',
    toName: 'Store Pool',
    reason: 'Moved',
  });
  device.setOnline(false);
  await expect(ofSome()).rejects.toThrow();
  await expect(listOutletTransfers(storeId)).rejects.toThrow();
  await expect(transferOwnership(storeId, adwoa, yaw)).rejects.toThrow('Transfer ownership needs a connection.');
  // The refused transfer must leave nothing behind on the device: Adwoa is still in the pool.
  expect(await getRow('customers', adwoa)).toMatchObject({ primary_owner_id: null });
});

test('the customers of a rep who left are still found under their name, until others take them over', async () => {
  await cloud.change('store_members', 'update', { id: demoMemberId('yaw'), status: 'revoked' });
  await device.sync();
  // Akosua has no chip, as this test does not make her a rep.
  expect((await listManagerRepBook(storeId)).chips.map(({ label }) => label)).toEqual([
    'All',
    'Yaw (left)',
    'Store pool',
  ]);
  expect(await listAssignmentReps(storeId)).toMatchObject([{ displayName: 'Yaw Darko', bookCount: 4, hasLeft: true }]);

  await applyAssignmentTransfers({ storeId, customerIds: YAWS, toOwnerId: null, reason: null });
  // A rep who has left is listed only while customers remain in the book, so the last transfer
  // removes the entry.
  expect(await listAssignmentReps(storeId)).toEqual([]);
  // The name survives in the history even though Yaw is no longer among the reps.
  expect((await listOutletTransfers(storeId))[0]).toMatchObject({ fromName: 'Yaw Darko', toName: 'Store Pool' });
});

test('a customer who was just added can be covered and handed over at once', async () => {
  // No sync follows, so the cover and the transfer have to cope with a customer who was created on
  // this device a moment ago.
  const { id } = await createCustomer({ store_id: storeId, name: 'New Shop' });
  expect(await createCover(storeId, id, yaw)).toMatchObject({ customer_id: id, rep_user_id: yaw });
  await transferOwnership(storeId, id, yaw);
  expect(await getRow('customers', id)).toMatchObject({ primary_owner_id: yaw });
});

test('the rep who loses a claim learns who won', async () => {
  // The manager is signed in here, and claiming is refused to them even though Kofi is free.
  await expect(claimCustomer(storeId, kofi)).rejects.toMatchObject({ kind: 'forbidden' });
  await device.newDevice('yaw');
  device.setOnline(false);
  await expect(claimCustomer(storeId, kofi)).rejects.toMatchObject({ kind: 'offline' });
  device.setOnline(true);
  expect(await claimCustomer(storeId, kofi)).toMatchObject({ primary_owner_id: yaw });
  await expect(claimCustomer(storeId, 'gone')).rejects.toMatchObject({ kind: 'not_found' });

  const manager = await cloud.signIn('kwabena');
  // Goes through a separate session, so Yaw's device has not been told that Akua now has an owner
  // when it tries to claim.
  await manager.succeed('POST', `/stores/${storeId}/customers/${akua}/transfer`, { to_owner_id: akosua });
  await expect(claimCustomer(storeId, akua)).rejects.toMatchObject({ kind: 'already_claimed' });
  // Polled without a sync called by the test: after losing, the device has to pick up the new
  // owner by itself, and the customer closes to Yaw.
  await expect.poll(() => mayOpen(yaw, akua, true)).toBe(false);
  await device.sync();
});

test('an edit after a claim keeps what a colleague typed in between', async () => {
  await device.newDevice('yaw');
  const manager = await cloud.signIn('kwabena');
  // Pushed straight to the cloud after Yaw's device was set up and not synced by the test, so the
  // claim and the edit follow a change made elsewhere.
  await manager.push(operation('customers', { id: kofi, notes: 'Ring twice' }, 'update'));
  await claimCustomer(storeId, kofi);
  await updateCustomer(kofi, { town: 'Ho' });
  await device.sync();
  // The edit names only the town. If it sent the whole customer from an older copy, the
  // colleague's note would be lost.
  expect(await cloud.rows('customers', { id: kofi })).toMatchObject([{ notes: 'Ring twice', town: 'Ho' }]);
});

test('a recommended customer goes only when a manager agrees and nothing is owed', async () => {
  // Puts Akua in Yaw's book first, so that he recommends two customers of his own: one who owes
  // money and one who does not.
  await transferOwnership(storeId, akua, yaw);
  await device.newDevice('yaw');
  const [debtor, idle] = [
    await recommendCustomerDelete(storeId, adwoa, 'Shop has closed'),
    await recommendCustomerDelete(storeId, akua, 'Moved to Accra'),
  ];
  await expect(approveCustomerDeleteRecommendation(storeId, idle.id)).rejects.toMatchObject({ statusCode: 403 });

  await device.newDevice('kwabena');
  // The debt stops even a manager; the recommendation stays open until it is dismissed on the next
  // line.
  await expect(approveCustomerDeleteRecommendation(storeId, debtor.id)).rejects.toThrow('still owes');
  await dismissCustomerDeleteRecommendation(storeId, debtor.id);
  await approveCustomerDeleteRecommendation(storeId, idle.id);
  await device.sync();
  // The one that remains was not made in this test, so dismissing and approving took away just the
  // two that were.
  expect(await listCustomerDeleteRecommendations(storeId)).toMatchObject([{ customer_name: 'Suame Cold Store' }]);
  expect((await listManagerRepBook(storeId, { query: 'Akua' })).rows).toEqual([]);
});
