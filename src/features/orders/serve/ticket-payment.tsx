/*
 * Takes payment for a ticket in cash or by MoMo, or explains why none can be taken now.
 * TicketPayment holds the chosen tender because two parts need it: Tender draws the choice and
 * records cash through the ticket commands, while the MoMo prompt runs its own charge and reports
 * back through onPaid. Sums come from the ticket and are not typed in here.
 */
import { useState } from 'react';
import { DirectReceivePrompt } from '#features/sales/payments/direct-receive-prompt.tsx';
import { formatCurrency } from '#lib/money.ts';
import { COD_CHEQUE_WAITING_PAYMENT_MESSAGE } from '#lib/trade/orders/unpaid-handover.ts';
import { confirm } from '#platform/alerts.ts';
import { showSuccessToast } from '#platform/toast.ts';
import { isNamedCustomerOf } from '#services/sales/fulfillment/orders/cancel-eligibility.ts';
import { isWaitingOnCheque } from '#services/sales/fulfillment/tickets/steps.ts';
import type { FulfilmentTicket } from '#services/sales/fulfillment/tickets/types.ts';
import type { MomoPhase } from '#services/sales/payments/online/momo-flow.ts';
import { Banner, Button, Card, FilterChip, Money, Row, Section, Stack, StatusBadge, Text } from '#ui/index.ts';
import { inFull } from '../asked-sum.ts';
import { FeeToCollect } from '../delivery/fee-to-collect.tsx';
import { actionOf, moneyLabel } from './ticket-words.ts';
import type { TicketCommands } from './use-ticket-commands.ts';

/**
 * The keys are also the TenderId type, so a new payment method needs its label here before its
 * chip can be drawn.
 */
const TENDERS = { cash: 'Cash', mobile_money: 'MoMo' };

interface MomoProps {
  ticket: FulfilmentTicket;
  currency: string;
  onPaid(): void;
  onPhaseChange?(phase: MomoPhase): void;
}

/**
 * Asks for the remaining due, or for the outstanding sum when that is zero: with 0 due and 5000
 * outstanding it asks for 5000. A ticket that is neither due nor owing gives 0.
 */
export function TicketMomoPrompt({ ticket, currency, onPaid, onPhaseChange }: MomoProps) {
  const { storeId, customerId, customerPhone, money } = ticket;
  return (
    <DirectReceivePrompt
      compact
      storeId={storeId}
      customerId={customerId}
      customerPhone={customerPhone}
      currency={currency}
      onPhaseChange={onPhaseChange}
      saleId={ticket.id}
      amountCents={ticket.charges.remainingDueCents || (money.kind === 'owing' ? money.outstandingCents : 0)}
      isNamedCustomer={isNamedCustomerOf(ticket)}
      onPaid={() => {
        showSuccessToast('MoMo paid — held in escrow');
        onPaid();
      }}
    />
  );
}

type PaymentProps = MomoProps & { commands: TicketCommands };

type TenderId = keyof typeof TENDERS;

function Tender(props: PaymentProps & { tender: TenderId; onTender(tender: TenderId): void }) {
  const { ticket, currency, commands, tender } = props;
  const { money } = ticket;
  const blocked = actionOf(ticket, 'settle')?.blocked;
  // Shared by the marketplace and the cash case, which differ only in the title. It stands out as
  // primary only when settling is the ticket's next step.
  const record = (title: string) => (
    <Button
      size="lg"
      title={title}
      variant={ticket.next?.command.type === 'settle' ? 'primary' : 'secondary'}
      disabled={Boolean(blocked) || commands.busy}
      onPress={async () => {
        // The sum in the question and the sum recorded are the same value, taken when the button
        // is pressed, so the user confirms exactly what is stored.
        const cents = money.kind === 'owing' ? money.outstandingCents : 0;
        const question = `${formatCurrency(cents, currency)} in cash from ${ticket.customerName}.`;
        if (await confirm('Take payment', question, { confirmText: 'Cash received' }))
          await commands.run({ type: 'settle', method: 'cash', sums: inFull(cents) });
      }}
    />
  );

  // The order of these checks matters. Settled comes first so that a paid ticket never reaches a
  // record button, and a cheque still awaited comes before the origin so that cash is not offered
  // in its place.
  if (money.kind === 'settled')
    return (
      <Banner tone="success">{`${moneyLabel(ticket, currency)} · ${formatCurrency(ticket.charges.totalCents, currency)}`}</Banner>
    );
  if (isWaitingOnCheque(ticket)) return <Banner tone="warning">{COD_CHEQUE_WAITING_PAYMENT_MESSAGE}</Banner>;
  // No chips are drawn here: a marketplace order is either confirmed as a whole or held back until
  // its online payment is.
  if (money.origin === 'marketplace') {
    if (!money.canConfirmPayment)
      return <Banner tone="warning">Online payment is not confirmed. Verify it before dispatch or handover.</Banner>;
    return (
      <>
        <Text as="p">Marketplace cash on delivery is confirmed online.</Text>
        {record('Confirm payment')}
      </>
    );
  }
  // For MoMo only the chips and any block message appear here, as the prompt itself is drawn by
  // TicketPayment below.
  return (
    <>
      {money.onAccount && (
        <Text as="p">On {ticket.customerName}'s account. Record a payment only if they pay now.</Text>
      )}
      <Row gap="sm" role="group" aria-label="Payment method">
        {money.options.map(({ method }) => (
          <FilterChip
            key={method}
            label={TENDERS[method]}
            selected={method === tender}
            onPress={() => props.onTender(method)}
          />
        ))}
      </Row>
      {blocked && <Text tone="muted">{blocked.message}</Text>}
      {tender === 'cash' && record(`Record ${formatCurrency(money.outstandingCents, currency)}`)}
    </>
  );
}

export function TicketPayment(props: PaymentProps) {
  const { ticket, currency } = props;
  const { remainingDueCents, totalCents, shippingCents } = ticket.charges;
  const [tender, setTender] = useState<TenderId>('cash');
  // A sync may settle the ticket before the prompt has heard. The prompt stays until it has said that the money came.
  const [isCharging, setCharging] = useState(false);
  // Compared with null on purpose: without a settle action the value is undefined, and that must
  // not count as permission to charge.
  const mayCharge = actionOf(ticket, 'settle')?.blocked === null;
  // When this is zero or absent the heading shows the order's total instead. A paid order of 12000
  // thus reads 12000 beside "Done" and not 0.
  const owed = isWaitingOnCheque(ticket) ? ticket.codDelivery?.owedCents : remainingDueCents;
  // Any phase past 'entry' keeps the prompt mounted even if mayCharge turns false meanwhile. Once
  // paid, the tender goes back to cash, which removes the prompt, and then the parent is told.
  return (
    <Section
      title="Take payment"
      action={
        <Row gap="sm">
          {/* Or somebody would ask for the money again. */}
          {ticket.money.kind === 'settled' && <StatusBadge tone="success" label="Done" />}
          <Money exact variant="lg" weight="bold" cents={owed || totalCents} currency={currency} />
        </Row>
      }
    >
      <Card>
        <Stack gap="md">
          {Boolean(shippingCents) && (
            <Text tone="muted">Delivery fee {formatCurrency(shippingCents ?? 0, currency)} (separate)</Text>
          )}
          <Tender {...props} tender={tender} onTender={setTender} />
          {tender === 'mobile_money' && (isCharging || mayCharge) && (
            <TicketMomoPrompt
              {...props}
              onPhaseChange={(phase) => setCharging(phase !== 'entry')}
              onPaid={() => {
                setTender('cash');
                props.onPaid();
              }}
            />
          )}
          <FeeToCollect storeId={ticket.storeId} saleId={ticket.id} currency={currency} />
        </Stack>
      </Card>
    </Section>
  );
}
