// The shop's own ledger for the week: what people did, in plain sums and none of the app's rules.
import { sumBy } from '#lib/values.ts';
import { type DemoGood, demoGood, packOf } from '../../../cloud/demo/goods.ts';

/** `priceCents` is of one unit, where it is not the price on the wall. */
export type Line = [sku: string, quantity: number, unit?: string, priceCents?: number];

export interface Ticket {
  /** The customer's key in the demo business. */
  to?: string;
  /** What has left a place for it and not come back. */
  taken: { place: Place; sku: string; pieces: number }[];
  date: string;
  hour: number;
  cashier: string;
  customer: string;
  tender: string;
  lines: { good: DemoGood; quantity: number; pieces: number; cents: number }[];
  couponCents: number;
  /** In money, by now. */
  paidCents: number;
  /** In store credit. */
  creditCents: number;
  /** Part of `paidCents`: what a cash sale was paid by card later. */
  cardCents: number;
  /** Of goods that were missing when it was packed. Nobody is asked for it. */
  shortCents: number;
  /** What returned goods took off its debt. */
  clearedCents: number;
  /** Some of it was paid by phone, and has not been paid out. */
  isHeld: boolean;
  /** What the sale itself has put on the customer's account, without later payments. */
  accountCents: number;
  isVoid: boolean;
}

interface CashMove {
  date: string;
  cents: number;
  saleId?: string;
  isWithRep?: boolean;
}

/** As the app calls them. */
export type Place = 'floor' | 'warehouse' | 'agent_bag';

export type Amounts = Record<string, number>;

function add(amounts: Amounts, key: string, amount: number): void {
  amounts[key] = (amounts[key] ?? 0) + amount;
}

/** Prices include 20 % tax: 15 of VAT, and 2.5 of each of the two levies. */
const taxIn = (cents: number): Amounts =>
  taxesWithin({ VAT: 15, NHIL: 2.5, GETFUND: 2.5 }, cents - Math.round(cents / 1.2));

export const totalOf = ({ lines, couponCents }: Pick<Ticket, 'lines' | 'couponCents'>): number =>
  sumBy(lines, (line) => line.cents) - couponCents;

export const leftToPay = (ticket: Ticket): number =>
  totalOf(ticket) - ticket.paidCents - ticket.creditCents - ticket.shortCents - ticket.clearedCents;

const sumOf = (amounts: Amounts): number => sumBy(Object.values(amounts), (amount) => amount);

/** A tax in the shares that these have of theirs. The last takes what rounding leaves. */
function taxesWithin({ VAT = 0, NHIL = 0, GETFUND = 0 }: Amounts, tax: number): Amounts {
  const [vat, nhil] = [VAT, NHIL].map((part) => Math.round((tax * part) / (VAT + NHIL + GETFUND))) as [number, number];
  return { VAT: vat, NHIL: nhil, GETFUND: tax - vat - nhil };
}

/** Line by line. A coupon takes its share off each. */
function taxOf(ticket: Ticket): Amounts {
  const charged = totalOf(ticket) / (totalOf(ticket) + ticket.couponCents);
  const taxes: Amounts = {};
  for (const { cents } of ticket.lines)
    for (const [code, tax] of Object.entries(taxIn(cents * charged))) add(taxes, code, tax);
  return taxes;
}

export class Ledger {
  readonly tickets = new Map<string, Ticket>();
  readonly returns: { saleId: string; date: string; cents: number; handedBackCents: number }[] = [];
  readonly cash: CashMove[] = [];
  readonly stock: { place: Place; good: DemoGood; pieces: number }[] = [];
  readonly phoneMoney: Amounts = {};
  /** What customers owe. Below zero is store credit. */
  readonly balances: Amounts;
  readonly #balancesBefore: Amounts;
  readonly #newPrices = new Map<string, number>();

  constructor(balances: Amounts) {
    this.#balancesBefore = balances;
    this.balances = { ...balances };
  }

  /** On the wall. A till may not have heard of it. */
  reprice(sku: string, cents: number): void {
    this.#newPrices.set(sku, cents);
  }

  price(lines: readonly Line[]): Ticket['lines'] {
    return lines.map(([sku, quantity, unit, agreed]) => {
      const good = demoGood(sku);
      const [, size, usual] = packOf(good, unit);
      const onTheWall = (size === 1 && this.#newPrices.get(sku)) || usual;
      return { good, quantity, pieces: quantity * size, cents: Math.round(quantity * (agreed ?? onTheWall)) };
    });
  }

  /** What each figure of the reports must have risen by since Monday morning. */
  figures(): Record<string, Amounts> {
    const figures: Record<string, Amounts> = {};
    const post = (figure: string, key: string, amount: number) => {
      figures[figure] ??= {};
      add(figures[figure], key, amount);
    };
    for (const ticket of this.tickets.values()) if (!ticket.isVoid) this.#postSale(post, ticket);
    const taxReturned = new Map<string, number>();
    for (const { saleId, date, cents, handedBackCents } of this.returns) {
      const sold = this.tickets.get(saleId);
      if (!sold || sold.isVoid) continue;
      post('returns', date, cents);
      post('net sales', date, -cents);
      post('net sales in all', 'in all', -cents);
      post('paid sales less returns', 'in all', -cents);
      post('received', 'in all', -handedBackCents);
      const tax = sumOf(taxIn(cents));
      post('tax after returns', date, -tax);
      // On the day of the sale, in its shares, for all its returns together.
      const before = taxReturned.get(saleId) ?? 0;
      taxReturned.set(saleId, before + tax);
      const [had, has] = [before, before + tax].map((returned) => taxesWithin(taxOf(sold), returned));
      for (const code of Object.keys(taxOf(sold)))
        post('tax due', `${sold.date} ${code}`, (had?.[code] ?? 0) - (has?.[code] ?? 0));
    }
    for (const { date, cents, isWithRep } of this.cash)
      post(isWithRep ? 'cash with reps' : 'cash to count', date, cents);
    for (const [customer, cents] of Object.entries(this.balances))
      post('owed', customer, Math.max(0, cents) - Math.max(0, this.#balancesBefore[customer] ?? 0));
    const open = [...this.tickets.values()].filter((ticket) => !ticket.isVoid);
    for (const [customer, own] of Map.groupBy(open, (ticket) => ticket.customer)) {
      const due = sumBy(own, (ticket) => leftToPay(ticket));
      // Store credit that came later covers what a sale still asks.
      post('outstanding', 'in all', Math.min(due, Math.max(0, this.balances[customer] ?? 0)));
    }
    for (const { place, good, pieces } of this.stock) {
      post(`stock: ${place}`, good.name, pieces);
      if (place !== 'floor') continue;
      post('floor stock', good.name, pieces);
      post('floor stock at cost', good.name, pieces * good.costCents);
    }
    figures['phone money'] = this.phoneMoney;
    return figures;
  }

  #postSale(post: (figure: string, key: string, amount: number) => void, ticket: Ticket): void {
    const { date, hour, cashier, customer, tender, lines, couponCents } = ticket;
    const { paidCents, creditCents, cardCents, shortCents, isHeld } = ticket;
    const total = totalOf(ticket) - shortCents;
    const tax = Math.round((sumOf(taxOf(ticket)) * total) / totalOf(ticket));
    post('net sales', date, total);
    post('net sales in all', 'in all', total);
    post('tickets', date, 1);
    post('discounts', date, couponCents);
    if (tender === 'on account') post('sold on account', date, total);
    const isByCredit = tender === 'cash' && creditCents >= total;
    post('sales by tender', `${date} ${isByCredit ? 'store credit' : tender}`, total - cardCents);
    post('sales by tender', `${date} card`, cardCents);
    post('sales by cashier', `${date} ${cashier}`, total);
    post('sales by hour', `${date} ${hour}h`, total);
    post('sales by customer', customer, total);
    // What is missing is always of the first line.
    for (const [index, { good, cents }] of lines.entries()) {
      const supplied = index === 0 ? cents - shortCents : cents;
      post('goods by category', good.shelf, supplied);
      post('goods by product', good.name, supplied);
    }
    for (const [code, cents] of Object.entries(taxesWithin(taxOf(ticket), tax)))
      post('tax due', `${date} ${code}`, cents);
    post('tax after returns', date, tax);
    post('received', 'in all', paidCents);
    if (!isHeld && paidCents + creditCents >= total) post('paid in full', date, total - creditCents);
    if (paidCents + creditCents > 0) post('paid sales less returns', 'in all', total);
  }
}
