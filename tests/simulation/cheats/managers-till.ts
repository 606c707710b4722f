// An honest manager at his own till, which runs the services of the pages. Whatever others have left there, he does what its
// screen offers, and moves the cash that it names.
import { closeConnection } from '#db/opening.ts';
import { createDice } from '#lib/dice.ts';
import { DAY_MS } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { listStoreCheques } from '#services/customers/cheques/queue.ts';
import { getOutstandingSalePaymentCents } from '#services/sales/allocations/open-orders.ts';
import { previewVoid } from '#services/sales/cancellation/void-with-account.ts';
import { evaluateOrderCancelEligibility } from '#services/sales/fulfillment/orders/cancel-eligibility.ts';
import { OwesAnotherSum, settleAskedPayment } from '#services/sales/fulfillment/settlement.ts';
import { OtherMoneyBack } from '#services/sales/money-back/other-money-back.ts';
import { endPaidTwice, listPaidTwice } from '#services/sales/money-back/paid-twice.ts';
import { decideWaitingRefund, listWaitingRefunds } from '#services/sales/money-back/waiting-refunds.ts';
import { moneyBackInWords } from '#services/sales/money-back/words.ts';
import { salesService } from '#services/sales/records/sales-service.ts';
import { quoteReturn } from '#services/sales/returns/quote.ts';
import { loadSaleToReturn, quoteBasisOf } from '#services/sales/returns/returned-so-far.ts';
import { fetchOlderSales } from '#services/sync/pull/older-sales.ts';
import { nodeDriver } from '#tests/node-driver.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, DEMO_PEOPLE } from '../../../cloud/demo/business.ts';
import { floorId } from '../../../cloud/stock/locations.ts';
import { RICE } from '../../../cloud/testing/operations.ts';
import * as page from '../page.ts';
import { clock, cloudFetch, db, type Errand } from './shop.ts';

/**
 * Runs the services of the pages in this process as one more till, with a database file and
 * storage of its own, talking to the simulated cloud through `cloudFetch`. `openManagersTill` has
 * to come first: it signs in, fills the till and keeps a copy of that state, which `beginAnew`
 * puts back. `runErrand` then draws a deed and a sale by dice and answers what was done and the
 * cash that came into the drawer, negative where cash was handed out. A deed reads what the screen
 * shows, calls `ask`, and only then acts, so that news can arrive in between.
 */
const { id: userId, name, phone, passcode } = DEMO_PEOPLE.kwabena;
const storeId = DEMO_OUTLETS.adum.id;
const file = nodeDriver();

/** As it was when the others began. */
let morning: {
  /**
   * Null where there was no file to copy. `beginAnew` then leaves the database file as it is.
   */
  file: Uint8Array | null;
  stored: (readonly [string, string])[];
  /**
   * Sales that the till knew at the start. `runErrand` passes over them and deals only with later
   * ones.
   */
  sales: string[];
  /**
   * Kept with the stored session, so that after `beginAnew` the age of the sign-in fits the
   * session that is back in storage.
   */
  signedInAt: number;
};

/**
 * The order is fixed, with the id deciding between equal times, so that the same seed picks the
 * same sale.
 */
const SALES = 'SELECT id FROM transactions WHERE total_cents > 0 ORDER BY created_at, id';

/**
 * Asks the till's own database through `page.db`. The `db` from shop.ts is another one and may
 * know of sales that haven't come down yet.
 */
const salesHere = async (): Promise<string[]> => (await page.db.all<{ id: string }>(SALES)).map(({ id }) => id);

let signedInAt = 0;

/** Once a day. */
async function signIn(): Promise<void> {
  // After 11 hours the old sign-in still serves, after 13 he signs in again.
  if (clock() - signedInAt < DAY_MS / 2) return;
  await page.login(phone, passcode, storeId);
  // Set only once the login has worked, so a failed one is tried again next time.
  signedInAt = clock();
}

export async function openManagersTill(): Promise<void> {
  // Silences the console for the whole process, and nothing here turns it on again. Output added
  // while debugging won't appear after this.
  for (const way of ['debug', 'log', 'info', 'warn', 'error'] as const) console[way] = () => {};
  // Must come before the first sign-in, as the services take their clock, randomness, database and
  // network from here. The dice have a fixed seed, so their bytes are the same on each run.
  page.wire({
    now: clock,
    randomBytes: createDice(2).bytes,
    database: file,
    fetch: (url, init) => cloudFetch(new Request(url, init)),
  });
  await signIn();
  await page.downloadAndBootstrapStore(storeId);
  await page.triggerForegroundSync();
  const stored = keyValueStorage.keys().map((key) => [key, keyValueStorage.getItem(key) ?? ''] as const);
  // Taken last, when the store has been downloaded and synced, so that each new beginning starts
  // from a full till.
  morning = { file: file.copyFile(), stored, sales: await salesHere(), signedInAt };
}

export async function beginAnew(): Promise<void> {
  if (morning.file) file.putBack(morning.file);
  await closeConnection();
  // Without this, keys written since the morning would outlive the return to it.
  keyValueStorage.clear();
  for (const [key, value] of morning.stored) keyValueStorage.setItem(key, value);
  signedInAt = morning.signedInAt;
}

export async function sync(): Promise<void> {
  page.setNetworkOnline(true);
  await signIn();
  await page.triggerForegroundSync();
  // They follow by themselves, and would come into another morning.
  await fetchOlderSales();
  // Between two syncs the till counts as offline.
  page.setNetworkOnline(false);
}

/**
 * Takes the sum from the words that he would read, not from the figures behind them. `Hand back
 * ₵1,250.50 in cash` gives -125050, as the money leaves the drawer, and rounding removes what the
 * floating point adds. Words without that phrase count as no cash, so a change to the wording must
 * be made in this pattern too.
 */
const handedBack = (refunded: Parameters<typeof moneyBackInWords>[0]): number => {
  const [, sum = '0'] = /Hand back ₵([\d.,]+) in cash/.exec(moneyBackInWords(refunded, 'GHS')) ?? [];
  return Math.round(-100 * Number(sum.replaceAll(',', '')));
};

/** Something may have changed since he began. Then he reads the question again. */
async function asShown<Shown, Done>(shown: Shown, work: (shown: Shown) => Promise<Done>): Promise<Done> {
  try {
    // The await matters: without it a rejected promise would leave the function past the catch.
    return await work(shown);
  } catch (error) {
    if (!(error instanceof OtherMoneyBack)) throw error;
    // The error brings the new quote, which has to have the same shape as the old one. He goes on
    // until a quote is accepted, and other errors pass through.
    return asShown(error.quote as Shown, work);
  }
}

/**
 * Answers the cash that has come into the drawer, or null where the screen offers no such thing. `ask` stands where he has read
 * it, and answers whether his till has a network.
 */
type Deed = (saleId: string, ask: () => Promise<boolean>) => Promise<number | null>;

/**
 * The sale, the items and the quote are all read before `ask`. If a colleague changes the sale in
 * that moment, the quote is stale and `asShown` repeats the return with the new one, but with the
 * same items.
 */
const takeBack =
  (refundMethod: string, share: number): Deed =>
  async (saleId, ask) => {
    const chosen = await loadSaleToReturn(storeId, saleId);
    if (!chosen || chosen.refusal) return null;
    // Rounds up, so half of 5 is 3 and half of 1 is still 1. Lines with nothing left to return
    // drop out.
    const items = chosen.sale.items
      .map(({ id, returnableQuantity }) => ({
        itemId: id,
        returnQuantity: Math.ceil(returnableQuantity * share),
        condition: 'sellable' as const,
      }))
      .filter(({ returnQuantity }) => returnQuantity > 0);
    const basis = quoteBasisOf(chosen.sale, chosen.money);
    const quote = quoteReturn({ ...basis, requestedItems: items, requestedRefundMethod: refundMethod });
    if (!quote.ok) return null;
    await ask();
    const back = { storeId, saleId, cashierId: userId, items, refundMethod, reason: 'Other' };
    return handedBack(await asShown(quote, (shown) => page.returnItems({ ...back, shown })));
  };

/**
 * Takes the first refund that waits in the store, whichever sale was drawn. Store credit is
 * offered only where the customer has an account.
 */
const decide =
  (way: 'cash' | 'store_credit'): Deed =>
  async (_, ask) => {
    const [waiting] = await listWaitingRefunds(storeId);
    if (!waiting || (way === 'store_credit' && !waiting.hasAccount)) return null;
    await ask();
    return asShown(waiting, async (shown) => {
      await decideWaitingRefund(storeId, shown.id, way, shown);
      // What was kept stays in the drawer: a refund of 5000 with 1000 kept gives 1000 - 5000 =
      // -4000. Store credit moves no cash. The sums are those of the last quote, the one that was
      // accepted.
      return way === 'cash' ? shown.keptCents - shown.cents : 0;
    });
  };

/**
 * Looks for a pending cheque of the drawn sale and gives it each status in turn, so the order of
 * the arguments counts. The answer is 0, as a cheque puts no cash in the drawer.
 */
const followCheque =
  (...steps: ('deposited' | 'cleared' | 'bounced')[]): Deed =>
  async (saleId, ask) => {
    const cheques = await listStoreCheques(storeId);
    const cheque = cheques.find(({ transactionId, status }) => transactionId === saleId && status === 'pending');
    if (!cheque) return null;
    await ask();
    for (const step of steps) await page.updateChequeStatus(cheque.id, step);
    return 0;
  };

const pack =
  (share: number): Deed =>
  async (saleId, ask) => {
    const sale = await page.loadReturnableSale(storeId, saleId);
    // A sale that isn't found stops here too, since its status is then undefined.
    if (sale?.fulfillmentStatus !== 'placed') return null;
    // Where all of it is gone, he first asks whether a colleague has packed it.
    if (!(await ask()) && share === 0) return null;
    // Rounds down, unlike a return: half of 5 is 2, and half of 1 is 0.
    const lines = sale.items.map(({ id, selectedQuantity }) => ({
      itemId: id,
      fulfilledSelectedQuantity: Math.floor(selectedQuantity * share),
    }));
    const step = { saleId, storeId, actorId: userId };
    // Goes before the change of stage, because its quote tells whether anything is left to ship.
    // With a share of 0 nothing is, and the sale is not marked as packed.
    const { quote } = await page.commitShortPick({ ...step, lines, isMarketplace: false, online: false });
    if (quote.anythingShips) await page.writeSaleTransition({ ...step, stage: 'packed', push: { kind: 'outbox' } });
    return quote.refund ? handedBack(quote.refund) : 0;
  };

/**
 * The dice choose by position, so adding or moving a deed changes what a given seed does. Null
 * means that the deed wasn't on offer and another is tried, while 0 means that it was done without
 * cash.
 */
const DEEDS: Record<string, Deed> = {
  'looks at it': async () => 0,
  async 'voids it'(saleId, ask) {
    const shown = await previewVoid(saleId);
    if (!shown) return null;
    await ask();
    return handedBack(await asShown(shown, (money) => page.voidSaleWithAccount(saleId, money)));
  },
  'takes half back': takeBack('original', 0.5),
  'takes all back': takeBack('original', 1),
  'takes half back for store credit': takeBack('store_credit', 0.5),
  'exchanges half': takeBack('replacement', 0.5),
  'pays a waiting refund in cash': decide('cash'),
  'gives a waiting refund as store credit': decide('store_credit'),
  async 'gets back what was paid twice'(_, ask) {
    const open = (await listPaidTwice(storeId)).find(({ closed }) => !closed);
    if (!open) return null;
    await ask();
    await endPaidTwice(open, 'came_back');
    if (open.onAccount) return 0;
    // The customer's second payment goes back to him out of the drawer. In the other case the
    // money comes in.
    return open.byCustomer ? 0 - open.cents : open.cents;
  },
  async 'is paid for it'(saleId, ask) {
    let askedCents = await getOutstandingSalePaymentCents(saleId);
    if (askedCents === 0) return null;
    await ask();
    // If 6400 was asked and a colleague has taken 2000 meanwhile, the error says 4400 and he asks
    // for that. Once nothing is owed the loop ends, and no cash has come in.
    while (askedCents > 0) {
      try {
        const sums = { askedCents, receivedCents: askedCents };
        return (await settleAskedPayment({ saleId, storeId, recordedBy: userId, ...sums })).amountCents;
      } catch (error) {
        if (!(error instanceof OwesAnotherSum)) throw error;
        askedCents = error.owedCents;
      }
    }
    return 0;
  },
  'clears a cheque': followCheque('deposited', 'cleared'),
  'has a cheque bounce': followCheque('bounced'),
  async 'cancels it'(saleId, ask) {
    const order = await salesService.getSaleDetail(storeId, saleId);
    // Judged by what the till knows before `ask`, and with the rights of a manager.
    if (!order || !evaluateOrderCancelEligibility(order, { jobRole: 'manager' }).eligible) return null;
    await ask();
    await page.cancelUnpaidOrder({ saleId, storeId, reason: 'Changed their mind', marketplace: false, online: false });
    return 0;
  },
  'packs it': pack(1),
  'packs half': pack(0.5),
  'packs none': pack(0),
  async 'delivers it'(saleId, ask) {
    const order = await salesService.getSaleDetail(storeId, saleId);
    // Works only on an order that has already been packed, by him in an earlier errand or by a
    // colleague whose news has arrived.
    if (order?.fulfillmentStatus !== 'packed') return null;
    await ask();
    const who = { actorId: userId, isPos: true, canFulfil: true, permissionsReady: true };
    await page.markOrderDelivered({ saleId, storeId, ...who });
    return 0;
  },
  /** He finds as many as the cloud knows of. */
  async 'counts the rice'(_, ask) {
    const context = { storeId, merchantId: DEMO_BUSINESS.id, actorUserId: userId, actorName: name, can: () => true };
    const snapshot = await page.loadSnapshot(context);
    // Without a network he doesn't count at all.
    if (!(await ask())) return null;
    const placeId = floorId(storeId);
    const onShelf = 'SELECT quantity_base FROM inventory_balances WHERE location_id = ? AND product_id = ?';
    // Read after `ask`, so that what came in meanwhile is already in the number.
    const draft = { placeId, countedBy: name, counted: { [RICE]: db.number(onShelf, placeId, RICE) } };
    const { result } = await page.dispatchLiveCommand(context, snapshot, { kind: 'count', draft, postedBy: name });
    // Turns a refusal into the kind of error that `runErrand` takes as a no, after which he tries
    // something else.
    if (!result.ok) throw new UserError(result.reason);
    return 0;
  },
};

/** What he does, and the cash that comes into the drawer with it. */
export async function runErrand(
  { seed, syncs }: Errand,
  hear: () => Promise<void>,
): Promise<{ did: string; cents: number }> {
  // News that comes `first` is there before the sales are listed, so he can act on it. `meanwhile`
  // it arrives inside `ask`, after he has read the screen, and `later` it doesn't arrive during
  // the errand and `ask` answers false.
  if (syncs === 'first') await hear();
  const dice = createDice(seed);
  const ask = async () => {
    if (syncs === 'meanwhile') await hear();
    return syncs !== 'later';
  };
  const sales = (await salesHere()).filter((id) => !morning.sales.includes(id));
  const deeds = sales.length > 0 ? Object.entries(DEEDS) : [];
  while (deeds.length > 0) {
    // Each deed is taken off the list as it is drawn, so it is tried once at most and the loop
    // ends.
    const [[did, deed]] = deeds.splice(dice.between(0, deeds.length - 1), 1) as [[string, Deed]];
    try {
      // A sale is drawn anew for each deed. One that doesn't suit the deed isn't replaced by
      // another; the next deed is drawn instead.
      const cents = await deed(dice.pick(sales), ask);
      if (cents !== null) return { did, cents };
    } catch (error) {
      // He is told why it can't be done, and moves no money.
      if (!(error instanceof UserError)) throw error;
    }
  }
  // Reached when there are no new sales, and also when each deed was either not on offer or
  // refused.
  return { did: 'finds nothing to do', cents: 0 };
}
