/*
 * Opens real socket.io clients against a test cloud and checks which events reach which socket.
 * `listen` connects a till, registers its device and gathers what arrives; `heard` empties that
 * gathering, so a call covers only what came since the one before. The tests push changes from one
 * till and read what others were told, and several hold it against the rows that `pull` returns
 * for the same push.
 */
import { io } from 'socket.io-client';
import { expect, onTestFinished, test } from 'vitest';
import { HOUR_MS, nowIso } from '#lib/time.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, demoMemberId, type TestTill, useTestCloud } from '#tests/cloud.ts';
import { AKUA, ledgerRow, movement, operation, RICE, sale } from '../testing/operations.ts';

const cloud = useTestCloud();

/**
 * Each call gets a connection of its own, as separate tills have. It is closed when the running
 * test finishes, so this can only be called from within a test.
 */
function connect(auth: object) {
  const socket = io(cloud.url, { transports: ['websocket'], auth, forceNew: true });
  onTestFinished(() => void socket.close());
  return socket;
}

async function listen({ token, storeId, deviceId }: TestTill) {
  const socket = connect({ token, storeId });
  // The answer is awaited because the socket's seat may have no device before it, and a push is
  // kept from its sender by that device.
  await socket.emitWithAck('device:register', { storeId, deviceId });
  const events: [string, any][] = [];
  // Events of `device:` are dropped, so that other tills coming and going don't turn up in the
  // lists that tests compare.
  socket.onAny((name, payload) => name.startsWith('device:') || events.push([name, payload]));
  /** All that was sent since the last call: an answer on the same socket arrives after it. */
  const heard = async () => {
    await socket.emitWithAck('device:list', {});
    // `splice(0)` hands over the events and empties the same array, which the listener above goes
    // on filling.
    return events.splice(0);
  };
  return { socket, heard, names: async () => (await heard()).map(([name]) => name) };
}

test("a push is told to the outlet's other devices, and to nobody else", async () => {
  // The sale's stamp would be one more event on a slow machine.
  await cloud.configure({ fiscal_delay_ms: HOUR_MS });
  const till = await cloud.signIn('kwabena');
  const [sender, neighbour, elsewhere] = [
    await listen(till),
    await listen(await cloud.signIn('kwabena')),
    await listen(await cloud.signIn('kwabena', 'tafo')),
  ];
  await till.push(sale('s'), movement(-1), ledgerRow('debit', 100));

  // Keyed by name, two events of one name would fall together here. The keys keep the order of
  // arrival, which the list below checks too.
  const events = Object.fromEntries(await neighbour.heard());
  expect(Object.keys(events)).toEqual([
    'transaction:created',
    'sale:update',
    'inventory:update',
    'credit:update',
    'customer:update',
  ]);
  // `stock_quantity` is only sent for a floor location, where it is the same figure as
  // `location_quantity`.
  expect(events['inventory:update'].changes).toEqual({ location_quantity: 239, stock_quantity: 239 });
  // The ledger row of the same push is told by `credit:update`, and a device adds it to the
  // balance itself. With the new balance as well, the debit of 100 could count twice.
  expect(events['customer:update'].changes).not.toHaveProperty('credit_balance_cents');
  // Silent for two reasons: the sender's device made the commit, and the last till sits at another
  // outlet.
  expect([await sender.names(), await elsewhere.names()]).toEqual([[], []]);

  // One more than the 20 single events that a commit may cause, so one bulk event takes the place
  // of them all.
  await till.push(...Array.from({ length: 21 }, () => movement(-1)));
  expect(await neighbour.names()).toEqual(['inventory:bulk_update']);
});

// Both sales say in their metadata that 500 was left. In the first case a ledger payment of -500
// backs this, and 500 is told; in the second nothing does, and the figure must be missing.
test.each([
  ['is on their account', [ledgerRow('payment', -500, { transaction_id: 'sold', cause: 'change_kept' })], 500],
  ['is only said to be there', [], undefined],
])('tills hear of a sale with the change that a customer has left, where it %s', async (_, payments, cents) => {
  const [till, other] = [await cloud.signIn(), await cloud.signIn('kwabena')];
  const { oplog_watermark } = await till.snapshot();
  const { heard } = await listen(other);
  await till.push(sale('sold', 1, { ...AKUA, metadata: { creditDeposit: 500 } }), ...payments);
  const [, created] = (await heard()).find(([name]) => name === 'transaction:created') ?? [];
  const { changes } = await till.pull(oplog_watermark);
  const rows = changes.filter(({ table }) => table === 'transactions').map(({ data }) => data);
  // A till may lose its line behind any part of the feed.
  const first = payments.length > 0 ? rows[0] : rows.at(-1);
  // The event and the row of the feed must agree: 500 in both, or `undefined` in both.
  expect([created.changes, first].map(({ metadata }) => metadata.creditDeposit)).toEqual([cents, cents]);
});

// All steps go in one push. For `[false, true]` the first change alone would tell of a
// `product:delete`, but the listing is looked up as it stands after the commit, where it is active
// again.
test.each([
  ['hidden', [false], true],
  ['hidden and shown again', [false, true], false],
])('of a product that one push has %s, tills hear how that ends', async (_, steps, isOff) => {
  const till = await cloud.signIn('kwabena');
  const neighbour = await listen(await cloud.signIn('kwabena'));
  const listed = (is_active: boolean) => operation('store_products', { product_id: RICE, is_active }, 'update');
  expect(await till.push(...steps.map(listed))).toEqual(steps.map(() => expect.objectContaining({ success: true })));
  expect((await neighbour.names()).includes('product:delete')).toBe(isOff);
});

test('each movement of one push is told with the version that the feed gives its figure', async () => {
  const till = await cloud.signIn('kwabena');
  const { oplog_watermark } = await till.snapshot();
  // The cursor is taken before the movements, so that the later pull starts behind the older rows
  // and finds just the two new figures.
  const { cursor } = await till.pull(oplog_watermark);
  const neighbour = await listen(await cloud.signIn('kwabena'));
  await till.push(movement(-1), movement(-2));
  const told = (await neighbour.heard()).filter(([name]) => name === 'inventory:update');
  const { changes } = await till.pull(cursor);
  const figures = changes.filter(({ table }) => table === 'inventory').map(({ data }) => [data.version, data.quantity]);
  expect(figures).toHaveLength(2);
  // Both movements change the same product, so the order and the pairing count: the first event
  // must carry the version of the first figure, not the newest version twice.
  expect(told.map(([, { version, changes }]) => [version, changes.stock_quantity])).toEqual(figures);
});

test('a socket is refused without a membership, and hears no rows once that has ended', async () => {
  const [cashier, manager] = [await cloud.signIn(), await cloud.signIn('kwabena')];
  // The first token belongs to no session; the second is valid, but names an outlet where the
  // cashier has no membership.
  for (const auth of [{ token: 'forged' }, { token: cashier.token, storeId: DEMO_OUTLETS.tafo.id }]) {
    expect(await new Promise((resolve) => connect(auth).on('connect_error', resolve))).toMatchObject({
      message: 'unauthorized',
    });
  }
  const { names } = await listen(cashier);
  await manager.succeed('POST', `/stores/${cashier.storeId}/staff/${demoMemberId('akosua')}/suspend`, {});
  await manager.push(sale('s'));
  // The suspension changes `store_members`, which starts a sync; the sale after it must add no
  // event of its own. A set is compared because it doesn't matter how often the sync is started.
  expect(new Set(await names())).toEqual(new Set(['sync:start']));
});

test('a session that named no device is on the one that its first socket names', async () => {
  const { phone, passcode } = DEMO_PEOPLE.akosua;
  const { id: storeId } = DEMO_OUTLETS.adum;
  const { token, session_id } = await cloud.succeed('POST', '/auth/login-passcode', { phone, passcode, storeId });
  // The login named no device, so the first round settles it. The second socket belongs to the
  // same session and is put on that device whatever it asks for, which is why no record of
  // `B2_WEB_TILL` comes about.
  for (const deviceId of ['A1_WEB_TILL', 'B2_WEB_TILL'])
    await connect({ token, storeId }).emitWithAck('device:register', { storeId, deviceId });
  expect(await cloud.rows('sessions', { id: session_id })).toMatchObject([{ device_id: 'A1_WEB_TILL' }]);
  const seen = (await cloud.rows('store_devices', { store_id: storeId })).map(({ device_id }) => device_id);
  expect([seen.includes('A1_WEB_TILL'), seen.includes('B2_WEB_TILL')]).toEqual([true, false]);
});

test.each([
  ['on a blocked device', { status: 'blocked' }],
  ['of somebody without a job', { role: 'team_member' }],
  ['of a session that is over', null],
])("a socket %s learns nothing of the outlet's devices", async (_, change) => {
  const [cashier, manager] = [await cloud.signIn(), await cloud.signIn('abena')];
  const { socket } = await listen(cashier);
  const heard: unknown[] = [];
  socket.on('device:connected', (device) => heard.push(device));
  const outlet = `/stores/${cashier.storeId}`;
  // The case of `null` has to come first, since `in` throws on it.
  if (!change) await cashier.succeed('POST', '/auth/logout', {});
  else if ('role' in change) await manager.succeed('PATCH', `${outlet}/staff/${demoMemberId('akosua')}/role`, change);
  else await manager.succeed('PATCH', `${outlet}/devices/${cashier.deviceId}`, change);

  // This registration is what would be told as `device:connected`. The cashier's socket was opened
  // before the change and is still connected, so its access has to be judged again.
  await listen(manager);
  // `?? []` covers an answer without a list, as a refused request gets.
  expect((await socket.emitWithAck('device:list', {})).devices ?? []).toEqual([]);
  expect(heard).toEqual([]);
});

test('a catch-up comes in portions, and "current" only when nothing is newer', async () => {
  const till = await cloud.signIn('kwabena');
  const { socket, heard } = await listen(till);
  // `since` is read with the clock set back and the push made with it moved on, so that the pushed
  // rows are newer than `since`.
  await cloud.advanceClock(-1);
  const since = nowIso();
  await cloud.advanceClock(1000);
  await till.push(movement(-1));
  await cloud.configure({ page_size: 2 });

  socket.emit('sync:request', { since });
  const portions = (await heard()).map(([, portion]) => portion);
  // One request brings both portions: the first is full and announces more, the second ends the
  // catch-up.
  expect(portions.map(({ hasMore }) => hasMore)).toEqual([true, false]);
  // Only a request that finds nothing at all is answered with `sync:current`; the last portion
  // above said no more than `hasMore: false`.
  socket.emit('sync:request', { since: portions[1].cursor });
  expect(await heard()).toMatchObject([['sync:current', {}]]);
});
