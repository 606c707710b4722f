// What people do in the told week. The app does it at a till, and a hand writes it into the ledger.
import { newSyncUuid } from '#lib/ids.ts';
import { DAY_MS, HOUR_MS, toIso } from '#lib/time.ts';
import type { BayloftLiveCommand } from '#services/bayloft/live-types.ts';
import type { NextChequeStatus } from '#services/customers/cheques/details.ts';
import { DEMO_BUSINESS, demoCustomerId, demoId, demoProductId, demoUnitId } from '../../../cloud/demo/business.ts';
import { demoGood, packOf } from '../../../cloud/demo/goods.ts';
import { floorId } from '../../../cloud/stock/locations.ts';
import { visitTo } from '../rooms/field.ts';
import type { Shop } from '../shop.ts';
import type { Till } from '../till.ts';
import { Ledger, type Line, leftToPay, type Place, type Ticket, totalOf } from './ledger.ts';
import type { Basket, CashOptions, Tender } from './register.ts';

/**
 * The tender as a ledger ticket spells it. `takeBack` compares a ticket's tender with 'card' and
 * 'mobile money', so a new spelling here has to be made there too.
 */
const WORDS: Record<Tender, string> = {
  cash: 'cash',
  card: 'card',
  mobile_money: 'mobile money',
  on_account: 'on account',
  cheque: 'cheque',
  cod: 'cod',
};

const HERE = { latitude: 6.7, longitude: -1.62 };

/**
 * One set of options serves both sides: `ringUp` passes some of them to the till, and `noteSale`
 * reads what the ledger needs.
 */
interface SaleOptions extends Pick<Basket, 'isForLater' | 'isFromVan' | 'coupon'> {
  /** The customer's key in the demo business. */
  to?: string;
  cash?: CashOptions;
  /**
   * What the coupon takes off. Only the ledger hears of it, while the till gets nothing but the
   * coupon's code, so the two can be held against each other.
   */
  couponCents?: number;
  /** The button that the cashier presses when the till asks something. */
  answer?: string;
}

/**
 * An act usually has two halves: the till does it, and once that has succeeded the same thing is
 * booked by hand. What the till refuses throws before its booking, and no figure of a sale's money
 * is copied from the till into its ticket.
 */
export class Diary {
  readonly ledger: Ledger;
  readonly #shop: Shop;
  readonly #storeId: string;
  readonly #places: Record<Place, string>;

  constructor(shop: Shop, storeId: string) {
    this.#shop = shop;
    this.#storeId = storeId;
    this.#places = { floor: floorId(storeId), warehouse: DEMO_BUSINESS.warehouseId, agent_bag: DEMO_BUSINESS.vanId };
    // The opening balances come from the cloud as it stands when the diary is made. They are kept
    // by name, so two customers of one name would share a balance.
    const customers = shop.cloud.cloud.db.where('customers', { store_id: storeId });
    this.ledger = new Ledger(Object.fromEntries(customers.map((each) => [each.name, each.credit_balance_cents])));
  }

  /**
   * Timers, statements and requests only move on while the timeline runs, so a bare await on a
   * till's work could hang. This lets time pass until the work has settled, and throws if that
   * takes more than an hour of the shop's time.
   */
  wait = <T>(work: Promise<T>): Promise<T> => this.#shop.time.finish(work);

  /**
   * By the shop's time, not by the clock of a till, which may be ahead.
   */
  get date(): string {
    return toIso(this.#shop.time.now).slice(0, 10);
  }

  get #hour(): number {
    return Math.floor((this.#shop.time.now % DAY_MS) / HOUR_MS);
  }

  #customer(key: string) {
    const row = this.#shop.cloud.cloud.db.get('customers', demoCustomerId(key));
    if (!row) throw new Error(`The demo business has no customer ${key}`);
    return row;
  }

  /**
   * Positive cents raise what the customer owes and negative ones lower it; a balance below zero
   * is store credit. The ledger knows the customer by name and the shop's books by phone number,
   * and both must move together. A sale without a customer changes neither.
   */
  #owes(key: string | undefined, cents: number): void {
    if (!key) return;
    const { name, phone } = this.#customer(key);
    this.ledger.balances[name] = (this.ledger.balances[name] ?? 0) + cents;
    this.#shop.books.moveAccount(this.#storeId, phone ?? '', cents);
  }

  /**
   * Pieces are signed: what leaves a place is negative. The ledger follows all places, the shop's
   * books only the floor.
   */
  #moves(place: Place, sku: string, pieces: number): void {
    this.ledger.stock.push({ place, good: demoGood(sku), pieces });
    if (place === 'floor') this.#shop.books.moveStock(this.#storeId, demoProductId(sku), pieces);
  }

  /**
   * Quantities are in the line's unit and stock is in pieces. With 12 pieces to a carton, two
   * cartons and a sign of -1 move -24.
   */
  #moveLines(place: Place, lines: readonly Line[], sign: 1 | -1): void {
    for (const [sku, quantity, unit] of lines)
      this.#moves(place, sku, sign * quantity * packOf(demoGood(sku), unit)[1]);
  }

  /**
   * What left is also kept on the ticket, with its place, so that a void or a cancellation can put
   * back just that. There a positive number means gone from the shop.
   */
  #handOver({ lines, taken }: Ticket, place: Place): void {
    for (const { good, pieces } of lines) {
      this.#moves(place, good.sku, -pieces);
      taken.push({ place, sku: good.sku, pieces });
    }
  }

  #note(till: Till, ...words: (string | number | undefined)[]): void {
    this.#shop.time.note(till.name, words.filter((word) => word !== undefined).join(' '));
  }

  /**
   * Only fills the basket and hands back the payment that `takePayment` needs; nothing is booked
   * yet. A line's fourth value is not passed on to the till, while the ledger's pricing gets the
   * whole line.
   */
  ringUp(till: Till, lines: readonly Line[], { to, isForLater, isFromVan, coupon }: SaleOptions = {}) {
    this.#note(till, 'rings up', lines.join(' + '), to && `for ${to}`);
    const basket = {
      storeId: this.#storeId,
      isForLater,
      isFromVan,
      coupon,
      customerId: to && demoCustomerId(to),
      lines: lines.map(([sku, quantity, unit]) => ({ productId: demoProductId(sku), quantity, unit })),
    };
    return this.wait(till.page.ringUp(basket));
  }

  async sell(till: Till, tender: Tender, lines: Line[], options: SaleOptions = {}): Promise<string> {
    // Read before the waits, because they move time on: a sale begun just before ten could
    // otherwise be booked under the next hour.
    const [date, hour] = [this.date, this.#hour];
    const payment = await this.ringUp(till, lines, options);
    const saleId = await this.wait(till.page.takePayment(payment, tender, options.cash, options.answer));
    this.noteSale(saleId, till, tender, lines, options, { date, hour });
    return saleId;
  }

  /**
   * Works out the sale's money from the ledger's own prices and balances. It must run once per
   * sale, and before anything else changes the customer's balance, since the store credit that is
   * spent is read from there.
   */
  noteSale(
    saleId: string,
    till: Till,
    tender: Tender,
    lines: Line[],
    { to, cash = {}, couponCents = 0, isForLater, isFromVan }: SaleOptions = {},
    { date, hour } = { date: this.date, hour: this.#hour },
  ): void {
    const { ledger } = this;
    const goods = ledger.price(lines);
    const total = totalOf({ lines: goods, couponCents });
    const customer = to ? this.#customer(to).name : 'Walk-in / unassigned';
    // A negative balance is credit, and it is spent first, up to the total. With a total of 4,000
    // and a balance of -1,000, 1,000 is credit and 3,000 is left to pay.
    const creditCents = Math.min(total, Math.max(0, to ? -(ledger.balances[customer] ?? 0) : 0));
    const isPaidNow = ['cash', 'card', 'mobile_money'].includes(tender);
    // Without a stated amount the customer hands over exactly the rest. With the other tenders
    // nothing is handed over yet, so the whole total goes to the account.
    const handedOver = isPaidNow ? (cash.amountReceived ?? total - creditCents) : 0;
    const over = handedOver + creditCents - total;
    // With `clearDebt`, change goes to the old debt first. A total of 4,000, a debt of 700 and
    // 5,000 handed over leave 1,000 over: 700 is kept and 300 goes back, so `kept` is 4,700.
    const owed = cash.clearDebt && to ? Math.max(0, ledger.balances[customer] ?? 0) : 0;
    // If too little is handed over, `over` is negative and all of it is kept. The rest then goes
    // to the account.
    const kept = cash.changeToCredit ? handedOver : handedOver - Math.max(0, over - owed);
    // `paidCents` stops at what this sale cost after credit, while `accountCents` takes the whole
    // difference. In the case of the debt of 700 they are 4,000 and -700, and change left as
    // credit makes the account negative in the same way.
    const ticket: Ticket = {
      to,
      date,
      hour,
      customer,
      tender: WORDS[tender],
      lines: goods,
      couponCents,
      creditCents,
      taken: [],
      cashier: till.person,
      paidCents: Math.min(kept, total - creditCents),
      cardCents: 0,
      shortCents: 0,
      clearedCents: 0,
      isHeld: tender === 'mobile_money',
      accountCents: total - kept,
      isVoid: false,
    };
    ledger.tickets.set(saleId, ticket);
    // The drawer gains what was kept, not what was handed over, as the change has left it again.
    if (tender === 'cash') ledger.cash.push({ date, cents: kept, saleId, isWithRep: isFromVan });
    if (tender === 'mobile_money') this.#phoneMoney('heldCents', kept);
    this.#owes(to, total - kept);
    // An order for later leaves the shelf when it is packed, and `pack` books that.
    if (!isForLater) this.#handOver(ticket, isFromVan ? 'agent_bag' : 'floor');
    this.#shop.books.otherSales.set(saleId, this.#storeId);
  }

  /** The page dies while the money is taken. The cashier looks whether the sale was saved, and goes on from there. */
  async sellThroughReload(till: Till, lines: Line[], afterMs: number): Promise<void> {
    const payment = await this.ringUp(till, lines);
    // Asked for before the page dies. The sale is booked under this id, whichever of the two
    // attempts saved it.
    const saleId = till.page.saleIdOfCart();
    // Not waited for, as the page is to die in the middle of it. The empty catch keeps a failure
    // from surfacing as an unhandled rejection.
    till.page.takePayment(payment, 'cash').catch(() => {});
    await this.#shop.time.pass(afterMs);
    await this.#shop.reload(till);
    await this.#shop.everybodyDone();
    await this.wait(till.page.dropCartIfSold());
    // Work left at the till means that the sale was not saved, so it is paid again. Paying without
    // asking could sell the goods twice.
    if (till.page.liveTillHasWork()) {
      const again = await this.wait(till.page.paymentOf(this.#storeId));
      await this.wait(till.page.takePayment(again, 'cash'));
    }
    // Booked once, whether the first payment or the second went through.
    this.noteSale(saleId, till, 'cash', lines);
  }

  #phoneMoney(name: string, cents: number): void {
    this.ledger.phoneMoney[name] = (this.ledger.phoneMoney[name] ?? 0) + cents;
  }

  #ticket(saleId: string) {
    const ticket = this.ledger.tickets.get(saleId);
    if (!ticket) throw new Error(`The ledger has no sale ${saleId}`);
    return ticket;
  }

  async visit(rep: Till, to: string): Promise<void> {
    const visit = visitTo(rep, demoCustomerId(to), newSyncUuid());
    await this.wait(visit.act());
    visit.book(this.#shop.books);
  }

  /** Ends the visit and the rep's day. */
  async goHome(rep: Till): Promise<void> {
    const who = { storeId: this.#storeId, agentUserId: rep.userId, coords: HERE };
    // The visit and the duty session are looked up on the rep's page, because `visit` hands back
    // no id.
    const visit = await this.wait(rep.page.getActiveVisit(this.#storeId, rep.userId));
    await this.wait(rep.page.endVisit({ ...who, visitId: visit?.id ?? '' }));
    const day = await this.wait(rep.page.findOpenDutySession(this.#storeId, rep.userId));
    await this.wait(rep.page.checkoutDutySession({ ...who, sessionId: day?.id ?? '' }));
  }

  /** Money and goods go back. What was paid on the account since then stays there, as store credit. */
  async voidSale(till: Till, saleId: string): Promise<void> {
    this.#note(till, 'voids', saleId);
    await this.wait(till.page.voidSaleWithAccount(saleId));
    const ticket = this.#ticket(saleId);
    ticket.isVoid = true;
    // Only moves that carry the sale's id are reversed, dated today so that the day of the sale
    // keeps its figures. `collect` books its cash without the id, so that money stays in the
    // drawer.
    const own = this.ledger.cash.filter((move) => move.saleId === saleId);
    this.ledger.cash.push(...own.map((move) => ({ ...move, date: this.date, cents: -move.cents })));
    // Takes off what the sale put on the account, not what is still open. Of 10,000 on account
    // with 4,000 collected since, 6,000 is owed; the void takes off 10,000 and leaves 4,000 as
    // credit.
    this.#owes(ticket.to, -ticket.accountCents);
    // Goods taken back earlier stand here as negative pieces, so five sold and two sellable ones
    // returned put back three.
    for (const { place, sku, pieces } of ticket.taken) this.#moves(place, sku, pieces);
  }

  async takeBack(
    till: Till,
    saleId: string,
    [sku, quantity]: Line,
    refundMethod: 'cash' | 'store_credit' | 'replacement',
    condition: 'sellable' | 'damaged' = 'sellable',
  ): Promise<void> {
    this.#note(till, 'takes back', quantity, sku, 'of', saleId, refundMethod, condition);
    const { page, userId: cashierId } = till;
    const storeId = this.#storeId;
    const sale = await this.wait(page.loadReturnableSale(storeId, saleId));
    const item = sale?.items.find(({ productId }) => productId === demoProductId(sku));
    if (!item) throw new Error(`${till.name} does not know the sale ${saleId}`);
    const id = newSyncUuid();
    const items = [{ itemId: item.id, returnQuantity: quantity, condition }];
    await this.wait(page.returnItems({ id, storeId, saleId, cashierId, items, refundMethod, reason: 'Other' }));

    const ticket = this.#ticket(saleId);
    const line = ticket.lines.find(({ good }) => good.sku === sku);
    if (!line) throw new Error(`The ledger has no ${sku} in ${saleId}`);
    this.#shop.books.otherSales.set(id, storeId);
    // The quantity is in the unit of the sale: one of two cartons that hold 24 pieces together is
    // 12 pieces.
    const pieces = (quantity * line.pieces) / line.quantity;
    // A sellable piece returns to the shelf and a replacement leaves it. So a damaged piece that
    // is replaced costs the shelf one, a sellable one that is replaced changes nothing, and a
    // damaged one that is refunded changes nothing either.
    const onFloor = (condition === 'sellable' ? pieces : 0) - (refundMethod === 'replacement' ? pieces : 0);
    this.#moves('floor', sku, onFloor);
    ticket.taken.push({ place: 'floor', sku, pieces: -onFloor });
    // A replacement moves goods only, no money.
    if (refundMethod === 'replacement') return;
    // The coupon is spread over all goods. With 9,500 to pay after a coupon of 500 the share is
    // 0.95, so one of four pieces on a line of 4,000 is worth 950.
    const share = totalOf(ticket) / (totalOf(ticket) + ticket.couponCents);
    const cents = Math.round((line.cents * quantity * share) / line.quantity);
    // The return first clears what is still open on this sale. If it is worth 2,500 and 1,000 is
    // open, 1,000 is cleared and 1,500 is refunded.
    const clearedCents = Math.min(cents, leftToPay(ticket));
    ticket.clearedCents += clearedCents;
    ticket.accountCents -= clearedCents;
    this.#owes(ticket.to, -clearedCents);
    const refundCents = cents - clearedCents;
    // A card or a phone gets its own money back.
    const isByProvider = ['card', 'mobile money'].includes(ticket.tender);
    const handedBackCents = isByProvider || refundMethod === 'cash' ? refundCents : 0;
    // The return counts at its full worth, even where part of it only cleared a debt; the money
    // that went back is told apart from it.
    this.ledger.returns.push({ saleId, date: this.date, cents, handedBackCents });
    if (isByProvider) return;
    if (refundMethod === 'cash') return void this.ledger.cash.push({ date: this.date, cents: -refundCents, saleId });
    this.#owes(ticket.to, -refundCents);
    ticket.accountCents -= refundCents;
  }

  async collect(till: Till, saleId: string, amountCents: number, collectType = 'payment'): Promise<void> {
    const settlement = { saleId, storeId: this.#storeId, amountCents, collectType, recordedBy: till.userId };
    await this.wait(till.page.settleOutstandingSalePayment(settlement));
    const ticket = this.#ticket(saleId);
    ticket.paidCents += amountCents;
    // Any way of collecting but 'card' counts as cash in the drawer. The move names no sale on
    // purpose of the void's rule: what was collected later is not reversed there.
    if (collectType !== 'card') this.ledger.cash.push({ date: this.date, cents: amountCents });
    else if (ticket.tender === 'cash') ticket.cardCents += amountCents;
    this.#owes(ticket.to, -amountCents);
  }

  async collectByPhone(till: Till, saleId: string, amountCents: number): Promise<void> {
    const ticket = this.#ticket(saleId);
    await this.wait(till.page.collectByPhone(this.#storeId, saleId, demoCustomerId(ticket.to ?? ''), amountCents));
    ticket.paidCents += amountCents;
    // The sale counts as held from now on, even if it was first sold on account, until `payOut`
    // releases it. The drawer is not touched.
    ticket.isHeld = true;
    this.#phoneMoney('heldCents', amountCents);
    this.#owes(ticket.to, -amountCents);
  }

  async followCheque(till: Till, saleId: string, status: NextChequeStatus): Promise<void> {
    const sql = `SELECT id FROM credit_transactions WHERE transaction_id = ? AND type = 'cheque'`;
    const cheque = await this.wait(till.page.db.first<{ id: string }>(sql, [saleId]));
    await this.wait(till.page.updateChequeStatus(cheque?.id ?? '', status));
    // The sale put its whole total on the account, so a cheque that is deposited or bounces
    // changes nothing in the ledger. Only a cleared one pays.
    if (status !== 'cleared') return;
    const ticket = this.#ticket(saleId);
    ticket.paidCents = totalOf(ticket);
    this.#owes(ticket.to, -ticket.paidCents);
  }

  /** `missing` of the first line are not on the shelf. */
  async pack(till: Till, saleId: string, missing = 0): Promise<void> {
    this.#note(till, 'packs', saleId, missing > 0 ? `without ${missing}` : undefined);
    const { page, userId: actorId } = till;
    const storeId = this.#storeId;
    const ticket = this.#ticket(saleId);
    const [first] = ticket.lines;
    // The shortage is committed before the order becomes packed. All items are listed, and only
    // the first line's gets less; it is found by its product, which therefore must not stand on a
    // second line.
    if (missing > 0 && first) {
      const sale = await this.wait(page.loadReturnableSale(storeId, saleId));
      const lines = (sale?.items ?? []).map(({ id, productId, selectedQuantity }) => {
        const isFirst = productId === demoProductId(first.good.sku);
        return { itemId: id, fulfilledSelectedQuantity: selectedQuantity - (isFirst ? missing : 0) };
      });
      const pick = { saleId, storeId, actorId, lines, isMarketplace: false, online: till.line.isUp };
      await this.wait(page.commitShortPick(pick));
      // A line of three at 10,200 with one missing is short by 3,400, which the customer no longer
      // owes.
      ticket.shortCents = (first.cents * missing) / first.quantity;
      this.#owes(ticket.to, -ticket.shortCents);
      ticket.accountCents -= ticket.shortCents;
    }
    const step = { saleId, storeId, actorId, stage: 'packed' } as const;
    await this.wait(page.writeSaleTransition({ ...step, push: { kind: 'outbox' } }));
    this.#handOver(ticket, 'floor');
    if (missing === 0 || !first) return;
    // `#handOver` has booked the full line, so the missing pieces go back to the shelf, on the
    // ticket too. Three ordered and one missing give -3 and +1, and a later void returns two.
    const pieces = (missing * first.pieces) / first.quantity;
    this.#moves('floor', first.good.sku, pieces);
    ticket.taken.push({ place: 'floor', sku: first.good.sku, pieces: -pieces });
  }

  /** Against cash, or by card. */
  async deliver(till: Till, saleId: string, collectType?: string): Promise<void> {
    // Collects all that is still open before the order is marked as delivered.
    await this.collect(till, saleId, leftToPay(this.#ticket(saleId)), collectType);
    const who = { actorId: till.userId, isPos: true, canFulfil: true, permissionsReady: true };
    const delivered = await this.wait(till.page.markOrderDelivered({ saleId, storeId: this.#storeId, ...who }));
    if (delivered.status !== 'delivered') throw new Error(delivered.message);
  }

  /** The cloud may refuse it. */
  async askToCancel(till: Till, saleId: string): Promise<void> {
    this.#note(till, 'cancels', saleId);
    const order = { saleId, storeId: this.#storeId, reason: 'Not needed', marketplace: false, online: till.line.isUp };
    // The ledger is left alone here, as the order may well stand. `cancelOrder` does the booking
    // for one that goes through.
    await this.wait(till.page.cancelUnpaidOrder(order));
  }

  /** What was paid stays in the drawer, as the customer's store credit. */
  async cancelOrder(till: Till, saleId: string): Promise<void> {
    await this.askToCancel(till, saleId);
    const ticket = this.#ticket(saleId);
    ticket.isVoid = true;
    // The whole total comes off, not just what went on the account as in `voidSale`. An order of
    // 4,000 paid in cash leaves 4,000 of credit, and an unpaid one brings the debt back to where
    // it was.
    this.#owes(ticket.to, -totalOf(ticket));
    // An order that was never packed has nothing here, so no stock moves.
    for (const { place, sku, pieces } of ticket.taken) this.#moves(place, sku, pieces);
  }

  /** All that is held. */
  async payOut(till: Till): Promise<void> {
    const { page } = till;
    const items = await this.wait(page.listPayableHolds(this.#storeId));
    const review = await this.wait(page.reviewPayout({ storeId: this.#storeId, items }));
    if (review.outcome !== 'ready') throw new Error(review.message);
    let outcome = (await this.wait(page.sendPayout(review.request))).outcome;
    // While no answer comes, the request that the page has kept is sent again, up to three more
    // times, instead of a newly reviewed one.
    for (let tries = 0; outcome === 'unanswered' && tries < 3; tries++) {
      const kept = page.unansweredPayout(this.#storeId);
      if (!kept) throw new Error('The unanswered payout was forgotten');
      ({ outcome } = await this.wait(page.sendPayout(kept)));
    }
    if (outcome !== 'sent') throw new Error(`The payout is ${outcome}`);
    for (const _ of ['processing', 'paid']) await this.wait(page.reconcileEscrowPayoutBatches(this.#storeId));
    // The amount is the one that the till's review gave. If it differs from what the ledger holds,
    // the held money does not come out even and the comparison shows it.
    const cents = review.request.expectedAmountCents;
    for (const ticket of this.ledger.tickets.values()) ticket.isHeld = false;
    this.#phoneMoney('heldCents', -cents);
    this.#phoneMoney('sentCents', cents);
  }

  /**
   * Loads a new snapshot for each attempt and turns a refusal into an error, so that `#press` can
   * treat it like a lost answer.
   */
  async #command(till: Till, command: BayloftLiveCommand): Promise<void> {
    const { page, userId: actorUserId, person: actorName } = till;
    const context = { storeId: this.#storeId, merchantId: DEMO_BUSINESS.id, actorUserId, actorName, can: () => true };
    const snapshot = await this.wait(page.loadSnapshot(context));
    const { result } = await this.wait(page.dispatchLiveCommand(context, snapshot, command));
    if (!result.ok) throw new Error(result.reason);
  }

  /** Until the cloud has answered, the person presses again. */
  async #press(till: Till, command: BayloftLiveCommand): Promise<void> {
    // Three attempts at most, and the last error is thrown. Each one gets the same command object,
    // so a progress map made by `receive` or `transfer` carries over from one press to the next.
    for (let tries = 1; ; tries++) {
      const error = await this.#command(till, command).then(
        () => null,
        (error) => error,
      );
      if (!error) return;
      if (tries === 3) throw error;
    }
  }

  async receive(till: Till, lines: Line[]): Promise<void> {
    const goods = lines.map(([sku, qty, unit]) => {
      const good = demoGood(sku);
      const [name, size] = packOf(good, unit);
      // The cost of a whole unit, not of a piece, and no longer in hundredths: 250 a piece and 12
      // to a carton make 30.
      const unitCostGhs = (good.costCents * size) / 100;
      const what = { productId: demoProductId(sku), uomId: demoUnitId(name), qty, unitCostGhs };
      return { ...what, supplierId: demoId('suppliers', 'ashanti'), placeId: this.#places.warehouse };
    });
    await this.#press(till, { kind: 'receive', input: { lines: goods, progress: new Map() } });
    // Outside the retries, so the goods are booked once however often the button was pressed.
    this.#moveLines('warehouse', lines, 1);
  }

  async transfer(till: Till, from: Place, to: Place, lines: Line[]): Promise<void> {
    const input = {
      fromPlaceId: this.#places[from],
      toPlaceId: this.#places[to],
      lines: lines.map(([sku, qty, unit]) => {
        const [name] = packOf(demoGood(sku), unit);
        return { productId: demoProductId(sku), uomId: demoUnitId(name), qty };
      }),
      progress: new Map(),
    };
    await this.#press(till, { kind: 'transfer', input });
    // What one place loses the other gains, in pieces, so the stock as a whole stays the same.
    this.#moveLines(from, lines, -1);
    this.#moveLines(to, lines, 1);
  }

  /** `missing` pieces fewer than the ledger and the till expect. */
  async count(till: Till, place: Place, sku: string, missing: number): Promise<void> {
    const sql = 'SELECT quantity_base FROM inventory_balances WHERE location_id = ? AND product_id = ?';
    const productId = demoProductId(sku);
    const found = await this.wait(till.page.db.first<{ quantity_base: number }>(sql, [this.#places[place], productId]));
    // Counted from the till's own balance: 40 found and 2 missing give 38, and the ledger moves by
    // -2. If the two disagreed before, they still do afterwards, so a count hides no earlier
    // difference. A product without a balance here starts from 0.
    const counted = { [productId]: (found?.quantity_base ?? 0) - missing };
    const draft = { placeId: this.#places[place], countedBy: till.person, counted };
    await this.#press(till, { kind: 'count', draft, postedBy: till.person });
    this.#moves(place, sku, -missing);
  }
}
