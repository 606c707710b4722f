/*
 * Shows one counter ticket with its lines, its history and a single button for the next step. The
 * `ticket` prop supplies what is displayed, while the order loaded by `useCounterSteps` decides
 * which steps are open, what is owed and whether a step is blocked. Steps that need an answer
 * first open a sheet, and its result goes back through the same hook. Moving to another ticket and
 * holding this one are left to the parent.
 */
import { type ReactNode, useState } from 'react';
import { formatCurrency } from '#lib/money.ts';
import { countText } from '#lib/trade/goods/unit-counts.ts';
import { dotted } from '#lib/values.ts';
import { router } from '#platform/navigation.ts';
import {
  type CounterTender,
  type CounterTicket,
  isTicketClosed,
  TENDER_LABELS,
} from '#services/sales/fulfillment/counter/counter-ticket.ts';
import {
  Banner,
  Button,
  Card,
  IconButton,
  type IconName,
  ListRow,
  Panel,
  Sheet,
  Stack,
  Text,
  Total,
  WorkPage,
} from '#ui/index.ts';
import { inFull } from '../asked-sum.ts';
import { TicketMomoPrompt } from '../serve/ticket-payment.tsx';
import { ticketsHref } from '../serve/ticket-route.ts';
import { actionOf } from '../serve/ticket-words.ts';
import { useFulfilmentMode } from '../use-fulfillment-mode.ts';
import { TicketBadges } from './counter-queue.tsx';
import { type CounterException, MoreSheet, ShortItemsSheet, TenderSheet } from './counter-sheets.tsx';
import { useCounterSteps } from './use-counter-steps.ts';

/**
 * Keyed by command type, and shown only when the step isn't blocked; a blocked step shows its
 * reason instead.
 */
const HINTS = {
  confirm_goods: 'Every line is here and packed',
  settle: 'Choose how the customer pays',
  dispatch: 'It leaves with the rider',
  complete: 'The customer has the goods',
};

/**
 * The order of the keys is the order of the rows in the "Something else" sheet.
 */
const EXCEPTIONS = {
  short: { label: 'Something is short', detail: 'Pack the order without some lines', icon: 'remove-circle-outline' },
  tender: { label: 'Take payment now', detail: 'Ahead of the next step', icon: 'cash-outline' },
  hold: { label: 'Put on hold', detail: 'Serve the next customer first', icon: 'pause-outline' },
  resume: { label: 'Take off hold', detail: 'Back into the queue', icon: 'play-outline' },
  serve: { label: 'Open on Process', detail: 'Part of a line, an override, or cancelling', icon: 'receipt-outline' },
} as const;

type ExceptionId = keyof typeof EXCEPTIONS;

interface NextAction {
  label: string;
  /**
   * Stands under the button and is also read out as part of its label, so a disabled button still
   * says why.
   */
  hint: string;
  icon: IconName;
  tone?: 'success';
  disabled?: boolean;
  onPress(): unknown;
}

interface SoFarProps {
  ticket: CounterTicket;
  /**
   * Comes from the loaded order and is 0 until that has loaded, in which case the panel shows the
   * ticket's total.
   */
  owedCents: number;
  currency: string;
  action: NextAction | null;
  busy: boolean;
}

/** What has happened to the ticket, and under it the next step. */
function SoFarPanel({ ticket, owedCents, currency, action, busy }: SoFarProps) {
  // False when there is no fee, which lets the note fall back to the tender used. The fee is
  // called separate because it isn't added to the figure shown.
  const fee =
    ticket.deliveryFeeCents > 0 && `Delivery fee ${formatCurrency(ticket.deliveryFeeCents, currency)} (separate)`;
  // With 3000 still owed on a 5000 ticket the line reads "Owes" 3000; with 0 owed it reads "Total"
  // 5000.
  return (
    <Panel
      title="So far"
      footer={
        <>
          <Total
            label={owedCents > 0 ? 'Owes' : 'Total'}
            note={fee || (ticket.tenderMethod ? TENDER_LABELS[ticket.tenderMethod] : undefined)}
            cents={owedCents || ticket.totalCents}
            currency={currency}
          />
          {action && (
            <Button
              size="next"
              title={action.label}
              icon={action.icon}
              style={action.tone && !action.disabled ? { background: 'var(--success-fill)' } : undefined}
              aria-label={`${action.label}. ${action.hint}`}
              disabled={action.disabled || busy}
              onPress={action.onPress}
            />
          )}
          <Text variant="sm" tone={action?.disabled ? 'warning' : 'muted'} align="center" style={{ width: '100%' }}>
            {action?.hint}
          </Text>
        </>
      }
    >
      {ticket.trail.map(({ id, label, detail, at }) => (
        <ListRow key={id} dense title={label} subtitle={detail} note={at} />
      ))}
    </Panel>
  );
}

interface CounterTicketPageProps {
  ticket: CounterTicket;
  storeId: string;
  currency: string;
  /** Above the ticket: the queue's strip. */
  top: ReactNode;
  /**
   * Undefined when no other ticket is open; the last button then leads back to the queue.
   */
  nextOpenId: string | undefined;
  /**
   * Null leaves the ticket and shows the queue.
   */
  onSelect(id: string | null): void;
  onHold(held: boolean): void;
}

export function CounterTicketPage({
  ticket,
  storeId,
  currency,
  top,
  nextOpenId,
  onSelect,
  onHold,
}: CounterTicketPageProps) {
  const steps = useCounterSteps(storeId, ticket.id, currency);
  const { order, owedCents } = steps;
  const { mode } = useFulfilmentMode();
  // One value for all the sheets, so two can never be open together.
  const [sheet, setSheet] = useState<'tender' | 'momo' | 'short' | 'more' | null>(null);
  const onClose = () => setSheet(null);
  /** The sheet goes on saying what the customer was told, whatever a colleague changes meanwhile. */
  const [askedCents, setAskedCents] = useState(0);
  // Fixes the sum at the moment of asking. The tender sheet shows it as its total, and cash and
  // card are recorded for this same sum even if the order is reloaded with another amount.
  function askForMoney() {
    setAskedCents(owedCents);
    setSheet('tender');
  }
  // True only for a step the order has and that nothing blocks. A missing step gives undefined,
  // not null, and so counts as not allowed.
  const mayDo = (type: 'confirm_goods' | 'settle') => order !== null && actionOf(order, type)?.blocked === null;

  function nextAction(): NextAction | null {
    // Once loaded, the order decides: with no next step, this ticket is finished. Until then the
    // ticket's own closed state stands in, so a closed ticket offers the way onward at once.
    if (order ? !order.next : isTicketClosed(ticket)) {
      const words = nextOpenId
        ? { label: 'Next customer', hint: 'Open the next ticket in the queue' }
        : { label: 'Back to the queue', hint: 'Everything on this ticket is done' };
      return { ...words, icon: 'arrow-forward', onPress: () => onSelect(nextOpenId ?? null) };
    }
    // Reached without an order only while an open ticket is loading or couldn't be read; no button
    // is shown then.
    if (!order?.next) return null;
    const { command, label, icon, blocked } = order.next;
    return {
      label,
      icon,
      hint: blocked?.message ?? HINTS[command.type],
      tone: command.type === 'complete' ? 'success' : undefined,
      disabled: blocked !== null,
      // Settling needs a payment method first, so it opens the tender sheet; the other commands
      // run as they are.
      onPress: () => (command.type === 'settle' ? askForMoney() : steps.run(command)),
    };
  }

  function takeTender(tender: CounterTender) {
    // False for a marketplace order, and also when no order is loaded.
    const isAtTill = order?.authority.kind === 'local';
    // Mobile money continues in its own sheet, which records nothing until the payment comes
    // through. Any other choice closes the sheet before its step runs.
    setSheet(tender === 'momo' && isAtTill ? 'momo' : null);
    // Comes before the till check because cash is accepted for marketplace orders as well.
    if (tender === 'cash') return steps.run({ type: 'settle', method: 'cash', sums: inFull(askedCents) });
    if (!isAtTill) return steps.refuse('A marketplace order is paid in cash at the door.');
    if (tender === 'card') return steps.takeCard(askedCents);
    // Carries no sums, since no money changes hands. Mobile money at the till passes all these
    // lines untouched, as its sheet is already open.
    if (tender === 'account') return steps.run({ type: 'settle', method: 'on_account' });
  }

  // "Something is short" is offered only while no line has a fulfilled quantity recorded, so goods
  // already confirmed aren't counted again. Taking payment is left out when it is already the next
  // step, and exactly one of hold and resume is ever offered.
  const offered: Record<ExceptionId, boolean> = {
    short:
      mayDo('confirm_goods') &&
      Boolean(order?.lines.length) &&
      !order?.lines.some((line) => line.fulfilledSelectedQuantity !== null),
    tender: mayDo('settle') && order?.next?.command.type !== 'settle',
    hold: !ticket.onHold,
    resume: ticket.onHold,
    serve: mode === 'tickets',
  };
  const exceptions = (Object.keys(EXCEPTIONS) as ExceptionId[])
    .filter((id) => offered[id])
    .map((id): CounterException<ExceptionId> => ({ id, ...EXCEPTIONS[id] }));
  function pick(id: ExceptionId): void {
    // Must come before `askForMoney`, which sets the sheet to 'tender'; the last value set wins,
    // so the other way round the tender sheet would never open.
    setSheet(id === 'short' ? id : null);
    if (id === 'tender') askForMoney();
    if (id === 'hold' || id === 'resume') onHold(id === 'hold');
    if (id === 'serve') router.push(ticketsHref(ticket.id));
  }

  // A failed step is reported ahead of a failed load.
  const problem = steps.error ?? (steps.loadError && 'Could not read this ticket.');
  return (
    <>
      <WorkPage
        follow="after"
        title={ticket.customerName}
        subtitle={dotted(
          ticket.number,
          ticket.customerDetail,
          ticket.channelLabel,
          ticket.placedLabel,
          ticket.dueLabel,
        )}
        onBack={() => onSelect(null)}
        actions={
          order?.next && (
            <IconButton icon="ellipsis-horizontal" label="Something else" onPress={() => setSheet('more')} />
          )
        }
        top={top}
        panel={
          <SoFarPanel
            ticket={ticket}
            owedCents={owedCents}
            currency={currency}
            action={nextAction()}
            busy={steps.busy}
          />
        }
      >
        <Stack gap="md">
          <TicketBadges ticket={ticket} />
          {problem && <Banner tone="warning">{problem}</Banner>}
          {order?.note && <Text as="p">{order.note}</Text>}
          <Card padded={false}>
            {ticket.items.map(({ id, name, qty, uom, unitPriceCents, short }) => (
              <ListRow
                key={id}
                title={name}
                subtitle={`${countText({ quantity: qty, unit: uom })} × ${formatCurrency(unitPriceCents, currency)}`}
                value={formatCurrency(Math.round(qty * unitPriceCents), currency)}
                note={short && 'Short'}
                noteTone="warning"
              />
            ))}
          </Card>
        </Stack>
      </WorkPage>
      <TenderSheet
        visible={sheet === 'tender'}
        ticket={{ ...ticket, totalCents: askedCents }}
        currency={currency}
        onClose={onClose}
        onTender={takeTender}
      />
      <MoreSheet visible={sheet === 'more'} ticket={ticket} exceptions={exceptions} onClose={onClose} onPick={pick} />
      <ShortItemsSheet
        visible={sheet === 'short'}
        ticket={ticket}
        currency={currency}
        onClose={onClose}
        onConfirm={(lineIds) => {
          // Closes first, because marking every line short asks for confirmation and that question
          // shouldn't open over this sheet.
          onClose();
          void steps.markShort(lineIds);
        }}
      />
      {order && sheet === 'momo' && (
        <Sheet visible title={TENDER_LABELS.momo} subtitle={ticket.customerName} onClose={onClose}>
          <TicketMomoPrompt
            ticket={order}
            currency={currency}
            onPaid={() => {
              onClose();
              // The payment was made outside `steps.run`, so the order is read again here to show
              // it.
              steps.refresh();
            }}
          />
        </Sheet>
      )}
    </>
  );
}
