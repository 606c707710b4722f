/*
 * Exercises push handling, the notification history and staff messages together, on a synced
 * device that talks to a test cloud. Many tests change something in the cloud as another person,
 * then hand the resulting push to handleSyncPush themselves. What follows is read from the state
 * stores, the history table, the dialogs shown and the requests the cloud received. Signing out is
 * mocked, so the session outlives a suspension and can still be examined.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DAY_MS, setClock } from '#lib/time.ts';
import { answerActionSheet, registerActionSheet } from '#platform/alerts.ts';
import { setPushPlatform } from '#platform/push.ts';
import { drainSyncThenLogout } from '#services/auth/session/membership-loss.ts';
import { useAttentionStore } from '#state/attention-store.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useCartStore } from '#state/cart-store.ts';
import { useQuickFixStore } from '#state/quick-fix-store.ts';
import { useSyncAttentionStore } from '#state/sync-attention-store.ts';
import { useNotificationStore } from '#state/unread-stores.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE } from '#tests/cloud.ts';
import { signInAs } from '#tests/session.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { messageService } from './message-service.ts';
import { notificationHistoryService as history, isOfSync } from './notification-history.ts';
import { checkAfterResume, handleSyncPush, recountNotifications } from './push-handling.ts';
import { pushService } from './push-service.ts';

// The rest of the module stays real; only the sign-out is replaced. Vitest lifts this call above
// the imports, so push-handling already receives the mock when it loads.
vi.mock('#services/auth/session/membership-loss.ts', async (original) => ({
  ...(await original<object>()),
  drainSyncThenLogout: vi.fn(),
}));

const shop = useSyncedDevice('akosua');
const { cloud, storeId } = shop;
const alerts: string[] = [];
const subscribe = vi.fn(async () => ({
  toJSON: () => ({ endpoint: 'https://push.example/1' }),
  unsubscribe: async () => true,
}));

beforeEach(() => {
  // Clears the recorded calls but keeps what subscribe returns, which each registration needs.
  vi.clearAllMocks();
  alerts.length = 0;
  // Without an open outlet handleSyncPush would stop at 'no_store' before doing anything the tests
  // look at.
  useAuthStore.setState({ selectedStore: DEMO_OUTLETS.adum });
  useNotificationStore.getState().setUnreadCount(0);
  useSyncAttentionStore.getState().clearPendingPull();
  globalThis.__RUNTIME_CONFIG__ = { VAPID_PUBLIC_KEY: '', vapidPublicKey: '-_8' };
  setPushPlatform({ worker: { subscribe, listen: () => () => {} }, notifications: null });
  return registerActionSheet((request) => {
    if (!request) return;
    alerts.push(request.title);
    // Dialogs answer themselves: a store switch is accepted, and anything without a 'Switch'
    // button gets its first button.
    answerActionSheet(request.buttons.find(({ text }) => text === 'Switch') ?? request.buttons[0]);
  });
});
// Several tests move the clock ahead, and the shift would otherwise carry over into the next one.
afterEach(() => setClock());

/**
 * Acts on Akosua's own membership, but signed in as Abena, so that the change reaches this device
 * from outside.
 */
async function asOwner(method: string, action: string, body?: object): Promise<void> {
  const [member] = await cloud.rows('store_members', { store_id: storeId, user_id: DEMO_PEOPLE.akosua.id });
  await (await cloud.signIn('abena')).succeed(method, `/stores/${storeId}/staff/${member.id}${action}`, body);
}

/**
 * The message is the data part of the newest push payload. If nothing was pushed, this is
 * undefined.
 */
const lastPush = () => JSON.parse(cloud.cloud.db.where('web_pushes', {}).at(-1)?.payload ?? '{}').data;

test.each([
  ['POST', '/suspend', 'suspended'],
  ['DELETE', '', 'removed'],
])('%s %s is pushed, and signs out although the member list is refused', async (method, action, reason) => {
  expect(await pushService.registerWithServer()).toBe(true);
  // The configured key holds - and _, the two characters in which URL-safe base64 differs from the
  // plain alphabet, so these bytes come out only if both are translated.
  expect(subscribe).toHaveBeenCalledWith(new Uint8Array([251, 255]));
  await asOwner(method, action, {});
  await handleSyncPush(lastPush(), { source: 'receive' });
  expect(drainSyncThenLogout).toHaveBeenCalledWith(expect.objectContaining({ reason }));
  // Still 'received': the refused member list throws before updateAction can set 'synced'.
  expect(await history.getByStore(storeId)).toMatchObject([{ type: reason, action: 'received' }]);
  expect(useAttentionStore.getState().unreadNotifications).toBe(1);
});

// The history is written outside the try block of handleSyncPush, so its failure reaches the
// caller. The sign-out has been started by then, and this order is what the test protects.
test('a suspension signs out although the history cannot be written', async () => {
  await shop.db.exec('DROP TABLE notification_history');
  await expect(handleSyncPush({ type: 'sync', scope: 'members', reason: 'suspended' })).rejects.toThrow();
  expect(drainSyncThenLogout).toHaveBeenCalledOnce();
});

test.each([
  [404, true, 2],
  [500, false, 1],
])('a push token that is first answered with %i is registered: %s', async (status, isRegistered, tries) => {
  const path = '/stores/*/devices/*/push-token';
  // The rule answers one request only. After a 404 the second try therefore gets through, while a
  // 500 is not tried again.
  await cloud.addRule({ when: { path }, times: 1, do: { status } });
  expect(await pushService.registerWithServer()).toBe(isRegistered);
  expect(await cloud.requests(path)).toHaveLength(tries);
});

test('a new role is announced and recorded', async () => {
  await pushService.registerWithServer();
  await asOwner('PATCH', '/role', { role: 'manager' });
  await handleSyncPush(lastPush());
  expect(alerts).toEqual(['Role Updated']);
  expect(await history.getAll()).toMatchObject([{ body: 'Your role has been changed to Manager', action: 'synced' }]);
});

test("on a shared till nobody reads a colleague's new role as their own, nor clears it away", async () => {
  // The push names no user, so the history entry is stamped with Akosua, who is signed in when it
  // arrives.
  await handleSyncPush({ type: 'sync', scope: 'members', reason: 'role_changed', newRole: 'manager', roleVersion: 2 });
  await signInAs('kwabena');
  await recountNotifications();
  expect([await history.getAll(), useNotificationStore.getState().unreadCount]).toEqual([[], 0]);
  // Run as Kwabena, this deletes only entries meant for him or for nobody in particular. Akosua's
  // entry and her unread count of 1 must survive it.
  await history.clearAll();
  useNotificationStore.getState().markAllAsRead();

  await signInAs('akosua');
  await recountNotifications();
  expect([await history.getCount(), useNotificationStore.getState().unreadCount]).toEqual([1, 1]);
});

// The push is not silent and does enter the history, but its scope is not 'members', so neither
// the counter nor countSince takes it for news.
test('that there are changes to fetch is news for the sync, and rings no bell', async () => {
  await handleSyncPush({ type: 'sync', scope: 'products' });
  await recountNotifications();
  expect(useNotificationStore.getState().unreadCount).toBe(0);
  expect((await history.getAll()).filter((entry) => !isOfSync(entry))).toEqual([]);
});

// The first case is dropped for its outlet, the second still refreshes the member list but is not
// recorded, and the third stops before the sign-out and leaves 'offline' as the pending reason.
test.each([
  ['for another outlet', { store_id: 'other' }, true, null],
  ['for a colleague', { user_id: 'other' }, true, null],
  ['while offline', {}, false, 'offline'],
])('a suspension %s leaves the user at work', async (_, more, online, pending) => {
  shop.setOnline(online);
  await handleSyncPush({ type: 'sync', scope: 'members', reason: 'suspended', ...more });
  expect(drainSyncThenLogout).not.toHaveBeenCalled();
  expect([await history.getCount(), useSyncAttentionStore.getState().reason]).toEqual([0, pending]);
});

test('a tapped notice for another outlet does not clear the sale on the till unasked', async () => {
  const items = [{ product_id: 'rice' }] as ReturnType<typeof useCartStore.getState>['items'];
  useCartStore.setState({ storeId, items });
  await handleSyncPush({ type: 'sync', scope: 'products', store_id: 'other' }, { source: 'tap' });
  // Two questions, in this order: the switch is accepted, then the open sale is asked about and
  // the first button keeps it.
  expect([alerts, useCartStore.getState().items]).toEqual([['Switch Store?', 'Sale in progress'], items]);
  // The cart store is shared by the whole file, so the sale must not stay in it.
  useCartStore.setState({ items: [] });
});

// Silent pushes skip the history, hence the 0, and the second of two simultaneous pushes adds no
// request of its own.
test('a burst of silent pushes pulls once and records nothing', async () => {
  setClock(() => Date.now() + 10_000);
  const push = () => handleSyncPush({ type: 'sync', scope: 'products', silent: true });
  await Promise.all([push(), push()]);
  expect([(await cloud.requests('/sync/pull')).length, await history.getCount()]).toEqual([1, 0]);
});

// A successful pull clears 'sync_failed', but it cannot cure an outdated app, so that warning
// stays and stays put off.
test.each([
  ['client_upgrade_required', 'client_upgrade_required', true],
  ['sync_failed', null, false],
] as const)('after a push, the warning "%s" is %s', async (before, after, isPutOff) => {
  setClock(() => Date.now() + 20_000);
  useSyncAttentionStore.getState().markPendingPull(before);
  useQuickFixStore.getState().dismiss();
  await handleSyncPush({ type: 'sync', scope: 'products', silent: true });
  expect(useSyncAttentionStore.getState().reason).toBe(after);
  expect(useQuickFixStore.getState().autoDismissed).toBe(isPutOff);
});

test('back in the foreground, a suspension that no push told of is found', async () => {
  // A first check while Akosua is still active shows that resuming does not sign out by itself.
  await checkAfterResume(storeId, DEMO_PEOPLE.akosua.id);
  expect(drainSyncThenLogout).not.toHaveBeenCalled();
  await asOwner('POST', '/suspend', {});
  await checkAfterResume(storeId, DEMO_PEOPLE.akosua.id);
  expect(drainSyncThenLogout).toHaveBeenCalledWith({ reason: 'suspended' });
});

// A placeholder or blank in the first setting decides the matter; the second key must not be used
// in its place.
test.each(['PLACEHOLDER_VAPID_KEY', '  '])('the key "%s" turns push off, whatever else is set', async (key) => {
  globalThis.__RUNTIME_CONFIG__ = { VAPID_PUBLIC_KEY: key, vapidPublicKey: 'AAAA' };
  expect(await pushService.registerWithServer()).toBe(false);
  expect(subscribe).not.toHaveBeenCalled();
});

test('the history keeps the newest 50 entries of the last week', async () => {
  await Promise.all(Array.from({ length: 50 }, (_, n) => history.addDebugEvent({ title: `${n}` })));
  await history.add({ type: 'all', title: 'last' });
  const titles = (await history.getAll()).map(({ title }) => title);
  // 51 entries compete for 50 places. Sync events and notifications are ranked by turns, so 'last'
  // is kept and the oldest event, '0', goes, which leaves '1' at the end.
  expect([titles.length, titles[0], titles.at(-1)]).toEqual([50, 'last', '1']);
  await Promise.all(Array.from({ length: 50 }, () => history.addDebugEvent({ title: 'pull' })));
  // Fifty more events fill the 49 places beside 'last', and the earlier numbered ones are gone.
  expect((await history.getAll()).filter(({ title }) => title !== 'pull')).toMatchObject([{ title: 'last' }]);
  // Eight days is past the seven that are kept, so the next write clears everything older.
  setClock(() => Date.now() + 8 * DAY_MS);
  await history.add({ type: 'all', title: 'later' });
  expect(await history.getAll()).toMatchObject([{ title: 'later', body: '', data: {} }]);
});

/**
 * The cast keeps recipientMemberIds a mutable string[], since as const alone would make it
 * readonly and createMessage would not accept it.
 */
const draft = {
  storeId,
  type: 'announcement',
  subject: 'Hi',
  body: 'All',
  priority: 'high',
  recipientMemberIds: [] as string[],
} as const;

test('a message whose answer was lost goes out once when it is sent again', async () => {
  await signInAs('kwabena');
  // The cloud handles the request before its answer is dropped, so the first call rejects although
  // the message exists.
  await cloud.addRule({ when: { method: 'POST', path: '/messages' }, do: { drop: 'after' } });
  await expect(messageService.createMessage(draft, 'form')).rejects.toThrow();
  await messageService.createMessage(draft, 'form');
  expect(await messageService.getSentMessages(storeId)).toHaveLength(1);
});

test('a message is marked for each recipient apart, and only its sender sees or deletes the whole', async () => {
  await expect(messageService.createMessage(draft, 'form')).rejects.toMatchObject({ statusCode: 403 });
  // Both act on the cloud directly, so the device stays signed in as Akosua, a recipient.
  const [manager, rep] = [await cloud.signIn('kwabena'), await cloud.signIn('yaw')];
  const { message } = await manager.succeed('POST', '/messages', draft);
  const { id } = message;

  expect(await messageService.getUnreadCount(storeId)).toBe(1);
  await messageService.dismissMessage(message, storeId);
  expect(await messageService.getInbox(storeId)).toEqual([]);
  expect(await messageService.getInbox(storeId, { includeDismissed: true })).toMatchObject([{ subject: 'Hi' }]);
  // Akosua's dismissal leaves Yaw's copy unread.
  expect(await rep.succeed('GET', `/messages/unread-count?storeId=${storeId}`)).toEqual({ count: 1 });
  for (const how of ['read', 'acknowledge']) await rep.succeed('POST', `/messages/${id}/${how}`, { storeId });
  // Two have read it though only Yaw marked it so: Akosua's dismissal counts as reading too.
  const counts = { recipient_count: 3, read_count: 2, acknowledged_count: 1, dismissed_count: 1 };
  expect(await manager.succeed('GET', `/messages/${id}/stats`)).toMatchObject(counts);

  await expect(messageService.getMessageStats(id)).rejects.toMatchObject({ statusCode: 403 });
  await expect(messageService.deleteMessage(id, storeId)).rejects.toMatchObject({ statusCode: 403 });
  await manager.succeed('DELETE', `/messages/${id}?storeId=${storeId}`);
  expect(await rep.succeed('GET', `/messages/inbox?storeId=${storeId}`)).toEqual({ messages: [] });
});
