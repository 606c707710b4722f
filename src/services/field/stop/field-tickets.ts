// A shop's booked orders, and handing one over from the van.
import { withLocalDb } from '#db/connection.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { IS_OPEN_TICKET, LIVE_SALE_PRED } from '#lib/trade/field/work-sql.ts';
import { countText } from '#lib/trade/goods/unit-counts.ts';
import { type FulfillmentStage, isAtOrPast } from '#lib/trade/orders/fulfillment-stage.ts';
import { firstText } from '#lib/values.ts';
import { isOfflineMutationBlocked } from '#services/auth/session/offline-read-only.ts';
import { lacksForOrder, listLocalBagStockByLocationId } from '#services/inventory/van-stock.ts';
import { packedQuantity } from '#services/sales/fulfillment/stock/stock-capture.ts';
import { applyTicketCommand } from '#services/sales/fulfillment/tickets/commands.ts';
import { loadFulfilmentTicket } from '#services/sales/fulfillment/tickets/load-tickets.ts';
import { checkTicketCommand, deriveTicketActions } from '#services/sales/fulfillment/tickets/steps.ts';
import type {
  FulfilmentTicket,
  TicketBlock,
  TicketCommand,
  TicketViewer,
} from '#services/sales/fulfillment/tickets/types.ts';
import { salesService } from '#services/sales/records/sales-service.ts';
import type { SaleItemRow } from '#services/sales/records/types.ts';

type OpenTicketRow = Pick<Row<'sales'>, 'id' | 'total_cents' | 'fulfillment_status' | 'placed_at' | 'visit_id'>;

const OPEN_TICKETS_SQL = `
  SELECT s.id, s.total_cents, s.fulfillment_status, s.placed_at, s.visit_id FROM sales s
  WHERE s.store_id = ? AND s.customer_id = ? AND ${LIVE_SALE_PRED} AND ${IS_OPEN_TICKET}
  ORDER BY s.placed_at DESC`;

export const listCustomerOpenTickets = (storeId: string, customerId: string, db?: LocalDb) =>
  withLocalDb((db) => db.all<OpenTicketRow>(OPEN_TICKETS_SQL, [storeId, customerId]), db);

interface Rep {
  actorId: string;
  online: boolean;
  jobRole?: string | null;
}

/**
 * The rights to fulfil and to take payment are given to whoever calls. What differs is the job
 * role, whether the device is online and whether it may still write offline.
 */
const viewerOf = async ({ actorId, online, jobRole = null }: Rep, db?: LocalDb): Promise<TicketViewer> => ({
  userId: actorId,
  canFulfil: true,
  canTakePayment: true,
  deviceWritable: !(await isOfflineMutationBlocked(undefined, db)),
  online,
  jobRole,
});

/** The open tickets with their goods and what is to be collected. */
export async function loadCustomerTickets(
  storeId: string,
  customerId: string,
  rep: Rep,
  db?: LocalDb,
): Promise<FulfilmentTicket[]> {
  const [rows, viewer] = await Promise.all([listCustomerOpenTickets(storeId, customerId, db), viewerOf(rep, db)]);
  const tickets = await Promise.all(rows.map(({ id }) => loadFulfilmentTicket({ storeId, saleId: id, viewer }, db)));
  // A ticket that came back as null is left out, so the list can be shorter than that of the open
  // sales.
  return tickets.filter((ticket) => ticket !== null);
}

/**
 * codOverride is there when the refusal is about unpaid cash on delivery; it says whether this rep
 * may override and how much is owed.
 */
export type FieldTicketResult =
  { ok: true } | { ok: false; message: string; codOverride?: { allowed: boolean; owedCents: number } };

interface Delivery extends Rep {
  saleId: string;
  storeId: string;
  visitId: string;
  bagLocationId: string;
  codOverrideReason?: string;
}

const NOT_PACKED = 'Could not pack this ticket from Van Inventory.';
const NOT_DELIVERED = 'Packed, but could not mark delivered.';

/** The steps that the ticket still lacks, each with the stage that it starts from. */
function stepsLeft({ stage, handover }: FulfilmentTicket, codOverrideReason?: string) {
  // A delivery order still at 'placed' needs confirm_goods, then dispatch from 'packed', then
  // complete from 'shipped'. An order that is no delivery skips dispatch and completes from
  // 'packed', and a ticket without a stage needs complete alone.
  const complete = { type: 'complete', codOverrideReason } as const;
  if (!stage) return [{ command: complete, from: stage }];
  const steps: { command: TicketCommand; from: FulfillmentStage }[] = [];
  const isDelivery = handover.kind === 'delivery';
  if (!isAtOrPast(stage, 'packed')) steps.push({ command: { type: 'confirm_goods' }, from: stage });
  if (isDelivery && !isAtOrPast(stage, 'shipped')) steps.push({ command: { type: 'dispatch' }, from: 'packed' });
  steps.push({ command: complete, from: isDelivery ? 'shipped' : 'packed' });
  return steps;
}

/** "0 of 2 ctn": in the smallest unit that was ordered. An opened carton is none. */
function heldOf(needed: number, held: number, lines: readonly SaleItemRow[]): string {
  // With cartons of 12 as the smallest unit, 24 needed and 11 held give floor(11 / 12) = 0 and 24
  // / 12 = 2, so "0 of 2 ctn". A missing or zero factor counts as 1, and at size 1 the held amount
  // is not rounded down, so a fraction stays visible.
  const [smallest] = lines.toSorted((a, b) => (a.conversion_factor || 1) - (b.conversion_factor || 1));
  const size = smallest?.conversion_factor || 1;
  const unit = firstText(smallest?.selected_uom_abbreviation, smallest?.selected_uom_name) ?? '';
  return `${size === 1 ? held : Math.floor(held / size)} of ${countText({ quantity: needed / size, unit })}`;
}

/** An order is booked without a look at the van. Delivered regardless, the missing goods would leave no stock at all. */
async function vanShortfall({ storeId, saleId, bagLocationId }: Delivery): Promise<string | null> {
  const [sale, van] = await Promise.all([
    salesService.getSaleDetail(storeId, saleId),
    listLocalBagStockByLocationId(storeId, bagLocationId),
  ]);
  // Brings the order lines into base units, like the van's stock, before the two are compared.
  const ordered = (sale?.itemRows ?? []).map((row) => ({
    ...row,
    productId: row.product_id,
    baseQuantity: packedQuantity(row),
  }));
  const short = lacksForOrder(van, ordered).map(
    ({ needed, held, lines }) => `${lines[0]?.product_name} (${heldOf(needed, held, lines)})`,
  );
  if (short.length === 0) return null;
  return `Not enough in Van Inventory: ${short.join(', ')}. Ask a manager to add stock via Transfer.`;
}

/**
 * The block's own message comes first, and the fixed text for the step is used when it is empty.
 * The spread adds nothing when cod is false or undefined.
 */
function refusal(block: TicketBlock, command: TicketCommand, ticket: FulfilmentTicket | null): FieldTicketResult {
  const message = block.message || (command.type === 'confirm_goods' ? NOT_PACKED : NOT_DELIVERED);
  const cod = block.reason === 'cod_unpaid' && ticket?.codDelivery;
  return { ok: false, message, ...(cod && { codOverride: { allowed: cod.canOverride, owedCents: cod.owedCents } }) };
}

/** Takes the steps that the ticket still lacks, so a second try goes on where the first stopped. */
export async function fulfillTicketFromFieldBag(input: Delivery): Promise<FieldTicketResult> {
  const { saleId, storeId } = input;
  // One viewer serves both loops, so the checks and the steps go by the same rights.
  const viewer = await viewerOf(input);
  const ticket = await loadFulfilmentTicket({ storeId, saleId, viewer });
  if (!ticket) return { ok: false, message: NOT_PACKED };

  // Said first: nobody should collect for goods that are not there.
  const shortfall = ticket.goods.kind === 'deferred' && (await vanShortfall(input));
  if (shortfall) return { ok: false, message: shortfall };

  // Every step is checked before the first is taken: goods that are not handed over stay in the van.
  const steps = stepsLeft(ticket, input.codOverrideReason);
  for (const { command, from: stage } of steps) {
    // Looks at the ticket in the stage where the step would find it, not where it stands now. With
    // 1400 unpaid on delivery, confirm_goods can pass while complete is blocked, and that has to
    // be known before goods are taken from the van.
    const ahead = { ...ticket, stage };
    const block = checkTicketCommand({ ...ahead, ...deriveTicketActions(ahead, viewer) }, command, viewer);
    if (block) return refusal(block, command, ticket);
  }

  // Taken in order, one awaited before the next, as a later step starts from the stage that the
  // one before has reached. A rejection stops here and leaves earlier steps done; the next call
  // loads the ticket afresh, and stepsLeft no longer lists them.
  for (const { command } of steps) {
    // The van's location goes along as the source of the stock, and the visit id records the visit
    // in which the order was fulfilled.
    const outcome = await applyTicketCommand({
      ticketId: saleId,
      storeId,
      command,
      viewer,
      fulfillmentVisitId: input.visitId,
      stockLocationId: input.bagLocationId,
      stockSourceType: 'agent_bag',
    });
    if (outcome.status === 'rejected') return refusal(outcome.reason, command, outcome.ticket);
  }
  return { ok: true };
}
