// A manager and a cashier take turns at one till, and either sends what the other did.
import { beforeEach, describe, expect, test } from 'vitest';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { getOrCreateDeviceId } from '#platform/device-identity.ts';
import { setNetworkOnline } from '#platform/network.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { authHooks } from '#services/auth/hooks.ts';
import { drainSyncThenLogout } from '#services/auth/session/membership-loss.ts';
import { logout } from '#services/auth/session/sign-out.ts';
import { login, loginWithOfflinePasscode } from '#services/auth/sign-in/login.ts';
import { thawFrozenRows } from '#services/outbox/frozen-work.ts';
import { markFailed } from '#services/outbox/marks.ts';
import { listOpenQueueItems } from '#services/outbox/queries.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { countChangesWaiting } from '#services/outbox/whole-changes.ts';
import { recordLocalSale } from '#services/sales/transactions/record-sale.ts';
import { voidTransaction } from '#services/sales/transactions/void-sale.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, demoMemberId, demoProductId, useTestCloud } from '#tests/cloud.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { resetSession } from '#tests/session.ts';
import { createUser } from '../../../../cloud/auth/accounts.ts';
import { setPasscode } from '../../../../cloud/auth/passcodes.ts';
import { createBusiness, createOutlet } from '../../../../cloud/stores/outlets.ts';
import { sale } from '../../../../cloud/testing/operations.ts';
import { wireSyncEngine } from '../../../start/sync.ts';
import { converge } from '../download/convergence.ts';
import { downloadAndBootstrapStore } from '../download/store/download-store.ts';
import { listOutboundStatusItems, sumUnsentSales } from '../health/status.ts';
import { sendReviewedAgain } from '../review/decisions.ts';
import { explainSyncReviewItem } from '../review/explain.ts';
import { listNeedsReview } from '../review/review-list.ts';

const db = useTestDatabase();
const cloud = useTestCloud();
const storeId = DEMO_OUTLETS.adum.id;
const { akosua, kwabena } = DEMO_PEOPLE;

/**
 * The network comes on before the login, which asks the cloud. Rows that were frozen are thawed
 * before the sync, so that they can go up in the same cycle and the test can look at the result at
 * once.
 */
const signIn = async (person: { phone: string; passcode: string }, outletId: string | null = storeId) => {
  setNetworkOnline(true);
  await login(person.phone, person.passcode, outletId);
  await thawFrozenRows();
  await triggerForegroundSync();
};

/**
 * Sells one bag at 3200 for cash at the outlet given, by default the one of the shared till. It
 * works without a network, and the sale then waits in the outbox.
 */
async function sell(outletId = storeId): Promise<string> {
  const transactionId = newSyncUuid();
  const money = { subtotalCents: 3200, taxCents: 0, totalCents: 3200 };
  const line = { productId: demoProductId('NP-101'), productName: 'Rice', quantity: 1, unitPriceCents: 3200 };
  const times = { createdAt: nowIso(), updatedAt: nowIso() };
  const items = [{ ...line, subtotalCents: 3200 }];
  await recordLocalSale({
    transactionId,
    storeId: outletId,
    ...money,
    paymentMethod: 'cash',
    paymentStatus: 'completed',
    items,
    ...times,
  });
  return transactionId;
}

/**
 * Asks the cloud. A sale that has not arrived gives undefined, so "completed" also says that it is
 * there, and "cancelled" that its void was taken too.
 */
const statusOf = async (saleId: string) => (await cloud.rows('transactions', { id: saleId }))[0]?.payment_status;

/**
 * Counts what could still speak for a person on this device, in both places where it is kept: the
 * keys in storage that end with the user's id, and the rows of the queue that carry an author
 * token.
 */
async function tokensOf(userId: string) {
  const stored = keyValueStorage.keys().filter((key) => key.includes('author_token') && key.endsWith(userId));
  const sql = 'SELECT id FROM sync_queue WHERE created_by_user_id = ? AND outbox_author_token IS NOT NULL';
  return stored.length + (await db.all(sql, [userId])).length;
}

let saleId: string;

// Every test starts with the manager signed in and one sale already in the cloud. A void of it is
// therefore a change of its own, and not folded into an unsent sale.
beforeEach(async () => {
  resetDevice(cloud.apiUrl);
  resetSession();
  wireSyncEngine();
  await login(kwabena.phone, kwabena.passcode, storeId);
  await downloadAndBootstrapStore(storeId);
  saleId = await sell();
  await triggerForegroundSync();
  // Without a token at the start, a later count of 0 would say nothing about its removal.
  expect(await tokensOf(kwabena.id)).toBeGreaterThan(0);
});

test('a void made without a network goes up with the next cashier, and then nothing can be done in that name', async () => {
  setNetworkOnline(false);
  await voidTransaction(saleId);
  await logout();
  await signIn(akosua);
  // The cashier's sync has sent the void, the queue is empty, and with the last open row the
  // manager's tokens are gone as well.
  expect([await statusOf(saleId), await listOpenQueueItems(), await tokensOf(kwabena.id)]).toEqual([
    'cancelled',
    [],
    0,
  ]);
});

test('a void that a manager has left under Review goes up with the cashier who sends it again', async () => {
  setNetworkOnline(false);
  await voidTransaction(saleId);
  // The ids are noted while the manager is still signed in, since the rows are needed after the
  // sign-out to mark them and to send them again.
  const ids = (await listOpenQueueItems()).map(({ id }) => id);
  await logout();
  await markFailed(ids, 'Needs review', { retryPolicyReason: 'needs_review' });
  setNetworkOnline(true);
  // Uses login and not signIn, which would start a sync by itself. Here the void has to go up
  // because the cashier decides so.
  await login(akosua.phone, akosua.passcode, storeId);
  await sendReviewedAgain(ids);
  await triggerForegroundSync();
  expect([await statusOf(saleId), await listOpenQueueItems()]).toEqual(['cancelled', []]);
});

test('a manager whose line breaks right after the sign-in can leave a void to the next cashier', async () => {
  authHooks.hang({ converge });
  await logout();
  await login(kwabena.phone, kwabena.passcode, storeId);
  // The line breaks as soon as the login returns, without a sync in between. What the manager
  // needs to leave work to others must be there by then.
  setNetworkOnline(false);
  await voidTransaction(saleId);
  await logout();
  await signIn(akosua);
  expect([await statusOf(saleId), await listOpenQueueItems()]).toEqual(['cancelled', []]);
});

// The first void is made in a session that began with a network, the second after a sign-in by
// passcode alone. Both must reach the cloud later, yet nothing left on the device may serve for
// other work.
test('a manager who signs in twice without a network leaves nothing with which others could write in that name', async () => {
  const other = await sell();
  await triggerForegroundSync();
  setNetworkOnline(false);
  await voidTransaction(saleId);
  await logout();
  await loginWithOfflinePasscode({ ...kwabena, storeId });
  await voidTransaction(other);
  await logout();

  // Gathers every text with a dot in it from the queue's tokens and from the whole storage, and
  // not only what is known as a token. A proof kept under an unexpected key is tried as well.
  const left = await db.all<{ proof: string }>('SELECT outbox_author_token AS proof FROM sync_queue');
  const stored = keyValueStorage.keys().map((key) => String(keyValueStorage.getItem(key)));
  const proofs = [...left.map(({ proof }) => proof), ...stored].filter((text) => text?.includes('.'));
  // Guards against an empty search: with no proofs to try, the check of the sellers would be
  // worthless.
  expect(proofs.length).toBeGreaterThan(2);
  const cashier = await cloud.signIn('akosua', 'adum', await getOrCreateDeviceId());
  // Each text found is sent as the author token of a new sale by the cashier. All these sales must
  // stand in the cashier's name, which leaves a single id in the set of sellers.
  const sold = proofs.map((outbox_author_token, index) => ({ ...sale(`sold-${index}`), outbox_author_token }));
  await cashier.push(...sold);
  const sellers = await Promise.all(sold.map((_, index) => cloud.row('transactions', `sold-${index}`)));
  expect([...new Set(sellers.map(({ cashier_id }) => cashier_id))]).toEqual([akosua.id]);

  await signIn(akosua);
  expect([await statusOf(saleId), await statusOf(other), await listOpenQueueItems()]).toEqual([
    'cancelled',
    'cancelled',
    [],
  ]);
});

// A sign-out with a network takes the tokens away, so the offline session that follows has none.
// The sale can go up with a colleague, but the void waits for its author.
test('who signs out with a network leaves no token, and what they do offline afterwards waits for them', async () => {
  await logout();
  expect(await tokensOf(kwabena.id)).toBe(0);

  setNetworkOnline(false);
  await loginWithOfflinePasscode({ ...kwabena, storeId });
  await voidTransaction(saleId);
  const soldOffline = await sell();
  await logout();
  await signIn(akosua);
  // The two equal words mean different things. The first shows that the offline sale has arrived,
  // the second that the void of the other sale has not.
  expect([await statusOf(soldOffline), await statusOf(saleId)]).toEqual(['completed', 'completed']);
  const waiting = (await listNeedsReview()).map((item) => explainSyncReviewItem(item).whatHappened);
  expect(waiting).toContainEqual(expect.stringContaining('signs in here with a network'));

  await logout();
  await signIn(kwabena);
  expect([await statusOf(saleId), await listOpenQueueItems()]).toEqual(['cancelled', []]);
  // They read of the sale that their colleague has sent, and not of the void that they have sent themselves.
  const told = await cloud.rows('messages', { type: 'named_sales' });
  // The pattern takes what follows a time such as "14:05: " up to the end of its line. There must
  // be one message with one such line, over 3200 cents written as ₵32.00. A line about the void
  // would make it two.
  expect(told.map(({ body }) => body.match(/(?<=\d\d:\d\d: ).*/g))).toEqual([
    [expect.stringMatching(/^sale #\w+, ₵32.00$/)],
  ]);
});

// The second business has its own owner and outlet, and nobody in common with the first. The sale
// stays on the device throughout, and only what is shown depends on who asks.
test('what one business leaves unsent is hidden from the next on the device, and goes up when its people are back', async () => {
  const stranger = { id: newSyncUuid(), phone: '+233200000909', passcode: '135790' };
  const [merchant_id, outletId] = [newSyncUuid(), newSyncUuid()];
  createUser(cloud.cloud, { id: stranger.id, phone: stranger.phone, first_name: 'Esther' });
  setPasscode(cloud.cloud, stranger.id, stranger.passcode, { userId: stranger.id, sessionId: null });
  createBusiness(cloud.cloud, { id: merchant_id, name: 'Esther Phones', owner_user_id: stranger.id });
  createOutlet(cloud.cloud, { id: outletId, merchant_id, name: 'Esther Phones', owner_id: stranger.id });

  setNetworkOnline(false);
  const soldOffline = await sell();
  await logout();
  await signIn(stranger, outletId);
  await downloadAndBootstrapStore(outletId);
  // As after two hours of syncs, each of which the cloud refused this sale.
  await db.run('UPDATE sync_queue SET retry_count = 20');
  await triggerForegroundSync();
  // Asked without an owner, the list does hold the sale. The empty lists below are therefore due
  // to the filter and not to an empty queue.
  expect((await listNeedsReview()).length).toBeGreaterThan(0);

  // Even somebody who decides for all does so only within their own business. They are told that
  // one change of others is waiting, but get neither its details nor its sum.
  const owner = { userId: stranger.id, decidesForAll: true };
  expect(await countChangesWaiting(owner)).toMatchObject({ failed: 0, needsReview: 0, ofOthers: 1 });
  expect([await listNeedsReview(20, owner), (await listOutboundStatusItems(20, owner)).items]).toEqual([[], []]);
  expect([(await sumUnsentSales(null)).count, (await sumUnsentSales(null, owner)).count]).toEqual([1, 0]);

  await logout();
  // The cashier signs in and not the manager who sold. Anyone of the first business is enough to
  // carry the sale up.
  await signIn(akosua);
  expect([await statusOf(soldOffline), await listOpenQueueItems()]).toEqual(['completed', []]);
});

describe('who helped out at another outlet without a line, and was taken off its team before it came back', () => {
  const tafo = DEMO_OUTLETS.tafo.id;

  /** What they sold there, the goods that left with it, and what is still to go up. */
  async function helpOut(homeToo = true): Promise<() => Promise<unknown[]>> {
    // The owner acts through a separate session at the cloud, so the team can change while the
    // till has no network and cannot hear of it.
    const owner = await cloud.signIn('abena');
    const hired = { firstName: 'Akosua', phone: akosua.phone, role: 'cashier' };
    const { member } = await owner.succeed('POST', `/stores/${tafo}/staff/create-member`, hired);
    await logout();
    await signIn(akosua, tafo);
    await downloadAndBootstrapStore(tafo);
    setNetworkOnline(false);
    const soldId = await sell(tafo);
    // The order matters: the sale is made while akosua is on the team, and the removal comes
    // before it is sent. With homeToo false she loses her place at home as well, and has no outlet
    // left to sign in at.
    await owner.succeed('DELETE', `/stores/${tafo}/staff/${member.id}`);
    if (!homeToo) await owner.succeed('DELETE', `/stores/${storeId}/staff/${demoMemberId('akosua')}`);
    // Returns a question for later, because the answer counts only after the sign-out or sign-in
    // that the test is about. It gives the sale's status, the number of stock movements and the
    // open rows, so ['completed', 1, 0] means that all has arrived once.
    return async () => {
      const goods = await cloud.rows('inventory_adjustments', { reference_id: soldId });
      return [await statusOf(soldId), goods.length, (await listOpenQueueItems()).length];
    };
  }

  test('has their sales sent up before they are signed out', async () => {
    const arrived = await helpOut();
    setNetworkOnline(true);
    // The sending has to come before the sign-out here. The network is back, but akosua no longer
    // belongs to the outlet whose sale is waiting.
    await drainSyncThenLogout({ reason: 'removed' });
    expect(await arrived()).toEqual(['completed', 1, 0]);
  });

  // In these cases the sign-out happens without a network, so the sale is left on the device. It
  // must go up with the next sign-in, be it at another outlet, by a colleague, or with no outlet
  // at all.
  test.each([
    ['their own next sign-in at home', akosua, true],
    ["a colleague's sign-in", DEMO_PEOPLE.yaw, true],
    ['their sign-in without any outlet', akosua, false],
  ])('has their sales sent up with %s', async (_, next, homeToo) => {
    const arrived = await helpOut(homeToo);
    await logout();
    await signIn(next, homeToo ? storeId : null);
    expect(await arrived()).toEqual(['completed', 1, 0]);
  });
});
