// Short days, told step by step: what has cost shops money elsewhere, and what the random days have found here.

import { afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { createDice, type Dice } from '#lib/dice.ts';
import { HOUR_MS, MINUTE_MS, SECOND_MS } from '#lib/time.ts';
import { cancelCreditIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { DEMO_PEOPLE, demoCustomerId, demoUnitId } from '../../cloud/demo/business.ts';
import { audit, readOpening } from './audit.ts';
import { bundlePage } from './bundle.ts';
import { closeTheDay, decideReviews } from './closing.ts';
import { newId, PRODUCTS } from './picks.ts';
import { clearOfflineData, openOutletAgain } from './rooms/repairs.ts';
import { HAPPENINGS } from './rooms.ts';
import { Shop } from './shop.ts';
import { compileProgram, type Program, type Till } from './till.ts';

/**
 * Phones are written in the international form, which is how the books name an account.
 */
const KOFI = { id: demoCustomerId('kofi'), phone: '+233244812717' };
const AKUA = { id: demoCustomerId('akua'), phone: '+233244812718' };

/**
 * Compiled once for all stories. The variables below it are set anew by `openShop` before each
 * test.
 */
let program: Program;
let shop: Shop;
let opening: ReturnType<typeof readOpening>;
let dice: Dice;
let a: Till;
let b: Till;

/**
 * One till after the other, each finished before the next begins, so the order of the arguments
 * decides whose changes reach the cloud first. A till that is named twice gets two rounds.
 */
const sync = async (...tills: Till[]) => {
  for (const till of tills) await shop.time.finish(till.page.triggerForegroundSync());
};
/**
 * Does not throw when a deed is refused: `Shop.begin` catches that, logs it, and adds it to
 * `shop.problems` unless the refusal is a fair one. A story that wants to see a refusal has to
 * call the page itself.
 */
const perform = (till: Till, deed: string) => shop.time.finish(shop.begin(till, deed, dice));
/**
 * Goes straight to the page and not through the person's queue, so it can fall in the middle of a
 * sync or a reload, and a failure breaks the test at once.
 */
const editKofi = (till: Till, changes: object) => shop.time.finish(till.page.updateCustomer(KOFI.id, changes));
const inCloud = () => shop.cloud.cloud.db;

/** Lets time run until the till's next request of this kind reaches the cloud. Its answer is still to come. */
async function untilNext(kind: 'pull' | 'push', { name }: Till): Promise<void> {
  const { log } = shop.time;
  // Only lines written from now on count, not an earlier request of the same kind. The loop has no
  // limit, so a sync must be under way or due when this is called. Steps of 2 ms keep the stop
  // close to the arrival.
  const from = log.length;
  while (!log.slice(from).some((line) => line.includes(`${name}   /sync/${kind}`))) await shop.time.pass(2);
}

/**
 * Puts a change into Review by hand, without a round trip: the queue rows of the record are marked
 * as failed, and the line is told to refuse the record as well.
 */
async function parkForReview({ page, line }: Till, recordId: string): Promise<void> {
  const sql = `UPDATE sync_queue SET sync_status = 'failed', retry_policy_reason = 'needs_review' WHERE entity_id = ?`;
  await shop.time.finish(page.db.run(sql, [recordId]));
  line.refused.add(recordId);
}

/**
 * Ends a story. The day is closed first, and then the problems met on the way and those of the
 * audit are compared with an empty list in one go, so that a failure prints all of them. What a
 * test reads from the cloud after this is the settled state.
 */
async function expectAllToAgree(): Promise<void> {
  await closeTheDay(shop);
  expect([...shop.problems, ...(await audit(shop, opening))]).toEqual([]);
}

beforeAll(async () => {
  program = compileProgram(await bundlePage());
});

/**
 * Seed and dice are fixed, so a story plays the same way each time. Both tills stand in the same
 * outlet with a right clock. `hearsEvents` and `heals` are left out, which is why stories about
 * events or healers wire those up themselves.
 */
async function openShop(outlet: 'adum' | 'tafo'): Promise<void> {
  shop = new Shop();
  dice = createDice(1);
  await shop.open(program, 1, [
    { name: 'A', person: 'abena', outlet, skewMs: 0 },
    { name: 'B', person: 'kwabena', outlet, skewMs: 0 },
  ]);
  [a, b] = shop.tills as [Till, Till];
  // The audit measures all changes from here, so this has to be read before the first deed.
  opening = readOpening(shop);
  await sync(a, b);
}

beforeEach(() => openShop('adum'));

// Also gives back the global clock and the random source, which the next shop sets for itself.
afterEach(() => shop.close());

test('the answer is lost after the cloud saved, the line is slow, and somebody keeps pressing "sync"', async () => {
  a.line.expect('lost answer', { onlyPushes: true });
  a.line.expect('late answer', { times: 2, onlyPushes: true });
  a.line.expect('slow', { times: 10 });
  await perform(a, 'sale on account');
  const presses = [];
  // The presses are not awaited, so they pile up, three seconds apart, over a minute in which
  // answers are lost, late or slow.
  for (let press = 0; press < 20; press++) {
    presses.push(a.page.triggerForegroundSync());
    await shop.time.pass(3 * SECOND_MS);
  }
  await shop.time.finish(Promise.all(presses));

  // More than one push with transactions must have been answered with 200. Otherwise the story
  // would pass without the same sale ever having come twice.
  const arrivals = shop.time.log.filter((line) => /\/sync\/push.* 200 transactions/.test(line));
  expect(arrivals.length).toBeGreaterThan(1);
  await expectAllToAgree();
});

async function countShelves(): Promise<void> {
  const countShelf = HAPPENINGS.get('shelf counted');
  for (const product of PRODUCTS) {
    // Dice that are loaded for one product: a list that holds it yields it, and any other list
    // yields its first entry. So each product is counted exactly once, at till A, and no chance is
    // left in the count.
    const pick = <T>(from: readonly T[]) => from.find((value) => value === product) ?? (from[0] as T);
    await countShelf?.(shop, a, { ...dice, pick });
  }
}

test('a till whose clock is two hours behind sells what was just counted, and its page is new when that goes up', async () => {
  b.setClockBack(2 * HOUR_MS);
  await countShelves();
  b.setOnline(false);
  // By the clock of B this sale comes before the count, although it was made after it: with a
  // count at 12:00 the sale is stamped 10:00. Taken at its word, it would seem to be in the count
  // already. The reload then takes away what the page held in memory.
  await perform(b, 'cash sale');
  await shop.reload(b);
  b.line.expect('lost request');
  b.setOnline(true);
  await shop.time.pass(MINUTE_MS);
  await expectAllToAgree();
});

// A negative number sets the clock ahead, a positive one sets it back. The order of count and sale
// is chosen so that the wrong clock puts the sale on the wrong side of the count.
test.each([
  ['twenty minutes ahead, and what it sold was counted after that', -20, {}],
  ['twenty minutes behind, and what it sold was counted before that', 20, {}],
  ['ahead, and its page was started without a network', -20, { isStartedOffline: true }],
  ['behind, and its page was started without a network', 12, { isStartedOffline: true }],
  ['ahead, and its page is killed once that is put right', -2, { isStartedOffline: true, isKilledThen: true }],
  ['behind, and its page is killed once that is put right', 2, { isStartedOffline: true, isKilledThen: true }],
])('a clock is %s; somebody puts it right before the sale goes up', async (_, minutesBack, page) => {
  const { isStartedOffline = false, isKilledThen = false }: Record<string, boolean> = page;
  b.setClockBack(minutesBack * MINUTE_MS);
  await sync(b);
  b.setOnline(false);
  if (isStartedOffline) await shop.reload(b);
  await shop.time.pass(10 * MINUTE_MS);
  if (minutesBack > 0) await countShelves();
  await perform(b, 'cash sale');
  // One minute is less than the smallest error of two. A sale at 12:10 on a clock two minutes
  // ahead is stamped 12:12, and the count at 12:11 falls between the true time and the stamped
  // one.
  await shop.time.pass(MINUTE_MS);
  if (minutesBack < 0) await countShelves();
  // The opposite sign takes back the first change. From now on the clock is right, and nothing
  // about it betrays that the sale in the queue was stamped wrongly.
  b.setClockBack(-minutesBack * MINUTE_MS);
  // The new page has only the till's file to learn from that the clock was ever changed.
  if (isKilledThen) {
    await shop.time.pass(SECOND_MS);
    await shop.reload(b);
  }
  // A second sale with the right clock, so that the queue holds stamps from before and after the
  // change.
  await perform(b, 'cash sale');
  b.setOnline(true);
  await expectAllToAgree();
});

test('a clock goes back while the till is closed, and the question that would measure it gets no answer in time', async () => {
  await perform(b, 'cash sale');
  await sync(b);
  await countShelves();
  b.setOnline(false);
  // The callback runs after the old page was killed and before the new one is loaded, so no page
  // is there when the clock moves.
  await shop.reload(b, () => b.setClockBackUnseen(12 * MINUTE_MS));
  await perform(b, 'cash sale');
  b.line.expect('late answer');
  b.setOnline(true);
  await shop.time.pass(MINUTE_MS);
  await expectAllToAgree();
});

test('the network puts a clock right while it takes the first part of what waits', async () => {
  b.setClockBack(-20 * MINUTE_MS);
  await sync(b);
  b.setOnline(false);
  await shop.reload(b);
  await perform(b, 'cash sale');
  await shop.time.pass(MINUTE_MS);
  await countShelves();
  // The status 413 says that a request is too large, so what waits has to go up in parts.
  b.line.expect('413');
  b.setOnline(true);
  // Stops while the first push is on its way. The clock is put right at that moment, and the parts
  // of one queue go up on both sides of the change.
  await untilNext('push', b);
  b.setClockBack(20 * MINUTE_MS);
  await expectAllToAgree();
});

// Three hours ahead, 40 seconds behind and twelve minutes behind.
test.each([-180, 40 / 60, 12])(
  'a clock goes %f minutes back while its page is closed, and is put right before the sales go up',
  async (minutesBack) => {
    b.setOnline(false);
    await shop.reload(b, () => b.setClockBackUnseen(minutesBack * MINUTE_MS));
    await perform(b, 'cash sale');
    // Sale, count and sale lie ten seconds apart. On a clock 40 seconds behind, the sales at 0 and
    // 20 seconds are stamped -40 and -20, both before the count at 10, though only the first one
    // was.
    await shop.time.pass(10 * SECOND_MS);
    await countShelves();
    await shop.time.pass(10 * SECOND_MS);
    await perform(b, 'cash sale');
    b.setClockBack(-minutesBack * MINUTE_MS);
    b.setOnline(true);
    await expectAllToAgree();
  },
);

// Thirty hours and five years: either is more than a day, so a stamp that was not put right shows
// in the date.
test.each([30, 5 * 365 * 24])(
  'a clock starts %i hours back, and the network puts it right before the sales go up',
  async (hours) => {
    await countShelves();
    await sync(b);
    b.setOnline(false);
    b.setClockBack(hours * HOUR_MS);
    await perform(b, 'cash sale');
    await perform(b, 'sale on account');
    b.setClockBack(-hours * HOUR_MS);
    b.setOnline(true);
    await expectAllToAgree();
    const today = new Date(shop.time.now).toISOString().slice(0, 10);
    // The bare `?` is parameter 1 too, so both halves read the same list of ids. UNION ALL keeps
    // equal days apart; UNION would fold them into one row and hide how many there were.
    const dates = `SELECT substr(created_at, 1, 10) AS day FROM transactions WHERE id IN (SELECT value FROM json_each(?))
      UNION ALL SELECT substr(placed_at, 1, 10) FROM sales WHERE id IN (SELECT value FROM json_each(?1))`;
    const ofDay = JSON.stringify([...shop.books.sales.keys()]);
    // Two sales, each with one row in `transactions` and one in `sales`.
    const everyDay = Array(4).fill({ day: today });
    expect(inCloud().all(dates, ofDay)).toEqual(everyDay);
    // The name goes in front of the rows so that a failure tells which till it was.
    for (const till of [a, b])
      expect([till.name, ...(await till.read(dates, ofDay))]).toEqual([till.name, ...everyDay]);
  },
);

test('of two changes made offline the later one stands, also when it comes back first', async () => {
  for (const till of [a, b]) till.setOnline(false);
  await editKofi(a, { town: 'Tema', notes: 'Rings first' });
  await shop.time.pass(MINUTE_MS);
  await editKofi(b, { town: 'Ho' });
  await shop.time.pass(MINUTE_MS);
  // It goes up with the town, which was typed before.
  await editKofi(a, { address: 'Stall 4' });
  // B goes first, so the older town of A arrives last. As a whole, A's row is also the newer one,
  // edited at minute 2 against minute 1 for B. "Ho" can only stand if the cloud compares the time
  // of each field and not that of the row.
  for (const till of [b, a]) {
    till.setOnline(true);
    await sync(till);
  }
  await expectAllToAgree();
  const customer = inCloud().get('customers', KOFI.id);
  expect(customer).toMatchObject({ town: 'Ho', notes: 'Rings first', address: 'Stall 4' });
});

test('an order is sent unpaid and paid offline, and the page is reloaded before the next sync', async () => {
  const { storeId } = a;
  const [productId = ''] = PRODUCTS;
  const cartItems = [{ productId, quantity: 2, unit_price_cents: 1000 }];
  const metadata = { store_id: storeId, customer_id: AKUA.id, total_cents: 2000, applyStoreCredit: false, cartItems };
  // Calls the payment service directly and not through a deed, so the sale has to be entered in
  // the books by hand below: 2 pieces at 1000 make 2000.
  const { transactionId: id = '' } = await shop.time.finish(
    a.page.paymentService.processPayment(
      loosePayment({ method: 'on_account', amount: 2000, currency: 'GHS', metadata }),
    ),
  );
  const lines = [{ productId, quantity: 2, size: 1, priceCents: 1000, cents: 2000, taxCents: 0 }];
  const money = {
    totalCents: 2000,
    paidCents: 0,
    taxCents: 0,
    discountCents: 0,
    creditCents: 0,
    debtCents: 0,
    depositCents: 0,
  };
  shop.books.sales.set(id, { storeId, tender: 'on_account', lines, phone: AKUA.phone, isVoid: false, ...money });
  // The cloud's unpaid copy has yet to come down when the order is paid.
  await untilNext('pull', a);
  a.setOnline(false);
  // The order itself has reached the cloud, still unpaid. From here on the till knows more than
  // the cloud does.
  expect(inCloud().get('transactions', id)).toMatchObject({ payment_status: 'pending' });

  await shop.time.finish(a.page.settleOutstandingSalePayment({ saleId: id, storeId, recordedBy: a.userId }));
  await shop.reload(a);
  await shop.everybodyDone();
  // The download gets through before the payment does.
  a.line.expect('lost request', { times: 3, onlyPushes: true });
  a.setOnline(true);
  await shop.time.finish(a.page.downloadAndBootstrapStore(storeId, { force: true }));
  // First the proof that the payment has not gone up, so the download did bring the unpaid copy.
  // Only then does the next line mean something: the till still shows the order as paid.
  expect(inCloud().get('transactions', id)).toMatchObject({ payment_status: 'pending' });
  expect(await shop.time.finish(a.page.getTransaction(id))).toMatchObject({ payment_status: 'completed' });

  await expectAllToAgree();
  expect(inCloud().get('sales', id)).toMatchObject({ buyer_payment_status: 'paid', amount_paid_cents: 2000 });
});

describe('two people and one sale', () => {
  // The sale has gone up from A and come down to B before each story, so both tills can act on the
  // same one.
  beforeEach(async () => {
    await perform(a, 'sale on account');
    await sync(a, a, b);
  });

  test('both void it: the goods and the debt come back once', async () => {
    for (const till of [a, b]) till.setOnline(false);
    for (const till of [a, b]) await perform(till, 'void');
    await expectAllToAgree();
  });

  test("the second voids it when the first one's reversals have come, but not the void itself", async () => {
    const [id = ''] = shop.books.sales.keys();
    await perform(a, 'void');
    await sync(a, a);
    // An unsent change holds the cloud's copy of the sale back.
    b.line.expect('500', { times: 30, onlyPushes: true });
    await shop.time.finish(b.page.assignTransaction(id, b.userId));
    await sync(b, b);
    await perform(b, 'void');
    // A deed that finds nothing to do ends without a word. This makes sure that B still saw a sale
    // to void, or the story would pass without its second void.
    expect(shop.time.log.join()).toContain('B voids');
    await expectAllToAgree();
  });

  test('the second voids an order when the money of its cancellation has come, but not the cancellation itself', async () => {
    await perform(a, 'order to cancel');
    await sync(a, b);
    await perform(a, 'cancel');
    await sync(a, a);
    const { id = '' } = inCloud().find('sales', { lifecycle_status: 'cancelled' }) ?? {};
    // The credit of the cancellation must already be in the cloud, or B could not receive it ahead
    // of the cancellation.
    expect(inCloud().get('credit_transactions', cancelCreditIdForSale(id))).toBeDefined();
    b.line.expect('500', { times: 30, onlyPushes: true });
    await shop.time.finish(b.page.assignTransaction(id, b.userId));
    await sync(b, b);
    // Called on the page itself, since `perform` would swallow the refusal whose words matter
    // here.
    await expect(shop.time.finish(b.page.voidSaleWithAccount(id))).rejects.toThrow('This order was cancelled.');
    await expectAllToAgree();
  });

  test("the second voids it while the first one's void arrives row by row, a little later each time", async () => {
    const { settings } = shop.cloud.cloud;
    // Twelve rounds, from 0 to 1650 ms. With pages of a single change, each round lets B take in a
    // little more of A's void before it voids the sale too.
    for (let afterMs = 0; afterMs < 1800; afterMs += 150) {
      await perform(a, 'void');
      await sync(a);
      settings.page_size = 1;
      // Not awaited, so that B's void falls into the running download.
      void b.page.triggerForegroundSync();
      await shop.time.pass(afterMs);
      await perform(b, 'void');
      settings.page_size = 200;
      await sync(b, b);
      // Leaves a sale that is not void for the next round.
      await perform(a, 'cash sale');
      await sync(a, b);
    }
    await expectAllToAgree();
  });

  test('one hands it to whom it already belongs, the other to somebody else', async () => {
    const [id = ''] = shop.books.sales.keys();
    // The second time A hands the sale to the person who has it already, which changes nothing.
    // B's later change has to stand all the same.
    for (const [till, assignee] of [
      [a, a],
      [a, a],
      [b, b],
    ] as const) {
      await shop.time.finish(till.page.assignTransaction(id, assignee.userId));
      await sync(till, till);
    }
    await expectAllToAgree();
  });
});

test('one voids an order, and the other, who has heard of it, hands it to somebody all the same', async () => {
  await perform(a, 'book order');
  await sync(a, b, b);
  await perform(b, 'void order');
  await sync(b, a, a);
  const { id = '' } = inCloud().find('sales', { lifecycle_status: 'voided' }) ?? {};
  // A has synced since the void and knows of it, so the refusal comes from the till and has to be
  // seen here, not swallowed by `perform`.
  await expect(shop.time.finish(a.page.assignTransaction(id, b.userId))).rejects.toThrow('This order was cancelled.');
  await expectAllToAgree();
});

test.each(['packed', 'delivered'])(
  'one packs an order, and the other delivers it before the word "%s" of the first has gone up',
  async (word) => {
    // Loaded dice: the wanted stage is taken wherever it is among the choices, and all other
    // choices stay random.
    const move = (till: Till, stage: string) => {
      const pick = <T>(from: readonly T[]) => from.find((value) => value === stage) ?? dice.pick(from);
      return shop.time.finish(shop.begin(till, 'move order', { ...dice, pick }));
    };
    await perform(a, 'book order');
    await sync(a, b, b);
    // Only B's changes that carry a stage are held up, so A delivers an order that, as far as it
    // knows, nobody has packed.
    b.line.refuseForReview(({ fulfillment_status }) => Boolean(fulfillment_status));
    await move(b, word);
    await sync(b, a, a);
    await move(a, 'delivered');
    await sync(a);
    // The match is on the whole list, so there must be exactly one record: the goods have left the
    // shelf once, though two tills moved the order.
    expect(inCloud().where('taken_for_orders', {})).toMatchObject([{ user_id: b.userId, packed_by: a.userId }]);
    await expectAllToAgree();
  },
);

describe('no edit of a customer is undone', () => {
  async function replaceHeldUpEdit(meanwhile = () => {}): Promise<void> {
    // The push with "Ho" is held up on its way. The till gives up on it, its next attempt is
    // refused into Review, and the edit with "Tema" then replaces it, while the first copy is
    // still travelling.
    a.line.expect('late request', { onlyPushes: true });
    a.line.refuseForReview(() => true);
    await editKofi(a, { town: 'Ho' });
    await shop.time.pass(16 * SECOND_MS);
    await sync(a);
    meanwhile();
    await editKofi(a, { town: 'Tema', notes: 'Pays on Fridays' });
    await sync(a);
    // The copy must not have arrived yet. Had it come before the replacement, it could not undo
    // anything and the story would prove nothing.
    expect(shop.time.log.join()).not.toContain('[late request]');
  }

  // The check below is the same for all of these, so a new story has to leave "Tema" and "Pays on
  // Fridays" as the last things typed, whatever happens in between.
  const stories: Record<string, () => Promise<unknown>> = {
    async 'by an edit made between an upload and the next pull'() {
      await editKofi(a, { town: 'Tema' });
      await sync(a);
      await editKofi(b, { notes: 'Rings first' });
      // The pull under way was asked for before the next edit and can still bring "Rings first"
      // back.
      await untilNext('pull', b);
      await editKofi(b, { notes: 'Pays on Fridays' });
    },
    async 'by the loser of a clash in another field'() {
      b.setOnline(false);
      await editKofi(a, { town: 'Tema', notes: 'Rings first' });
      await sync(a);
      // B has not heard of "Tema". Its later note must win without taking the old town along.
      await editKofi(b, { notes: 'Pays on Fridays' });
    },
    async 'by a change that is sent again from Review'() {
      b.setOnline(false);
      await editKofi(b, { notes: 'Pays on Fridays' });
      await parkForReview(b, KOFI.id);
      await editKofi(a, { town: 'Tema' });
    },
    async 'by an older one that waited in Review, through a download'() {
      a.line.expect('lost request');
      await editKofi(a, { notes: 'Pays on Fridays' });
      await shop.time.pass(SECOND_MS);
      // Refuses the edit of the notes and lets the one with the town through. The older change
      // waits in Review while the newer is in the cloud, and the download then brings a row
      // without the waiting note.
      a.line.refuseForReview((payload) => payload.town !== 'Tema');
      await editKofi(a, { town: 'Tema' });
      await sync(a);
      await shop.time.finish(a.page.downloadAndBootstrapStore(a.storeId, { force: true }));
    },
    async 'by an older upload that arrives late'() {
      a.line.expect('late request');
      await editKofi(a, { town: 'Ho' });
      // The till has given up on the first push by now, but that push is still to arrive, after
      // the edit that follows.
      await shop.time.pass(16 * SECOND_MS);
      await editKofi(a, { town: 'Tema', notes: 'Pays on Fridays' });
    },
    async 'by the late copy of an upload that was refused and replaced meanwhile'() {
      await replaceHeldUpEdit();
    },
    async 'by such a copy when the clock was set back in between'() {
      // By the clock of A the replacement is now an hour older than the copy it replaces: "Ho" at
      // 12:00, "Tema" at 11:00.
      await replaceHeldUpEdit(() => a.setClockBack(HOUR_MS));
    },
    async 'for being made after the clock was set back'() {
      await editKofi(a, { town: 'Ho' });
      await sync(a, a);
      await shop.time.finish(a.page.downloadAndBootstrapStore(a.storeId, { force: true }));
      // "Ho" was stamped 12:00 and the next edit gets 11:59, although the till has just had "Ho"
      // back from the cloud and is plainly changing that.
      a.setClockBack(MINUTE_MS);
      await editKofi(a, { town: 'Tema', notes: 'Pays on Fridays' });
    },
    async 'for being made after the clock was set back, behind an edit of something else'() {
      await editKofi(a, { town: 'Ho' });
      await sync(a, a);
      await shop.time.finish(a.page.downloadAndBootstrapStore(a.storeId, { force: true }));
      a.setClockBack(MINUTE_MS);
      await editKofi(a, { notes: 'Pays on Fridays' });
      // The notes are on their way when the town is typed. The town alone clashes with the stamp
      // of "Ho", and it must not depend on the edit before it to be put in order.
      await untilNext('push', a);
      await editKofi(a, { town: 'Tema' });
    },
    async 'by an older one because the clock, which ran ahead, was put right just before'() {
      a.setClockBack(-8 * MINUTE_MS);
      await sync(a, a);
      for (const till of [a, b]) till.setOnline(false);
      // The lead that A had while it last synced is no longer there. If 8 minutes were still taken
      // off, its edit at minute 1 would count as minute -7 and lose to the one B made at minute 0.
      a.setClockBack(8 * MINUTE_MS);
      await editKofi(b, { notes: 'Rings first' });
      await shop.time.pass(MINUTE_MS);
      await editKofi(a, { town: 'Tema', notes: 'Pays on Fridays' });
      for (const till of [b, a]) {
        till.setOnline(true);
        await sync(till);
      }
    },
    async 'by a removal that the cloud refuses'() {
      a.setOnline(false);
      await editKofi(a, { town: 'Tema', notes: 'Pays on Fridays' });
      await shop.time.finish(a.page.deleteCustomer(KOFI.id));
      // The debt reaches the cloud before the removal does and gives it a reason to refuse. The
      // edit made ahead of the removal has to survive that. It is a direct call, so the books are
      // told by hand.
      await shop.time.finish(b.page.recordCreditTransaction(KOFI.id, b.storeId, 9000, 'debit'));
      shop.books.moveAccount(b.storeId, KOFI.phone, 9000);
      await sync(b);
    },
    async 'by an edit of an older row that a lagging feed has brought'() {
      await editKofi(b, { notes: 'Rings first' });
      await sync(b, b);
      shop.cloud.cloud.settings.page_size = 1;
      await editKofi(a, { town: 'Tema' });
      // Each page brings one change, so after two pulls A is still behind the cloud when it loses
      // its line, and its next edit starts from an older row.
      await untilNext('pull', a);
      await untilNext('pull', a);
      a.setOnline(false);
      await editKofi(a, { notes: 'Pays on Fridays' });
    },
  };

  test.each(Object.entries(stories))('%s', async (_, story) => {
    await story();
    await expectAllToAgree();
    expect(inCloud().get('customers', KOFI.id)).toMatchObject({ town: 'Tema', notes: 'Pays on Fridays' });
  });
});

test("a new customer whose create is refused, but not its edit, keeps its terms and a colleague's later edit", async () => {
  const { storeId, page } = a;
  a.setOnline(false);
  const shopkeeper = { store_id: storeId, name: 'Efua Stores', phone: '0209990001', party_type: 'business' } as const;
  const { id } = await shop.time.finish(page.createCustomer({ ...shopkeeper, credit_limit_cents: 5000 }));
  await shop.time.finish(page.updateCustomer(id, { notes: 'Rings first' }));
  // The create has no notes and is refused; the edit with notes goes through. The cloud hears of
  // the customer first through an edit, and the limit of 5000 was typed in the create alone.
  a.line.refuseForReview(({ notes }) => !notes);
  a.setOnline(true);
  await sync(a, a);
  await shop.time.finish(page.updateCustomer(id, { town: 'Ho' }));
  await sync(a, a, b);
  await shop.time.finish(b.page.updateCustomer(id, { town: 'Tema' }));
  await sync(b);
  // For a while the cloud knows an old edit by its time.
  await shop.time.pass(16 * MINUTE_MS);

  await expectAllToAgree();
  const customer = inCloud().get('customers', id);
  expect(customer).toMatchObject({ town: 'Tema' });
  expect(inCloud().get('customer_profiles', customer?.profile_id)).toMatchObject({ credit_limit_cents: 5000 });
});

test('after a power cut a till without a network finds its file older, and shows all the same what was done since', async () => {
  for (const deed of ['cash sale', 'sale on account']) await perform(a, deed);
  await editKofi(a, { town: 'Ho' });
  await sync(a, b);
  a.setOnline(false);
  await editKofi(a, { notes: 'Rings first' });
  await perform(a, 'new product');
  // The file is copied here, with the new product still on sale and the first note in it. Whatever
  // follows is missing from the copy, and as the till is offline, the cloud does not have it
  // either.
  a.copyFile();
  await editKofi(a, { notes: 'Pays on Fridays', town: 'Tema' });
  for (const deed of ['cash sale', 'void', 'stock', 'part payment', 'new customer', 'withdraw product'])
    await perform(a, deed);
  // The backup of the first cycles keeps the next one waiting.
  await shop.time.pass(30 * SECOND_MS);
  await shop.putCopyBack(a);
  await shop.time.pass(MINUTE_MS);
  // In the older file the product made before the copy is still on sale. An empty list shows that
  // its withdrawal has been brought back, and that happens before the till syncs again.
  const withdrawn = "SELECT id FROM products WHERE sku LIKE 'NEW-%' AND deleted_at IS NULL";
  expect(await shop.time.finish(a.page.db.all(withdrawn))).toEqual([]);
  await sync(a);
  await expectAllToAgree();
  expect(inCloud().get('customers', KOFI.id)).toMatchObject({ town: 'Tema', notes: 'Pays on Fridays' });
});

test('after a power cut a till finds the last edit of a product that has not gone up, and keeps what is typed at once', async () => {
  const [id = ''] = PRODUCTS;
  const [tierId, uomId] = [newId(dice), demoUnitId('Bag')];
  const setVolumePrice = (unitPriceCents: number) =>
    a.page.saveProductPriceTiers(id, [
      { id: tierId, uomId, minQuantity: 5, maxQuantity: null, unitPriceCents, channel: 'both' },
    ]);
  a.setOnline(false);
  await shop.time.finish(setVolumePrice(3100));
  a.copyFile();
  // The copy holds 3100 as an unsent price. The till has to come back with 3000 and must not send
  // the older price after it.
  await shop.time.finish(setVolumePrice(3000));
  await editKofi(a, { notes: 'Rings first' });
  await shop.time.pass(30 * SECOND_MS);
  await shop.putCopyBack(a);
  // `putCopyBack` does not wait for the new page to finish opening, so this is typed while the
  // till may still be bringing back what the copy lacks. "Rings first" is among that and must not
  // replace it.
  await editKofi(a, { notes: 'Pays on Fridays' });
  await shop.everybodyDone();
  await sync(a);
  expect(await shop.time.finish(a.page.getProductPriceTiers(id))).toMatchObject([{ unitPriceCents: 3000 }]);
  await expectAllToAgree();
  expect(inCloud().get('product_price_tiers', tierId)).toMatchObject({ unit_price_cents: 3000 });
  expect(inCloud().get('customers', KOFI.id)).toMatchObject({ notes: 'Pays on Fridays' });
});

test('after a power cut a customer is edited before the lost edit is back, and once more after that', async () => {
  a.setOnline(false);
  a.copyFile();
  // The edit that gets lost is made on a clock twelve minutes slow, so its stamp does not fit in
  // with what is typed around it.
  await shop.reload(a, () => a.setClockBackUnseen(12 * MINUTE_MS));
  await editKofi(a, { notes: 'Rings first' });
  await shop.time.pass(30 * SECOND_MS);
  await shop.putCopyBack(a);
  await editKofi(a, { notes: 'Pays on Fridays' });
  await shop.time.pass(30 * SECOND_MS);
  // A different field, typed when the lost edit has had time to return. It must not take the older
  // note up with it.
  await editKofi(a, { address: 'Stall 4' });
  await sync(a);
  await expectAllToAgree();
  expect(inCloud().get('customers', KOFI.id)).toMatchObject({ notes: 'Pays on Fridays', address: 'Stall 4' });
});

test('a healer on a slow line keeps no sale waiting, and heals even if the shop never rests', async () => {
  const balanceAt = ({ page }: Till) =>
    shop.time.finish(page.db.first('SELECT credit_balance_cents FROM customers WHERE id = ?', [KOFI.id]));
  a.page.wireHealers();
  a.isDamaged = true;
  // Written straight into the file of the till, past its queue, so no upload can explain the wrong
  // balance and only a healer can put it right.
  await shop.time.finish(a.page.db.run('UPDATE customers SET credit_balance_cents = 77 WHERE id = ?', [KOFI.id]));
  a.line.snapshotsTakeMs = 40 * SECOND_MS;
  void a.page.triggerForegroundSync();
  await shop.time.pass(5 * SECOND_MS);
  await perform(a, 'cash sale');
  await shop.time.pass(2 * SECOND_MS);
  // Seven seconds after the sync began, while the snapshot needs forty, the sale must be in the
  // cloud already. It cannot have waited for the healer.
  expect(inCloud().get('transactions', [...shop.books.sales.keys()][0])).toBeDefined();

  // A sale every twenty seconds is twice as often as a snapshot can arrive, so the shop changes
  // something during each one. A healer that waits for a quiet moment would never finish.
  for (let sale = 0; sale < 20; sale++) {
    await shop.time.pass(20 * SECOND_MS);
    await perform(a, 'cash sale');
  }
  expect(await balanceAt(a)).toEqual(await balanceAt(b));
  await expectAllToAgree();
});

test('a download keeps a debt that reached the cloud ahead of its customer and its sale', async () => {
  const { storeId, page } = a;
  a.setOnline(false);
  const customer = await shop.time.finish(
    page.createCustomer({ store_id: storeId, name: 'Efua', phone: '0209990001' }),
  );
  // Names a sale that does not exist, and the customer is parked below. So the debt goes up alone,
  // and B downloads a debt without either of the two it refers to.
  await shop.time.finish(page.recordCreditTransaction(customer.id, storeId, 700, 'debit', { transactionId: 'later' }));
  shop.books.moveAccount(storeId, '+233209990001', 700);
  await parkForReview(a, customer.id);
  a.setOnline(true);
  await sync(a);
  await shop.time.finish(b.page.downloadAndBootstrapStore(storeId, { force: true }));
  await expectAllToAgree();
});

const [soldByVolume = ''] = PRODUCTS;
const price = {
  uomId: demoUnitId('Piece'),
  minQuantity: 5,
  maxQuantity: null,
  unitPriceCents: 700,
  channel: 'both',
} as const;
/**
 * Drawn while the tests are being collected, when `openShop` has not yet set the shared dice,
 * hence dice of its own.
 */
const newPriceId = newId(createDice(2));

test.each<[string, (till: Till) => Promise<unknown>, (till: Till) => Promise<unknown>]>([
  [
    'customer',
    ({ page, storeId }) => page.createCustomer({ store_id: storeId, name: 'Efua', phone: '0209990001' }),
    async ({ page }) => {
      // Looked up in B's own file, which has the customer because both tills synced before.
      const efua = await page.db.first<{ id: string }>("SELECT id FROM customers WHERE name = 'Efua'");
      await page.deleteCustomer(efua?.id ?? '');
    },
  ],
  [
    'volume price',
    ({ page }) => page.saveProductPriceTiers(soldByVolume, [{ ...price, id: newPriceId }]),
    ({ page }) => page.saveProductPriceTiers(soldByVolume, []),
  ],
])(
  'a colleague removes a new %s, while the till that made it has no answer and downloads the outlet',
  async (_, make, remove) => {
    // The cloud has saved the record, but A still takes it for unsent. When the download comes
    // without it, A must not conclude that it has to send it again.
    a.line.expect('lost answer', { times: 3, onlyPushes: true });
    await shop.time.finish(make(a));
    await sync(a, b);
    await shop.time.finish(remove(b));
    await sync(b);
    await shop.time.finish(a.page.downloadAndBootstrapStore(a.storeId, { force: true }));
    await expectAllToAgree();
  },
);

test('a new volume price that was removed again stays away after a download, though no upload has been answered', async () => {
  a.line.expect('lost answer', { times: 6, onlyPushes: true });
  await shop.time.finish(a.page.saveProductPriceTiers(soldByVolume, [{ ...price, id: newPriceId }]));
  await sync(a);
  await shop.time.finish(a.page.saveProductPriceTiers(soldByVolume, []));
  // The price was saved in the cloud by the first upload, whose answer never came. Clearing the
  // data takes the till's own copy away, so the download is the moment at which the removed price
  // could return.
  await shop.time.finish(clearOfflineData(a));
  await shop.time.finish(a.page.downloadAndBootstrapStore(a.storeId, { force: true }));
  expect(await shop.time.finish(a.page.getProductPriceTiers(soldByVolume))).toEqual([]);
  await expectAllToAgree();
});

test('a debt counts once when a download shows that its customer was merged, before the till is told', async () => {
  const { storeId, page } = a;
  const efua = { store_id: storeId, name: 'Efua', phone: '0209990001' };
  a.setOnline(false);
  const { id } = await shop.time.finish(page.createCustomer(efua));
  await shop.time.finish(page.recordCreditTransaction(id, storeId, 700, 'debit'));
  shop.books.moveAccount(storeId, '+233209990001', 700);
  // The same phone under a second id, and it gets to the cloud first. A's debt of 700 hangs on the
  // id that will be merged away.
  await shop.time.finish(b.page.createCustomer(efua));
  await sync(b);
  a.line.expect('lost answer', { onlyPushes: true });
  // The customer is held up, being the payload with a phone. The debt goes through without an
  // answer, so the till has it as unsent while the cloud counts it: 700 must not become 1400.
  a.line.refuseForReview(({ phone }) => Boolean(phone));
  // So that the news comes by a download, and not by the feed.
  shop.cloud.cloud.log.expireAllCursors(shop.time.now);
  a.setOnline(true);
  await sync(a, a, a);
  await expectAllToAgree();
});

test.each([
  ['a repair', (till: Till) => till.page.fixDeviceAndWait()],
  ['clearing offline data', clearOfflineData],
])('%s is killed a little later each time, with sales that wait in Review', async (_, wipe) => {
  const park = `UPDATE sync_queue SET sync_status = 'failed', retry_policy_reason = 'needs_review' WHERE synced_at IS NULL`;
  // The kill comes after 0, 15, 31.5, 49.65 ms and so on, finely at the start and more coarsely
  // later. The rounds end when the wipe gets done before the kill, so all of its stages are met
  // without its length being known.
  for (let afterMs = 0, isDone = false; !isDone; afterMs += 15 + afterMs / 10) {
    a.setOnline(false);
    for (const deed of ['cash sale', 'sale on account']) await perform(a, deed);
    await shop.time.finish(a.page.db.run(park));
    a.setOnline(true);
    void wipe(a).then(() => {
      isDone = true;
    });
    await shop.time.pass(afterMs);
    await shop.reload(a);
    await shop.everybodyDone();
    await openOutletAgain(shop, a);
    // What waited in Review is settled in each round, so the next one begins with an outlet that
    // is open and has only its own sales to park.
    await shop.time.finish(decideReviews(a));
    await sync(a, a);
  }
  await expectAllToAgree();
});

test('a visit is discarded that the cloud had taken without an answer, and lost again with its backup', async () => {
  shop.backup.make();
  a.line.expect('lost answer', { times: 9, onlyPushes: true });
  await perform(a, 'begin visit');
  await sync(a, b);
  a.setOnline(false);
  await perform(a, 'discard visit');
  // The cloud is back before the visit, which B has already received and A has discarded. The
  // result is checked because the story needs the backup to have really gone in.
  expect(shop.backup.putBack()).toBe(true);
  await expectAllToAgree();
});

test('the cloud is set back, and the only till that has sent a new customer is killed while it clears its data', async () => {
  for (let afterMs = 0, isDone = false; !isDone; afterMs += 15 + afterMs / 10) {
    shop.backup.make();
    const phone = `0209990${String(afterMs).slice(0, 3).padStart(3, '0')}`;
    const { id } = await shop.time.finish(b.page.createCustomer({ store_id: b.storeId, name: 'Efua', phone }));
    await shop.time.pass(MINUTE_MS);
    await shop.time.finish(a.page.updateCustomer(id, { address: 'Ring twice' }));
    await sync(a);
    // The backup is older than the customer and A's edit of it, so the cloud has lost both. B is
    // the one that had sent the create, and it is about to be killed while clearing its data.
    expect(shop.backup.putBack()).toBe(true);
    void clearOfflineData(b).then(() => {
      isDone = true;
    });
    await shop.time.pass(afterMs);
    await shop.reload(b);
    await shop.everybodyDone();
    await openOutletAgain(shop, b);
    // Also while the next download has to wait, since one was made just now.
    await shop.time.pass(2 * MINUTE_MS);
    expect(inCloud().get('customers', id)).toMatchObject({ address: 'Ring twice' });
  }
  await expectAllToAgree();
});

test.each([0, 6])(
  'the cloud is set back, and of two edits made since the later one stands, though the clock of a till was %i minutes wrong',
  async (minutesBack) => {
    shop.backup.make();
    a.setClockBack(-10 * MINUTE_MS);
    await editKofi(a, { notes: 'Pays on Fridays' });
    await sync(a, a, b);
    a.setClockBack(10 * MINUTE_MS);
    for (const till of [a, b]) till.setOnline(false);
    expect(shop.backup.putBack()).toBe(true);
    await editKofi(a, { town: 'Ho' });
    // One second decides which town is the later one. B then goes up first, so the order of
    // arrival points to the wrong one, and in one case the clock of A is moved again before it
    // sends.
    await shop.time.pass(SECOND_MS);
    await editKofi(b, { town: 'Tema' });
    a.setClockBack(minutesBack * MINUTE_MS);
    for (const till of [b, a]) {
      till.setOnline(true);
      await sync(till);
    }
    await expectAllToAgree();
    expect(inCloud().get('customers', KOFI.id)).toMatchObject({ town: 'Tema', notes: 'Pays on Fridays' });
  },
);

test('whoever signed in after the backup is asked for the passcode, also where the page is loaded anew before that', async () => {
  shop.backup.make();
  const { phone, passcode } = DEMO_PEOPLE.abena;
  // This sign-in is newer than the backup, so the cloud no longer knows it once it is set back.
  await shop.time.finish(a.page.login(phone, passcode, a.storeId));
  expect(shop.backup.putBack()).toBe(true);
  await sync(a);
  await shop.reload(a);
  await shop.everybodyDone();
  await perform(b, 'cash sale');
  await expectAllToAgree();
});

test('whoever signed in after the backup and has lost their outlet is asked for the passcode once more', async () => {
  shop.backup.make();
  const { phone, passcode } = DEMO_PEOPLE.abena;
  await shop.time.finish(a.page.login(phone, passcode, a.storeId));
  a.setOnline(false);
  await perform(a, 'cash sale');
  // The sale was made offline and nothing has been sent, so clearing the data must not lose it,
  // even though the sign-in is about to become worthless too.
  await shop.time.finish(clearOfflineData(a));
  expect(shop.backup.putBack()).toBe(true);
  await openOutletAgain(shop, a);
  await expectAllToAgree();
});

test.each([
  ['packs it too', 'move order'],
  ['voids it', 'void order'],
])('one till packs an order while another, which has not heard, %s', async (_, deed) => {
  // The same clash twice, with the tills going up in either order.
  for (const tills of [
    [a, b],
    [b, a],
  ]) {
    await perform(a, 'book order');
    await sync(a, b);
    for (const till of tills) till.page.setNetworkOnline(false);
    await perform(a, 'move order');
    await perform(b, deed);
    for (const till of tills) {
      till.page.setNetworkOnline(true);
      await sync(till);
    }
  }
  await expectAllToAgree();
});

test.each([
  ['packed', 'book order', 'move order'],
  ['voided', 'cash sale', 'void'],
])(
  'what two tills have %s moved when the first did so, which a count has seen, though the other is heard first',
  async (_, made, deed) => {
    await perform(a, made);
    await sync(a, b);
    for (const till of [a, b]) till.setOnline(false);
    await perform(b, deed);
    // The count falls between the two deeds and has seen the goods that B moved. Say 2 pieces came
    // back and 12 were counted: if the cloud kept the later time of A, which it hears first, the 2
    // would be added again and make 14.
    await countShelves();
    await perform(a, deed);
    a.setOnline(true);
    await sync(a);
    // A download shows it what the other has done before anybody hears from it.
    b.line.expect('lost request', { times: 3, onlyPushes: true });
    b.setOnline(true);
    await shop.time.finish(b.page.downloadAndBootstrapStore(b.storeId, { force: true }));
    await expectAllToAgree();
  },
);

test('a void waits in Review, and its goods were back before the count that has seen them', async () => {
  await perform(a, 'cash sale');
  await sync(a, b);
  a.setOnline(false);
  await perform(a, 'void');
  await countShelves();
  // Lets the count through and holds up the rest, so the cloud learns of the counted shelf before
  // it learns why there was more on it.
  a.line.refuseForReview(({ reference_type }) => reference_type !== 'count');
  a.setOnline(true);
  await sync(a);
  await expectAllToAgree();
});

test.each([
  ['takes them back too', 'return'],
  ['voids the sale', 'void beside returns'],
])('one till takes goods back while another, which has not heard, %s', async (_, deed) => {
  for (let round = 0; round < 10; round++) {
    // B goes up first in even rounds, A in odd ones.
    const tills = round % 2 ? [a, b] : [b, a];
    await perform(a, 'sale to come back');
    await sync(a, b);
    for (const till of tills) till.page.setNetworkOnline(false);
    for (const _ of [1, 2]) await perform(a, 'return');
    for (const _ of [1, 2]) await perform(b, deed);
    for (const till of tills) {
      till.page.setNetworkOnline(true);
      await sync(till, till);
    }
  }
  // At least one return must have been turned down by the cloud. Without that the tills never took
  // back more than was sold, and the rounds have tested nothing.
  const refused = await shop.time.finish(a.page.db.all(`SELECT 1 FROM transactions WHERE notes LIKE '%[rejected:%'`));
  expect(refused.length).toBeGreaterThan(0);
  await expectAllToAgree();
});

test('goods are taken back of a voided sale, and the till hears of it only after a day, while it may change nothing', async () => {
  await perform(a, 'sale to come back');
  await sync(a, b);
  b.setOnline(false);
  await perform(b, 'return');
  await perform(a, 'void beside returns');
  await sync(a);
  // The till then needs a download, which waits until the return has been dealt with.
  shop.cloud.cloud.log.expireAllCursors(shop.time.now);
  // Longer than a day, and the tills are loaded anew afterwards. `closeFor` does not wait for
  // that, so `everybodyDone` has to.
  await shop.closeFor(30 * HOUR_MS);
  await shop.everybodyDone();
  await expectAllToAgree();
});

test('a cheque bounces at one till, and another, which has not heard, clears it: its sale stays unpaid', async () => {
  await perform(a, 'cheque sale');
  await sync(a, b);
  const [[saleId, cheque] = ['']] = shop.books.cheques;
  const sql = `SELECT id FROM credit_transactions WHERE transaction_id = ? AND type = 'cheque'`;
  const { id = '' } = (await shop.time.finish(b.page.db.first<{ id: string }>(sql, [saleId]))) ?? {};
  for (const till of [a, b]) till.page.setNetworkOnline(false);
  for (const [till, status] of [
    [a, 'deposited'],
    [a, 'bounced'],
    [b, 'deposited'],
    [b, 'cleared'],
  ] as const) {
    await shop.time.finish(till.page.updateChequeStatus(id, status));
    // The status is changed on the page directly, so the books are told here. They collect what
    // either till has said, and "deposited" from both counts once.
    cheque?.statuses.add(status);
  }
  // A goes first, so the cloud has the bounce before B tells it that the cheque was cleared.
  for (const till of [a, b]) {
    till.page.setNetworkOnline(true);
    await sync(till);
  }
  await expectAllToAgree();
});

test('a product is withdrawn while the news from before is still on its way to the till that made it', async () => {
  // The old shop has to be closed before the new one opens. Closing resets the global clock and
  // random source, and done afterwards it would take them from the new shop.
  await shop.close();
  await openShop('tafo');
  b.page.initializeRealtimeSyncHandlers();
  const pick = <T>(from: readonly T[]) => from.at(-1) as T;
  await shop.time.finish(shop.begin(b, 'new product', { ...dice, pick }));
  const syncing = b.page.triggerForegroundSync();
  await untilNext('push', b);
  // Set after the push has arrived, so that it strikes the pull. Its answer was drawn up with the
  // product still on sale and reaches B after the withdrawal.
  b.line.expect('late answer');
  await untilNext('pull', b);
  await sync(a);
  await perform(a, 'withdraw product');
  await sync(a);
  const [gone] = inCloud().all<{ id: string }>('SELECT id FROM products WHERE deleted_at NOTNULL');
  // The news of the withdrawal is given to B by hand, ahead of the late answer. When that answer
  // comes, it must not bring the product back.
  b.page.socketService.emit('product:delete', { ...gone, retired: true });
  await shop.time.finish(syncing);
  await expectAllToAgree();
});

test('a till whose clock is ahead downloads its outlet while the first goods of a new product wait in Review', async () => {
  b.setClockBack(-3 * MINUTE_MS);
  b.line.refuseForReview(({ adjustment_id }) => Boolean(adjustment_id));
  const pick = <T>(from: readonly T[]) => from.at(-1) as T;
  await shop.time.finish(shop.begin(b, 'new product', { ...dice, pick }));
  await sync(b, a);
  // `skipPreSync` leaves out the upload that would come first, so the outlet is downloaded while
  // the goods are still in Review, with stamps three minutes ahead.
  await shop.time.finish(b.page.downloadAndBootstrapStore(b.storeId, { force: true, skipPreSync: true }));
  await perform(a, 'goods of new products');
  await sync(a, b);
  await expectAllToAgree();
});

test.each([false, true])(
  'a product is hidden, its till has its clock set back, and it is shown again (hidden by a colleague after that: %s)',
  async (isHiddenAgain) => {
    await perform(b, 'new product');
    await perform(b, 'hide or show product');
    await sync(b, a);
    b.setClockBack(20 * MINUTE_MS);
    await shop.time.pass(MINUTE_MS);
    b.setOnline(false);
    // Hidden at 12:00 and shown at 12:01, but stamped 11:41. The later act carries the earlier
    // time and has to win all the same.
    await perform(b, 'hide or show product');
    // The words only name the two passes. A has not heard from B and still has the product hidden,
    // so its first turn shows it and its second hides it again.
    for (const _ of isHiddenAgain ? ['shown', 'hidden'] : []) {
      await shop.time.pass(MINUTE_MS);
      await perform(a, 'hide or show product');
    }
    await sync(a);
    b.setOnline(true);
    await expectAllToAgree();
  },
);

test('the day is not closed while a movement rests after a fault of the cloud, beside an edit in Review', async () => {
  a.line.expect('500', { times: 6, onlyPushes: true });
  await perform(a, 'stock');
  // As many rounds as there are faults, so the movement has failed again and again before the edit
  // joins it in the queue.
  await sync(a, a, a, a, a, a);
  a.line.refuseForReview(() => true);
  await editKofi(a, { town: 'Tema' });
  await sync(a);
  await expectAllToAgree();
});

test('a debt waits in Review for so long that the cloud books it itself, and then its sale is voided', async () => {
  a.line.refuseForReview(({ type }) => type === 'debit');
  await perform(a, 'part payment');
  await sync(a);
  // Long enough for the cloud to book the missing debt itself. The till's own debt is still in
  // Review, so the void has to undo one debt that exists in two versions.
  await shop.time.pass(HOUR_MS);
  await editKofi(a, { town: 'Tema' });
  await sync(a, a);
  await perform(a, 'void');
  await sync(a);
  await expectAllToAgree();
});

test('two tills void a sale whose debts wait in Review, and its store credit comes back once', async () => {
  for (const { id, phone } of [KOFI, AKUA]) {
    // A payment without a debt leaves 400 in favour of each customer, which the sales below can
    // draw on. The books hear of it by hand.
    await shop.time.finish(a.page.recordCreditTransaction(id, a.storeId, -400, 'payment'));
    shop.books.moveAccount(a.storeId, phone, -400);
  }
  await sync(a, b);
  for (let round = 0; round < 6; round++) {
    b.line.refuseForReview(({ type }) => type === 'debit');
    await perform(b, 'part payment');
    await sync(b, a);
    for (const till of [a, b]) till.page.setNetworkOnline(false);
    // A map keeps the order of insertion, so the last key is the sale that was just made.
    const [saleId = ''] = shop.books.sales.keys().toArray().slice(-1);
    for (const till of [a, b]) await shop.time.finish(till.page.voidSaleWithAccount(saleId));
    // Both tills have voided it by direct calls, and in the books it is still one void: the store
    // credit comes back once.
    Object.assign(shop.books.sales.get(saleId) ?? {}, { isVoid: true });
    for (const till of [a, b]) {
      till.page.setNetworkOnline(true);
      await sync(till);
    }
  }
  await expectAllToAgree();
});
