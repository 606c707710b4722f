/*
 * Shows how far a ticket has come, as a numbered list of steps and, in a phone-only block, as the
 * current step alone. Both are worked out from the ticket on each render and nothing is stored
 * here. stepsOf builds the steps and puts them in order, then TicketProgress finds the current one
 * by matching the ticket's next command.
 */
import { isWaitingOnCheque, stepOrder } from '#services/sales/fulfillment/tickets/steps.ts';
import type { FulfilmentTicket } from '#services/sales/fulfillment/tickets/types.ts';
import { cx, Icon, Stack, Text } from '#ui/index.ts';
import styles from './ticket-progress.module.css';
import { actionOf, moneyLabel } from './ticket-words.ts';

function stepsOf(ticket: FulfilmentTicket, ticks: readonly string[], currency: string) {
  // An action that the ticket no longer offers is read as a step already taken.
  const goodsDone = !actionOf(ticket, 'confirm_goods');
  const isDelivery = ticket.handover.kind === 'delivery';
  const isHandedOver = ticket.stage === 'delivered';
  const total = ticket.lines.length;
  // Counting the ticket's own lines keeps stale ticks out of the sum. With two of three lines
  // ticked the detail is 2/3; once the goods are confirmed it is 3/3, whatever was ticked.
  const ticked = ticket.lines.filter(({ id }) => ticks.includes(id)).length;
  const money = isWaitingOnCheque(ticket) ? 'Cheque not cleared' : moneyLabel(ticket, currency);
  // A missing dispatch action counts as sent only once the goods are confirmed too, so a ticket
  // that does not offer dispatch yet is not marked done early.
  const send = { type: 'dispatch', label: 'Send it out', done: goodsDone && !actionOf(ticket, 'dispatch'), detail: '' };
  // A step type missing from this list would get index -1 in the sort below and land first.
  const order: string[] = stepOrder(ticket);
  return [
    {
      type: 'confirm_goods',
      label: 'Got the items',
      done: goodsDone,
      detail: `${goodsDone ? total : ticked}/${total}`,
    },
    { type: 'settle', label: 'Take payment', done: ticket.money.kind === 'settled', detail: money },
    ...(isDelivery ? [send] : []),
    {
      type: 'complete',
      label: isDelivery ? 'Confirm delivered' : 'Hand over',
      done: isHandedOver,
      detail: isHandedOver ? 'Done' : '',
    },
  ].sort((a, b) => order.indexOf(a.type) - order.indexOf(b.type));
}

/** `ticks` are the lines that somebody has in hand. */
export function TicketProgress(props: { ticket: FulfilmentTicket; ticks: readonly string[]; currency: string }) {
  const { next } = props.ticket;
  const steps = stepsOf(props.ticket, props.ticks, props.currency);
  // With no next command, or one that matches no step, the last step stands in.
  const current = steps.find(({ type }) => type === next?.command.type) ?? steps.at(-1);
  return (
    <Stack gap="sm">
      <div className="phone-only">
        <Text as="p" variant="xs" tone="muted">
          {next && current ? `Step ${steps.indexOf(current) + 1} of ${steps.length}` : 'Complete'}
        </Text>
        <Text weight="bold">{next ? current?.label : 'Order complete'}</Text>{' '}
        <Text tone="muted">{current?.detail}</Text>
      </div>
      <ol aria-label="Steps" className={styles.steps}>
        {steps.map((step, index) => (
          <li
            key={step.type}
            aria-current={step === current ? 'step' : undefined}
            className={cx(step.done && styles.done)}
          >
            <span className={styles.label}>
              {step.done ? <Icon name="checkmark" size={16} label="Done" /> : `${index + 1}.`} {step.label}
            </span>
            <Text variant="xs" tone="muted" numeric className={styles.label}>
              {step.detail}
            </Text>
          </li>
        ))}
      </ol>
    </Stack>
  );
}
