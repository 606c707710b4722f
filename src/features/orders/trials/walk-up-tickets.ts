/*
 * Turns sales, or a fixed set of demo tickets when there are none, into counter tickets and
 * defines each step a ticket can take. Loading reads the newest records, fetches their details,
 * settles how each was paid and maps the result to a ticket. From then on the functions are pure:
 * a transition returns a new ticket, or the same one if it is closed or the step is refused.
 * Stage, line flags and payment together decide the phase, and the phase decides whether a sale
 * may close.
 */
import type { LocalDb } from '#db/types.ts';
// The tickets of the walk-up trial. They are values held by the screen; nothing here is saved.
import { phoneText } from '#lib/phone.ts';
import { MINUTE_MS, nowMs } from '#lib/time.ts';
import { type FulfillmentStage, isAtOrPast, isBetween, parseStage } from '#lib/trade/orders/fulfillment-stage.ts';
import { firstText, sumBy } from '#lib/values.ts';
import { readOpenOrders } from '#services/sales/allocations/open-orders.ts';
import { readPaidBy } from '#services/sales/money-back/paid-by.ts';
import { asPacked } from '#services/sales/records/linked-money.ts';
import { salesService } from '#services/sales/records/sales-service.ts';
import type { SalesDetail, SalesRecordQuery } from '#services/sales/records/types.ts';

export interface WalkUpTicketLine {
  id: string;
  name: string;
  qty: number;
  uom: string;
  /**
   * Price of one unit in hundredths of the currency. The quantity may be a fraction, so the line
   * amount has to be rounded.
   */
  unitCents: number;
  /**
   * In hand at the counter. It is kept per line on the ticket only; a live sale supplies one value
   * for all its lines.
   */
  ready: boolean;
}

export interface WalkUpTicket {
  id: string;
  number: string;
  customer: string;
  phone: string;
  channel: 'walk_in' | 'marketplace_pickup';
  placedAgo: string;
  note?: string;
  fulfillmentStatus: FulfillmentStage;
  paymentStatus: 'paid' | 'unpaid';
  paymentMethod: 'marketplace' | 'momo' | 'cash' | null;
  lines: WalkUpTicketLine[];
  source: 'live' | 'demo';
}

/**
 * The name doubles as the id, so names must differ within a demo ticket, or one press would toggle
 * two lines. Live lines overwrite the id.
 */
const goods = (name: string, qty: number, uom: string, unitCents: number, ready = false) => ({
  id: name,
  name,
  qty,
  uom,
  unitCents,
  ready,
});

/**
 * The given fields are spread last and win over the defaults. With number 3 the ticket gets the id
 * demo-3, the label A-1043 and an age of 12 minutes.
 */
const demo = (
  number: number,
  customer: string,
  ticket: Partial<WalkUpTicket> & Pick<WalkUpTicket, 'lines'>,
): WalkUpTicket => ({
  id: `demo-${number}`,
  number: `A-104${number}`,
  customer,
  phone: `024 555 020${number}`,
  channel: 'walk_in',
  placedAgo: `${number * 4} min ago`,
  fulfillmentStatus: 'placed',
  paymentStatus: 'unpaid',
  paymentMethod: null,
  source: 'demo',
  ...ticket,
});

const PAID_ONLINE = { channel: 'marketplace_pickup', paymentStatus: 'paid', paymentMethod: 'marketplace' } as const;

/**
 * Between them these cover all four phases: the first and third are waiting, the second is
 * serving, the fourth is ready but unpaid, and the fifth is closed. The tests pick the third by
 * its index, so the order matters.
 */
export const WALK_UP_SALE_SEED: readonly WalkUpTicket[] = [
  demo(1, 'Abena Owusu', {
    ...PAID_ONLINE,
    note: 'Her son collects',
    lines: [
      goods('Rice 5 kg', 1, 'bag', 9500),
      goods('Cooking oil 1 L', 2, 'btl', 4200),
      goods('Sardines', 4, 'tin', 1100),
    ],
  }),
  demo(2, 'Kojo Antwi', {
    ...PAID_ONLINE,
    fulfillmentStatus: 'processing',
    note: 'Pack the eggs on top',
    lines: [goods('Eggs', 1, 'crate', 6000, true), goods('Bread', 2, 'ea', 1500), goods('Margarine', 1, 'ea', 1800)],
  }),
  demo(3, 'Yaa Asantewaa', {
    note: 'Will pay by MoMo',
    lines: [goods('Sugar 1 kg', 2, 'ea', 1800), goods('Tinned milk', 6, 'tin', 900)],
  }),
  demo(4, 'Musah Iddrisu', {
    fulfillmentStatus: 'packed',
    note: 'Waiting outside',
    lines: [goods('Beans', 2.5, 'kg', 2400, true), goods('Gari', 1, 'bag', 1400, true)],
  }),
  demo(5, 'Akos Frimpong', {
    fulfillmentStatus: 'delivered',
    paymentStatus: 'paid',
    paymentMethod: 'cash',
    lines: [goods('Biscuits', 5, 'ea', 400, true), goods('Soap', 2, 'ea', 700, true)],
  }),
];

export const mapFulfillmentStatus = parseStage;

function formatPlacedAgo(at: string): string {
  const minutes = Math.floor((nowMs() - Date.parse(at)) / MINUTE_MS);
  // Written as a negated comparison so that an unreadable date, which gives NaN, ends here too,
  // along with times in the future.
  if (!(minutes >= 1)) return 'just now';
  if (minutes < 60) return `${minutes} min ago`;
  // Whole units, rounded down: 135 minutes gives 2h ago and 3000 minutes gives 2d ago.
  return minutes < 24 * 60 ? `${Math.floor(minutes / 60)}h ago` : `${Math.floor(minutes / (24 * 60))}d ago`;
}

/**
 * Asked only for a paid sale. The marketplace channel outranks the recorded method, and whatever
 * is neither card nor mobile money counts as cash.
 */
function mapTenderMethod({ paymentMethod }: SalesDetail, isMarketplace: boolean): WalkUpTicket['paymentMethod'] {
  if (isMarketplace || paymentMethod === 'card') return 'marketplace';
  return paymentMethod === 'mobile_money' ? 'momo' : 'cash';
}

export function saleToWalkUpTicket(sale: SalesDetail): WalkUpTicket {
  const stage = mapFulfillmentStatus(sale.fulfillmentStatus);
  // The sale's stage sets the starting flag for all its lines: from packed onwards they begin in
  // hand, before that none do.
  const ready = isAtOrPast(stage, 'packed');
  const isPaid = sale.buyerPaid || sale.paymentStatus === 'completed';
  const isMarketplace = sale.saleChannel.startsWith('marketplace_');
  const lines = sale.items.map(({ id, productName, quantity, unitPriceCents, selectedUomName, metadata: m }) => {
    // The unit can sit under several metadata keys. The order is the priority, with the selected
    // unit's name after them and "ea" as the last resort.
    const lineUom = firstText(m.uom, m.unit_name, m.unitName, m.sell_unit, m.unit, m.uomName, selectedUomName) ?? 'ea';
    // The item's own id must come after the spread. With the name as id, two lines of the same
    // product would be ticked together.
    return { ...goods(productName ?? 'Item', quantity, lineUom, unitPriceCents, ready), id };
  });
  // The number is a short label, so 3f2a9b1c-… becomes 3F2A9; lookups use the full id. A sale
  // without items gets a single line worth its total, which keeps the amount right and lets the
  // ticket become ready, as an empty list of lines never counts as ready.
  return {
    id: sale.id,
    number: sale.id.replaceAll('-', '').slice(0, 5).toUpperCase() || 'SALE',
    customer: firstText(sale.customerName) ?? 'Walk-in',
    phone: firstText(phoneText(sale.customerPhone)) ?? '—',
    channel: isMarketplace ? 'marketplace_pickup' : 'walk_in',
    placedAgo: formatPlacedAgo(sale.createdAt),
    note: firstText(sale.notes, sale.moneyStatusLabel) ?? undefined,
    fulfillmentStatus: stage,
    paymentStatus: isPaid ? 'paid' : 'unpaid',
    paymentMethod: isPaid ? mapTenderMethod(sale, isMarketplace) : null,
    lines:
      lines.length > 0
        ? lines
        : [{ ...goods('Order items', 1, 'order', sale.totalCents, ready), id: `${sale.id}-goods` }],
    source: 'live',
  };
}

/** The newest twenty that stand, each with its lines as they were packed. */
export async function loadLatestSales(query: SalesRecordQuery, db?: LocalDb): Promise<SalesDetail[]> {
  if (!query.storeId) return [];
  // The exclusion and the limit follow the spread, so a caller's query cannot override them.
  const records = await salesService.getSalesRecords({ ...query, excludeCancelled: true, limit: 20 }, db);
  // Details are fetched in parallel but stay in the order of the records. One that comes back null
  // is dropped below, so fewer sales than records may be returned.
  const details = await Promise.all(records.map(({ id }) => salesService.getSaleDetail(query.storeId, id, db)));
  const openOf = await readOpenOrders(
    records.map(({ id }) => id),
    db,
  );
  return Promise.all(
    details
      .filter((detail) => detail !== null)
      .map(async (detail) => {
        // The first method found is used; the sale's own method stands in only when the list is
        // empty.
        const [paymentMethod = detail.paymentMethod] = await readPaidBy(detail, openOf(detail.id), db);
        return { ...asPacked(detail), paymentMethod };
      }),
  );
}

/**
 * Demo tickets appear only when no sale at all was found, an empty store id included, so live and
 * demo tickets are never mixed.
 */
export async function loadWalkUpTickets(storeId: string, db?: LocalDb): Promise<readonly WalkUpTicket[]> {
  const sales = await loadLatestSales({ storeId, fulfilmentQueueOnly: true, includeUnassigned: true }, db);
  return sales.length > 0 ? sales.map(saleToWalkUpTicket) : WALK_UP_SALE_SEED;
}

/**
 * Each line is rounded by itself and the total adds the rounded amounts, so it equals the sum of
 * what the lines show. For example, 2.5 at 2400 is 6000, and with a line of 1400 the total is
 * 7400.
 */
export const lineAmountCents = ({ unitCents, qty }: WalkUpTicketLine): number => Math.round(unitCents * qty);
export const ticketTotalCents = ({ lines }: WalkUpTicket): number => sumBy(lines, lineAmountCents);
export const readyLineCount = ({ lines }: WalkUpTicket): number => lines.filter((line) => line.ready).length;
/**
 * The length check is needed because every() is true for an empty list.
 */
const allLinesReady = ({ lines }: Pick<WalkUpTicket, 'lines'>) => lines.length > 0 && lines.every((line) => line.ready);
const isClosed = (ticket: WalkUpTicket) => ticket.fulfillmentStatus === 'delivered';

export function deriveCounterPhase(ticket: WalkUpTicket): 'closed' | 'ready' | 'serving' | 'waiting' {
  if (isClosed(ticket)) return 'closed';
  // Either the stage or the lines can make a ticket ready, so a placed ticket with all its lines
  // ticked is not waiting.
  if (isBetween(ticket.fulfillmentStatus, 'packed', 'shipped') || allLinesReady(ticket)) return 'ready';
  return ticket.fulfillmentStatus === 'placed' ? 'waiting' : 'serving';
}

/**
 * The one guard that keeps a closed ticket fixed. It returns the very same object, and every
 * transition that edits an open ticket goes through it.
 */
const whileOpen = (ticket: WalkUpTicket, change: Partial<WalkUpTicket>) =>
  isClosed(ticket) ? ticket : { ...ticket, ...change };

export function toggleLineReady(ticket: WalkUpTicket, lineId: string): WalkUpTicket {
  const lines = ticket.lines.map((line) => (line.id === lineId ? { ...line, ready: !line.ready } : line));
  // Unticking a packed ticket takes it back to processing, not to placed. With two lines, the
  // ticks lead from placed to processing to packed.
  const serving = ['placed', 'packed'].includes(ticket.fulfillmentStatus) ? 'processing' : ticket.fulfillmentStatus;
  return whileOpen(ticket, { lines, fulfillmentStatus: allLinesReady({ lines }) ? 'packed' : serving });
}

export const markAllInHand = (ticket: WalkUpTicket): WalkUpTicket =>
  whileOpen(ticket, { lines: ticket.lines.map((line) => ({ ...line, ready: true })), fulfillmentStatus: 'packed' });

export const recordTender = (ticket: WalkUpTicket, paymentMethod: 'cash' | 'momo'): WalkUpTicket =>
  whileOpen(ticket, { paymentStatus: 'paid', paymentMethod });

/**
 * The order of the checks picks the message: a ticket that is neither ready nor paid is told about
 * the lines first.
 */
export function canCloseSale(ticket: WalkUpTicket): { ok: true } | { ok: false; reason: string } {
  const phase = deriveCounterPhase(ticket);
  if (phase === 'closed') return { ok: false, reason: 'This sale is already closed.' };
  if (phase !== 'ready') return { ok: false, reason: 'Confirm every line is in hand first.' };
  return ticket.paymentStatus === 'paid' ? { ok: true } : { ok: false, reason: 'Take payment before closing.' };
}

/**
 * Checks again for itself, so a caller that skipped canCloseSale gets its ticket back unchanged.
 * The lines are all marked because the stage alone may have made the ticket ready, and delivered
 * must follow the spread to replace packed.
 */
export const closeSale = (ticket: WalkUpTicket): WalkUpTicket =>
  canCloseSale(ticket).ok ? { ...markAllInHand(ticket), fulfillmentStatus: 'delivered' } : ticket;
