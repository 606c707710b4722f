/*
 * Works out who is serving and what they may do, and runs their commands on a ticket.
 * useServeViewer joins the user's permissions with the state of the network and the offline block.
 * useTicketCommands checks a payment, applies the command through the function it is given, and
 * then tells the result by toast, cash drawer and refund notice.
 */
import { useEffect, useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { SECOND_MS } from '#lib/time.ts';
import { errorMessage } from '#lib/values.ts';
import { showInfoToast, showSuccessToast, showWarningToast } from '#platform/toast.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { isOfflineMutationBlocked } from '#services/auth/session/offline-read-only.ts';
import { openDrawerForCash } from '#services/printing/triggers.ts';
import type {
  FulfilmentTicket,
  TicketCommand,
  TicketOutcome,
  TicketViewer,
} from '#services/sales/fulfillment/tickets/types.ts';
import { mayTakePayment } from '#services/sales/payments/online/under-way.ts';
import { useAction } from '#ui/index.ts';
import { recordAsked } from '../asked-sum.ts';
import { tellShortRefunds } from '../short-refunds.ts';
import { useOrderViewer } from '../use-order-viewer.ts';
import { effectMessage } from './ticket-words.ts';

const RECHECK_MS = 5 * SECOND_MS;

export function useServeViewer(): TicketViewer {
  const { storeId, userId, role: jobRole, canFulfil, canTakePayment, permissionsReady } = useOrderViewer();
  const online = useNetworkStatus().isOnline;
  // The network state is among the keys, so the block is looked up again when the connection comes
  // or goes.
  const { data: blocked = false, reload } = useLocalQuery(
    (db) => isOfflineMutationBlocked(undefined, db),
    [storeId, online],
    { once: true },
  );
  // The block ends with the first sync, some time after the network is back.
  useEffect(() => {
    // The timer exists only while the block lasts. When a recheck finds it gone, the cleanup stops
    // the timer.
    if (!blocked) return;
    const timer = setInterval(reload, RECHECK_MS);
    return () => clearInterval(timer);
  }, [blocked, reload]);
  return { userId, jobRole, canFulfil, canTakePayment, permissionsReady, online, deviceWritable: !blocked };
}

/** Runs one command at a time on the open ticket, and says what came of it. */
export function useTicketCommands(
  ticket: FulfilmentTicket | null,
  apply: (command: TicketCommand) => Promise<TicketOutcome>,
  currency: string,
) {
  // The ticket's id is kept with the message, so that a failure on one ticket does not show on the
  // next one opened.
  const [failure, setFailure] = useState<{ ticketId?: string; message: string } | null>(null);
  function refuse(message: string): void {
    setFailure({ ticketId: ticket?.id, message });
    showWarningToast(message);
  }
  const { run, busy } = useAction(async (command: TicketCommand) => {
    if (!ticket) return;
    try {
      // This comes before any sum is asked for or recorded. A refusal here ends the run with no
      // message from this hook.
      if (command.type === 'settle' && !(await mayTakePayment({ storeId: ticket.storeId, saleId: ticket.id }))) return;
      const asked = command.type === 'settle' && command.sums;
      // The command is applied from inside recordAsked, with the sums which that hands back in
      // place of the original ones. An empty outcome means there is nothing to report.
      const outcome = asked
        ? await recordAsked(asked.askedCents, currency, (sums) => apply({ ...command, sums }))
        : await apply(command);
      if (!outcome) return;
      if (outcome.status === 'rejected')
        return refuse([outcome.reason.message, outcome.reason.because].filter(Boolean).join(' '));
      // A rejection has returned by now, so an old error is cleared both by success and by a
      // command that had nothing to do. The latter stops at the next line, without drawer or
      // refunds.
      setFailure(null);
      if (outcome.status === 'noop') return showInfoToast('Already done');
      // There is one toast at a time.
      const messages = outcome.effects.flatMap((effect) => effectMessage(effect, currency) ?? []);
      if (messages.length > 0) showSuccessToast(messages.join('. '));
      // The drawer is not waited for, so the refund notice below is not held up by it.
      if (command.type === 'settle' && command.method === 'cash') void openDrawerForCash();
      // The `|| []` drops effects of other kinds and short picks without a refund, as flatMap adds
      // nothing for an empty list.
      const refunds = outcome.effects.flatMap((effect) => (effect.kind === 'short_picked' && effect.refund) || []);
      await tellShortRefunds(refunds, currency);
    } catch (error) {
      console.error('[ServeScreen] Ticket command failed:', error);
      refuse(errorMessage(error, 'Could not update this ticket.'));
    }
  });
  // The message is given out only while the ticket it belongs to is the open one.
  return { run, busy, refuse, error: failure?.ticketId === ticket?.id ? failure?.message : undefined };
}

export type TicketCommands = ReturnType<typeof useTicketCommands>;
