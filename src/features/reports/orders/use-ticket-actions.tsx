/*
 * Gives the tickets of a list their actions: collecting a payment, previewing a receipt,
 * correcting the sale and opening it in the orders tab. One shared state holds which dialog is
 * open, and its setters are handed out as the actions. Each ticket then reads its own sale record
 * and combines it with that shared object to tell what can still be undone.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useOrderCorrections } from '#features/orders/desk/use-order-corrections.tsx';
import { useOrderViewer } from '#features/orders/use-order-viewer.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { nowMs } from '#lib/time.ts';
import { router } from '#platform/navigation.ts';
import { isReturnTicket, type OrderTicket } from '#services/reports/orders/tickets.ts';
import { loadSaleToReturn } from '#services/sales/returns/returned-so-far.ts';
import { CollectPayment } from './collect-payment.tsx';
import { ReceiptPreview } from './receipt-preview.tsx';
import type { Place } from './use-order-report.ts';

export const SETTLE_LABEL = 'Record payment';

/**
 * The current time goes along, so that opening the same order again later gives different route
 * parameters.
 */
export const openInOrders = (openOrderId: string): void =>
  router.push({ pathname: '/(tabs)/orders', params: { openOrderId, openedAt: String(nowMs()) } });

/** The dialogs behind a ticket's buttons. Draw them outside the list, whose rows come and go. */
export function useTicketActions({ currency }: Place) {
  const corrections = useOrderCorrections(useOrderViewer(), currency);
  // The ticket itself is the open state: null means that the dialog is closed.
  const [paying, collect] = useState<OrderTicket | null>(null);
  const [previewed, viewReceipt] = useState<OrderTicket | null>(null);
  const dialogs = (
    <>
      {corrections.dialogs}
      {paying && <CollectPayment ticket={paying} currency={currency} onClose={() => collect(null)} />}
      {previewed && <ReceiptPreview ticket={previewed} onClose={() => viewReceipt(null)} />}
    </>
  );
  return { corrections, collect, viewReceipt, dialogs };
}

export type TicketActions = ReturnType<typeof useTicketActions>;

/** The ways back from one ticket that are open to this user. */
export function useTicketCorrections(ticket: OrderTicket, { corrections }: TicketActions) {
  const { can } = usePermission();
  // A return ticket cannot itself be returned, so nothing is loaded for it and the answer is null.
  const read = useLocalQuery(
    async (db) => (isReturnTicket(ticket) ? null : loadSaleToReturn(ticket.storeId, ticket.id, db)),
    [ticket.id],
  );
  // Until the read has ended both are null, which keeps the return and the other corrections
  // closed.
  const { sale: record = null, refusal = null } = (read.loading ? null : read.data) ?? {};
  const mayReturn = can('orders', 'refund');
  return {
    canReturn: record !== null && refusal === null && mayReturn,
    whyNoReturn: mayReturn ? refusal : null,
    isLoadingReturn: corrections.returning.busy,
    // Does nothing while there is no record.
    onReturnItems: () => record && corrections.returning.start(record),
    /** Edit, cancel, credit note and void. */
    others: record ? corrections.actionsOf(record).filter(({ key }) => key !== 'return') : [],
  };
}
