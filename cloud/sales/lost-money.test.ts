// Money that came in for a sale, and that the money book no longer expects afterwards.

import { beforeEach, expect, test } from 'vitest';
import { HOUR_MS, toIso } from '#lib/time.ts';
import type { JsonRecord } from '#lib/values.ts';
import { DEMO_PEOPLE, demoId, demoMemberId, type TestTill, useTestCloud } from '#tests/cloud.ts';
import { save } from '../core/rows.ts';
import type { Patch } from '../core/tables.ts';
import { AKUA, AT_DOOR, change, LATER, ledgerRow, operation, sale, saleOnAccount } from '../testing/operations.ts';

const cloud = useTestCloud({ holdsRequests: false });
const VOIDED = { payment_status: 'cancelled', outcome: 'voided' };

let cashier: TestTill;
let manager: TestTill;
let rep: TestTill;
const signIn = async () => {
  [cashier, manager, rep] = [await cloud.signIn(), await cloud.signIn('kwabena'), await cloud.signIn('yaw')];
};
beforeEach(signIn);

const now = () => toIso(cloud.cloud.now());
/**
 * SQLite's `total` gives 0 where there are no rows, while `sum` would give null. The figure spans
 * all drawers, so it is compared before and after a step.
 */
const expected = (): number => cloud.cloud.db.number("SELECT total(cents) FROM money_movements WHERE place = 'drawer'");
const told = () => cloud.rows('messages', { type: 'lost_money' });

/** What a row or a call to come might bring about, which no rule has thought of. */
const changeUnseen = (by: TestTill, changes: Patch<'transactions'>) =>
  cloud.cloud.write(() => {
    // This write goes past the tills' calls, so whose doing it is must be set first. That is the
    // person the message asks.
    cloud.cloud.userId = by.userId;
    // The id is fixed: a test that uses this has to call its sale `sold`.
    save(cloud.cloud, 'transactions', { id: 'sold', ...changes });
  });

/**
 * `refundedCents` stays 0, so what was given back stands in `refundedBy` alone: empty for nothing,
 * or 16,000 in cash for the whole sale.
 */
const undone = (refundedBy: JsonRecord) => ({ metadata: { void: { at: now(), refundedCents: 0, refundedBy } } });

// Five bags bring 16,000, or ₵160.00. A total of 1000 leaves 15,000 unexplained. In the last case
// 6400 went back by a proper refund, so cutting the total to 6400 loses 16,000 - 6400 = 9600 and
// not the refund as well.
test.each<[string, () => unknown, string]>([
  ['a void that gave nothing back', () => manager.push(sale('sold', 5, { ...VOIDED, ...undone({}) })), '160.00'],
  ['a smaller total', () => changeUnseen(manager, { total_cents: 1000 }), '150.00'],
  ['a sale that is said to be unpaid', () => changeUnseen(manager, { payment_status: 'pending' }), '160.00'],
  ['a sale on no known account', () => changeUnseen(manager, { payment_method: 'on_account' }), '160.00'],
  [
    'a part of it, beside a refund',
    async () => {
      await manager.push(sale('back', -2, { payment_ref: 'sold', metadata: { type: 'return' } }));
      changeUnseen(manager, { total_cents: 6400 });
    },
    '96.00',
  ],
])('those who run the outlet read of %s', async (_, change, amount) => {
  await cashier.push(sale('sold', 5));
  await change();
  const [message, ...others] = await told();
  expect(others).toEqual([]);
  // The cashier took the money, but the manager made it vanish from the book, so he is the one to
  // be asked. He isn't among the readers, though he gets messages about others.
  expect(message).toMatchObject({ sender_member_id: demoMemberId('kwabena') });
  expect(message.body).toMatch(new RegExp(`ask Kwabena Owusu\\.\\n\\n[^\\n]+: ₵${amount} of sale #SOLD$`));
  const readers = await cloud.rows('message_recipients', { message_id: message.id });
  expect(readers.map(({ member_id }) => member_id)).toEqual([demoMemberId('abena')]);
});

// The sale sent ahead holds one bag, so 16,000 - 3200 = 12,800 is in question. On account it
// expects no cash, so the whole 16,000 is. The message asks the cashier who sent it ahead and adds
// who claims the money.
test.each([
  ['for less', sale('sold'), '128.00'],
  ['as one on account', saleOnAccount('sold', 5), '160.00'],
])('they read of what a till took for a sale that somebody had sent ahead of it %s', async (_, ahead, amount) => {
  await cashier.push(ahead);
  await manager.push(sale('sold', 5));
  expect(await told()).toMatchObject([
    {
      sender_member_id: demoMemberId('akosua'),
      body: expect.stringMatching(new RegExp(`₵${amount} of sale #SOLD, says Kwabena Owusu$`)),
    },
  ]);
});

// The owner signs in on the cashier's device and is also named as the seller. Neither keeps the
// message from its two readers.
test("nothing is hidden by the owner's name on a sale", async () => {
  await cloud.signIn('abena', 'adum', cashier.deviceId);
  await cashier.push(sale('sold', 1, { cashier_id: DEMO_PEOPLE.abena.id }));
  await manager.push(sale('sold', 5));
  const [message] = await told();
  expect(await cloud.rows('message_recipients', { message_id: message?.id })).toHaveLength(2);
});

test('nobody reads about the owner', async () => {
  await cashier.push(sale('sold', 5));
  changeUnseen(await cloud.signIn('abena'), { total_cents: 1000 });
  expect(await told()).toEqual([]);
});

// Each pair first brings money into the drawer's books and then takes it out for a good reason.
// These are the cases where a warning would accuse somebody wrongly.
test.each<[string, bringsIn: () => unknown, takesOut: () => unknown]>([
  [
    'a customer who comes after days, and owes it',
    async () => {
      await cashier.push(saleOnAccount('sold', 5, { customer_id: 'late' }));
      await cloud.advanceClock(80 * HOUR_MS);
      // The tills are signed in anew once the clock has moved by 80 hours, and the cashier's empty
      // push comes before the customer is sent, so that the customer is truly late.
      await signIn();
      await cashier.push();
    },
    () => cashier.push(operation('customers', { id: 'late', name: 'Late', phone: '0244999888' })),
  ],
  [
    "a rep's visit that comes behind its sale",
    () => rep.push(sale('sold', 5, { visit_id: 'visit' })),
    () => rep.push(operation('agent_visits', { id: 'visit', agent_user_id: rep.userId, started_at: now(), ...AKUA })),
  ],
  [
    'a void by a till that did not note yet what it gave back',
    () =>
      cashier.push(sale('sold', 5, AKUA), ledgerRow('payment', -500, { transaction_id: 'sold', cause: 'change_kept' })),
    () => manager.push(sale('sold', 5, { ...VOIDED, ...AKUA })),
  ],
  [
    'an order of which nothing was found, paid before it was packed',
    async () => {
      // The cash is settled before anybody looks for the goods. Finding none then takes the whole
      // sale back out of the books.
      await cashier.push(sale('sold', 5, AT_DOOR));
      await cashier.succeed('POST', '/payments/sales/sold/settle-cash', {});
    },
    () => {
      const lines = [{ itemId: 'sold-line', fulfilledSelectedQuantity: 0 }];
      return rep.succeed('POST', '/orders/sold/short-pick', { lines });
    },
  ],
  [
    'a void, and the same void at another till',
    () => cashier.push(sale('sold', 5)),
    async () => {
      // The second till repeats a void that already accounts for the full 16,000, so it must not
      // look like another loss.
      for (const till of [manager, await cloud.signIn('abena')])
        await till.push(sale('sold', 5, { ...VOIDED, ...undone({ cash: 16_000 }) }));
    },
  ],
])('nobody is asked about %s', async (_, bringsIn, takesOut) => {
  await bringsIn();
  const before = expected();
  await takesOut();
  // Without this the test would prove little: if nothing had left the drawer's books, there would
  // be nothing to tell anyway.
  expect(expected()).toBeLessThan(before);
  expect(await told()).toEqual([]);
});

// The sale rises from 16,000 to 32,000, so ₵160.00 is claimed on top. The rep is both the one
// asked and the one who says so, whether his row comes as new or as a change.
test.each(['create', 'update'])(
  'who says by a late %s that a sale had brought more is named for that',
  async (kind) => {
    await cashier.push(sale('sold', 5));
    await rep.push({ ...sale('sold', 5, { total_cents: 32_000 }), operation: kind });
    const body = expect.stringMatching(/^Yaw Darko says[\s\S]+₵160.00 of sale #SOLD, says Yaw Darko$/);
    expect(await told()).toMatchObject([{ body }]);
  },
);

// A total of 32 leaves 16,000 - 32 = 15,968 in question, and an order on account leaves all of it.
// One to be paid at the door leads to no message, and the empty list demands exactly that, since
// `toMatchObject` also compares the length of arrays.
test.each([
  ['for a few pesewas', { total_cents: 32 }, [/₵159.68 of sale #SOLD, says Akosua Mensah$/]],
  ['on account', saleOnAccount('sold', 5).payload.transaction, [/₵160.00 of sale #SOLD, says Akosua Mensah$/]],
  ['to be paid at the door', AT_DOOR, []],
])(
  'a cash sale that a colleague has sent ahead as an order %s is read about if its money is lost',
  async (_, as, lost) => {
    await rep.push(sale('sold', 5, { ...as, ...LATER }));
    await cashier.push(sale('sold', 5));
    expect(await told()).toMatchObject(lost.map((line) => ({ body: expect.stringMatching(line) })));
  },
);

// The order is paid in cash, called off by the manager an hour later, and only then does the rep
// send that nothing was found. The full ₵160.00 is asked of the rep, not of the manager who
// cancelled.
test("who has paid a called off order back in cash, of which the customer's account knows, is read about", async () => {
  await rep.pull();
  await cashier.push(sale('order', 5, { ...AKUA, ...LATER }));
  await cloud.advanceClock(HOUR_MS);
  await manager.succeed('POST', '/orders/order/cancel', { store_id: manager.storeId, reason: 'Changed her mind' });
  const shortPick = { lines: [{ itemId: 'order-line', fulfilledSelectedQuantity: 0 }], decidedAt: now() };
  await rep.push(change('order', { metadata: { shortPick } }));
  expect(await told()).toMatchObject([{ body: expect.stringMatching(/₵160.00 of sale #ORDER$/) }]);
  expect(await told()).toMatchObject([{ sender_member_id: demoMemberId('yaw') }]);
});

test('nobody is asked where the money went that a marketplace held for an order of which nothing was found', async () => {
  const packer = await cloud.signIn('kwabena', 'tafo');
  const id = demoId('transactions', 'marketplace');
  const ordered = await cloud.rows('sale_items', { sale_id: id });
  // The lines are read from the stored order, so nothing is found of any of them and the whole
  // order falls away.
  const lines = ordered.map((line) => ({ itemId: line.id, fulfilledSelectedQuantity: 0 }));
  await packer.succeed('POST', `/orders/${id}/short-pick`, { store_id: packer.storeId, lines });
  expect(await told()).toEqual([]);
});
