// Carries out one step of a ticket.
import { nowIso } from '#lib/time.ts';
import { paidInWords } from '../../allocations/trail.ts';
import { dispatchOrder, markOrderDelivered } from '../delivery/delivery.ts';
import { confirmMarketplaceCodPayment, settleAskedPayment, settleOutstandingSalePayment } from '../settlement.ts';
import { moveOrder } from '../stages/move-order.ts';
import type { TransitionOutcome } from '../stages/transition.ts';
import { buildFullSupplyLines, commitShortPick, isDecidedAlready, type ShortPickLine } from '../stock/short-pick.ts';
import type { StockSource } from '../stock/stock-capture.ts';
import { loadFulfilmentTicket } from './load-tickets.ts';
import { checkTicketCommand, STEP_NOT_AVAILABLE, shouldNotifyPickupReadyOnPacked } from './steps.ts';
import type {
  FulfilmentTicket,
  TicketBlock,
  TicketCommand,
  TicketEffect,
  TicketOutcome,
  TicketViewer,
} from './types.ts';

/**
 * The stage is not part of the request. It is read from the database when the command is applied,
 * so a screen that lags behind cannot decide what is allowed.
 */
interface CommandRequest {
  ticketId: string;
  storeId: string;
  command: TicketCommand;
  viewer: TicketViewer;
  /** The next three are for an order that is packed from a van. */
  fulfillmentVisitId?: string | null;
  stockLocationId?: string | null;
  stockSourceType?: StockSource['sourceType'];
}

/**
 * A van named in the command wins over the location and source type of the request. If neither
 * names a place, the values stay undefined and the stock capture falls back to what the sale says.
 */
const sourceOf = ({ command, stockLocationId, stockSourceType }: CommandRequest): StockSource =>
  command.type === 'confirm_goods' && command.vanId
    ? { locationId: command.vanId, sourceType: 'agent_bag' }
    : { locationId: stockLocationId, sourceType: stockSourceType };

const stepOf = (ticket: FulfilmentTicket, request: CommandRequest) => ({
  saleId: ticket.id,
  storeId: ticket.storeId,
  actorId: request.viewer.userId,
  isPos: ticket.authority.kind === 'local',
  fulfillmentVisitId: request.fulfillmentVisitId,
  stockSource: sourceOf(request),
});

/**
 * An applied transition tells the stage it went to, an unapplied one the stage it found. Either
 * counts as an advance if it differs from the ticket's stage: a ticket at "packed" whose order is
 * found delivered reports that move.
 */
function effectsOf({ stage }: FulfilmentTicket, outcome: TransitionOutcome): TicketEffect[] {
  // The cloud's event about an online step may be here before the till's own write, which then changes nothing.
  const reached = outcome.applied ? outcome.to : outcome.stage;
  const effects: TicketEffect[] = [
    stage && reached && reached !== stage
      ? { kind: 'stage_advanced', from: stage, to: reached }
      : { kind: 'stage_unchanged', stage },
  ];
  if (outcome.enqueued) effects.push({ kind: 'queued_for_sync' });
  if (outcome.stockCaptured) effects.push({ kind: 'stock_captured' });
  return effects;
}

/**
 * Decides the shortage first and packs second, because packing has to work with the supplied
 * quantities.
 */
async function confirmGoods(ticket: FulfilmentTicket, request: CommandRequest, found?: readonly ShortPickLine[]) {
  const step = stepOf(ticket, request);
  const effects: TicketEffect[] = [];
  // Said too where all was found: at another till, somebody may miss a part of it and pay that back.
  const lines = found ?? (step.isPos && ticket.lines.length > 0 ? buildFullSupplyLines(ticket.lines) : undefined);
  // With any line already decided the pick is skipped and the order goes on to packing. So a run
  // that failed between the two steps can be repeated without hitting the refusal of a second
  // decision.
  if (lines && ticket.lines.every((line) => line.fulfilledSelectedQuantity === null)) {
    const pick = { ...step, lines, isMarketplace: !step.isPos, online: request.viewer.online };
    // Only a marketplace order may go on after "already decided", and then without a quote. For a
    // local order the same error stops the packing.
    const { quote } = await commitShortPick(pick).catch((error) => {
      // What the cloud holds comes with the next sync, and the refund with the order's next step.
      if (pick.isMarketplace && isDecidedAlready(error)) return { quote: null };
      throw error;
    });
    if (quote?.isShort) {
      const { anythingShips, prepaid, refundCents, remainingDueCents, refund } = quote;
      effects.push({ kind: 'short_picked', anythingShips, prepaid, refundCents, remainingDueCents, refund });
    }
    // Nothing ships, so the order was cancelled with the decision and must not be moved to packed.
    // A missing quote does not stop here.
    if (quote?.anythingShips === false) return effects;
  }
  const { transition } = await moveOrder(
    { ...step, stage: 'packed' },
    { notify_pickup_ready: shouldNotifyPickupReadyOnPacked(ticket) },
  );
  return [...effects, ...effectsOf(ticket, transition)];
}

async function settle(
  { id, storeId, money }: FulfilmentTicket,
  { method, sums }: Extract<TicketCommand, { type: 'settle' }>,
  viewer: TicketViewer,
): Promise<TicketEffect[]> {
  // The cloud confirms marketplace money, and the effect reports the sum that the ticket showed as
  // outstanding. For a local sale it reports what was really settled.
  if (money.kind === 'owing' && money.origin === 'marketplace') {
    await confirmMarketplaceCodPayment(id, storeId, sums?.askedCents);
    return [{ kind: 'payment_recorded', cents: money.outstandingCents }];
  }
  const payment = { saleId: id, storeId, collectType: method, recordedBy: viewer.userId };
  // With sums in the command, the payment is settled by those; without them, the outstanding
  // amount is.
  const settled = await (sums ? settleAskedPayment({ ...payment, ...sums }) : settleOutstandingSalePayment(payment));
  return [{ kind: 'payment_recorded', cents: settled.amountCents }];
}

/**
 * Returns a list of effects when the step was carried out and a single block when it was refused.
 * The caller tells them apart by whether it is an array.
 */
async function carryOut(ticket: FulfilmentTicket, request: CommandRequest): Promise<TicketEffect[] | TicketBlock> {
  const { command, viewer } = request;
  const step = stepOf(ticket, request);
  switch (command.type) {
    case 'confirm_goods':
      return confirmGoods(ticket, request, command.lines);
    case 'settle':
      return settle(ticket, command, viewer);
    case 'dispatch': {
      // A pickup, or a delivery without a date, is dispatched with the present time as its
      // expected date.
      const expectedAt = ticket.handover.kind === 'delivery' ? ticket.handover.expectedAt : null;
      return effectsOf(ticket, await dispatchOrder({ ...step, expectedDeliveryAt: expectedAt ?? nowIso() }));
    }
    case 'complete': {
      const { canFulfil, permissionsReady, jobRole: role } = viewer;
      const result = await markOrderDelivered({
        ...step,
        canFulfil,
        permissionsReady,
        role,
        codOverrideReason: command.codOverrideReason,
      });
      if (result.status === 'delivered') return effectsOf(ticket, result.transition);
      // A refusal counts as unpaid if the ticket had cash on delivery open or an override is
      // possible; otherwise the step came out of order.
      return {
        reason: ticket.codDelivery || result.canOverride ? 'cod_unpaid' : 'out_of_order',
        message: result.message,
      };
    }
  }
}

async function withWhoPaid(block: TicketBlock, { id, money }: FulfilmentTicket): Promise<TicketBlock> {
  // Compared by identity, so the check must hand back this very constant and not a copy. Who paid
  // is looked up only for a settled ticket.
  if (block !== STEP_NOT_AVAILABLE || money.kind !== 'settled') return block;
  // Spread into a new object, since the constant is shared and must not keep one sale's words.
  return { ...block, because: await paidInWords(id) };
}

export async function applyTicketCommand(request: CommandRequest): Promise<TicketOutcome> {
  const { ticketId: saleId, storeId, command, viewer } = request;
  const ticket = await loadFulfilmentTicket({ storeId, saleId, viewer });
  if (!ticket) return { status: 'rejected', reason: STEP_NOT_AVAILABLE, ticket, effects: [] };
  // The check comes first, and the step runs only if it finds no block. Errors thrown by a step
  // are not turned into a rejection but reach the caller.
  const done = checkTicketCommand(ticket, command, viewer) ?? (await carryOut(ticket, request));
  if (!Array.isArray(done)) {
    const reason = command.type === 'settle' ? await withWhoPaid(done, ticket) : done;
    return { status: 'rejected', reason, ticket, effects: [] };
  }
  // A noop is a run that left the stage alone and had no other effect; a queued upload or captured
  // stock already makes it applied.
  const status = done.every(({ kind }) => kind === 'stage_unchanged') ? 'noop' : 'applied';
  // Loaded again, since the step changed the rows. It is null if the step cancelled the order.
  return { status, effects: done, ticket: await loadFulfilmentTicket({ storeId, saleId, viewer }) };
}
