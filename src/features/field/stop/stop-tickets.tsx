/*
 * Lists the customer's orders that wait for delivery and lets the rep hand each one over from the
 * van. The list is a local query, and each ticket runs its own delivery and keeps its own state. A
 * delivery can succeed, fail with a message, ask for a reason to hand over goods that are not
 * fully paid, or lead to Collect. The reason goes back through the same action as the first
 * attempt, so both take the same path.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { CodOverrideReasonModal } from '#features/orders/cod-override.tsx';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { formatCurrency } from '#lib/money.ts';
import { suppliedLineCents } from '#lib/trade/orders/short-supply.ts';
import { errorMessage } from '#lib/values.ts';
import type { AgentVisit } from '#services/field/agent-visit-service.ts';
import { stopHubWhenLabel } from '#services/field/stop/customer-brief.ts';
import { fulfillTicketFromFieldBag, loadCustomerTickets } from '#services/field/stop/field-tickets.ts';
import type { FulfilmentTicket } from '#services/sales/fulfillment/tickets/types.ts';
import type { FieldSellGate } from '#services/till/checkout/field-sell-gate.ts';
import {
  Button,
  confirm,
  EmptyState,
  ListRow,
  LoadState,
  MetaTitle,
  moneyFigure,
  showInfo,
  showSuccessToast,
  Total,
  useAction,
} from '#ui/index.ts';
import { visitForAction } from '../gate/ensure-ready.ts';
import styles from './stop.module.css';

interface StopTicketsProps {
  visit: AgentVisit;
  gate: FieldSellGate;
  online: boolean;
  currency: string;
  /** Left out for a rep who may not take money. */
  onCollect?(saleId: string): void;
  emptyClassName?: string;
}

/** Beside a bare total, a rep would ask for money that is paid already. */
function moneyLabel({ codDelivery, money }: FulfilmentTicket): string {
  // A cash on delivery ticket is settled by this first check, so it reads 'Owes' whatever its
  // money says. 'On account' needs both the pos origin and onAccount; other unsettled tickets read
  // 'Unpaid'.
  if (codDelivery) return 'Owes';
  if (money.kind === 'settled') return 'Paid';
  return money.origin === 'pos' && money.onAccount ? 'On account' : 'Unpaid';
}

/**
 * Only the look depends on next: the first ticket gets the primary button, but the others can be
 * delivered just as well.
 */
function Ticket({ ticket, next, ...props }: StopTicketsProps & { ticket: FulfilmentTicket; next: boolean }) {
  const { visit, gate, online, currency, onCollect } = props;
  const { role: jobRole } = usePermission();
  // Doubles as the switch of the reason modal: null keeps it closed, and any amount, 0 included,
  // opens it.
  const [owedCents, setOwedCents] = useState<number | null>(null);

  // Runs without a reason from the Deliver button, and with one when the modal submits.
  const deliver = useAction(async (codOverrideReason?: string) => {
    // The goods leave from this location, so without one there is nothing to deliver from and the
    // press does nothing.
    if (!gate.locationId) return;
    const current = await visitForAction(visit, 'fulfill');
    if (!current) return;
    try {
      const result = await fulfillTicketFromFieldBag({
        saleId: ticket.id,
        storeId: visit.store_id,
        visitId: current.id,
        bagLocationId: gate.locationId,
        actorId: visit.agent_user_id,
        online,
        jobRole,
        codOverrideReason,
      });
      // Set from every result. A refusal that allows an override with 2500 owed opens the modal at
      // 2500; submitting a reason that succeeds sets null and closes it. A throw never gets here,
      // so the modal stays as it was.
      setOwedCents(!result.ok && result.codOverride?.allowed ? result.codOverride.owedCents : null);
      if (result.ok) return showSuccessToast('Delivered');
      if (result.codOverride?.allowed) return;
      // No codOverride means the refusal is not one that payment could lift, and no onCollect
      // means the rep may not take it. Either way the message is all there is to show.
      if (!result.codOverride || !onCollect) return showInfo('Not delivered', result.message);
      if (await confirm('Not fully paid', result.message, { confirmText: 'Collect' })) onCollect(ticket.id);
    } catch (error) {
      showInfo('Not delivered', errorMessage(error));
    }
  });

  // Once its goods are out of stock, an empty van does not hold a ticket back.
  const mayDeliver = gate.canFulfill || (gate.assigned && ticket.goods.kind !== 'deferred');
  // When present, its owedCents replaces the order total. The fallback is for null or undefined
  // only: 0 owed on an order of 8000 shows 0, not 8000.
  const cod = ticket.codDelivery;
  return (
    <section aria-label={`Order ${ticket.code}`} className={styles.ticket}>
      <MetaTitle as="h2">
        {ticket.code} · {stopHubWhenLabel(ticket.placedAt)}
      </MetaTitle>
      <div>
        {ticket.lines.map((line) => (
          <ListRow
            key={line.id}
            dense
            leading={<span className={styles.count}>{line.fulfilledSelectedQuantity ?? line.selectedQuantity}</span>}
            title={line.name}
            subtitle={line.unitName}
            {...moneyFigure(suppliedLineCents(line), currency)}
          />
        ))}
      </div>
      <div className={styles.settle} data-foot="line">
        <Total
          label={moneyLabel(ticket)}
          note={cod && 'CoD'}
          cents={cod?.owedCents ?? ticket.charges.totalCents}
          currency={currency}
        />
        <Button
          size="next"
          variant={next ? 'primary' : 'secondary'}
          title="Deliver"
          disabled={!mayDeliver}
          loading={deliver.busy}
          onPress={() => deliver.run()}
        />
      </div>
      <CodOverrideReasonModal
        visible={owedCents !== null}
        owedLabel={formatCurrency(owedCents, currency)}
        busy={deliver.busy}
        onCancel={() => setOwedCents(null)}
        onSubmit={deliver.run}
      />
    </section>
  );
}

/**
 * Being online is part of the query's dependencies, so the list is loaded again when the
 * connection comes or goes.
 */
export function StopTickets(props: StopTicketsProps) {
  const { store_id, customer_id, agent_user_id: actorId } = props.visit;
  const tickets = useLocalQuery(
    (db) => loadCustomerTickets(store_id, customer_id, { actorId, online: props.online }, db),
    [store_id, customer_id, actorId, props.online],
  );
  const empty = <EmptyState icon="cube-outline" title="Nothing to deliver here" className={props.emptyClassName} />;
  return (
    <LoadState of={tickets} empty={empty} skeleton={<span />}>
      {(rows) => rows.map((ticket, index) => <Ticket key={ticket.id} {...props} ticket={ticket} next={index === 0} />)}
    </LoadState>
  );
}
