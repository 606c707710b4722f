// Which steps a ticket has now, what blocks each, and which comes next.
import { isAtOrPast, isBetween } from '#lib/trade/orders/fulfillment-stage.ts';
import {
  COD_CHEQUE_NOT_CLEARED_MESSAGE,
  COD_ON_ACCOUNT_NOT_AVAILABLE_MESSAGE,
  COD_UNPAID_DELIVERY_MESSAGE,
  decideCodDelivery,
} from '#lib/trade/orders/unpaid-handover.ts';
import { laterStageMessage } from '../stages/status-words.ts';
import type { FulfilmentTicket, TicketAction, TicketBlock, TicketCommand, TicketFacts, TicketViewer } from './types.ts';

const FULFIL = { resource: 'orders', action: 'fulfill' } as const;
const TAKE_PAYMENT = { resource: 'payments', action: 'process' } as const;

const outOfOrder = (message: string): TicketBlock => ({ reason: 'out_of_order', message });

export const STEP_NOT_AVAILABLE = outOfOrder('This step is not available on this ticket yet.');

/**
 * Owing with nothing outstanding is how an order looks while an uncleared cheque covers what is
 * left: there is nothing to take, yet the money has not arrived. With 0 cents outstanding and a
 * pending cheque this is true; with 500 outstanding it is false, and the 500 can still be taken.
 */
export const isWaitingOnCheque = ({ codDelivery, money }: Pick<TicketFacts, 'codDelivery' | 'money'>): boolean =>
  !!codDelivery?.chequePending && money.kind === 'owing' && money.outstandingCents <= 0;

export const shouldNotifyPickupReadyOnPacked = ({ authority, handover }: TicketFacts): boolean =>
  authority.kind === 'marketplace' && handover.kind === 'pickup';

/**
 * The device is checked before the rights, so a read-only device is what somebody hears of who
 * also lacks the permission. Rights that are still loading give no block here, and
 * checkTicketCommand refuses the command in that state instead. An undefined permissionsReady
 * counts as loaded.
 */
function viewerBlock(viewer: TicketViewer, { resource }: TicketAction['requires']): TicketBlock | null {
  if (!viewer.deviceWritable)
    return { reason: 'read_only_device', message: 'Device is read-only until sync catches up.' };
  if (viewer.permissionsReady === false || (resource === 'orders' ? viewer.canFulfil : viewer.canTakePayment))
    return null;
  const message =
    resource === 'orders' ? 'You need permission to fulfil orders.' : 'You need permission to take payment.';
  return { reason: 'needs_permission', message };
}

const codBlock = ({ codDelivery }: TicketFacts): TicketBlock | null =>
  codDelivery && {
    reason: 'cod_unpaid',
    message: codDelivery.chequePending ? COD_CHEQUE_NOT_CLEARED_MESSAGE : COD_UNPAID_DELIVERY_MESSAGE,
  };

/** The order in which a ticket's steps come. */
export function stepOrder({ codDelivery, money }: TicketFacts): TicketCommand['type'][] {
  // Cash on delivery is collected at the door, and keeps that place once it is paid; an account may be settled any time
  // after.
  if (codDelivery || (money.kind === 'settled' && money.method === 'cod'))
    return ['confirm_goods', 'dispatch', 'settle', 'complete'];
  if (money.kind === 'owing' && money.origin === 'pos' && money.onAccount)
    return ['confirm_goods', 'dispatch', 'complete', 'settle'];
  return ['confirm_goods', 'settle', 'dispatch', 'complete'];
}

export function deriveTicketActions(
  ticket: TicketFacts,
  viewer: TicketViewer,
): Pick<FulfilmentTicket, 'actions' | 'next'> {
  const { money } = ticket;
  // A null stage is read as shipped, so the goods are not asked for again and the last step is
  // still listed. That step then gets an out-of-order block with the message for a later stage, so
  // it can be seen but not taken.
  const stage = ticket.stage ?? 'shipped';
  const isDelivery = ticket.handover.kind === 'delivery';
  // Such an order gets no settle step at all, and its dispatch and completion are blocked.
  // Confirming the goods stays open, so packing can go on while the payment is being verified.
  const isUnconfirmed = money.kind === 'owing' && money.origin === 'marketplace' && !money.canConfirmPayment;
  const unconfirmed = isUnconfirmed
    ? outOfOrder('Online payment is not confirmed. Verify it before dispatch or handover.')
    : null;
  const offline = (message: string): TicketBlock | null =>
    ticket.authority.kind === 'marketplace' && !viewer.online ? { reason: 'needs_connection', message } : null;

  const actions: TicketAction[] = [];
  const add = (command: TicketCommand, label: string, icon: TicketAction['icon'], block: TicketBlock | null) => {
    const requires = command.type === 'settle' ? TAKE_PAYMENT : FULFIL;
    // The viewer's block wins over the step's own. The override in checkTicketCommand relies on
    // that: it looks for cod_unpaid, which cannot show while the device is read-only or the
    // permission is missing, so a reason does not get anybody past those.
    actions.push({ command, label, icon, requires, blocked: viewerBlock(viewer, requires) ?? block });
  };
  if (!isAtOrPast(stage, 'packed'))
    add({ type: 'confirm_goods' }, ticket.lines.length > 0 ? 'Got everything' : 'Got the items', 'cube-outline', null);
  if (money.kind === 'owing' && !isUnconfirmed) {
    const cheque = money.origin === 'pos' && isWaitingOnCheque(ticket) ? codBlock(ticket) : null;
    add(
      { type: 'settle', method: 'cash' },
      'Take payment',
      'cash-outline',
      offline('Connect to confirm this marketplace payment.') ?? cheque,
    );
  }
  if (isDelivery && isBetween(stage, 'packed', 'shipped'))
    add(
      { type: 'dispatch' },
      'Send it out',
      'bicycle-outline',
      unconfirmed ?? offline('Connect so the buyer shipment update can be sent.'),
    );
  if (isAtOrPast(stage, isDelivery ? 'shipped' : 'packed') && stage !== 'delivered') {
    const block = ticket.stage
      ? (unconfirmed ?? codBlock(ticket))
      : outOfOrder(laterStageMessage(ticket.fulfillmentStatus));
    if (isDelivery) add({ type: 'complete' }, 'Confirm delivered', 'checkmark-done-outline', block);
    else add({ type: 'complete' }, 'Hand over', 'hand-left-outline', block);
  }

  // The first offered step in stepOrder is next, even when it is blocked. An unpaid
  // cash-on-delivery order that has been shipped offers settle and complete, and settle comes
  // first; for a till order on account complete does. A delivered order with nothing owing offers
  // no step, which leaves null.
  const [next = null] = stepOrder(ticket).flatMap((type) => actions.filter(({ command }) => command.type === type));
  return { actions, next };
}

function tenderBlock({ money }: FulfilmentTicket, method: string): TicketBlock | null {
  if (money.kind !== 'owing' || money.origin !== 'pos' || money.options.some((option) => option.method === method))
    return null;
  if (method !== 'on_account') return outOfOrder('That payment method is not available on this ticket.');
  return outOfOrder(
    money.onAccount
      ? "This order is already on the customer's account. Record a payment only when money is taken."
      : COD_ON_ACCOUNT_NOT_AVAILABLE_MESSAGE,
  );
}

/** Null when the command may run. */
export function checkTicketCommand(
  ticket: FulfilmentTicket,
  command: TicketCommand,
  viewer: TicketViewer,
): TicketBlock | null {
  // Steps are matched by type alone, so a mobile money command finds the settle step that was
  // offered with cash. Whether the method itself is allowed is left to tenderBlock at the end.
  const step = ticket.actions.find((action) => action.command.type === command.type);
  if (!step) return STEP_NOT_AVAILABLE;
  // The steps are shown while the rights load, but none is taken on trust.
  if (viewer.deviceWritable && viewer.permissionsReady === false)
    return { reason: 'needs_permission', message: 'Your permissions are still loading. Try again in a moment.' };

  const { codDelivery } = ticket;
  if (
    command.type === 'complete' &&
    codDelivery &&
    command.codOverrideReason !== undefined &&
    step.blocked?.reason === 'cod_unpaid'
  ) {
    const decision = decideCodDelivery({ ...codDelivery, overrideReason: command.codOverrideReason });
    return decision.ok ? null : { reason: decision.reason, message: decision.message };
  }
  // A card approved on the terminal is not among the ticket's options, so it skips the check of
  // the method. It still stops at a block on the step itself.
  return (
    step.blocked ?? (command.type === 'settle' && !command.onTerminal ? tenderBlock(ticket, command.method) : null)
  );
}
