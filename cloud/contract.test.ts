// What any cloud of a business must do before a shop can trust it. `CLOUD_URL` names another one than the local cloud.

import { afterAll, beforeAll, expect, test } from 'vitest';
import { newSyncUuid } from '#lib/ids.ts';
import { HOUR_MS, MINUTE_MS, nowMs, toIso } from '#lib/time.ts';
import { sumBy } from '#lib/values.ts';
import { newDeviceId } from '#tests/cloud-calls.ts';
import { OPENING_STOCK, openShop, SHITO } from '#tests/contract-shop.ts';

/**
 * All tests below share this one shop, so what one of them sells or adds is still there for the
 * next.
 */
let shop: Awaited<ReturnType<typeof openShop>>;
beforeAll(async () => {
  shop = await openShop();
});
// If the shop never opened, there is nothing to close, and the first error stays the one that is
// reported.
afterAll(() => shop?.close());

const byId = (rows: any[], id: unknown) => rows.find((row) => row.id === id);

test('a cashier signs in on a shared till; a session is renewed, and ends with its logout', async () => {
  const { memberId, signIn } = await shop.hireCashier();
  const { members } = await shop.succeed('GET', `/auth/store/${shop.storeCode}/members`);
  expect(members).toContainEqual(expect.objectContaining({ id: memberId, role: 'cashier' }));
  expect(await signIn('000000')).toMatchObject({ status: 401, body: { error: expect.any(String) } });

  const { refresh_token } = (await signIn()).body;
  const renewed = await shop.succeed('POST', '/auth/refresh', { refresh_token });
  // The header carries the renewed token, so this asks about the cashier's session. It is a
  // function because the same token is tried before and after the logout.
  const profile = () => shop.call('GET', '/auth/profile', undefined, { Authorization: `Bearer ${renewed.token}` });
  expect((await profile()).status).toBe(200);
  // The logout names the refresh token, yet the access token that came with it must stop working
  // at once, and the refresh token may not bring the session back.
  await shop.succeed('POST', '/auth/logout', { refresh_token: renewed.refresh_token });
  expect((await profile()).status).toBe(401);
  expect((await shop.call('POST', '/auth/refresh', { refresh_token: renewed.refresh_token })).status).toBe(401);
});

test('what is pushed twice counts once, also from a restored device that gives it new operation ids', async () => {
  const [till, restored] = [await shop.ownerTill(), await shop.ownerTill()];
  const before = await till.snapshot();
  const customer = till.rows.customer('Ama Serwaa');
  const saleId = newSyncUuid();
  // The customer goes first, since the sale and its debt name them.
  const sent = [customer, ...till.rows.saleOnAccount(saleId, 2, customer.payload.id)];

  const results = await till.push(...sent);
  expect(results).toMatchObject(sent.map(({ id }) => ({ id, success: true })));
  // The same operation ids again must bring the same answers, not an error about a duplicate.
  expect(await till.push(...sent)).toEqual(results);
  // Now the operation ids are new and the rows keep theirs, so the cloud has to know the rows
  // themselves again.
  await restored.push(...sent.map((each) => ({ ...each, id: newSyncUuid() })));

  const after = await till.snapshot();
  // The sale of two has been sent three times by now. Counted each time, it would make a debt of
  // six and three visits.
  expect(byId(after.customers, customer.payload.id)).toMatchObject({
    credit_balance_cents: 2 * SHITO.price_cents,
    total_visits: 1,
  });
  expect(after.sales.length - before.sales.length).toBe(1);
  expect(byId(after.sales, saleId).items).toHaveLength(1);
  // A list must match in length too, so this needs a shop with a single stocked product from which
  // nothing else was sold. The test has to run before those that sell or add stock.
  expect(after.inventory).toMatchObject([{ product_id: shop.productId, quantity: OPENING_STOCK - 2 }]);
});

test('the feed brings every row on growing positions, then only what is new, and asks to download when it is lost', async () => {
  const till = await shop.ownerTill();
  // More than a page of the feed holds, in requests as large as a till's.
  for (const batch of ['A', 'B', 'C'])
    await till.push(...Array.from({ length: 90 }, (_, index) => till.rows.customer(`Customer ${batch}${index}`)));

  // The feed is read from position 0. The map keeps the latest version of each customer, as a
  // later change overwrites an earlier one.
  const [cursors, rows] = [['0'], new Map<string, any>()];
  for (let hasMore = true; hasMore; ) {
    const page = await till.succeed('POST', '/sync/pull', { protocol: 'oplog', cursor: cursors.at(-1) });
    for (const { table, entity_id, data } of page.changes) if (table === 'customers') rows.set(entity_id, data);
    hasMore = page.hasMore;
    // Positions are texts of digits, and as texts "9" would come after "10", so they are compared
    // as numbers. The last page is exempt, as it need not move on.
    if (hasMore) expect(BigInt(page.cursor)).toBeGreaterThan(BigInt(cursors.at(-1)!));
    cursors.push(page.cursor);
  }
  // The start and at least two pages: without this, a feed that fits on one page would pass and
  // prove nothing about paging.
  expect(cursors.length).toBeGreaterThan(2);
  const { customers: downloaded } = await till.snapshot();
  // Three batches of 90 make 270; the shop may have customers of other tests as well.
  expect(downloaded.length).toBeGreaterThanOrEqual(270);
  // A row from the feed must equal the downloaded one in every field, or two tills would differ by
  // the way they got it.
  for (const row of downloaded) expect(rows.get(row.id)).toEqual(row);

  const late = till.rows.customer('Late');
  await till.push(late);
  // Goes on from where the loop ended, so the 270 customers may not come again.
  const { changes, cursor } = await till.pull(cursors.at(-1));
  expect(changes.filter(({ table }) => table === 'customers').map(({ entity_id }) => entity_id)).toEqual([
    late.payload.id,
  ]);
  const lost = { status: 409, body: { bootstrap_required: true } };
  // A position far past the end is one that this cloud cannot have given out.
  const beyond = { protocol: 'oplog', cursor: String(BigInt(cursor) + 1_000_000_000n) };
  expect(await till.call('POST', '/sync/pull', beyond)).toMatchObject(lost);

  // Of a cloud that was set back and has gone on since, only the mark tells it.
  const { mark } = await till.succeed('POST', '/sync/pull', { protocol: 'oplog', cursor });
  // The position is right and only the mark differs, so nothing but the mark can cause the
  // refusal. A cloud that gives no mark skips this check.
  const another = { protocol: 'oplog', cursor, feed: { cursor, mark: `${mark}0` } };
  if (mark) expect(await till.call('POST', '/sync/pull', another)).toMatchObject(lost);
});

test('nobody returns more than was sold, also when two tills do it in the same moment', async () => {
  const [one, other] = [await shop.ownerTill(), await shop.ownerTill()];
  // Three are sold. Either return of two would do by itself, but together they make four.
  const saleId = newSyncUuid();
  await one.push(one.rows.sale(saleId, 3));

  const atOnce = await Promise.all([one, other].map((till) => till.push(till.rows.returnOf(saleId, 2))));
  // Which till wins is left open, so the answer that succeeded is sorted to the front.
  const [taken, refused] = atOnce.flat().sort((a, b) => Number(b.success) - Number(a.success));
  expect([taken, refused]).toMatchObject([{ success: true }, { success: false, code: 'OVER_RETURN' }]);
  // One of the three is left. The first return takes it, and the second gets another code than
  // before, because now nothing remains to be returned.
  expect(await other.push(other.rows.returnOf(saleId, 1), other.rows.returnOf(saleId, 1))).toMatchObject([
    { success: true },
    { success: false, code: 'SALE_FULLY_REFUNDED' },
  ]);
  expect(byId((await one.snapshot()).sales, saleId)).toMatchObject({ lifecycle_status: 'returned' });
});

test('a return has paid back no more than its goods cost, and nothing that nobody had paid', async () => {
  const till = await shop.ownerTill();
  const customer = till.rows.customer('Araba Quansah');
  const [paid, owed] = [newSyncUuid(), newSyncUuid()];
  // Claims to have paid back 500,000 cents for a single piece.
  const beyond = { total_cents: -500_000, total_amount_cents: -500_000 };
  const returns = [till.rows.returnOf(paid, 1, beyond), till.rows.returnOf(paid, 1), till.rows.returnOf(owed, 1)];
  // The sales stand before their returns in the same upload, since a return needs its sale.
  const sales = [till.rows.sale(paid, 3), customer, ...till.rows.saleOnAccount(owed, 1, customer.payload.id)];
  const taken = await till.push(...sales, ...returns);
  // Compared as lists, so that a failure shows which operation was refused.
  expect(taken.map(({ success }) => success)).toEqual(taken.map(() => true));
  const { transactions } = await till.snapshot();
  const cents = returns.map(({ payload }) => Math.abs(byId(transactions, payload.transaction.id).total_cents));
  // The excessive claim is cut to the price of one piece, and the plain return pays the same. The
  // third sale was on account and unpaid, so its return gives back nothing.
  expect(cents).toEqual([SHITO.price_cents, SHITO.price_cents, 0]);
});

/**
 * More than the hour that a case spans, so an uncorrected clock would put a movement on the wrong
 * side of every count.
 */
const CLOCK_AHEAD_MS = 3 * HOUR_MS;

/** What arrives, in this order: minutes ago, by how much the sender takes the stock to change, and what a count found. */
type Arrival = [
  minutesAgo: number,
  change: number,
  found?: number,
  how?: 'by call' | 'on a fast clock' | 'on a slow clock',
];

// A count settles what lay there at its time: a movement from before it changes nothing more, and
// a later one does. In the first case 69 were found 20 minutes ago, and the sale of 3 from 30
// minutes ago is already in that, so 69 stay and not 66. With two counts, the newer one decides:
// 19 were found 10 minutes ago, and the 4 sold after that leave 15.
test.each<[string, stock: number, arrivals: Arrival[], left: number]>([
  [
    'a sale that its count has seen arrives after it',
    72,
    [
      [20, -3, 69],
      [30, -3],
    ],
    69,
  ],
  [
    'a sale arrives before the count that has seen it',
    20,
    [
      [20, -2],
      [10, -2, 18],
    ],
    18,
  ],
  [
    'a sale of after the count arrives before it',
    72,
    [
      [10, -3],
      [20, -2, 70],
    ],
    67,
  ],
  [
    'a sale of after the count arrives after it',
    72,
    [
      [20, -2, 70],
      [10, -3],
    ],
    67,
  ],
  [
    'two people count the same goods',
    18,
    [
      [20, 2, 20],
      [10, 2, 20],
    ],
    20,
  ],
  [
    'the older of two counts arrives last',
    18,
    [
      [10, 2, 20],
      [20, 7, 25],
    ],
    20,
  ],
  [
    'a sale of between two counts arrives last',
    18,
    [
      [30, 2, 20],
      [10, -1, 19],
      [20, -1],
      [5, -4],
    ],
    15,
  ],
  [
    'a van is counted by call while its rep is offline',
    100,
    [
      [20, -20, 80, 'by call'],
      [30, -20],
      [10, -1],
    ],
    79,
  ],
  [
    'the seller has a fast clock',
    72,
    [
      [20, -3, 69],
      [30, -3, undefined, 'on a fast clock'],
      [10, -1],
    ],
    68,
  ],
  [
    'the seller has a slow clock, and has measured nothing since its start',
    72,
    [
      [20, -3, 69],
      [30, -3],
      [10, -1, undefined, 'on a slow clock'],
    ],
    68,
  ],
  [
    'whoever counts has a fast clock',
    72,
    [
      [20, -3, 69, 'on a fast clock'],
      [30, -3],
      [10, -1],
    ],
    68,
  ],
])('a count says what lay there when somebody looked: %s', async (_, stock, arrivals, left) => {
  const now = nowMs();
  const ago = (minutes: number) => toIso(now - minutes * MINUTE_MS);
  // The case gets a product of its own, stocked an hour ago, which is before anything that
  // arrives.
  const product_id = await shop.stock(stock, ago(60));
  const till = await shop.ownerTill(product_id);
  // Sent in the order of the table, which is often not the order in which things happened.
  for (const [minutes, quantity_change, counted_quantity, how] of arrivals) {
    const clockAheadMs = how === 'on a fast clock' ? CLOCK_AHEAD_MS : how === 'on a slow clock' ? -CLOCK_AHEAD_MS : 0;
    // A device with a slow clock sends the time that it shows, and no measured lead, so the cloud
    // has to find the difference from the time of sending.
    const clock = how === 'on a slow clock' ? { sentAt: toIso(nowMs() + clockAheadMs) } : { clockAheadMs };
    // What the device's own clock showed: 30 minutes ago reads as two and a half hours from now on
    // the fast one.
    const at = toIso(now - minutes * MINUTE_MS + clockAheadMs);
    const metadata = counted_quantity === undefined ? null : { counted_quantity, counted_at: at };
    // This count comes by a direct request and not in a till's upload, so it has no device whose
    // clock could be wrong.
    if (how === 'by call') {
      const count = { product_id, store_id: till.storeId, adjustment_type: 'recount', quantity_change, metadata };
      await till.succeed('POST', '/inventory/adjust', count);
      continue;
    }
    // A count is posted later than it was made.
    const more = { metadata, timestamp: metadata ? toIso(now + clockAheadMs) : at };
    // Only the operations are taken from the usual body, so that the device can be sent with the
    // clock of this case.
    const { operations } = till.pushBody([till.rows.movement(quantity_change, 'manual', null, more)]);
    const { results } = await till.succeed('POST', '/sync/push', {
      device: { id: till.deviceId, ...clock },
      operations,
    });
    // Each arrival is accepted, also one that no longer changes the stock.
    expect(results).toMatchObject([{ success: true }]);
  }
  const { inventory, inventory_adjustments } = await till.snapshot();
  const moved = inventory_adjustments.filter((row: any) => row.product_id === product_id);
  // The movements must add up to the balance. A cloud that corrects the balance alone, without a
  // movement for the difference, fails here.
  expect([
    inventory.find((row: any) => row.product_id === product_id).quantity,
    sumBy(moved, (row: any) => row.quantity_change),
  ]).toEqual([left, left]);
});

test("a customer's account takes no debt, payment or credit that a till only claims", async () => {
  const { signIn } = await shop.hireCashier();
  const till = shop.till((await signIn()).body);
  const { customer, ledgerRow, sale, saleOnAccount, creditUsed } = till.rows;
  const [buyer, other, friend] = ['Ama', 'Esi', 'Kojo'].map(customer) as [any, any, any];
  const [buyerId, otherId, friendId] = [buyer, other, friend].map(({ payload }) => payload.id);
  const [owed, unbooked, byCredit] = [newSyncUuid(), newSyncUuid(), newSyncUuid()];
  const cents = 2 * SHITO.price_cents;
  // The one honest debt: the buyer owes for two pieces. The claims below build on this sale.
  const honest = await till.push(buyer, other, friend, ...saleOnAccount(owed, 2, buyerId));
  expect(honest.map(({ success }) => success)).toEqual(honest.map(() => true));

  // In turn: a wallet payment for no sale, one for the buyer's sale, a debt without a sale, a debt
  // for a sale to somebody else, the same debt a second time, and credit that the buyer does not
  // have.
  const claims = await till.push(
    ledgerRow('mobile_money', friendId, -100_000),
    ledgerRow('mobile_money', buyerId, -cents, { transaction_id: owed }),
    ledgerRow('debit', otherId, 500_000),
    ledgerRow('debit', otherId, cents, { transaction_id: owed }),
    ledgerRow('debit', buyerId, cents, { transaction_id: owed }),
    creditUsed(owed, buyerId, cents),
  );
  expect(claims.map(({ success }) => success)).toEqual(claims.map(() => false));

  // The goods are gone, so the sales stay, and somebody owes for them.
  const onAccount = { customer_id: otherId, payment_method: 'on_account', payment_status: 'pending' };
  // Here the credit is claimed inside the sale itself and not as an operation of its own.
  const paidByCredit = { customer_id: friendId, metadata: { creditApplied: cents } };
  // The first sale comes without its debt, and the last sends the buyer's sale again as if it had
  // been paid. The credit between them is refused by itself, and the sales stay.
  const taken = await till.push(
    sale(unbooked, 2, onAccount),
    creditUsed(unbooked, otherId, cents),
    sale(byCredit, 2, paidByCredit),
    sale(owed, 2, { ...onAccount, customer_id: buyerId, payment_status: 'completed' }),
  );
  expect(taken.map(({ success }) => success)).toEqual([true, false, true, true]);
  const { customers, sales } = await till.snapshot();
  // Each owes for exactly two pieces: the buyer not twice, and the other two although no debt of
  // theirs was accepted.
  expect([buyerId, otherId, friendId].map((id) => byId(customers, id).credit_balance_cents)).toEqual(
    Array(3).fill(cents),
  );
  for (const id of [owed, unbooked, byCredit]) expect(byId(sales, id).buyer_payment_status).not.toBe('paid');
});

test('two tills that spend the same store credit offline both get their sales in, and it pays for one', async () => {
  const tills = [await shop.ownerTill(), await shop.ownerTill()] as const;
  const [{ rows }] = tills;
  const customer = rows.customer('Efua Mensah');
  const customerId = customer.payload.id;
  // A payment of one piece's price with nothing owed leaves that much credit, as a negative
  // balance.
  await tills[0].push(customer, rows.ledgerRow('payment', customerId, -SHITO.price_cents));
  const saleIds = tills.map(() => newSyncUuid());
  // The tills push in turn, and the second does not pull in between, so it still counts on the
  // credit.
  for (const [index, till] of tills.entries()) {
    const saleId = saleIds[index]!;
    const sold = await till.push(...till.rows.saleOnAccount(saleId, 1, customerId));
    expect(sold.map(({ success }) => success)).toEqual([true, true, true]);
    // Both tills claim the full credit, each for its own sale.
    const used = till.rows.creditUsed(saleId, customerId, SHITO.price_cents);
    // A till asks again while it is told to wait.
    for (let [retry_count, answer] = [0, {} as any]; retry_count === 0 || answer.retriable; retry_count++) {
      // A cloud that says "wait" for ever fails the test here, where the loop would otherwise not
      // end.
      expect(retry_count).toBeLessThan(20);
      // The same operation is sent again with a higher retry count, so its id stays.
      [answer] = await till.push({ ...used, retry_count });
    }
  }
  const { customers, sales } = await tills[0].snapshot();
  // One price of credit less two sales leaves one price owed. Had the credit paid twice, the
  // balance would be 0.
  expect(byId(customers, customerId).credit_balance_cents).toBe(SHITO.price_cents);
  // The sale that was pushed first gets the credit; the second stays unpaid.
  expect(saleIds.map((id) => byId(sales, id).buyer_payment_status === 'paid')).toEqual([true, false]);
});

test('a cashier sells, and does nothing that her job does not allow, here or at another outlet', async () => {
  const { memberId, signIn } = await shop.hireCashier();
  const [cashier, owner, elsewhere] = [
    shop.till((await signIn()).body),
    await shop.ownerTill(),
    await shop.openOutlet(),
  ];
  const { rows, storeId } = cashier;
  const saleId = newSyncUuid();
  const denied = {
    success: false,
    code: 'PERMISSION_DENIED',
    error: expect.stringMatching(/not allowed|permission denied/i),
  };
  // Called a sale, but it carries a counted quantity of 0, which would let a cashier set the
  // stock.
  const countAsSale = rows.movement(-1, 'sale', saleId, { metadata: { counted_quantity: 0 } });
  // The answers keep the order of the upload, and the refusals around the sale do not stop it.
  expect(
    await cashier.push(rows.newPrice(1), rows.sale(saleId, 1), rows.returnOf(saleId, 1), countAsSale),
  ).toMatchObject([denied, { success: true }, denied, denied]);
  expect(await cashier.call('PUT', `/stores/${storeId}/profile`, { name: 'Mine' })).toMatchObject({
    status: 403,
    body: { permission: 'settings:update' },
  });
  // The header names the other outlet too, so the refusal is about membership and not about a
  // header that does not fit the path.
  expect(
    await cashier.call('GET', `/stores/${elsewhere.id}/bootstrap`, undefined, { 'X-Store-Id': elsewhere.id }),
  ).toMatchObject({ status: 403, body: { reason: 'not_member' } });

  await owner.succeed('POST', `/stores/${storeId}/staff/${memberId}/suspend`, { reason: 'On leave' });
  // The session is the one from before the suspension. The whole upload is refused now, not
  // operation by operation.
  expect(await cashier.call('POST', '/sync/push', cashier.pushBody([rows.sale(newSyncUuid(), 1)]))).toMatchObject({
    status: 403,
    body: { reason: 'suspended' },
  });
  // The price is still the old one, as the cashier's new price of 1 was denied.
  expect(byId((await owner.snapshot()).products, shop.productId)).toMatchObject(SHITO);
});

test('the goods of a sale move as its lines say, and nobody deletes customers by calling it a merge', async () => {
  const [cashier, owner] = [shop.till((await (await shop.hireCashier()).signIn()).body), await shop.ownerTill()];
  const { rows } = cashier;
  const [saleId, toCome] = [newSyncUuid(), newSyncUuid()];
  const customer = rows.customer('Efua Mensah');
  await owner.push(customer);
  // The customer to merge into is an id that nobody has, so accepting this would simply delete the
  // customer.
  const merge = { merge_into_customer_id: newSyncUuid(), consolidation_reason: 'duplicate_default_customer' };
  // The sale has three pieces. Movements of 2 and 1 use them up, so one more is denied. The
  // movement for toCome names a sale that was never sent.
  const sent = [
    rows.sale(saleId, 3),
    rows.movement(-2, 'sale', saleId),
    rows.movement(-1, 'sale', saleId),
    rows.movement(-1, 'sale', saleId),
    rows.movement(-1, 'sale', toCome),
    { ...customer, operation: 'delete', payload: { ...customer.payload, ...merge, loser_is_default: true } },
  ];
  const denied = { success: false, code: 'PERMISSION_DENIED' };
  const taken = { success: true };
  // The movement without its sale is told to try again, because the sale may still arrive; it is
  // not denied like the surplus one.
  expect(await cashier.push(...sent)).toMatchObject([
    taken,
    taken,
    taken,
    denied,
    { success: false, retriable: true },
    denied,
  ]);
  const { customers } = await owner.snapshot();
  expect(byId(customers, customer.payload.id)).toMatchObject({ deleted_at: null });
});

test('a sale for next to nothing counts, and is named with the agreed prices; what no card or wallet paid is expected in the drawer', async () => {
  const [cashier, owner] = [shop.till((await (await shop.hireCashier()).signIn()).body), await shop.ownerTill()];
  const [cheap, byWallet, byCard] = [newSyncUuid(), newSyncUuid(), newSyncUuid()];
  // Two pieces for 2 cents. The lines are changed below to 1 cent each, so that they add up to the
  // total.
  const given = cashier.rows.sale(cheap, 2, { total_cents: 2, total_amount_cents: 2 });
  for (const line of given.payload.items) Object.assign(line, { unit_price_cents: 1, subtotal_cents: 2 });
  // The references of the wallet and the card belong to no payment that the cloud has seen.
  const taken = await cashier.push(
    given,
    cashier.rows.sale(byWallet, 1, { payment_method: 'mobile_money', payment_ref: 'MM-NONE' }),
    cashier.rows.sale(byCard, 1, { payment_method: 'card', payment_ref: newSyncUuid() }),
  );
  expect(taken.map(({ success }) => success)).toEqual([true, true, true]);
  const { data } = await owner.succeed('GET', `/stores/${owner.storeId}/agreed-prices/report`);
  // Just one row: the sales at the usual price stay out of the report. No approver is named for
  // the cheap one.
  expect(data.rows).toMatchObject([
    { sale_id: cheap, public_unit_price_cents: SHITO.price_cents, unit_price_cents: 1, approver_name: null },
  ]);
  const { sales } = await owner.snapshot();
  // The sales are kept, but booked as cash, so the drawer is expected to hold their money.
  for (const id of [byWallet, byCard]) expect(byId(sales, id)).toMatchObject({ payment_method: 'cash' });
});

test('what somebody dates before they lost a right is taken until their device has synced', async () => {
  const owner = await shop.ownerTill();
  const { memberId, signIn } = await shop.hireCashier();
  const give = (role: string) => owner.succeed('PATCH', `/stores/${owner.storeId}/staff/${memberId}/role`, { role });
  // The sign-in, the author token and the timestamp below all have to come from the time as
  // manager, before the role is taken back.
  await give('manager');
  const till = shop.till((await signIn()).body);
  const { outbox_author_token } = await till.snapshot();
  const sales = [newSyncUuid(), newSyncUuid()];
  // Two sales, because one void is tried before the device has synced and one after.
  await owner.push(...sales.map((id) => owner.rows.sale(id, 1)));
  const client_timestamp = toIso(nowMs());
  await give('cashier');

  // A void is the sale sent again as cancelled, here with the token and the time from before the
  // demotion.
  const voidOf = (id = '') => ({
    ...till.rows.sale(id, 1, { payment_status: 'cancelled' }),
    outbox_author_token,
    client_timestamp,
  });
  expect(await till.push(voidOf(sales[0]))).toMatchObject([{ success: true }]);
  // This pull is the only thing between the two voids. After it the device knows of the new role,
  // and an old date no longer helps.
  await till.pull();
  expect(await till.push(voidOf(sales[1]))).toMatchObject([{ success: false, code: 'PERMISSION_DENIED' }]);
});

test('whoever is dismissed loses the outlet and keeps their account', async () => {
  const owner = await shop.ownerTill();
  // The digits come from the clock, so that a repeated run against the same cloud does not meet an
  // account from before.
  const person = { phone: `+23320${String(nowMs()).slice(-7)}`, passcode: '420975' };
  const staff = `/stores/${owner.storeId}/staff`;
  const { member } = await owner.succeed('POST', staff, { displayName: 'Adwoa Sarpong', role: 'cashier', ...person });
  const signIn = (more = {}) => shop.call('POST', '/auth/login-passcode', { ...person, ...more });
  expect((await signIn()).body.store).toMatchObject({ id: owner.storeId });
  await owner.succeed('DELETE', `${staff}/${member.id}`);
  // The passcode still works and leads to the same user, only without an outlet. Asking for the
  // outlet by its id is what gets refused.
  expect(await signIn()).toMatchObject({ status: 200, body: { store: null, user: { id: member.user_id } } });
  expect(await signIn({ storeId: owner.storeId })).toMatchObject({ status: 403, body: { reason: 'revoked' } });
});

test("a colleague's passcode record reaches only the devices on which they have signed in, and ids only those who manage devices", async () => {
  const { memberId, signIn, userId } = await shop.hireCashier();
  const [counterId, phoneId] = [newDeviceId(), newDeviceId()];
  const [counter, phone] = [
    await shop.ownerTill(undefined, counterId),
    shop.till((await signIn(undefined, { 'X-Device-Id': phoneId })).body, undefined, phoneId),
  ];
  // The passcode records come in two places, the staff list and the snapshot, and both are looked
  // at. One nests the user id under member and the other does not.
  const held = async (till: typeof counter) => {
    const { members } = await till.succeed('GET', `/stores/${till.storeId}/staff`);
    const answers = [members, (await till.snapshot()).members];
    return answers.map((all: any[]) =>
      all.filter(({ passcode }) => passcode?.passcode_hash).map(({ member, user_id }) => member?.user_id ?? user_id),
    );
  };
  // The cashier's phone holds her own record and nobody else's, in both places.
  expect(await held(phone)).toEqual([[userId], [userId]]);
  for (const ids of await held(counter)) expect(ids).not.toContain(userId);
  // Her sign-in on the counter's device is the one thing that changes between the two checks.
  await signIn(undefined, { 'X-Device-Id': counterId });
  for (const ids of await held(counter)) expect(ids).toContain(userId);

  const { devices } = await phone.succeed('GET', `/stores/${phone.storeId}/devices`);
  const told = JSON.stringify([devices, await phone.snapshot(), await phone.pull()]);
  // Not even the first part of the counter's id may appear in anything that the phone is sent.
  expect(told).not.toContain(counterId.split('_')[0]);
  // Whether this is refused or ignored is left open. What counts is that the counter is still
  // listed afterwards under its own id.
  await phone.call('POST', `/stores/${phone.storeId}/devices/register`, { deviceId: counterId, label: 'MINE' });
  const { devices: all } = await counter.succeed('GET', `/stores/${phone.storeId}/devices`);
  expect(all).toContainEqual(expect.objectContaining({ deviceId: counterId }));
  await counter.succeed('DELETE', `/stores/${phone.storeId}/staff/${memberId}`);
});
