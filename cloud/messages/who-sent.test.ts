// Whatever is said of a colleague, in a message or a report, names whoever has sent it.

import { describe, expect, test } from 'vitest';
import { packedLineId } from '#lib/trade/goods/movement-ids.ts';
import {
  ago,
  cashier,
  cloud,
  edit,
  manager,
  messages,
  pass,
  readBy,
  rep,
  reportOf,
  signInKeeper,
  stock,
  visit,
} from '#tests/adum.ts';
import type { TestTill } from '#tests/cloud.ts';
import type { PushedOperation } from '#tests/cloud-calls.ts';
import {
  AKUA,
  LATER,
  ledgerRow,
  movement,
  ofSale,
  operation,
  RICE,
  sale,
  saleOnAccount,
} from '../testing/operations.ts';

/** Of rice, as the report of losses names them. */
const lostBy = async () => (await reportOf(RICE)).map(({ staff_name }) => staff_name);

/**
 * Joins the owner's messages on one subject into a single string. Without a message it is empty,
 * so a match on it gives null and the tests below compare undefined.
 */
const ofOwner = async (about: string) => (await readBy(await cloud.signIn('abena'), about)).join();

// Runs each test inside twice: once the worker sends the rows, once Akosua does, with the worker's
// token on them.
describe.each([
  ['themselves', false],
  ['a colleague, with the proof that they have left on the till of both', true],
])('what somebody has done is sent by %s', (_, isByOther) => {
  // Undefined stands for a text without “says”: a search for what follows that word then finds
  // nothing, and `?.[0]` gives undefined as well.
  const sender = isByOther ? 'Akosua Mensah' : undefined;

  /** For who has worked on the cashier's till. */
  async function sendAs(person: 'kwabena' | 'yaw') {
    const till = await cloud.signIn(person, 'adum', cashier.deviceId);
    // The token is got in the worker's own session and kept for the function returned below, so it
    // still speaks for the worker when Akosua signs in to send.
    const { outbox_author_token } = await till.succeed('POST', '/sync/schema-handshake', {});
    await till.pull();
    return async (made: string, ...rows: PushedOperation[]) => {
      // Both times are those of the making, not of the sending, which may be a day or more later.
      const sent = rows.map((row) => ({ ...row, queued_at: made, client_timestamp: made, outbox_author_token }));
      const by = await cloud.signIn(isByOther ? 'akosua' : person, 'adum', cashier.deviceId);
      // A push answers row by row. Without this check a refused row would show only later, as a
      // missing name.
      expect((await by.push(...sent)).map(({ success }) => success)).not.toContain(false);
    };
  }

  test('a little of what a count had missed was sold by each of two', async () => {
    // Both have their tokens before the clock moves. Their sales are sent after the count, though
    // dated before it.
    const sends = [await sendAs('yaw'), await sendAs('kwabena')];
    await pass(1);
    const before = ago(0);
    await pass(1);
    // Six too few are the two sales of 3 that are still unsent, so the count can be explained only
    // by both together.
    const metadata = { counted_quantity: (await stock()) - 6, counted_at: ago(0) };
    await manager.push(movement(0, { adjustment_type: 'recount', metadata }));
    await pass(1);
    for (const [index, send] of sends.entries()) {
      const id = `sold ${index}`;
      await send(before, sale(id, 3, { created_at: before }), ofSale(id, -3, { timestamp: before }));
    }
    await pass(24);
    await manager.push();
    // The lookbehind wants a line of 3, the quantity of one seller, and gives what follows “says”
    // up to the end of that line.
    expect((await ofOwner('explained_losses')).match(/(?<=: 3 × .*, says ).*/)?.[0]).toBe(sender);
  });

  test('goods that a count had missed were sold before it', async () => {
    const send = await sendAs('yaw');
    await pass(20);
    // Half an hour before the count, whose time is taken on the next line. The sale must be older
    // than the count to explain the 50 that it misses.
    const before = ago(0.5);
    const metadata = { counted_quantity: (await stock()) - 50, counted_at: ago(0) };
    await manager.push(movement(-50, { adjustment_type: 'recount', reference_type: 'count', metadata }));
    await pass(2);
    // The sale names Yaw as its cashier although it comes from the cashier's device, so the text
    // has to follow the person and not the till.
    const sold = { cashier_id: rep.userId, created_at: before };
    await send(before, sale('sold', 50, sold), ofSale('sold', -50, { timestamp: before }));
    await pass(48);
    await manager.push();
    const told = await ofOwner('explained_losses');
    // The length of a match without the g flag is 1 where the pattern has no groups, and undefined
    // where nothing is found. So one comparison covers both who sold and who sent.
    expect([told.match(/Yaw Darko: 50 × /)?.length, told.match(/(?<=, says ).*/)?.[0]]).toEqual([1, sender]);
  });

  test('a price was low for an hour', async () => {
    const send = await sendAs('kwabena');
    await send(ago(0), operation('products', { id: RICE, price_cents: 100 }, 'update'));
    await pass(1);
    // The manager puts the price right an hour after it fell to 100, which ends the time for which
    // it was low.
    await edit(manager, 'products', RICE, { price_cents: 3200 });
    const told = await ofOwner('short_prices');
    expect([told.match(/^Kwabena /)?.length, told.match(/(?<=, says ).*/)?.[0]]).toEqual([1, sender]);
  });

  test("a customer has another number, whose debt comes only later, by somebody else's till", async () => {
    const send = await sendAs('yaw');
    await manager.push(operation('customers', { id: 'ama', name: 'Ama', phone: '0244000771' }));
    // Taken before the number changes. The sale below bears this time but is sent after the
    // change, which makes the debt older than the new number and yet later to arrive.
    const [before, ama] = [ago(0), { customer_id: 'ama' }];
    await pass(1);
    await send(ago(0), operation('customers', { id: 'ama', phone: '0244000772', base_version: 1 }, 'update'));
    await pass(1);
    const sold = { ...ama, created_at: before };
    // The debit of 16,000 cents is the ₵160.00 that the text must name. It comes from the
    // manager's till, while the number was changed on the cashier's.
    await manager.push(saleOnAccount('sold', 5, sold), ledgerRow('debit', 16_000, { ...sold, transaction_id: 'sold' }));
    const told = await ofOwner('other_phone');
    expect([told.match(/₵160.00 owed by Ama/)?.length, told.match(/(?<=, says ).*/)?.[0]]).toEqual([1, sender]);
  });

  test.each([false, true])(
    'goods are written off, whether or not their id is needed for an order (%s)',
    async (isNeeded) => {
      const send = await sendAs('kwabena');
      // The id is the one worked out from `order` and `order-line`, so the write-off holds it
      // before a sale called `order` is sent. In the second case that sale follows.
      const adjustment_id = packedLineId('order', 'order-line');
      await send(ago(0), movement(-5, { adjustment_type: 'damage', adjustment_id }));
      if (isNeeded) await manager.push(sale('order', 1, LATER));
      const name = ['Kwabena Owusu', ...(sender ? [`says ${sender}`] : [])].join(', ');
      // One entry exactly: the write-off may be neither lost to the order nor counted twice.
      expect(await lostBy()).toEqual([name]);
    },
  );
});

test.each([
  ['an id of its own', undefined],
  ['the id of a product whose price the manager has set', RICE],
])('goods that a storekeeper takes off the record are hers alone, under %s', async (_, adjustment_id) => {
  // Comes first, so that in the second case the id which the storekeeper uses already belongs to
  // something that the manager has changed.
  await edit(manager, 'products', RICE, { price_cents: 3300 });
  const keeper = await signInKeeper();
  // Spreading undefined adds nothing, so in the first case `movement` is left to supply the id.
  await keeper.push(movement(-40, { adjustment_type: 'damage', ...(adjustment_id && { adjustment_id }) }));
  expect(await lostBy()).toEqual(['Esi Quaye']);
});

test("goods that the manager writes off are his alone, though a storekeeper's upload has named their id", async () => {
  const keeper = await signInKeeper();
  const lost = { product_id: RICE, adjustment_type: 'damage', quantity_change: -40, reason: 'damage' };
  const { adjustment } = await manager.succeed('POST', '/inventory/adjust', lost);
  // The id is known only from the reply to the manager's call, so the storekeeper's row has to
  // come second. It adds 1 under the id of a loss of 40, and that loss must stay his.
  await keeper.push(movement(1, { adjustment_id: adjustment.id, adjustment_type: 'received' }));
  expect(await lostBy()).toEqual(['Kwabena Owusu']);
});

// Each entry builds a row for the till it is given. Called for two tills it gives the same id with
// another person in it, which is the clash that is tested. The payment differs in its tender too.
test.each<[string, (by: TestTill) => PushedOperation]>([
  ['sale', ({ userId: cashier_id }) => sale('own', 5, { cashier_id, created_at: ago(0), metadata: { cashier_id } })],
  ['visit', ({ userId }) => visit('own', { agent_user_id: userId, ended_at: ago(0), status: 'ended' })],
  [
    'working day',
    ({ userId }) => operation('agent_duty_sessions', { id: 'own', agent_user_id: userId, checkin_at: ago(2) }),
  ],
  [
    'customer',
    ({ userId }) => operation('customers', { id: 'own', name: 'Ama', phone: '0244000771', created_by: userId }),
  ],
  [
    'payment',
    ({ userId }) =>
      ledgerRow('payment', -500, {
        ...AKUA,
        id: 'own',
        recorded_by: userId,
        tender: userId === rep.userId ? 'card' : 'cash',
      }),
  ],
])('who claims a %s that a colleague has sent a day before is named, and that one not accused', async (_, rowBy) => {
  await manager.push(rowBy(manager));
  // Built before the day passes, since `ago` counts from the moment of the call. The claim thus
  // bears the same time as the manager's row and differs in when it is sent.
  const claimed = rowBy(rep);
  await pass(24);
  await rep.push(claimed);
  const told = (await messages(await cloud.signIn('abena'))).filter(({ type }) => type === 'taken_orders');
  // The last line of the body says who stands against whom. The order matters: the first sender
  // comes first, and the one who claims it a day later is “otherwise”.
  expect(told.map(({ subject, body }) => [subject, String(body).split('\n').at(-1)])).toEqual([
    [
      expect.stringMatching(/^Two people /),
      expect.stringMatching(
        / by Kwabena Owusu, and otherwise by Yaw Darko from a device on which the first has never worked$/,
      ),
    ],
  ]);
});

test("who has left goods in a colleague's name in the backup of a till is named, also where that colleague's own session sends them", async () => {
  // The path has the outlet and the device but no person, so Yaw can fetch on this device what the
  // cashier has left there.
  const backup = `/stores/${cashier.storeId}/devices/${cashier.deviceId}/pending-upload-backup`;
  const taken = ofSale('order', -5);
  await manager.push(sale('order', 5, { ...AKUA, ...LATER }));
  await cashier.succeed('PUT', backup, { pack: { queue: [taken] } });
  const next = await cloud.signIn('yaw', 'adum', cashier.deviceId);
  const { pack } = await next.succeed('GET', backup);
  // The rows go up as they were found, in Yaw's own session. Both names are expected: who left
  // them and who sent them.
  await next.push(...pack.queue);
  await pass(80);
  await manager.push();
  expect(await ofOwner('taken_for_orders')).toMatch(
    /^Yaw Darko's phone .* rice 1 kg, say Akosua Mensah and Yaw Darko$/s,
  );
});

// Where the worker and the one who counts differ, both are named with “or”. In the last case both
// are Kwabena, so he is named once and Esi appears only as the sender.
test.each([
  ['the manager who has counted sends them', 'esi', 'kwabena', 'Kwabena Owusu or Esi Quaye, says Kwabena Owusu'],
  ['the owner sends them', 'esi', 'abena', 'Kwabena Owusu or Esi Quaye, says Abena Boateng'],
  ['she says that he had put them there', 'kwabena', 'esi', 'Kwabena Owusu, says Esi Quaye'],
] as const)(
  'whoever sends goods that a till without a network had entered before a count is named, as where %s',
  async (_, worker, sender, by) => {
    await signInKeeper();
    const { userId } = await cloud.signIn(worker, 'adum', cashier.deviceId);
    const there = await stock();
    const timestamp = ago(0);
    await pass(1);
    // The count finds just what the record says, so it shows no loss by itself. The 50 sent
    // afterwards are dated an hour before it: had they been there, it should have found 50 more,
    // and so they are missing.
    const metadata = { counted_quantity: there, counted_at: ago(0) };
    await manager.push(movement(0, { reference_type: 'count', reference_id: 'his', metadata }));
    // `queued_by_user_id` names the worker whoever signs in to send, which keeps the two apart.
    const made = { queued_at: ago(0), client_timestamp: ago(0), queued_by_user_id: userId };
    const till = await cloud.signIn(sender, 'adum', cashier.deviceId);
    await till.push({ ...movement(50, { adjustment_type: 'received', reason: 'restock', timestamp }), ...made });
    expect(await lostBy()).toEqual([by]);
  },
);
