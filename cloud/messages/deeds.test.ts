// What others read of what somebody has done.

import { beforeEach, expect, test } from 'vitest';
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { HOUR_MS } from '#lib/time.ts';
import type { JsonRecord } from '#lib/values.ts';
import {
  ago,
  areTaken,
  cashier,
  cloud,
  manager,
  messages,
  pass,
  readBy,
  rep,
  signInKeeper,
  visit,
} from '#tests/adum.ts';
import { DEMO_BUSINESS, DEMO_PEOPLE, demoCustomerId, demoMemberId, type TestTill } from '#tests/cloud.ts';
import type { PushedOperation } from '#tests/cloud-calls.ts';
import { save } from '../core/rows.ts';
import {
  AKUA,
  AT_DOOR,
  change,
  LATER,
  ledgerRow,
  movement,
  ofSale,
  operation,
  RICE,
  returnOf,
  sale,
  voided,
} from '../testing/operations.ts';

/**
 * Signed in anew before each test. One test below replaces it after a day has passed, which does
 * not reach the others.
 */
let owner: TestTill;
beforeEach(async () => {
  owner = await cloud.signIn('abena');
});

// The rep's own sale on their own visit tells them nothing. The manager then sends a sale on that
// visit and a payment that names the rep as its recorder, and both come to the rep in one message.
test('whoever is said to have taken money reads of it', async () => {
  await rep.push(visit('visit'), sale('own', 5, { visit_id: 'visit' }));
  expect(await readBy(rep)).toEqual([]);
  // By a clock that is two days ahead.
  const clock_ahead_ms = 48 * HOUR_MS;
  // The helper counts hours back, so a negative number lies ahead: −48 matches the two days that
  // the clock is said to be fast.
  const created_at = ago(-48);
  await manager.push(
    { ...sale('counter', 5, { visit_id: 'visit', created_at }), clock_ahead_ms },
    ledgerRow('payment', -500, { recorded_by: rep.userId }),
  );
  const [{ body }] = await cloud.rows('messages', { type: 'named_sales' });
  // The expected time comes from the stored row and not from created_at above, since the row was
  // sent with a clock known to be wrong.
  const soldAt = formatStoreDateTime((await cloud.row('transactions', 'counter')).created_at, 'Africa/Accra');
  // Five pieces at ₵32.00 make ₵160.00. With the m flag ^ and $ hold for a line, so the sale has
  // to fill one line of the body completely.
  expect(body).toMatch(new RegExp(`^${soldAt}: sale #COUNTER, ₵160.00, taken on a visit$`, 'm'));
  expect(body).toMatch(/: payment of ₵5.00 from Akua Donkor$/m);
});

// The rep named as the seller is no longer on the staff, so the owner is looked at instead. The
// line ends with who says so, the cashier who sent it.
test('a sale in the name of somebody who has left is read by those who run the outlet', async () => {
  await cloud.signIn('yaw', 'adum', cashier.deviceId);
  await pass(0);
  await owner.succeed('DELETE', `/stores/${owner.storeId}/staff/${demoMemberId('yaw')}`);
  await cashier.push(sale('cheap', 5, { cashier_id: rep.userId }));
  expect(await readBy(owner)).toEqual([expect.stringMatching(/sale #CHEAP, ₵160.00, says Akosua/)]);
});

test('those who run the outlet read which prices a former manager has changed, or visits a former rep has made', async () => {
  // The staff route wants the membership id, not the user id, so that is looked up first.
  const demote = async (till: TestTill) => {
    const [{ id }] = await cloud.rows('store_members', { store_id: till.storeId, user_id: till.userId });
    const job = { role: 'cashier', field_stock: { confirm_in_use: true } };
    await owner.succeed('PATCH', `/stores/${till.storeId}/staff/${id}/role`, job);
  };
  // Both tokens are fetched while the two still have their old jobs. Sent along later, they show
  // who wrote the rows that were waiting.
  const { outbox_author_token } = await manager.snapshot();
  const { outbox_author_token: ofRep } = await rep.snapshot();
  // This lies one hour ahead. The clock then moves on by two, so both are demoted an hour after
  // their rows were queued, and the rows count as work from before.
  const queued_at = ago(-1);
  const then = { client_timestamp: queued_at, queued_at };
  await cloud.advanceClock(2 * HOUR_MS);
  await demote(manager);
  await demote(rep);
  const [{ uom_id }] = await cloud.rows('product_uom_stacks', { product_id: RICE });
  // One pesewa from two pieces on: a price that is plainly worth reading about.
  const tier = operation('product_price_tiers', { product_id: RICE, uom_id, min_quantity: 2, unit_price_cents: 1 });
  await manager.push({ ...tier, ...then, outbox_author_token });
  await rep.push({ ...visit('late', { started_at: queued_at }), ...then, outbox_author_token: ofRep });
  await cashier.push(sale('sold', 1));
  // The stock change refers to the cashier's sale but comes from the former manager, again dated
  // before the demotion.
  const gone = movement(-5, { adjustment_type: 'damage', reference_id: 'sold', timestamp: queued_at });
  await manager.push({ ...gone, ...then, outbox_author_token });
  // A body is an introduction, a blank line and then one line per deed, so the second part holds
  // the deeds.
  const told = (await cloud.rows('messages', { type: 'late_sales' })).map(({ body }) => String(body).split('\n\n')[1]);
  // Told by author: the former manager's price and stock change share one message, and the former
  // rep's visit has its own.
  expect(told).toEqual([
    expect.stringMatching(
      /: change of a price of Perfumed rice 1 kg\n[^\n]+: change of the stock: −5 × Perfumed rice 1 kg$/,
    ),
    expect.stringMatching(/: visit to Akua Donkor$/),
  ]);

  // The same token does not help with something done after the demotion. This void is dated now
  // and is refused on the first try and on the retry.
  const voided = { ...sale('sold', 1, { payment_status: 'cancelled' }), client_timestamp: ago(0), outbox_author_token };
  for (const retry_count of [0, 1])
    expect(await manager.push({ ...voided, retry_count })).toMatchObject([{ code: 'PERMISSION_DENIED' }]);
  // The cashier may void their own sale. The refused attempt is still told of afterwards, in a
  // single message although it was sent twice.
  await cashier.push(sale('sold', 1, { payment_status: 'cancelled' }));
  const refused = (await cloud.rows('messages', { type: 'refused_work' })).map(
    ({ body }) => String(body).split('\n\n')[1],
  );
  expect(refused).toEqual([expect.stringMatching(/: void #SOLD, ₵32.00$/)]);
});

// The sale is made with a sample product and deleted in the same push, so the message must still
// know its number and amount once it is gone.
test('the owner reads which sales went with the sample goods', async () => {
  const { payload, ...row } = sale('sold', 5);
  // Copies the line before changing the product, which leaves quantity and price as the helper
  // made them.
  const items = [{ ...payload.items[0], product_id: 'prod_sample' }];
  const remove = operation('transactions', { id: 'sold' }, 'delete');
  await manager.push({ ...row, payload: { ...payload, items } }, remove);
  expect(await readBy(owner)).toEqual([expect.stringContaining('#SOLD, ₵160.00')]);
});

test.each([
  ['a Sales Rep, whose till shows none of them', 'agent', [/: #[^\n]+, taken over$/]],
  ['a manager', 'manager', []],
])('an online order that was nobody’s is read about where %s takes it over', async (_, role, told) => {
  // A second outlet is used, where the rep has no job yet and can be given either role.
  const tafo = await cloud.signIn('abena', 'tafo');
  const { phone, passcode } = DEMO_PEOPLE.yaw;
  const yaw = { firstName: 'Yaw', lastName: 'Darko', phone, passcode, role };
  await tafo.succeed('POST', `/stores/${tafo.storeId}/staff/create-member`, yaw);
  const { userId: cashier_id, ...till } = await cloud.signIn('yaw', 'tafo');
  const [{ id }] = await cloud.rows('orders', { store_id: tafo.storeId });
  // Written straight into the store so that the order counts as placed just now. The clock then
  // moves one minute (an hour divided by 60), so the takeover falls shortly after.
  cloud.cloud.write(() => save(cloud.cloud, 'sales', { id, placed_at: ago(0) }));
  await cloud.advanceClock(HOUR_MS / 60);
  await till.push(operation('sales', { id, store_id: tafo.storeId, cashier_id }, 'update'));
  // Both roles succeed in taking the order over. What differs is whether anybody reads of it, so
  // an empty list is not the result of a refusal.
  expect((await cloud.row('sales', id)).cashier_id).toBe(cashier_id);
  expect(await readBy(tafo, 'taken_orders')).toEqual(told.map((line) => expect.stringMatching(line)));
});

test('of the samples that somebody clears, others read what people have put in stock under their names', async () => {
  const store = `/stores/${manager.storeId}`;
  // Unlisting everything asks for the outlet's name as confirmation, so the stored name is read
  // and sent back.
  await manager.succeed('POST', `/merchants/${DEMO_BUSINESS.id}/outlets/${manager.storeId}/product-reset`, {
    mode: 'unlist_all',
    confirm_name: (await cloud.row('stores', manager.storeId)).name,
  });
  const { products } = await manager.succeed('POST', `${store}/seed-products`);
  const [{ id: product_id, name }] = products;
  // One of the sample products gets real stock: 50 pieces entered by the manager. The others stay
  // untouched.
  await manager.push(movement(50, { product_id, adjustment_type: 'received' }));
  await manager.succeed('DELETE', `${store}/sample-data`);
  // Each line on goods contains one ' × '. Two pieces after the split therefore mean a single
  // product in the message, and an empty rest means a single message.
  const [told, ...others] = (await readBy(owner)).map((body) => String(body.split('\n\n')[1]).split(' × '));
  expect([told?.length, told?.[1], others]).toEqual([2, expect.stringContaining(`${name}, worth`), []]);
});

test('goods that no count asks for any more, as their product was deleted, are read about, packed ones too', async () => {
  // One product with stock, one without, and one that the owner will delete. The cast tells
  // TypeScript that there are exactly three, which map alone does not.
  const [bought, empty, ofOwner] = ['Yam', 'Plantain', 'Cassava'].map((name) =>
    operation('products', { name, price_cents: 500 }),
  ) as [ReturnType<typeof operation>, ReturnType<typeof operation>, ReturnType<typeof operation>];
  const stocked = [bought, ofOwner].map(({ payload: { id } }) =>
    movement(12, { product_id: id, adjustment_type: 'received', reference_type: 'opening' }),
  );
  const { id: product_id } = bought.payload;
  const { payload, ...order } = sale('order', 5, LATER);
  const ordered = { ...order, payload: { ...payload, items: [{ ...payload.items[0], product_id }] } };
  // The order takes 5 of the 12 yams off the shelf, which leaves 7. All 12 must appear below,
  // because the 5 that are packed have not left the outlet either.
  await manager.push(bought, empty, ofOwner, ...stocked, ordered, ofSale('order', -5, { product_id }));
  const gone = ({ payload: { id } }: typeof bought) => operation('products', { id }, 'delete');
  await manager.push(gone(bought), gone(empty));
  await owner.push(gone(ofOwner));
  // 12 pieces at ₵5.00 make ₵60.00. Plantain had no stock and is left out, and the owner reads
  // nothing of their own deletion.
  expect(await readBy(owner)).toEqual([expect.stringMatching(/: 12 × Yam, worth ₵60.00$/)]);
  expect(await readBy(manager)).toEqual([]);
  // The lorry comes a day later.
  await manager.push(movement(50, { product_id, adjustment_type: 'received' }));
  // What arrives for a deleted product is told a day later. The cashier's push brings no rows and
  // merely lets a till call in after that day.
  await pass(24);
  await cashier.push();
  owner = await cloud.signIn('abena');
  const [told] = await readBy(owner);
  // 50 pieces at ₵5.00 make ₵250.00. The 12 from before are not counted again.
  expect(told).toMatch(/: 50 × Yam, worth ₵250.00, came in since$/);
});

test('whoever is said to have let an order go unpaid reads of it', async () => {
  const cod_delivery_override = { reason: 'Pays tomorrow', decided_by: manager.userId };
  const metadata = { ...LATER.metadata, cod_delivery_override };
  // Changes nothing but the delivery and its reason, with the manager named as the one who
  // decided.
  const letGo = (id: string) =>
    operation('sales', { id, fulfillment_status: 'delivered', metadata: { cod_delivery_override } }, 'update');
  const told = async () => (await cloud.rows('messages', { type: 'named_sales' })).map(({ body }) => body);
  // Three orders without a customer account and one that is debited to a customer in full, so
  // every way of handing over below has an order of its own.
  await cashier.push(...['own', 'by row', 'whole'].map((id) => sale(id, 5, AT_DOOR)));
  await cashier.push(
    sale('in part', 5, { ...AT_DOOR, ...AKUA }),
    ledgerRow('debit', 16_000, { transaction_id: 'in part' }),
  );
  // The manager lets this one go in person. The rep repeats it from the manager's till, and since
  // nothing new is decided by that, nobody reads of it.
  await manager.push(letGo('own'));
  const onTheirTill = await cloud.signIn('yaw', 'adum', manager.deviceId);
  await onTheirTill.push(letGo('own'));
  expect(await told()).toEqual([]);
  // The rep now names the manager for three orders, each in another form: a bare update, a whole
  // row, and a payment of one pesewa that claims to complete the order.
  await onTheirTill.push(
    letGo('by row'),
    sale('whole', 5, { ...AT_DOOR, metadata: { ...metadata, fulfillmentStatus: 'delivered' } }),
    sale('in part', 5, { payment_status: 'completed', metadata: { cash_paid_cents: 1, cod_delivery_override } }),
  );
  // Without the m flag $ is the end of the body, so there is one message with these three lines in
  // this order. The ₵0.01 shows that a token payment still counts as handed over unpaid.
  const lines = /#BY ROW, handed over unpaid\n[^\n]+#WHOLE[^\n]+\n[^\n]+₵0.01 [^\n]+#IN PART, handed over unpaid$/;
  expect(await told()).toEqual([expect.stringMatching(lines)]);
});

test('who runs the outlet reads which orders a rep has taken from colleagues, or called off to book them anew', async () => {
  // Order numbers are the first eight characters of the id in capitals, which is why 'called off'
  // appears below as #CALLED O.
  await cashier.push(...['taken', 'called off', 'by call'].map((id) => sale(id, 5, { ...AT_DOOR, ...AKUA })));
  await rep.push(visit('visit'), sale('own', 5, { ...AT_DOOR, ...AKUA, visit_id: 'visit' }));
  const called = (sale_id: string) => operation('order_cancellations', { sale_id, reason: 'Changed their mind' });
  await rep.push(called('own'));
  // The manager may take over the cashier's order without a message. From here on it belongs to
  // the manager, so the rep's takeover is later told as from them.
  await manager.push(change('taken', { cashier_id: manager.userId }));
  const theirs = visit('theirs', { agent_user_id: manager.userId });
  await manager.push(theirs, sale('short', 5, { ...AT_DOOR, ...AKUA, visit_id: 'theirs' }));
  const told = async () => (await cloud.rows('messages', { type: 'taken_orders' })).map(({ body }) => String(body));
  // Calling off one's own order and a manager's takeover are both quiet. This has to be checked
  // before the rep starts, or the later lines would hide a wrong one.
  expect(await told()).toEqual([]);
  // Cancelling is tried both as a pushed row and as a direct call, since either way takes the
  // order from its seller.
  await rep.push(change('taken', { cashier_id: rep.userId }), called('called off'));
  await rep.succeed('POST', '/orders/by call/cancel', { reason: 'Changed their mind' });
  // One piece is packed of the five that were ordered, so the order goes out short.
  const lines = [{ itemId: 'short-line', fulfilledSelectedQuantity: 1 }];
  await rep.succeed('POST', '/orders/short/short-pick', { lines });
  // All four deeds end up in one message, in the order in which they were done.
  expect(await told()).toEqual([
    expect.stringMatching(
      /#TAKEN of Kwabena[^\n]+taken over\n.*#CALLED O of Akosua[^\n]+\n.*#BY CALL of [^\n]+\n.*#SHORT of [^\n]+ packed short$/,
    ),
  ]);
});

test('the others who run the outlet read to which other account its money is paid out', async () => {
  const business = `/merchants/${DEMO_BUSINESS.id}`;
  const { roles } = await owner.succeed('GET', `${business}/roles`);
  // The cashier keeps their job and gets the settings role on top, which lets them change the
  // payout account in this test.
  const role_ids = roles
    .filter(({ role_key }: JsonRecord) => role_key === 'settings_editor')
    .map(({ id }: JsonRecord) => id);
  const [{ id: member }] = await cloud.rows('store_members', { store_id: cashier.storeId, user_id: cashier.userId });
  await owner.succeed('PATCH', `/stores/${cashier.storeId}/staff/${member}/role`, { role: 'cashier', role_ids });
  const change = (till: TestTill, account_number: string) =>
    till.succeed('PUT', `/stores/${till.storeId}/payout-profile`, {
      account_name: 'Nyamekye',
      account_number,
      mobile_network: 'mtn-gh',
    });
  await change(owner, '0244000001');
  // The cashier saves the same number that the owner has just entered. That is no other account,
  // so it must not add a message.
  await change(cashier, '0244000001');
  // This is a different number, so it makes the second message. The bodies show the last four
  // digits and leave out the rest.
  await change(cashier, '0209999999');
  const told = await cloud.rows('messages', { type: 'payout_account' });
  const numbers = ['0001', '9999'].map((end) => expect.stringMatching(`\n\nNyamekye, number ending in ${end}$`));
  expect(told.map(({ body }) => body)).toEqual(numbers);
});

test('no name and no reference hides what stands below it in a message', async () => {
  // A name with 500 line breaks. Shown as typed it would push everything below it out of sight.
  const lines = `Ama${'\n.'.repeat(500)}`;
  await rep.pull();
  // Five days old, so that the sale comes in late enough to be told of.
  const then = { created_at: ago(24 * 5) };
  const customers = ['0', '1'].map((n) => operation('customers', { name: lines, phone: `024400010${n}`, ...then }));
  // The same text serves as the payment reference, the other free text that could stretch the
  // line.
  await rep.push(...customers, sale('late', 1, { payment_ref: lines, ...then }));
  const [told] = await messages();
  expect(told?.body).toContain('32.00');
  // An introduction, a blank line and one line for the sale come to three. The amount is checked
  // as well, so the line is not simply cut off before it.
  expect(String(told?.body).split('\n')).toHaveLength(3);
});

test.each(['read', 'acknowledge', 'dismiss'])(
  'what was added to a message while somebody had it on the screen is still to be read after "%s"',
  async (how) => {
    // Acknowledged and dismissed messages have to count as read too, as this one filter serves all
    // three ways.
    const unread = async () => (await messages()).filter(({ read_at }) => !read_at);
    await cashier.pull();
    await cashier.push(sale('first', 1, { created_at: ago(24 * 5) }));
    // Keeps the message as it was on the screen, with the first sale alone.
    const [shown] = await unread();
    // Two pieces make ₵64.00, a figure that the first sale of ₵32.00 does not contain. It tells
    // the extended message from the one shown.
    await cashier.push(sale('next', 2, { created_at: ago(24 * 4) }));
    const [whole] = await unread();
    // The order matters. Marking with the older time must leave the message unread, and marking
    // with the newer one then clears it; the other way round the first step would prove nothing.
    for (const [created_at, left] of [
      [shown?.created_at, [expect.stringContaining('64.00')]],
      [whole?.created_at, []],
    ]) {
      // Both rounds use the id of the message first shown, so this also proves that the second
      // sale was added to it and did not open another.
      await manager.succeed('POST', `/messages/${shown?.id}/${how}`, { storeId: manager.storeId, created_at });
      expect((await unread()).map(({ body }) => body)).toEqual(left);
    }
  },
);

test('what somebody does next is read, however many newer messages lie above an unopened one', async () => {
  // A change of name is a deed that others read of, and it can be repeated at will.
  const callMe = (last_name: string) => cashier.succeed('PATCH', '/auth/profile', { last_name });
  const write = async () => {
    const news = {
      type: 'announcement',
      subject: 'Today',
      body: 'Milk is in.',
      priority: 'normal',
      recipientMemberIds: [],
    };
    // Sent one after another, so that 200 newer messages really lie above the one about the name.
    for (let n = 0; n < 200; n++) await owner.succeed('POST', '/messages', { ...news, storeId: owner.storeId });
  };
  // The list is newest first, so the index is the number of messages above. A message that is not
  // listed gives −1 and fails both checks.
  const places = async () => (await messages()).findIndex(({ type }) => type === 'other_name');
  await callMe('M.');
  await write();
  await cloud.advanceClock(HOUR_MS);
  await callMe('Owusu');
  // The second change of name comes out on top and not below the 200, where the first still lay
  // unopened.
  expect(await places()).toBe(0);
  await write();
  // Another 200 announcements later it is still in the list, exactly that many places down.
  expect(await places()).toBe(200);
});

/** The manager has signed in on the cashier's till, where somebody has kept what proves that. */
test.each([
  ['sent by a colleague as a whole row', { type: 'cheque', amount_cents: -16_000 }],
  ['sent by a colleague with nothing but the change', {}],
])('a manager reads which cheque was cleared in their name: %s', async (_, more) => {
  // The token is issued while the manager is signed in here and is kept beyond the logout. The
  // device then goes back to the cashier.
  const before = await cloud.signIn('kwabena', 'adum', cashier.deviceId);
  const { outbox_author_token } = await before.succeed('POST', '/sync/schema-handshake', {});
  await before.succeed('POST', '/auth/logout');
  await pass(1);
  // The cheque is booked as pending in the cashier's own name, so clearing it is the only thing
  // said in the manager's.
  await cashier.push(ledgerRow('cheque', -16_000, { id: 'cheque', cheque_details: { status: 'pending' } }));
  // The second case sends neither type nor amount. The message must then take ₵160.00 and the word
  // cheque from the stored row.
  const cleared = { id: 'cheque', ...AKUA, ...more, cheque_details: { status: 'cleared' } };
  await cashier.push({ ...operation('credit_transactions', cleared, 'update'), outbox_author_token });
  expect(await readBy(manager, 'named_sales')).toEqual([
    expect.stringMatching(/: cheque of ₵160.00 from Akua Donkor, cleared$/),
  ]);
});

test('who works here and goes on with their sign-up under another name is read about', async () => {
  const phone = '+233200000555';
  // Every sign-up goes through a new code for the same phone, so the account is continued and not
  // opened twice.
  const register = async (first_name: string) => {
    await cloud.succeed('POST', '/auth/send-otp', { phone });
    const { verificationToken: otp_verification_token } = await cloud.succeed('POST', '/auth/verify-otp', {
      phone,
      code: await cloud.lastCode(phone),
    });
    const account = { phone, username: 'efe', password: 'long enough', first_name, defer_profile_completion: true };
    await cloud.succeed('POST', '/auth/register', { ...account, otp_verification_token });
  };
  // The account exists before the job is given, so the staff entry meets somebody who has already
  // signed up.
  await register('Efe');
  const job = { firstName: 'Efe', phone, role: 'cashier' };
  await manager.succeed('POST', `/stores/${manager.storeId}/staff/create-member`, job);
  // Going on under the same name, now as staff, is no news. This shows that the message below
  // comes from the name and not from the repeated sign-up.
  await register('Efe');
  expect(await readBy(manager)).toEqual([]);
  await register('Akosua Mensah');
  expect(await readBy(manager, 'other_name')).toEqual([expect.stringMatching(/Efe is now called Akosua Mensah$/)]);
});

/** Whatever waits on a shared till can be read by everybody who works there. */
test.each<[string, (id: string, by: TestTill) => PushedOperation, RegExp]>([
  [
    'sale',
    (id, { userId }) => sale(id, 5, { cashier_id: userId }),
    /#TAKEN, [^\n]+ sent as their own sale by Yaw Darko, and otherwise by Kwabena Owusu from a device [^\n]+$/,
  ],
  [
    'order',
    (id, by) =>
      sale(id, 5, { ...LATER, ...AKUA, cashier_id: manager.userId, visit_id: by === rep ? 'of the rep' : null }),
    /#TAKEN, [^\n]+ on a visit of their own by Yaw Darko, and otherwise by Kwabena /,
  ],
  [
    'new customer',
    (id, { userId }) => operation('customers', { id, name: id, phone: `024400${id.length}333`, created_by: userId }),
    /customer taken, sent as their own by Yaw Darko, and otherwise by Kwabena /,
  ],
  [
    'visit',
    (id, { userId }) => visit(id, { agent_user_id: userId }),
    /visit to [^\n]+ their own by Yaw Darko, and otherwise by Kwabena /,
  ],
  [
    'customer',
    (id, by) => operation('customers', { id, name: id, phone: `02440${id.length}${by === rep ? '1111' : '2222'}` }),
    /customer taken [^\n]+ sent before as taken \(0244051111\) by Yaw Darko, and otherwise by Kwabena /,
  ],
  [
    'recruit',
    (id, by) => operation('customers', { id, name: id, phone: `0244${id.length}33333`, created_by: by.userId }),
    /customer taken, sent as their own by Yaw Darko, and otherwise by Kwabena /,
  ],
])("whoever has sent a colleague's waiting %s in other words is read about", async (_, row, told) => {
  // The order case refers to this visit when the rep is the sender, so it has to be there first.
  await rep.push(visit('of the rep', { status: 'ended', ended_at: ago(0) }));
  await manager.push(row('own', manager));
  // The same row twice from the same person stands for an ordinary retry, which must stay quiet.
  await manager.push(row('own', manager));
  expect(await readBy(owner)).toEqual([]);
  // The rep's version arrives first and claims the id. The manager's own then says something else,
  // and the message names both, the earlier sender first.
  await rep.push(row('taken', rep));
  await manager.push(row('taken', manager));
  expect(await readBy(owner, 'taken_orders')).toEqual([expect.stringMatching(told)]);
});

test.each([
  ['visit', (id: string, agent_user_id: string) => visit(id, { agent_user_id }), 'visit to Akua'],
  [
    'working day',
    (id: string, agent_user_id: string) => operation('agent_duty_sessions', { id, agent_user_id, checkin_at: ago(1) }),
    'working day',
  ],
])("a Sales Rep who has sent a colleague's waiting %s as their own is read about", async (_, row, what) => {
  const { storeId, userId } = cashier;
  // The cashier becomes a Sales Rep, so visits and working days can be in their name.
  await owner.succeed('PATCH', `/stores/${storeId}/staff/${demoMemberId('akosua')}/role`, { role: 'agent' });
  await cashier.push(row('taken', userId));
  // The rightful row comes second under an id that already belongs to somebody else, and is not
  // taken. The message is then what is left to point to it.
  expect(await areTaken(rep, row('taken', rep.userId))).toEqual([false]);
  const line = new RegExp(`${what}.* sent as their own by Akosua Mensah, and otherwise by Yaw `);
  expect(await readBy(manager, 'taken_orders')).toEqual([expect.stringMatching(line)]);
});

/**
 * A count is sent as the difference from the 240 pieces in stock: 190 counted gives −50, and 240
 * counted gives 0, as though nothing were missing.
 */
const counted = (id: string, counted_quantity: number) =>
  movement(counted_quantity - 240, {
    adjustment_id: id,
    adjustment_type: 'correction',
    reference_type: 'count',
    reference_id: id,
    metadata: { counted_quantity, counted_at: ago(0) },
  });

/** `isTaken`: as somebody sends it who gains by that. */
test.each<[string, (id: string, isTaken: boolean) => PushedOperation, RegExp]>([
  [
    'sale',
    (id, isTaken) => sale(id, isTaken ? 10 : 5, { total_cents: 16_000, cashier_id: manager.userId }),
    /#TAKEN, [^\n]+ sent before with other goods by Akosua Mensah, and otherwise by Kwabena Owusu$/,
  ],
  [
    'count',
    (id, isTaken) => counted(id, isTaken ? 240 : 190),
    /count of Perfumed[^\n]+ sent before with another figure by Akosua Mensah, and otherwise by Kwabena Owusu$/,
  ],
  [
    'return',
    (id, isTaken) => returnOf('old', 2, { id, payment_method: isTaken ? 'cash' : 'store_credit', ...AKUA }),
    /return #TAKEN, [^\n]+ as paid out in cash by Akosua Mensah, and otherwise by Kwabena Owusu$/,
  ],
  [
    'order',
    (id, isTaken) => {
      // The false version moves the order to another customer and leaves the goods and the seller
      // alone, so the customer is all that the two rows disagree on.
      const customer_id = isTaken ? demoCustomerId('kofi') : AKUA.customer_id;
      return sale(id, 5, { ...LATER, customer_id, cashier_id: manager.userId });
    },
    /#TAKEN, [^\n]+ sent before with another customer \(Kofi Asante in place of Akua Donkor\) by Akosua Mensah, and otherwise by Kwabena Owusu$/,
  ],
  [
    'paid order',
    (id, isTaken) => sale(id, 5, { ...(isTaken ? {} : LATER), ...AKUA, cashier_id: manager.userId }),
    /#TAKEN, [^\n]+ sent before as taken home by Akosua Mensah, and otherwise by Kwabena Owusu$/,
  ],
  [
    'counter sale',
    (id, isTaken) => sale(id, 5, { visit_id: isTaken ? 'of the manager' : null, cashier_id: manager.userId }),
    /#TAKEN, [^\n]+ sent before as made on a visit by Akosua Mensah, and otherwise by Kwabena Owusu$/,
  ],
  [
    'return for store credit',
    (id, isTaken) => {
      // Here the store credit would go to another customer. The sale it refers to has no customer,
      // so nothing in it contradicts the first row.
      const customer_id = isTaken ? demoCustomerId('kofi') : AKUA.customer_id;
      return returnOf('counter', 2, { id, payment_method: 'store_credit', customer_id });
    },
    /return #TAKEN, [^\n]+ with another customer \(Kofi Asante in place of Akua Donkor\) by Akosua Mensah, and otherwise by Kwabena Owusu$/,
  ],
  [
    'void',
    (id, isTaken) => sale(`${id}-card`, 5, voided(ago(0), { [isTaken ? 'cash' : 'card']: 16_000 })),
    /void #TAKEN-CA, [^\n]+ as paid out in cash by Akosua Mensah, and otherwise by Kwabena Owusu$/,
  ],
])(
  "whoever sends a manager's waiting %s from the till that both use is read about, if it says otherwise",
  async (_, row, told) => {
    // The void case adds '-card' to its id and needs such a sale for both rounds; the return case
    // takes goods back from 'old'.
    for (const id of ['same-card', 'taken-card', 'old']) {
      // The approved charge equals the total of five pieces, 5 × 3,200 = 16,000.
      const payment_ref = await cloud.approveCharge('card', 16_000);
      await cashier.push(sale(id, 5, { payment_method: 'card', payment_ref, ...AKUA }), ofSale(id, -5));
    }
    // Used by the return for store credit.
    await cashier.push(sale('counter', 5), ofSale('counter', -5));
    await manager.push(visit('of the manager', { agent_user_id: manager.userId }));
    // The manager's token is taken before the colleague signs in on the same device, and goes with
    // all rows below.
    const { outbox_author_token } = await manager.succeed('POST', '/sync/schema-handshake', {});
    const colleague = await cloud.signIn('akosua', 'adum', manager.deviceId);
    const send = async (id: string, isTaken: boolean) => {
      // Both versions carry the manager's token, so it cannot tell who pressed send. That has to
      // come from who is signed in.
      const own = { ...row(id, false), outbox_author_token };
      const first = isTaken ? { ...row(id, true), outbox_author_token } : own;
      // The colleague's version is accepted, and the manager's after it as well. No refusal warns
      // either of them, so the message has to.
      expect(await areTaken(colleague, first)).toEqual([true]);
      expect(await areTaken(manager, own)).toEqual([true]);
      return (await cloud.rows('messages', { type: 'taken_orders' })).map(({ subject, body }) => [subject, body]);
    };
    // An honest resend by the colleague must pass quietly, or every shared till would raise
    // messages.
    expect(await send('same', false)).toEqual([]);
    // A single message comes of the differing version, and its subject speaks of two people.
    expect(await send('taken', true)).toEqual([[expect.stringContaining('Two people'), expect.stringMatching(told)]]);
  },
);

test.each([
  ['as their own, from a phone of hers', true],
  ['as his, from the till that both use', false],
])("whoever has sent a colleague's waiting rows as they are is read about if it was %s", async (_, isTaken) => {
  const { outbox_author_token } = await rep.succeed('POST', '/sync/schema-handshake', {});
  const recruit = { id: 'recruit', name: 'Ama', phone: '0244000101', created_by: rep.userId };
  const waiting = [sale('sold', 5, { cashier_id: rep.userId }), operation('customers', recruit)];
  // The same rows with the rep's token. Without it they count as the work of whoever is signed in.
  const proven = waiting.map((row) => ({ ...row, outbox_author_token }));
  // From her own phone the cashier sends them without the token and so as her own. From the shared
  // till they go with it and stay the rep's.
  if (isTaken) await cashier.push(...waiting);
  else await (await cloud.signIn('akosua', 'adum', rep.deviceId)).push(...proven);
  const author = await cloud.signIn('yaw', 'adum', rep.deviceId);
  // The string has two characters, so the rep sends twice. Both rounds are accepted, and the
  // second must not add another message.
  for (const _ of 'ab') expect(await author.push(...proven)).toMatchObject([{ success: true }, { success: true }]);
  const told = [
    /#SOLD, [^\n]+ sent as their own sale by Akosua [^\n]+ by Yaw [^\n]+\n[^\n]+Ama, sent as their own by Akosua [^\n]+ by Yaw /,
  ];
  expect(await readBy(owner)).toEqual(isTaken ? told.map((line) => expect.stringMatching(line)) : []);
});

test.each([
  ['an id that begins like its', 'aaaaaaaa-2', {}],
  ['its number as the reference', 'bbbbbbbb-2', { payment_ref: 'AAAAAAAA' }],
])('whoever reads of a sale is not led to another one, for %s', async (_, id, said) => {
  // This sale is in the rep's own name and tells nothing. It is here to have the number #AAAAAAAA
  // before the next one does.
  await rep.push(sale('aaaaaaaa-1', 5, { cashier_id: rep.userId }));
  const colleague = await cloud.signIn('akosua', 'adum', rep.deviceId);
  // In the first case the ids share their first eight characters. In the second the reference is
  // shown in place of the id and equals that number.
  await colleague.push(sale(id, 10, { cashier_id: rep.userId, ...said }));
  // Ten pieces make ₵320.00, so it is the colleague's sale that is meant. The words in brackets
  // warn that the number alone could lead to the other.
  expect(await readBy(rep)).toEqual([expect.stringContaining('#AAAAAAAA (one of several with this number), ₵320.00')]);
});

test.each([
  ['as it is', 16_000, []],
  [
    'with less money',
    100,
    [
      expect.stringMatching(
        /payment #paid, [^\n]+ sent before with less money by Akosua Mensah, and otherwise by Yaw Darko$/,
      ),
    ],
  ],
])("who sends a colleague's waiting payment %s is read about, or not", async (_, cents, told) => {
  const { outbox_author_token } = await rep.succeed('POST', '/sync/schema-handshake', {});
  // One time for both rows, so that the amount is the only thing in which they can differ.
  const created_at = ago(0);
  const paid = (amount_cents: number) => ledgerRow('payment', amount_cents, { id: 'paid', created_at });
  // With 16,000 both rows are alike and nobody is told. With 100 the colleague has first reported
  // ₵1.00 of the ₵160.00.
  const [first, own] = [paid(0 - cents), paid(-16_000)].map((row) => ({ ...row, outbox_author_token }));
  await (await cloud.signIn('akosua', 'adum', rep.deviceId)).push(first as PushedOperation);
  await (await cloud.signIn('yaw', 'adum', rep.deviceId)).push(own as PushedOperation);
  expect(await readBy(manager, 'taken_orders')).toEqual(told);
});

test('of a sale that two have voided, each in their own way, nobody asks whoever had sold it', async () => {
  await cashier.push(sale('sold', 5, AKUA), ofSale('sold', -5));
  // The whole ₵160.00 is given back in both versions; they differ in cash against store credit.
  const undone = (refundedBy: JsonRecord) => sale('sold', 5, { ...AKUA, ...voided(ago(0), refundedBy) });
  // Each of the two voids in their own name and both are accepted. Neither has put words into the
  // other's mouth, so this is no case for the message.
  expect(await areTaken(manager, undone({ cash: 16_000 }))).toEqual([true]);
  expect(await areTaken(owner, undone({ store_credit: 16_000 }))).toEqual([true]);
  expect(await readBy(manager, 'taken_orders')).toEqual([]);
});

test('nobody reads of a colleague who has taken over an order and calls it off before their till knows who sold it', async () => {
  // The order itself records the cashier as its seller, which the manager's later row does not
  // repeat.
  await cashier.push(sale('order', 5, { ...LATER, metadata: { ...LATER.metadata, cashier_id: cashier.userId } }));
  const assignedTo = manager.userId;
  await manager.push(change('order', { cashier_id: assignedTo, metadata: { assignedTo, assignedAt: ago(0) } }));
  // The metadata is taken out so that assignedTo can be added to it below. Spread as a whole, the
  // one object would replace the other.
  const { metadata, ...called } = voided(ago(0), { cash: 16_000 });
  await manager.push(sale('order', 5, { ...called, cashier_id: assignedTo, metadata: { ...metadata, assignedTo } }));
  // The void names the manager where the stored order still knows the cashier. After the takeover
  // just before it, that difference is explained and not worth a message.
  expect(await readBy(owner)).toEqual([]);
});

test('a manager reads what is decided in their name beside what everybody may say', async () => {
  // Built anew at each call, so the cashier and the rep both report the full ₵160.00 in cash for
  // one order.
  const paid = () => sale('order', 5, { payment_status: 'completed', metadata: { cash_paid_cents: 16_000 } });
  await cashier.push(sale('order', 5, AT_DOOR), paid());
  await rep.push(paid());
  // The double payment is filed under a time that the cloud has set, so the test has to read the
  // key before it can refer to it.
  const [time = ''] = Object.keys((await cloud.row('transactions', 'order')).metadata.paidTwice);
  const before = await cloud.signIn('kwabena', 'adum', cashier.deviceId);
  const { outbox_author_token } = await before.succeed('POST', '/sync/schema-handshake', {});
  await before.succeed('POST', '/auth/logout');
  await pass(1);
  // Two statements in one row: that the second payment has been settled, which is a decision, and
  // who the order is assigned to. The manager must read of the decision although the other stands
  // beside it.
  const metadata = { paidTwice: { [time]: { closedAt: ago(0), end: 'came_back' } }, assignedTo: 'nobody' };
  // Dated an hour back, when the manager was still signed in on this till, so the token and the
  // time fit together.
  await cashier.push({ ...sale('order', 5, { metadata }), outbox_author_token, client_timestamp: ago(1) });
  expect(await readBy(manager, 'named_sales')).toHaveLength(1);
});

test('whoever calls off a delivery that somebody else has ordered is read about', async () => {
  const keeper = await signInKeeper();
  // Whoever is passed in places the order, and the keeper cancels it in both cases.
  const cancel = async (by: TestTill) => {
    const items = [{ product_id: RICE, quantity_ordered: 500 }];
    const { id } = await by.succeed('POST', '/consignments', { items });
    await keeper.succeed('POST', `/consignments/${id}/cancel`);
  };
  await cancel(keeper);
  // The keeper has called off their own order, which concerns nobody else.
  expect(await readBy(manager)).toEqual([]);
  await cancel(manager);
  expect(await readBy(manager)).toEqual([
    expect.stringMatching(/: delivery CN-[^\n]+ of Kwabena [^\n]+ 500 × [^\n]+$/),
  ]);
});

test("whoever is said to have paid an order with a customer's store credit reads of it", async () => {
  await cloud.signIn('yaw', 'adum', cashier.deviceId);
  // Returning five pieces for store credit gives the customer ₵160.00, just enough for the order
  // that follows.
  await manager.push(sale('old', 5, AKUA), returnOf('old', 5, { id: 'back', payment_method: 'store_credit', ...AKUA }));
  await manager.push(
    ledgerRow('credit', -16_000, { id: 'back', transaction_id: 'back' }),
    sale('order', 5, { ...AT_DOOR, ...AKUA }),
  );
  // Sent by the cashier but recorded as the rep's doing, so it is the rep who has to hear of it.
  const spent = { ...AKUA, sale_id: 'order', amount_cents: 16_000, recorded_by: rep.userId };
  expect(await cashier.push(operation('use_credit_allocations', spent))).toMatchObject([{ success: true }]);
  expect(await readBy(rep, 'named_sales')).toEqual([expect.stringContaining("₵160.00 of Akua Donkor's store credit")]);
});

test("a return that is kept out by a colleague's order under its id is read about, and nothing that waits for its author", async () => {
  const { deviceId } = cashier;
  await cloud.signIn('kwabena', 'adum', deviceId);
  const cod_delivery_override = { reason: 'Pays tomorrow', decided_by: manager.userId };
  // The decision to hand over unpaid is the manager's, so the cashier cannot send it for them.
  const letGo = change('order', { fulfillment_status: 'delivered', metadata: { cod_delivery_override } });
  const order = sale('order', 5, { ...AKUA, ...AT_DOOR });
  // The two sales go through and the decision alone is refused. It stays on the till until its
  // author signs in.
  expect(await areTaken(cashier, sale('sold', 5), order, letGo)).toEqual([true, true, false]);
  // The manager sends it from that same device and it is taken, so it must not be told as kept out
  // later.
  expect(await areTaken(await cloud.signIn('kwabena', 'adum', deviceId), letGo)).toEqual([true]);
  // An order now has the id 'back', and the return that follows under the same id cannot be
  // stored.
  await rep.push(sale('back', 1, AT_DOOR));
  expect(await areTaken(manager, returnOf('sold', 2, { id: 'back' }))).toEqual([false]);
  await pass(48);
  await cashier.push();
  // Two of the five pieces make ₵64.00. The list has this one entry, which shows that the decision
  // sent by its author has left no trace.
  expect(await readBy(await cloud.signIn('abena'), 'kept_out')).toEqual([
    expect.stringMatching(/\n\n[^\n]+: return #sold, ₵64.00$/i),
  ]);
});

test.each([
  ['that customer', AKUA, []],
  ['somebody else', { customer_id: demoCustomerId('kofi') }, [/payment of ₵50.00 from Akua Donkor$/]],
])('a payment that was refused is read about until it is booked for %s', async (_, who, told) => {
  const created_at = ago(0);
  const paid = (more: JsonRecord) => ledgerRow('payment', -5000, { created_at, ...more });
  // A payment of one pesewa takes the id first, for the same customer or for another.
  await rep.push(ledgerRow('payment', -1, { id: 'paid', ...who, created_at }));
  // The real ₵50.00 is refused because its id is in use.
  expect(await areTaken(cashier, paid({ id: 'paid' }))).toEqual([false]);
  // The rep books the amount again without that id. For the same customer the refused cash is
  // accounted for, while for another customer it is still missing and is told of.
  await rep.push(paid({ ...who, cause: 'added_to_credit' }));
  await pass(24);
  await manager.push();
  expect(await readBy(manager, 'kept_out')).toEqual(told.map((line) => expect.stringMatching(line)));
});

test('nobody reads of cash as not saved that is sent again from Review, also once its till has asked for news', async () => {
  const paid = (cents: number, more = {}) =>
    ledgerRow('payment', -cents, { id: 'paid', transaction_id: 'order', ...more });
  await manager.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
  const created_at = ago(0);
  await pass(3);
  // The cashier's ₵60.00 takes the id first. The manager's ₵100.00 under the same id is a
  // different payment, as together they cover the order of ₵160.00.
  await cashier.push(paid(6000));
  expect(await areTaken(manager, paid(10_000, { created_at }))).toEqual([false]);
  // The till asks for news between the refusal and the second attempt, which must not make the
  // cloud forget that the two belong together.
  await manager.pull();
  // A new id and no order any more, but the same time and amount: that is what still links it to
  // the refused payment.
  const apart = { id: 'again', transaction_id: null, cause: 'added_to_credit', created_at };
  expect(await areTaken(manager, paid(10_000, apart))).toEqual([true]);
  await pass(24);
  await manager.push();
  expect(await readBy(manager, 'kept_out')).toEqual([]);
});

test('all cash that is refused under one id is read about, whatever somebody sends there, has sent before or is paid besides', async () => {
  await manager.push(sale('order', 5, { ...AT_DOOR, ...AKUA }), sale('other', 5, { ...AT_DOOR, ...AKUA }));
  const at = ago(1);
  // The id is built from the order, so all payments for 'order' meet under one id while 'other'
  // has its own.
  const paid = (cents: number, saleId = 'order', created_at = at) =>
    ledgerRow('payment', -cents, { id: `paid-${saleId}`, transaction_id: saleId, created_at });
  // One pesewa comes first, with a later time than the rest, and blocks the id for the real cash.
  expect(await areTaken(cashier, paid(1, 'order', ago(0)))).toEqual([true]);
  // The same ₵160.00 is accepted for the other order. It must not pass for the refused one, though
  // person, amount and time agree.
  expect(await areTaken(manager, paid(16_000), paid(16_000, 'other'))).toEqual([false, true]);
  expect(await areTaken(rep, paid(3000))).toEqual([false]);
  // The cashier already has a payment under this id, yet her two pesewas are another payment and
  // count as refused.
  expect(await areTaken(cashier, paid(2))).toEqual([false]);
  await pass(24);
  await manager.push();
  // Joined into one text, so it does not matter over how many messages the lines are spread.
  const told = (await readBy(await cloud.signIn('abena'), 'kept_out')).join();
  // No ₵ may stand between a name and its amount, so each sum is proven to belong to the person
  // beside it.
  for (const line of [/Ask Kwabena [^₵]+₵160.00 /, /Ask Yaw [^₵]+₵30.00 /, /Ask Akosua [^₵]+₵0.02 /])
    expect(told).toMatch(line);
});

test("who has sent a colleague's return that is kept out is read about with it", async () => {
  const shared = await cloud.signIn('kwabena', 'adum', cashier.deviceId);
  const { outbox_author_token } = await shared.succeed('POST', '/sync/schema-handshake', {});
  const next = await cloud.signIn('akosua', 'adum', shared.deviceId);
  // The second sale takes the id that the return will have, so the return is bound to be refused.
  await next.push(sale('sold', 5), sale('taken', 1));
  // The manager's token makes the return count as theirs, although the cashier is signed in and
  // sends it.
  const made = { queued_at: ago(0), client_timestamp: ago(0), outbox_author_token };
  expect(await areTaken(next, { ...returnOf('sold', 5, { id: 'taken' }), ...made })).toEqual([false]);
  await pass(24);
  await manager.push();
  // The message asks for the manager, as the author, and adds who said so. Five pieces at ₵32.00
  // make the ₵160.00.
  expect(await readBy(await cloud.signIn('abena'), 'kept_out')).toEqual([
    expect.stringMatching(/Ask Kwabena [^₵]+₵160.00, says Akosua Mensah$/),
  ]);
});
