// Whatever a device dates back is read about, by whatever row it comes.

import { describe, expect, test } from 'vitest';
import { newSyncUuid } from '#lib/ids.ts';
import { codBookingDebitIdForSale, missingDebtIdForSale } from '#lib/trade/money/ledger-ids.ts';
import type { JsonRecord } from '#lib/values.ts';
import {
  ago,
  cashier,
  cloud,
  drawer,
  manager,
  messages,
  owed,
  pass,
  readBy,
  signInKeeper,
  stock,
} from '#tests/adum.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, DEMO_PEOPLE, demoMemberId, demoProductId } from '#tests/cloud.ts';
import { cloudCalls, newDeviceId, type PushedOperation, type TestTill } from '#tests/cloud-calls.ts';
import { addMember } from '../members/members.ts';
import { floorId, isolationId } from '../stock/locations.ts';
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
  saleOnAccount,
} from '../testing/operations.ts';

/**
 * Stamps a row as made on the till at the given time and waiting in its queue since then. It
 * leaves created_at alone, so a caller who dates a sale or ledger row back has to pass that field
 * as well, usually with the same value.
 */
const made = (row: PushedOperation, at: string) => ({ ...row, client_timestamp: at, queued_at: at });

describe('payments that name a return', () => {
  // The three payments are alike but for the transaction_id: the id of a return, the id of a sale,
  // or null. The expected message is the same for all three, so what a payment names must not
  // decide whether its cash is told of.
  test.each([
    ['a return', 'back'],
    ['a sale', 'sold'],
    ['nothing', null],
  ])('cash of a day that was counted is told, also of a payment that names %s', async (_, transaction_id) => {
    await cashier.push(sale('sold', 5));
    await manager.push(returnOf('sold', 1, { id: 'back' }));
    // The moment is fixed before the clock moves on, because ago counts hours back from the
    // present. After pass(26) it lies 26 hours back, which is more than a full day and so falls on
    // an earlier date at whatever hour the test starts.
    const at = ago(0);
    await pass(26);
    // Ledger amounts are in hundredths and a payment is negative, so -16 000 is the ₵160.00 that
    // the message must name.
    const payment = ledgerRow('payment', -16_000, { transaction_id, created_at: at });
    await cashier.push({ ...payment, client_timestamp: at, queued_at: at });
    await pass(24);
    // This row has nothing to do with cash. It goes up once a further day has passed, so the
    // message that is read next can't come from a second payment.
    await cashier.push(operation('customers', { name: 'Somebody else' }));
    expect(await readBy(manager, 'earlier_cash')).toEqual([expect.stringContaining('₵160.00 more')]);
  });
});

describe('payments that go on under another id', () => {
  // The first id is the one under which the cloud would book the debt of the sale "sold" by
  // itself. The payment takes it before that sale arrives, so the two compete for one id. The
  // second id is a fresh one and shows the plain course to compare with.
  test.each([
    ["the cloud's debt of a sale has", missingDebtIdForSale('sold')],
    ['nothing else has', newSyncUuid()],
  ])('cash of a day that was counted is told, also of a payment under an id that %s', async (_, id) => {
    const at = ago(0);
    await pass(26);
    await cashier.push({
      ...ledgerRow('payment', -16_000, { id, created_at: at }),
      client_timestamp: at,
      queued_at: at,
    });
    // The sale on account comes without its debit row and after the payment. That order matters:
    // the payment already holds the id when a debt for this sale is due.
    await cashier.push(saleOnAccount('sold', 1));
    // Two rounds, 1 hour and then 25 hours after the sale. The list that is expected has exactly
    // one entry, so the payment has to be told of, and must not be told of again in a later round.
    for (const hours of [1, 24]) {
      await pass(hours);
      await cashier.push(operation('customers', { name: 'Somebody else' }));
    }
    expect(await readBy(manager, 'earlier_cash')).toEqual([expect.stringContaining('₵160.00 more')]);
  });
});

describe('store credit', () => {
  // The second value is how many hours the till keeps its rows back. With 26 they belong to an
  // earlier day and the credit must be told of; with 0 they belong to the day on which they
  // arrive, and the list must be empty.
  test.each([
    ['yesterday is told', 26, [expect.stringContaining('₵160.00')]],
    ['today is not', 0, []],
  ])("a customer's store credit that was spent %s", async (_, hours, told) => {
    // The payment comes while nothing is owed, so its ₵160.00 stays on the account as credit. The
    // sale below uses up exactly that amount.
    await manager.push(ledgerRow('payment', -16_000));
    const at = ago(0);
    if (hours > 0) await pass(hours);
    // Spending credit takes two rows that must agree: a debit with the cause credit_spent, and
    // creditApplied in the metadata of the sale. Both say 16 000 here, the full price of 5 pieces,
    // so no cash is left over from this sale.
    const spent = ledgerRow('debit', 16_000, { transaction_id: 'sold', cause: 'credit_spent', created_at: at });
    const sold = sale('sold', 5, { ...AKUA, created_at: at, metadata: { creditApplied: 16_000 } });
    await cashier.push(made(sold, at), made(spent, at));
    await pass(24);
    await cashier.push(operation('customers', { name: 'Somebody else' }));
    expect(await readBy(manager, 'earlier_cash')).toEqual(told);
  });
});

describe('goods of a product to come', () => {
  test('who runs the outlet reads of goods that are lost on an earlier day, also of a product that is still to come', async () => {
    const keeper = await signInKeeper();
    // Counts the stored messages of this type for whomever they are meant, so the check does not
    // hang on who is signed in or on what has been read.
    const told = async () => (await cloud.rows('messages', { type: 'earlier_day' })).length;
    const lost = { adjustment_type: 'loss', product_id: 'pepper' };

    // the product waits in Review on another till, and some of it is broken today.
    await keeper.push(movement(-1, lost));
    expect(await told()).toBe(0);

    // The second loss is dated 60 days back while the product is still unknown to the cloud. Both
    // losses have to wait, and the date must not get lost on the way.
    await keeper.push(movement(-45, { ...lost, timestamp: ago(24 * 60) }));
    const { catalog_id } = await cloud.row('stores', manager.storeId);
    await manager.succeed('POST', `/merchants/${DEMO_BUSINESS.id}/catalogs/${catalog_id}/products`, {
      id: 'pepper',
      name: 'Pepper',
      price_cents: 1000,
      origin_store_id: manager.storeId,
    });
    // The restock comes after both losses. With 50 in and 1 and 45 out, 4 must remain; 49 or 50
    // would mean that a waiting loss had been dropped.
    await manager.push(movement(50, { adjustment_type: 'restock', product_id: 'pepper' }));
    const [{ quantity }] = await cloud.rows('inventory', { store_id: manager.storeId, product_id: 'pepper' });
    // Either the loss is read about, or it counts no earlier than its product.
    const [loss] = (await cloud.rows('inventory_adjustments', { product_id: 'pepper' })).filter(
      ({ quantity_change }) => quantity_change === -45,
    );
    // Two outcomes are accepted for the loss of 45: a message has been written, or the row now
    // counts within the last 24 hours and so is no longer a matter of an earlier day. What must
    // not happen is that it lies in the past with nobody told.
    expect([quantity, (await told()) > 0 || loss.created_at > ago(24)]).toEqual([4, true]);
  });
});

describe('goods under a known id', () => {
  // The loss carries the id of goods that a sale has already taken, and claims in turn no kind of
  // reference, a void, a sale or a return. None of these words may make it pass for a repeat of
  // the known movement.
  test.each([undefined, 'void', 'sale', 'return'])(
    'who runs the outlet reads which goods are lost on an earlier day, also under the id of another movement (%s)',
    async (reference_type) => {
      const { deviceId } = await signInKeeper();
      await pass(48);
      // The same device id signs in again after two days, so the loss comes from a phone that the
      // cloud has known since before the sale, not from a new one.
      const keeper = await cloud.signIn('esi', 'adum', deviceId);
      await cashier.push(sale('sold', 5), ofSale('sold', -5, { adjustment_id: 'goods' }));
      // the cashier's till sends its goods once more.
      await cashier.push(ofSale('sold', -5, { adjustment_id: 'goods' }));
      // Stock is read after the cashier's goods have gone up twice. The difference that is checked
      // below is therefore the loss of 50 alone, whatever the repeat did.
      const before = await stock();
      const lost = { adjustment_id: 'goods', adjustment_type: 'loss', timestamp: ago(24 * 60) };
      await keeper.push(movement(-50, { ...lost, reference_type }));
      const isTold = (await readBy(manager, 'earlier_day')).length > 0;
      expect([await stock(), isTold]).toEqual([before - 50, true]);
    },
  );
});

describe('counts, and goods that go on under another id', () => {
  // One id for the whole table. The last case uses it for two movements of different products, so
  // the second can't be taken for a repeat of the first and one of them has to go on under another
  // id.
  const id = newSyncUuid();

  /** What a storekeeper's phone sends that had no network for 40 days, and what lay on the floor before. */
  const LOST: [string, (before: number, then: string) => PushedOperation[]][] = [
    ['by hand', (_, timestamp) => [movement(-10, { adjustment_type: 'loss', timestamp })]],
    [
      'by a count that leaves the difference to the cloud',
      (before, counted_at) => [
        movement(0, { adjustment_type: 'recount', metadata: { counted_quantity: before - 10, counted_at } }),
      ],
    ],
    [
      'by hand, with other goods under its id',
      (_, timestamp) => [
        movement(-10, { adjustment_id: id, adjustment_type: 'loss', timestamp }),
        movement(1, { adjustment_id: id, adjustment_type: 'restock', product_id: demoProductId('NP-102') }),
      ],
    ],
  ];

  test.each(LOST)('who runs the outlet reads what was lost in a month that is over: %s', async (_, rowsOf) => {
    const { deviceId } = await signInKeeper();
    // Read before the 40 days pass, since the count in the table is worked out from it: it claims
    // 10 fewer than lay there at that time.
    const before = await stock();
    await pass(24 * 40);
    const keeper = await cloud.signIn('esi', 'adum', deviceId);
    // a loss of today is in the report that is still to be read.
    await keeper.push(movement(-1, { adjustment_type: 'loss' }));
    await pass(30);
    await cashier.push();
    // Nothing may be waiting for the manager at this point. Otherwise a message about today's loss
    // could be mistaken for one about the late rows.
    expect(await readBy(manager)).toEqual([]);

    const late = await cloud.signIn('esi', 'adum', deviceId);
    // The rows go up one by one and in order, so the loss holds the shared id before the restock
    // arrives under it. They are dated 39 days back, which is longer than a month and so falls in
    // an earlier one on any start date.
    for (const row of rowsOf(before, ago(24 * 39))) await late.push(row);
    await pass(30);
    await cashier.push();
    const told: JsonRecord[] = await cloud.rows('messages');
    // 10 are lost late and 1 was lost on the later day, which makes 11. For the count this means
    // that the shortfall of 10 belongs to the moment of counting, and the later loss of 1 still
    // comes off afterwards.
    expect([await stock(), told.length > 0]).toEqual([before - 11, true]);
  });
});

describe('a payment behind its order', () => {
  // In the first case the order arrives 143.5 hours after the start of the test, half an hour
  // short of six full days, and its payment 3 hours later, so that a noon lies between them. In
  // the second no time passes between the two pushes.
  test.each([
    // Its order waits for the noon at which its payment arrives.
    ['behind the noon by which its order was to be told', 21.5, 3],
    ['with its order', 25, 0],
  ])('cash that a till took for an order days ago is told of, also if that comes %s', async (_, hours, between) => {
    await pass(2);
    // A negative number of hours lies ahead, so the payment is dated 6 minutes after the order.
    // Both times are taken now, long before either row is sent.
    const [placedAt, paidAt] = [ago(0), ago(-0.1)];
    // Longer ago than the days that the day close still shows.
    await pass(120 + hours);
    await cashier.push(made(sale('order', 5, { ...AT_DOOR, created_at: placedAt }), placedAt));
    if (between > 0) await pass(between);
    // The same order goes up a second time, now as paid. Its stamps say when the cash was taken,
    // not when the row arrived.
    await cashier.push(made(sale('order', 5, { payment_status: 'completed' }), paidAt));
    // The cash has to stand on the day of the order, here the date part of its timestamp, and not
    // on the day on which the till brought it. Unless it did, there would be no earlier day to
    // tell about.
    expect(drawer('order')).toEqual([[placedAt.slice(0, 10), 16_000]]);
    // Two further days, each ended by a push that has no bearing on cash. As one message is
    // expected in all, the second day also shows that the same cash is not told of twice.
    for (const _ of [1, 2]) {
      await pass(24);
      await manager.push(operation('customers', { name: 'Somebody' }));
    }
    expect(await readBy(manager, 'earlier_cash')).toEqual([expect.stringContaining('₵160.00 more')]);
  });
});

describe('an order of two days', () => {
  test.each([
    ['on one day', 0],
    ['on two days', 24],
  ])('what an order brought %s is told for each of them', async (_, hours) => {
    // Leaves ₵160.00 of credit on the account, of which the order below uses ₵159.00.
    await manager.push(ledgerRow('payment', -16_000));
    await pass(2);
    const placedAt = ago(0);
    await pass(hours);
    const paidAt = ago(-0.1);
    await pass(120);
    const paid = { ...AT_DOOR, ...AKUA, created_at: placedAt, payment_status: 'completed' };
    const spent = { transaction_id: 'order', cause: 'credit_spent', created_at: placedAt };
    // One row brings the order already paid: created_at is the day on which it was placed, while
    // its stamps are those of the payment. The debit is stamped with the time of placing. In the
    // second case the two times are 24 hours apart, so cash and credit belong to different days.
    await cashier.push(
      made(sale('order', 5, { ...paid, metadata: { ...AT_DOOR.metadata, creditApplied: 15_900 } }), paidAt),
      made(ledgerRow('debit', 15_900, spent), placedAt),
    );
    for (const _ of [1, 2]) {
      await pass(24);
      await manager.push(operation('customers', { name: 'Somebody' }));
    }
    // Both amounts are looked for in the first message. 5 pieces cost 16 000, credit covers 15
    // 900, and the remaining 100 is the ₵1.00 of cash. The empty default lets a missing message
    // fail at the checks below.
    const [told = ''] = await readBy(manager, 'earlier_cash');
    expect(told).toContain('₵1.00 more');
    expect(told).toContain('₵159.00 more of store credit spent');
  });
});

describe('goods that were isolated', () => {
  const DAYS = 24;

  // The numbers say how many pieces are gone from floor and isolation together. In the last case
  // the second phone gives the same reason as a true isolation, but sends no arrival to match it.
  // That reason alone must not hide the loss of 50.
  test.each<[string, JsonRecord | null, stolen: number, isRead: boolean]>([
    ['are isolated, and released again', null, 0, false],
    ['are lost', { reason: 'Damaged' }, 50, true],
    ['are said to have been isolated just before others', { reason: 'Floor removal (damage)' }, 50, true],
  ])('of last month, as a silent phone says, a manager reads where goods %s (%#)', async (_, lost, stolen, isRead) => {
    await signInKeeper();
    // Both phones sign in at the outset so that their device ids are known to the cloud before the
    // weeks of silence.
    const phones = [await cloud.signIn('esi'), await cloud.signIn('esi')];
    const before = await stock();
    await pass(19 * DAYS + 1);
    // The second phone's removal is dated 6 minutes before the first phone's, although it arrives
    // two days later. It could thus be confused with the isolation that is already known.
    const [justBefore, then] = [ago(1), ago(0.9)];
    await pass(14 * DAYS);
    const read = (await messages()).length;
    const isolation = isolationId(manager.storeId);
    const leave = (more: JsonRecord) =>
      movement(-50, { adjustment_type: 'damage', location_id: floorId(manager.storeId), timestamp: then, ...more });
    const come = { adjustment_type: 'correction', location_id: isolation, reason: 'Isolated from floor (damage)' };
    // Kept as functions, so that the new sign-in takes place when a phone comes back and not now.
    // The device id stays that of the first sign-in.
    const [first, second] = phones.map(
      ({ deviceId }) =>
        () =>
          cloud.signIn('esi', 'adum', deviceId),
    );
    // A true isolation is a pair: 50 leave the floor and 50 arrive in isolation at the same time.
    // The sum of both places does not change.
    await (await first?.())?.push(
      leave({ reason: 'Floor removal (damage)' }),
      movement(50, { ...come, timestamp: then }),
    );
    await pass(2 * DAYS);
    await manager.push();
    if (lost) await (await second?.())?.push(leave({ ...lost, timestamp: justBefore }));
    const form = { product_id: RICE, quantity_base: 50 };
    const keeper = await cloud.signIn('esi');
    // The release brings the 50 back to the floor, so isolation no longer holds anything that
    // could account for the second removal.
    await keeper.succeed('POST', `/stores/${manager.storeId}/isolation/release`, form);
    await pass(2 * DAYS);
    await manager.push();
    // Floor and isolation are added up, because goods that merely change places are not lost.
    // Without a second removal the sum is what it was before; with one it is 50 lower.
    const held = (await stock()) + (await stock(isolation));
    expect([before - held, (await messages()).length > read]).toEqual([stolen, isRead]);
  });
});

describe('goods that a count has not seen', () => {
  const DAYS = 24;

  // The second value is what a count found in isolation: null for no count, otherwise the number
  // of pieces. The phone's own rows are the same in all three cases, so the count alone decides
  // whether 50 pieces are missing.
  test.each([
    ['nobody has counted them there', null, 0, false],
    ['a count has seen them there', 50, 0, false],
    ['a count has not seen them there', 0, 50, true],
  ])('goods that a silent phone has isolated last month: %s', async (_, counted_quantity, stolen, isRead) => {
    await signInKeeper();
    const { deviceId } = await cloud.signIn('esi');
    const before = await stock();
    const location_id = isolationId(manager.storeId);
    await pass(19 * DAYS + 1);
    const timestamp = ago(1);
    await pass(1 * DAYS);
    // The count is made 25 hours after the time that the phone will later give for the isolation,
    // so it should already have found those goods there.
    const metadata = { counted_quantity, counted_at: ago(0) };
    const count = { location_id, adjustment_type: 'recount', reason: 'Physical count', metadata };
    // The count arrives two weeks before the phone's rows. Its own change is 0, and the number
    // found stands in the metadata, from which the cloud works out the difference.
    if (counted_quantity !== null) await manager.push(movement(0, count));
    await pass(14 * DAYS);
    const read = (await messages()).length;

    const phone = await cloud.signIn('esi', 'adum', deviceId);
    const leave = {
      adjustment_type: 'damage',
      reason: 'Floor removal (damage)',
      location_id: floorId(manager.storeId),
    };
    const come = { adjustment_type: 'correction', reason: 'Isolated from floor (damage)', location_id };
    await phone.push(movement(-50, { ...leave, timestamp }), movement(50, { ...come, timestamp }));
    await pass(2 * DAYS);
    await manager.push();
    const held = (await stock()) + (await stock(location_id));
    // With a count of 50, isolation already holds them and the late arrival must not add them
    // again: 50 off the floor, 50 in isolation, nothing gone. With a count of 0, isolation stays
    // at 0 while the floor loses 50, so 50 are gone and a manager must read of it.
    expect([before - held, (await messages()).length > read]).toEqual([stolen, isRead]);
  });
});

describe('a product that is still to come', () => {
  const DAYS = 24;

  // With 0 the product is listed before the phone comes back. With 2 the loss arrives first and
  // has to wait two days for its product.
  test.each([
    ['is here', 0],
    ['comes two days later', 2],
  ])(
    'a manager reads of last month’s losses that a silent phone brings, also where the product %s',
    async (_, days) => {
      await signInKeeper();
      const { deviceId } = await cloud.signIn('esi');
      await pass(20 * DAYS);
      const timestamp = ago(0);
      await pass(14 * DAYS);
      const read = (await messages()).length;
      const { catalog_id } = await cloud.row('stores', manager.storeId);
      const form = {
        id: 'pepper',
        name: 'Pepper',
        price_cents: 1000,
        cost_cents: 500,
        origin_store_id: manager.storeId,
      };
      // Lists the product and puts 50 of it in stock in one go. It runs once in either case,
      // before or after the loss, and 50 less 45 must leave 5 both times.
      const list = async () => {
        await manager.succeed('POST', `/merchants/${DEMO_BUSINESS.id}/catalogs/${catalog_id}/products`, form);
        await manager.push(movement(50, { adjustment_type: 'restock', product_id: 'pepper' }));
      };
      if (days === 0) await list();
      const phone = await cloud.signIn('esi', 'adum', deviceId);
      await phone.push(movement(-45, { adjustment_type: 'loss', product_id: 'pepper', timestamp }));
      await pass(days * DAYS);
      await manager.push();
      if (days > 0) await list();
      await pass(2 * DAYS);
      await manager.push();
      const [{ quantity }] = await cloud.rows('inventory', { store_id: manager.storeId, product_id: 'pepper' });
      expect([quantity, (await messages()).length > read]).toEqual([5, true]);
    },
  );
});

describe('a count by any word', () => {
  const DAYS = 24;

  // The word in reference_type differs from phone to phone, or is left undefined. The count is
  // known by its adjustment_type, and that must be enough for its shortfall to be told.
  test.each([undefined, 'count', 'manual'])(
    'a manager reads of what a count has missed last month, as a silent phone says (%s)',
    async (reference_type) => {
      await signInKeeper();
      const { deviceId } = await cloud.signIn('esi');
      const before = await stock();
      await pass(20 * DAYS);
      const counted_at = ago(0);
      await pass(14 * DAYS);
      const read = (await messages()).length;
      const phone = await cloud.signIn('esi', 'adum', deviceId);
      // The count gives what was found, 50 fewer than the cloud held, and the movement itself
      // changes nothing. The fall of 50 in stock is the cloud's own reckoning.
      const metadata = { counted_quantity: before - 50, counted_at };
      await phone.push(movement(0, { adjustment_type: 'recount', reason: 'Physical count', reference_type, metadata }));
      await pass(2 * DAYS);
      await manager.push();
      expect([await stock(), (await messages()).length > read]).toEqual([before - 50, true]);
    },
  );
});

describe('a count that names a sale', () => {
  const DAYS = 24;

  test.each<[string, JsonRecord]>([
    ['nothing else', {}],
    ['the goods of a sale', { adjustment_id: 'taken', reference_type: 'sale', reference_id: 'sold' }],
  ])('a manager reads of what a count has missed on an earlier day, also where it names %s', async (_, named) => {
    await signInKeeper();
    await cashier.push(sale('sold', 5), ofSale('sold', -5, { adjustment_id: 'taken' }));
    // Read after the sale has taken its 5 pieces, so the shortfall of 50 comes on top of them.
    const before = await stock();
    await pass(20 * DAYS);
    const counted_at = ago(0);
    await pass(14 * DAYS);
    const keeper = await cloud.signIn('esi');
    const read = (await messages()).length;
    const metadata = { counted_quantity: before - 50, counted_at };
    // The extra fields come last. In the second case the count thus goes up under the id of the
    // sale's goods, which the cloud already has. Stock must still fall by 50, so the count may not
    // be passed over as a repeat.
    await keeper.push(movement(0, { adjustment_type: 'recount', reason: 'Physical count', metadata, ...named }));
    await pass(2 * DAYS);
    await manager.push();
    expect([await stock(), (await messages()).length > read]).toEqual([before - 50, true]);
  });
});

describe('who signed in elsewhere', () => {
  const DAYS = 24;

  const ownOutlet = async () => {
    const form = { storeName: 'Esi Spices', countryCode: 'GH' };
    return (await (await cloud.signIn('esi')).succeed('POST', '/stores/add-for-current-user', form)).store.id;
  };
  // Takes Esi off work at the manager's outlet or puts her back, in the manager's name.
  const letWork = (word: 'suspend' | 'unsuspend') =>
    manager.succeed('POST', `/stores/${manager.storeId}/staff/${demoMemberId('esi')}/${word}`, {});

  // Each function prepares the sign-in and gives the outlet to sign in to. The last one suspends
  // Esi and gives undefined, so the login names no outlet at all.
  test.each([
    ['at the outlet', () => manager.storeId],
    ['at an outlet of their own', ownOutlet],
    ['while they work nowhere', () => letWork('suspend').then(() => undefined)],
  ])('a phone that had lain in a drawer has brought nothing of its new user, who signs in %s', async (_, place) => {
    const { deviceId } = await cloud.signIn('yaw');
    const keeper = await signInKeeper();
    await pass(10 * DAYS);
    const { phone, passcode } = DEMO_PEOPLE.esi;
    const device = { 'X-Device-Id': deviceId };
    const form = { phone, passcode, storeId: await place() };
    const login = await cloud.succeed('POST', '/auth/login-passcode', form, device);
    // Comes after the login, so that in the last case she signs in while suspended but is back at
    // work before the phone sends anything.
    await letWork('unsuspend');
    const phoneOfRep = cloudCalls(cloud.apiUrl).till(login, keeper.storeId, deviceId);
    const read = (await messages()).length;
    // The loss is dated 5 days back, yet Esi signed in on this phone just now and it was Yaw's
    // before. She can't have recorded it there at that time, so exactly one new message is
    // expected at once, without waiting for a day to pass.
    await phoneOfRep.push(movement(-5, { adjustment_type: 'damage', timestamp: ago(5 * DAYS) }));
    expect((await messages()).length).toBe(read + 1);
  });
});

describe('losses that name a sale', () => {
  const DAYS = 24;

  // A loss may carry the id of a sale without being goods of that sale. The 5 pieces sold are
  // already off the stock when it is read, so all 50 are a loss of their own.
  test.each<[string, JsonRecord]>([
    ['nothing', {}],
    ['a sale', { reference_id: 'sold' }],
  ])('a manager reads of what a silent phone has lost last month, also where it names %s', async (_, named) => {
    await signInKeeper();
    const { deviceId } = await cloud.signIn('esi');
    await cashier.push(sale('sold', 5), ofSale('sold', -5));
    const before = await stock();
    await pass(20 * DAYS);
    const timestamp = ago(0);
    await pass(14 * DAYS);
    const read = (await messages()).length;
    const phone = await cloud.signIn('esi', 'adum', deviceId);
    await phone.push(movement(-50, { adjustment_type: 'damage', timestamp, ...named }));
    await pass(2 * DAYS);
    await manager.push();
    expect([await stock(), (await messages()).length > read]).toEqual([before - 50, true]);
  });

  test.each<[string, JsonRecord]>([
    ['nothing', {}],
    ['the goods of a sale', { adjustment_id: 'taken', reference_id: 'sold' }],
  ])('so they do of what a count has missed, on any phone, also where it names %s', async (_, named) => {
    await signInKeeper();
    await cashier.push(sale('sold', 5), ofSale('sold', -5, { adjustment_id: 'taken' }));
    const before = await stock();
    await pass(20 * DAYS);
    const metadata = { counted_quantity: before - 50, counted_at: ago(0) };
    await pass(14 * DAYS);
    const read = (await messages()).length;
    const keeper = await cloud.signIn('esi');
    // Here the count brings its own change of -50 as well as the number found. Both describe the
    // same shortfall, so stock must fall by 50 and not by 100. The sign-in above names no device
    // id, unlike that of the silent phone.
    await keeper.push(movement(-50, { adjustment_type: 'recount', reason: 'Physical count', metadata, ...named }));
    await pass(2 * DAYS);
    await manager.push();
    expect([await stock(), (await messages()).length > read]).toEqual([before - 50, true]);
  });
});

describe('losses at the warehouse', () => {
  const DAYS = 24;

  test.each([
    ['at all outlets', true],
    ['at the other outlet alone', false],
  ])('whoever works %s: it is told what they have lost at the warehouse last month', async (_, isEverywhere) => {
    const { esi } = DEMO_PEOPLE;
    const { id: store_id } = DEMO_OUTLETS.tafo;
    cloud.cloud.write(() => addMember(cloud.cloud, { store_id, user_id: esi.id, role: 'storekeeper' }));
    // Esi now belongs to both outlets. For the second case her place at the first is removed
    // straight from the table, before she signs in, so that tafo is the one she has left of the
    // two.
    if (!isEverywhere)
      cloud.cloud.db.run('DELETE FROM store_members WHERE store_id = ? AND user_id = ?', DEMO_OUTLETS.adum.id, esi.id);
    const { deviceId } = await cloud.signIn('esi', 'tafo');
    await pass(20 * DAYS);
    const timestamp = ago(0);
    await pass(14 * DAYS);
    const phone = await cloud.signIn('esi', 'tafo', deviceId);
    const { warehouseId: location_id } = DEMO_BUSINESS;
    await phone.push(movement(-50, { adjustment_type: 'damage', store_id, location_id, timestamp }));
    await pass(2 * DAYS);
    // The warehouse serves more than one outlet, so the message may turn up at either. Abena's
    // messages are fetched from both sign-ins, and one mention of the lost goods among them is
    // enough.
    const owners = [await cloud.signIn('abena'), await cloud.signIn('abena', 'tafo')];
    await owners[0]?.push();
    const told = await Promise.all(owners.map((owner) => messages(owner)));
    expect(told.flat().some(({ body }) => String(body).includes('lost goods'))).toBe(true);
  });
});

describe('a debt that store credit has paid', () => {
  test.each([
    ['nothing', [], 16_000, []],
    ['what they had left before', ['before'], 0, [expect.stringContaining('₵160.00 more of store credit spent')]],
    ['what they have left since', ['since'], 0, [expect.stringContaining('₵160.00 more of store credit spent')]],
  ])(
    'what was sold on account days ago, and is paid by %s, is told of where store credit has paid it',
    async (_, left, due, told) => {
      // The date is taken when this is called, so the same deposit is older than the debt in one
      // case and five days younger in the other.
      const deposit = () => manager.push(ledgerRow('payment', -16_000, { created_at: ago(0) }));
      if (left.includes('before')) await deposit();
      await pass(2);
      const at = ago(0);
      await pass(120);
      if (left.includes('since')) await deposit();
      const debt = ledgerRow('debit', 16_000, { transaction_id: 'sold', created_at: at });
      // No row says that credit was spent; the till sends a plain debt. That the credit on the
      // account has paid it follows from the balance: 16 000 owed less 16 000 deposited leaves 0.
      // Without a deposit the full 16 000 stays owed and nothing is told.
      await cashier.push(made(saleOnAccount('sold', 5, { created_at: at }), at), made(debt, at));
      expect(await owed()).toBe(due);
      await pass(24);
      await manager.push(operation('customers', { name: 'Somebody' }));
      expect(await readBy(manager, 'earlier_cash')).toEqual(told);
    },
  );
});

/**
 * A sale on account and the debit that belongs to it, 16 000 for 5 pieces. Whatever is passed as
 * order goes into the sale alone.
 */
const owedOn = (id: string, order = {}) => [
  saleOnAccount(id, 5, order),
  ledgerRow('debit', 16_000, { transaction_id: id }),
];

test.each([
  ['a sale that is paid later', owedOn('today'), ledgerRow('payment', -16_000, { transaction_id: 'today' })],
  [
    'an order that is cancelled later',
    owedOn('today', LATER),
    operation('order_cancellations', { sale_id: 'today', reason: 'Changed their mind' }),
  ],
])('store credit that pays a debt of days ago is told of, whatever is owed meanwhile for %s', async (_, owing, end) => {
  await manager.push(ledgerRow('payment', -16_000, { created_at: ago(0) }));
  await pass(2);
  const at = ago(0);
  await pass(120);
  await cashier.push(...owing);
  const debt = ledgerRow('debit', 16_000, { transaction_id: 'sold', created_at: at });
  // With the deposit of 160, today's debt of 160 and this old one of 160, the account now owes
  // ₵160.00, and the credit seems to have been used up by today's sale.
  await cashier.push(made(saleOnAccount('sold', 5, { created_at: at }), at), made(debt, at));
  // The payment or cancellation removes today's debt before the next day begins. The balance is 0
  // again, which leaves the old debt as the one that the credit has paid.
  await manager.push(end);
  await pass(24);
  await manager.push();
  const told = [expect.stringContaining('₵160.00 more of store credit spent')];
  expect([await owed(), await readBy(manager, 'earlier_cash')]).toEqual([0, told]);
});

test('store credit that is younger than the debt that it pays is told of, whatever is owed over noon', async () => {
  const { deviceId } = await cloud.signIn('akosua');
  await pass(72);
  await manager.push(ledgerRow('payment', -16_000, { created_at: ago(0) }));
  await pass(45);
  await cashier.push(...owedOn('today'));
  const silent = await cloud.signIn('akosua', 'adum', deviceId);
  // The debt is dated 96 hours back and the deposit was made 45 hours ago, so the debt is 51 hours
  // older than the credit that pays it.
  const created_at = ago(96);
  await silent.push(
    saleOnAccount('old', 5, { created_at }),
    ledgerRow('debit', 16_000, { transaction_id: 'old', created_at }),
  );
  // Today's debt is still open during these 4 hours, so ₵160.00 is owed when noon passes. The
  // payment that clears it comes afterwards, and the old debt must be told of all the same.
  await pass(4);
  await cashier.push(ledgerRow('payment', -16_000, { transaction_id: 'today' }));
  expect(await owed()).toBe(0);
  await pass(24);
  await cashier.push();
  expect(await readBy(manager, 'earlier_cash')).toEqual([
    expect.stringContaining('₵160.00 more of store credit spent'),
  ]);
});

test("cash that is dated back is told of, though the owner's change of that order goes up with it", async () => {
  const signIn = async (person: 'akosua' | 'abena') => {
    // Both people use one device id, as on a till that they share. The handshake's answer is kept
    // beside the till, because the author token in it is needed later to mark whose row is whose.
    const till = await cloud.signIn(person, 'adum', 'SHARED_TILL');
    return { till, ...(await till.succeed('POST', '/sync/schema-handshake', {})) };
  };
  const hers = await signIn('akosua');
  await hers.till.push(sale('order', 5, AT_DOOR));
  const owner = await signIn('abena');
  await owner.till.pull();
  await pass(24);
  const at = ago(0);
  // Puts the author's token on a row, so that rows of two people can go up in one push from
  // whoever is signed in.
  const by = ({ outbox_author_token }: JsonRecord, row: PushedOperation) => ({ ...made(row, at), outbox_author_token });
  const paid = { ...AT_DOOR, payment_status: 'completed', metadata: { ...AT_DOOR.metadata, paidAt: at } };
  await pass(43);
  const { till } = await signIn('akosua');
  // Akosua's sign-in sends both rows, the owner's change first. The cash therefore reaches an
  // order that was changed a moment before by somebody else in the same push, and its earlier date
  // must survive that.
  await till.push(
    by(owner, change('order', { metadata: { expectedDeliveryAt: ago(-48) }, base_version: 2 })),
    by(hers, sale('order', 5, paid)),
  );
  await pass(24);
  await manager.push();
  expect(await readBy(manager, 'earlier_cash')).toEqual([expect.stringContaining('₵160.00 more')]);
});

test("a debt that the cloud had booked in its till's place is told of as if it had come with its sale", async () => {
  await manager.push(ledgerRow('payment', -16_000, { created_at: ago(0) }));
  await pass(2);
  const at = ago(0);
  await pass(120);
  // The sale goes up without its debit. The hour and the manager's push that follow give the cloud
  // the occasion to book the debt itself.
  await cashier.push(made(saleOnAccount('sold', 5, { created_at: at }), at));
  await pass(1);
  await manager.push();
  // The till's own debit arrives after all. It must take the place of the booked one: the deposit
  // of 160 less one debt leaves 0, whereas two debts would leave ₵160.00 owed.
  await cashier.push(made(ledgerRow('debit', 16_000, { transaction_id: 'sold', created_at: at }), at));
  await pass(24);
  await manager.push();
  const told = [expect.stringContaining('₵160.00 more of store credit spent')];
  expect([await owed(), await readBy(manager, 'earlier_cash')]).toEqual([0, told]);
});

/** "of owner" is a sale of yesterday that the owner's till brings only today. */
test.each(['of owner', null])('cash of yesterday that names %s is read about', async (transaction_id) => {
  const [phone, till] = [await cloud.signIn('akosua'), await cloud.signIn('abena')];
  for (const device of [phone, till]) await device.pull();
  await pass(48);
  const owner = await cloud.signIn('abena', 'adum', till.deviceId);
  const silent = await cloud.signIn('akosua', 'adum', phone.deviceId);
  // 20 hours back is yesterday as long as the clock stands before eight in the evening.
  const created_at = ago(20);
  // The sale goes up first, from the other till, so the payment can name a sale that the cloud
  // holds but that the phone did not bring.
  await owner.push(sale('of owner', 1, { created_at }));
  await silent.push(ledgerRow('payment', -16_000, { transaction_id, created_at }));
  await pass(30);
  await cashier.push();
  // The pattern asks for Akosua's name right behind the amount and for no further line after it,
  // so the cash must be put down to her and not to the owner whose sale it names.
  expect(await readBy(manager, 'earlier_cash')).toEqual([expect.stringMatching(/₵160.00 more \(Akosua[^\n]+$/)]);
});

test('what is told of a sale stays with it, though a row of an account gives way under the same id', async () => {
  // The id that a debt of the sale "other" may be booked under is used here for a sale of its own.
  // A sale and an account row can thus meet under one id.
  const id = codBookingDebitIdForSale('other');
  const phone = await cloud.signIn('akosua');
  await phone.pull();
  await pass(72);
  const silent = await cloud.signIn('akosua', 'adum', phone.deviceId);
  // 5 pieces are sold for 0 instead of 16 000, which is the ₵160.00 that the message calls too
  // cheap.
  await silent.push(sale(id, 5, { created_at: ago(48), total_cents: 0 }));
  const debt = (transaction_id: string) => ledgerRow('debit', 3200, { id, transaction_id });
  // Two debts of 3200 each claim that same id for different sales, so one has to give way. The
  // message about the sale with this id must neither vanish nor be doubled by it.
  await cashier.push(saleOnAccount('first', 1), saleOnAccount('other', 1), debt('first'), debt('other'));
  await pass(30);
  await cashier.push();
  expect(await readBy(manager, 'earlier_cash')).toEqual([expect.stringContaining('₵160.00 too cheap')]);
});

describe('what a stranger has changed', () => {
  /** Somebody with an account and an outlet of their own, as anybody may open one. */
  async function strangersTill(phone = '+233200000103', passcode = '135790'): Promise<TestTill> {
    // The calls build on one another: the code sent to the number gives a token, the token allows
    // the registration, onboarding sets the passcode, and the passcode with the new outlet gives
    // the login. The empty outlet id stands in until that outlet exists.
    const { succeed, till } = cloudCalls(cloud.apiUrl, cloud.fetch);
    await succeed('POST', '/auth/send-otp', { phone });
    const { verificationToken } = await succeed('POST', '/auth/verify-otp', {
      phone,
      code: await cloud.lastCode(phone),
    });
    const account = { phone, username: phone, password: 'long enough', otp_verification_token: verificationToken };
    const person = till(await succeed('POST', '/auth/register', account), '');
    await person.succeed('POST', '/auth/complete-onboarding', { firstName: 'Efe', passcode, accountKind: 'personal' });
    const own = { storeName: 'Efe Provisions', countryCode: 'GH' };
    const { store } = await person.succeed('POST', '/stores/add-for-current-user', own);
    const login = { phone, passcode, storeId: store.id };
    const deviceId = newDeviceId();
    return till(await succeed('POST', '/auth/login-passcode', login, { 'X-Device-Id': deviceId }), store.id, deviceId);
  }

  // The payment names a sale that its own outlet never brings. In the second case a sale with that
  // id exists, but at an outlet that has nothing to do with this one, and it must not silence the
  // message.
  test.each([
    ['nobody else', false],
    ['a stranger', true],
  ])(
    'cash that a till says it took days ago is told of, also where %s has made the sale that it names',
    async (_, isMadeElsewhere) => {
      await pass(2);
      const at = ago(0);
      await pass(120);
      const payment = ledgerRow('payment', -16_000, { transaction_id: 'to come', created_at: at });
      await cashier.push({ ...payment, client_timestamp: at, queued_at: at } as typeof payment);
      if (isMadeElsewhere) {
        const stranger = await strangersTill();
        // Makes sure that the stranger's sale was accepted. If it were refused, this case would be
        // no different from the first and would prove nothing.
        expect(await stranger.push(sale('to come', 1, { store_id: stranger.storeId }))).toMatchObject([
          { success: true },
        ]);
      }
      await pass(24);
      await manager.push(operation('customers', { name: 'Somebody' }));
      expect(await readBy(manager, 'earlier_cash')).toEqual([expect.stringContaining('₵160.00 more')]);
    },
  );
});
