// The counter takes the same steps as the Serve tab, through the same checks.
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { formatCurrency } from '#lib/money.ts';
import { confirm } from '#platform/alerts.ts';
import { applyTicketCommand } from '#services/sales/fulfillment/tickets/commands.ts';
import { loadFulfilmentTicket } from '#services/sales/fulfillment/tickets/load-tickets.ts';
import type { TicketCommand } from '#services/sales/fulfillment/tickets/types.ts';
import { inFull } from '../asked-sum.ts';
import { useServeViewer, useTicketCommands } from '../serve/use-ticket-commands.ts';

/**
 * Loads the order behind a counter ticket and returns the ticket commands together with two steps
 * that need more work first: marking lines short and taking a card.
 */
export function useCounterSteps(storeId: string, saleId: string, currency: string) {
  const viewer = useServeViewer();
  const query = useLocalQuery(
    (db) => loadFulfilmentTicket({ storeId, saleId, viewer }, db),
    [storeId, saleId, JSON.stringify(viewer)],
  );
  // Null while loading and after a failed read; `loadError` tells the two apart.
  const order = query.data ?? null;
  const apply = (command: TicketCommand) => applyTicketCommand({ ticketId: saleId, storeId, command, viewer });
  const commands = useTicketCommands(order, apply, currency);
  // Any money state other than 'owing' counts as nothing owed.
  const owedCents = order?.money.kind === 'owing' ? order.money.outstandingCents : 0;

  async function markShort(lineIds: readonly string[]): Promise<void> {
    if (!order || lineIds.length === 0) return;
    // With every line short there is nothing left to supply, so the user must agree to the
    // cancellation first.
    const isAll = lineIds.length === order.lines.length;
    if (isAll && !(await confirm('Nothing to supply', 'This cancels the order.', { confirmText: 'Cancel order' })))
      return;
    // Sends all lines, not just the short ones: with 2 of A and 3 of B, and B short, A goes as 2
    // and B as 0.
    const lines = order.lines.map(({ id, selectedQuantity }) => ({
      itemId: id,
      fulfilledSelectedQuantity: lineIds.includes(id) ? 0 : selectedQuantity,
    }));
    await commands.run({ type: 'confirm_goods', lines });
  }

  async function takeCard(cents: number): Promise<void> {
    // The app relies on the user's word for the terminal's approval; declining records nothing.
    const question = `Record ${formatCurrency(cents, currency)} only once the card terminal has approved it.`;
    if (await confirm('Paid by card?', question, { confirmText: 'Approved' }))
      await commands.run({ type: 'settle', method: 'card', onTerminal: true, sums: inFull(cents) });
  }

  return { ...commands, order, owedCents, loadError: query.error, refresh: query.reload, markShort, takeCard };
}
