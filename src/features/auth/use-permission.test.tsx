// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { localDataEvents } from '#db/events.ts';
import { insertRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { sleep } from '#lib/async.ts';
import { authHooks, sessionEnded } from '#services/auth/hooks.ts';
import { currentUserLacks } from '#services/auth/permissions/access.ts';
import { saveCachedPermissions } from '#services/auth/permissions/grants.ts';
import { setSelectedStore } from '#state/auth-store.ts';
import { usePermissionDeniedStore } from '#state/permission-denied-store.ts';
import { useTestDatabase } from '#tests/database.ts';
import { type FakeCloud, resetDevice } from '#tests/device.ts';
import { pretendSignedIn, resetSession } from '#tests/session.ts';
import { type PermissionHandle, usePermission } from './use-permission.ts';

const db = useTestDatabase();
// React looks for this global flag before it accepts act without a warning.
vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

/**
 * Waits for whatever the change returns and then 20 ms more, for work that was started but not
 * awaited. All of it runs inside act, so the redraws are applied before the test goes on.
 */
const settle = (change?: () => unknown) => act(() => Promise.resolve(change?.()).then(() => sleep(20)));
const changeMembership = (sql: string) => settle(() => withDbTransaction((db) => db.run(sql)));

/**
 * Draws nothing and records the handle of each render, so a test can look at passing frames as
 * well as the last one.
 */
const Check = ({ frames }: { frames: PermissionHandle[] }) => void frames.push(usePermission());

/** Two checks on one screen, for somebody with this job at outlet "a". Without a cloud the device is offline. */
async function mount(role: string, cloud?: FakeCloud) {
  const device = resetDevice(cloud);
  device.setOnline(Boolean(cloud));
  resetSession();
  // Comes before the new sign-in; afterwards it would tell the listeners that the session under
  // test had ended.
  sessionEnded.emit({ cause: 'logout', userId: null, storeId: null, keepWork: false });
  await pretendSignedIn({ userId: 'ama', storeId: 'a' });
  // The membership is in the local database before the first render, so the job can be known
  // without a server.
  await insertRow('store_members', { id: 'm', store_id: 'a', user_id: 'ama', role });
  const frames: PermissionHandle[] = [];
  const root = createRoot(document.createElement('div'));
  onTestFinished(() => act(() => root.unmount()));
  // The name is part of the key, so a new name unmounts both checks and mounts two fresh ones, as
  // a change of screen does.
  const showScreen = (name: string) =>
    settle(() => root.render([1, 2].map((key) => <Check key={`${name} ${key}`} frames={frames} />)));
  await showScreen('first');
  return { ...device, frames, showScreen, now: () => frames.at(-1)! };
}

test('the owner of one outlet has no right at the next, not for one frame', async () => {
  const { frames, now } = await mount('owner');
  expect(now().can('sales', 'void')).toBe(true);
  // The frames so far rightly allow the sale to be voided. Emptying the same array keeps only
  // those drawn from the switch on.
  frames.length = 0;
  await settle(() => setSelectedStore({ id: 'b', name: 'B' }));
  expect(frames.some((frame) => frame.can('sales', 'void'))).toBe(false);
  // There is no membership row for "b". With loading false, the null role is a final answer and
  // not a pending one.
  expect(now()).toMatchObject({ role: null, loading: false });
});

test("the server's grants are fetched once for a screen and then decide", async () => {
  const { now, requests } = await mount('cashier', () => ({ role: 'cashier', permissions: ['sales:void'] }));
  // Two checks share one request. The cashier's job alone would allow 'create', as a later test
  // shows, so the false proves that the server's list replaces the job's rights and does not add
  // to them.
  expect([now().can('sales', 'void'), now().can('sales', 'create'), requests.length]).toEqual([true, false, 1]);
});

test('the next screen does not ask again, but a change of the membership on the server does', async () => {
  const permissions = ['sales:void'];
  const { now, requests, showScreen } = await mount('cashier', () => ({ role: 'cashier', permissions }));
  await showScreen('next');
  expect([now().can('sales', 'void'), requests.length]).toEqual([true, 1]);
  // The fake cloud answers with this very array, so changing it in place changes the next answer
  // without touching what was already fetched.
  permissions[0] = 'sales:create';
  await settle(() => localDataEvents.emit({ tables: ['store_members'], source: 'background-sync', reason: 'pull' }));
  // Both checks are mounted when the event arrives, yet the count rises only from 1 to 2.
  expect([now().can('sales', 'void'), requests.length]).toEqual([false, 2]);
});

test('while the server is silent the job already allows, and a refusal raises no notice', async () => {
  // Left open so that the first expectations run while the request is still pending.
  const answer = Promise.withResolvers();
  const { now } = await mount('cashier', () => answer.promise);
  expect([now().can('sales', 'create'), now().guard('sales', 'void')]).toEqual([true, false]);
  expect(usePermissionDeniedStore.getState().visible).toBe(false);
  // The failed answer brings no grants but ends the waiting. The same guard call now rests on a
  // settled refusal and raises the notice.
  await settle(() => answer.resolve(new Response(null, { status: 500 })));
  now().guard('sales', 'void');
  expect(usePermissionDeniedStore.getState()).toMatchObject({ visible: true, permission: 'sales:void' });
});

test.each([
  ['a suspension', `status = 'suspended'`],
  ['a new job', `role = 'cashier', updated_at = '2100-01-01T00:00:00.000Z'`],
])('cached grants do not outlive %s', async (_, change) => {
  // Mounted without a cloud, so no server answer can stand in for the cached grants.
  const { now } = await mount('manager');
  // Fetched at the present time, which lies before the year 2100 that the new job carries as its
  // updated_at.
  const grants = { role: 'manager', fullAccess: true, permissions: [], fetchedAt: new Date().toISOString() };
  await settle(() => saveCachedPermissions('a', 'ama', grants));
  expect(now().can('settings', 'update')).toBe(true);
  await changeMembership(`UPDATE store_members SET ${change}`);
  expect(now().can('settings', 'update')).toBe(false);
});

test('a job without sales waits until the customer has been served', async () => {
  const served = Promise.withResolvers<void>();
  authHooks.hang({ untilServed: () => served.promise });
  // The hooks are shared by the whole module, so one that resolves at once is put back for the
  // tests that follow.
  onTestFinished(() => authHooks.hang({ untilServed: async () => {} }));
  const { now } = await mount('cashier');
  await changeMembership(`UPDATE store_members SET role = 'storekeeper', updated_at = '2100-01-01T00:00:00.000Z'`);
  // The row already says storekeeper, but the hook and the plain function both keep to the old job
  // until the promise resolves: may sell, lacks nothing.
  expect([now().can('sales', 'create'), await currentUserLacks('sales:create')]).toEqual([true, false]);
  await settle(() => served.resolve());
  expect([now().can('sales', 'create'), await currentUserLacks('sales:create')]).toEqual([false, true]);
});

test('a database that fails is no denial', async () => {
  const { now } = await mount('cashier');
  await db.exec('DROP TABLE store_members');
  // Moving to another outlet forces a new lookup, which now meets the dropped table.
  await settle(() => setSelectedStore({ id: 'b', name: 'B' }));
  // The notice store outlives a single test, so it is closed first and the last line speaks of
  // this guard call alone.
  usePermissionDeniedStore.getState().hide();
  expect([now().unresolved, now().guard('sales', 'create')]).toEqual([true, false]);
  expect(usePermissionDeniedStore.getState().visible).toBe(false);
});
