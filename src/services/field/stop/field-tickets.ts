// A shop's booked orders, and handing one over from the van.
import { withLocalDb } from '#db/connection.ts';
import type { Row } from '#db/schema/index.ts';
import { LIVE_SALE_PRED, OPEN_TICKET_STATUSES } from '#lib/field/work-sql.ts';
import { isAtOrPast } from '#lib/fulfillment-stage.ts';
import { isOfflineMutationBlocked } from '#services/auth/session/offline-read-only.ts';
import { applyTicketCommand } from '#services/sales/fulfilment/tickets/commands.ts';
import { loadFulfilmentTicket } from '#services/sales/fulfilment/tickets/load-tickets.ts';
import type { FulfilmentTicket, TicketCommand, TicketViewer } from '#services/sales/fulfilment/tickets/types.ts';

type OpenTicketRow = Pick<Row<'sales'>, 'id' | 'total_cents' | 'fulfillment_status' | 'placed_at' | 'visit_id'>;

const OPEN_TICKETS_SQL = `
  SELECT s.id, s.total_cents, s.fulfillment_status, s.placed_at, s.visit_id FROM sales s
  WHERE s.store_id = ? AND s.customer_id = ? AND ${LIVE_SALE_PRED} AND s.fulfillment_status IN ${OPEN_TICKET_STATUSES}
  ORDER BY s.placed_at DESC`;

export const listCustomerOpenTickets = (storeId: string, customerId: string) =>
  withLocalDb((db) => db.all<OpenTicketRow>(OPEN_TICKETS_SQL, [storeId, customerId]));

interface Rep {
  actorId: string;
  online: boolean;
  jobRole?: string | null;
}

const viewerOf = async ({ actorId, online, jobRole = null }: Rep): Promise<TicketViewer> => ({
  userId: actorId,
  canFulfil: true,
  canTakePayment: true,
  deviceWritable: !(await isOfflineMutationBlocked()),
  online,
  jobRole,
});

/** The open tickets with their goods and what is to be collected. */
export async function loadCustomerTickets(storeId: string, customerId: string, rep: Rep): Promise<FulfilmentTicket[]> {
  const [rows, viewer] = await Promise.all([listCustomerOpenTickets(storeId, customerId), viewerOf(rep)]);
  const tickets = await Promise.all(rows.map(({ id }) => loadFulfilmentTicket({ storeId, saleId: id, viewer })));
  return tickets.filter((ticket) => ticket !== null);
}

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

/** Takes the steps that the ticket still lacks, so a second try goes on where the first stopped. */
export async function fulfillTicketFromFieldBag(input: Delivery): Promise<FieldTicketResult> {
  const { saleId, storeId, codOverrideReason } = input;
  const viewer = await viewerOf(input);
  const ticket = await loadFulfilmentTicket({ storeId, saleId, viewer });
  if (!ticket) return { ok: false, message: NOT_PACKED };

  const steps: TicketCommand[] = [];
  if (!isAtOrPast(ticket.stage, 'packed')) steps.push({ type: 'confirm_goods' });
  if (ticket.handover.kind === 'delivery' && !isAtOrPast(ticket.stage, 'shipped')) steps.push({ type: 'dispatch' });
  steps.push({ type: 'complete', codOverrideReason });

  for (const command of steps) {
    const outcome = await applyTicketCommand({
      ticketId: saleId,
      storeId,
      command,
      viewer,
      fulfillmentVisitId: input.visitId,
      stockLocationId: input.bagLocationId,
      stockSourceType: 'agent_bag',
    });
    if (outcome.status !== 'rejected') continue;
    const message = outcome.reason.message || (command.type === 'confirm_goods' ? NOT_PACKED : NOT_DELIVERED);
    const cod = outcome.reason.reason === 'cod_unpaid' && outcome.ticket?.codDelivery;
    return { ok: false, message, ...(cod && { codOverride: { allowed: cod.canOverride, owedCents: cod.owedCents } }) };
  }
  return { ok: true };
}
