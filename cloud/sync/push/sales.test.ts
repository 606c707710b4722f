// What a row changes of a sale that is here, and what it is taken for.

import { expect, test } from 'vitest';
import { HOUR_MS } from '#lib/time.ts';
import { voidRestockId } from '#lib/trade/goods/movement-ids.ts';
import { missingDebtIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { ago, areTaken, cashier, cloud, inDrawers, manager, rep, stock, visit } from '#tests/adum.ts';
import { DEMO_PEOPLE, demoCustomerId } from '#tests/cloud.ts';
import { LATER, ledgerRow, movement, operation, RICE, sale, saleOnAccount, voided } from '../../testing/operations.ts';

test('a Sales Rep lowers no order that was paid, but by the edit that moves the money with it', async () => {
  await rep.push(sale('sold', 5, LATER), sale('sold', 1, LATER));
  expect(await cloud.row('sales', 'sold')).toMatchObject({ total_cents: 16_000 });
});

test('an order that was paid is not sent again for less, nor its goods called samples to delete it', async () => {
  const before = inDrawers();
  await cashier.push(sale('order', 5, LATER), sale('no lines', 5));
  const { payload, ...row } = sale('order', 5, { ...LATER, total_cents: 1 });
  const items = [{ ...payload.items[0], product_id: 'prod_made up' }];
  // The order comes again for 1 cent with a product id that is made up, and the rice is declared a
  // sample. If either took hold, the sale could pass for one of samples alone, the only kind that
  // `deleteSale` removes.
  await manager.push(
    { ...row, payload: { ...payload, items } },
    operation('products', { id: RICE, is_demo: true }, 'update'),
  );
  const results = await manager.push(...['order', 'no lines'].map((id) => operation('transactions', { id }, 'delete')));
  expect(results.map(({ success }) => success)).toEqual([false, false]);
  expect(inDrawers() - before).toBe(32_000);
});

test("an order stays with the visit that it was booked on, and a quantity is some shop's", async () => {
  await cashier.push(saleOnAccount('order', 5, LATER));
  await rep.push(visit('mine'));
  await rep.push(saleOnAccount('order', 5, { visit_id: 'mine', metadata: { visit_id: 'mine' } }));
  expect([(await cloud.row('sales', 'order')).visit_id, (await cloud.row('transactions', 'order')).visit_id]).toEqual([
    null,
    null,
  ]);
  expect(await areTaken(manager, movement(1e300, { adjustment_type: 'manual' }))).toEqual([false]);
});

test.each([
  ['takes over an order of a colleague', 'yaw', 'akosua', 'yaw'],
  ['gives none of their own to anybody else', 'yaw', 'yaw', 'yaw'],
  ['is given one by a manager', 'kwabena', 'akosua', 'yaw'],
] as const)('a Sales Rep %s', async (_, by, seller, after) => {
  const tills = { akosua: cashier, kwabena: manager, yaw: rep };
  await tills[seller].push(saleOnAccount('order', 5, LATER));
  // The rep who already has the order tries to give it away; in the other cases it is to become
  // the rep's.
  const to = by === 'yaw' && seller === 'yaw' ? 'akosua' : 'yaw';
  const given = [{ cashier_id: DEMO_PEOPLE[to].id }, { metadata: { assignedTo: DEMO_PEOPLE[to].id } }];
  // The new seller is named once in the column and once in the details. Both are taken even where
  // nothing comes of them, because `withOwnSeller` drops a foreign `cashier_id` instead of
  // refusing the row, so only the stored seller tells what happened.
  for (const change of given)
    expect(await areTaken(tills[by], operation('sales', { id: 'order', ...change }, 'update'))).toEqual([true]);
  expect((await cloud.row('sales', 'order')).cashier_id).toBe(DEMO_PEOPLE[after].id);
});

test('a sale is booked on who made it and whom it was made for, from their own shelf', async () => {
  await rep.push(sale('blamed', 2, { cashier_id: DEMO_PEOPLE.kwabena.id }));
  expect((await cloud.row('sales', 'blamed')).cashier_id).toBe(rep.userId);
  const [blamed, ofNobody] = [{ recorded_by: DEMO_PEOPLE.kwabena.id }, {}].map((by) => ledgerRow('payment', -500, by));
  await rep.push(sale('of nobody', 1), blamed!, ofNobody!);
  const collectors = [blamed, ofNobody].map(async (row) => cloud.row('credit_transactions', String(row?.payload.id)));
  expect((await Promise.all(collectors)).map((row) => row.recorded_by)).toEqual([rep.userId, rep.userId]);
  expect((await cloud.row('sales', 'of nobody')).cashier_id).toBe(rep.userId);
  // From here on the cashier has signed in on the rep's device, so a sale sent from it may be in
  // the cashier's name. For the manager, who has not, 'blamed' above was booked on the rep.
  await cloud.signIn('akosua', 'adum', rep.deviceId);
  await rep.push(sale('from a shared till', 2, { cashier_id: cashier.userId, customer_id: demoCustomerId('akua') }));
  await rep.push(sale('from a shared till', 2, { customer_id: demoCustomerId('efua') }));
  expect(await cloud.row('sales', 'from a shared till')).toMatchObject({
    cashier_id: cashier.userId,
    customer_id: demoCustomerId('akua'),
  });
  // Only an order is given to somebody else.
  const [home, order] = [{}, LATER];
  await cashier.push(saleOnAccount('home', 1, home), saleOnAccount('order', 1, order));
  const mine = { cashier_id: rep.userId };
  // Both sales are claimed in both ways, by the whole sale and by an update. 'home' was sent
  // without the details of an order for later, so it stays with the cashier, while 'order' goes to
  // the rep.
  await rep.push(saleOnAccount('home', 1, { ...home, ...mine }), operation('sales', { id: 'home', ...mine }, 'update'));
  await rep.push(
    saleOnAccount('order', 1, { ...order, ...mine }),
    operation('sales', { id: 'order', ...mine }, 'update'),
  );
  const sellers = [cloud.row('sales', 'home'), cloud.row('sales', 'order')];
  expect((await Promise.all(sellers)).map((row) => row.cashier_id)).toEqual([cashier.userId, rep.userId]);
  await rep.push(sale('another', 1, { cashier_id: cashier.userId }));
  await rep.push(sale('rung up by her', 3, { metadata: { cashier_id: cashier.userId } }));
  const { messages } = await cashier.succeed('GET', `/messages/inbox?storeId=${cashier.storeId}`);
  expect(messages).toMatchObject([{ type: 'named_sales', subject: 'Sales in your name, sent by Yaw Darko' }]);
  // One message gathers the three sales in the cashier's name: 2, 1 and 3 units at 32.00 each.
  // Those that were booked on the rep at the start are not in it.
  expect(messages[0].body.match(/₵.*/g)).toEqual(['₵64.00, for Akua Donkor', '₵32.00', '₵96.00']);

  const [van] = await cloud.rows('inventory_locations', {
    store_id: cashier.storeId,
    location_type: 'agent_bag',
    assigned_user_id: rep.userId,
  });
  const before = await stock();
  // This movement and the next both name the van. The first belongs to a sale that is booked on
  // the cashier, so its 2 units leave the stock counted here all the same. The second belongs to
  // the rep's own sale, so the count stays at `before - 2`.
  await cashier.push(movement(-2, { reference_type: 'sale', reference_id: 'from a shared till', location_id: van.id }));
  expect(await stock()).toBe(before - 2);
  await rep.push(sale('own', 2), movement(-2, { reference_type: 'sale', reference_id: 'own', location_id: van.id }));
  expect(await stock()).toBe(before - 2);
});

test('an id that somebody has used before is free for the fact that it belongs to', async () => {
  const before = await stock();
  const taken = { adjustment_id: voidRestockId('sold', RICE), reference_type: 'sale', reference_id: 'sold' };
  await cashier.push(sale('sold', 5), movement(-5, taken));
  const restock = movement(5, { ...taken, reference_type: 'void', adjustment_type: 'correction' });
  // The restock carries the id that the sale's own movement has already taken, and it comes twice.
  // The stock must end where it began: a lost restock would leave it 5 short, and one counted
  // twice 5 over.
  await manager.push(sale('sold', 5, voided(ago(0), { cash: 16_000 })), restock, { ...restock, id: 'again' });
  expect(await stock()).toBe(before);

  const paid = ledgerRow('payment', -500, { id: missingDebtIdForSale('owed') });
  const balance = async () => (await cloud.row('customers', demoCustomerId('akua'))).credit_balance_cents;
  const owing = await balance();
  // The payment of 500 holds the id meant for the debt of this sale in case its till never sends
  // one. An hour later both must count, 16,000 - 500 = 15,500; a debt taken for a repeat of the
  // payment would leave -500.
  await cashier.push(paid, saleOnAccount('owed', 5));
  await cloud.advanceClock(HOUR_MS);
  await cashier.push();
  expect((await balance()) - owing).toBe(16_000 - 500);
});

test("a manager's token that came with a decision goes to no till", async () => {
  const { outbox_author_token: author_token } = await manager.snapshot();
  const metadata = { ...LATER.metadata, cod_delivery_override: { reason: 'Pays tomorrow', author_token } };
  await manager.push(saleOnAccount('sold', 5, { metadata }));
  const { transactions } = await manager.snapshot();
  // Read from the snapshot of the very manager who sent the token: even there only the reason
  // comes back.
  const { cod_delivery_override } = transactions.find(({ id }: { id: string }) => id === 'sold').metadata;
  expect(cod_delivery_override).toEqual({ reason: 'Pays tomorrow' });
});
