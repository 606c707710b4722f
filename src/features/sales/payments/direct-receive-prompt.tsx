import { type CSSProperties, useEffect, useEffectEvent, useState } from 'react';
import { useStore } from 'zustand';
import { formatCurrency } from '#lib/money.ts';
import {
  createMomoFlow,
  type DirectReceivePaid,
  type MomoPhase,
  type MomoTerms,
} from '#services/sales/payments/online/momo-flow.ts';
import { momoNetworkTheme } from '#services/sales/payments/online/momo-rules.ts';
import { forgetCharge } from '#services/sales/payments/online/open-charges.ts';
import { chargeSubjectOf } from '#services/sales/payments/online/under-way.ts';
import { socketService } from '#services/sync/socket/socket-service.ts';
import { cx } from '#ui/index.ts';
import styles from './direct-receive.module.css';
import { MomoEntry } from './momo-entry.tsx';
import { MomoResult } from './momo-result.tsx';
import { useCompactPaymentScreen } from './payment-screen.ts';

const POLL_MS = 2000;
const PAYMENT_EVENTS = ['transaction:created', 'transaction:updated', 'sale:update', 'order:update'] as const;

interface DirectReceivePromptProps extends Omit<MomoTerms, 'fulfillmentMode'> {
  fulfillmentMode?: string;
  customerPhone?: string | null;
  /** Only a named customer's own number is offered. */
  isNamedCustomer?: boolean;
  initialPhone?: string | null;
  initialChannel?: string;
  /** For a prompt inside a sheet or a panel. */
  compact?: boolean;
  /**
   * What the open charge is kept under; by default the sale, else the customer. A caller that names one also calls
   * `forgetCharge`, once it has finished the sale.
   */
  subject?: string;
  onPhaseChange?(phase: MomoPhase): void;
  onPaid?(paid: DirectReceivePaid): void;
  /** The way to another tender. Ask `makeWayForPayment` before taking that one. */
  onCancel?(): void;
}

/** Takes a payment from a customer's wallet. Shown again for the same thing, it returns to the charge that is open. */
export function DirectReceivePrompt(props: DirectReceivePromptProps) {
  return <Prompt key={props.subject ?? chargeSubjectOf(props)} {...props} />;
}

function Prompt(props: DirectReceivePromptProps) {
  const { customerPhone, isNamedCustomer, initialPhone, initialChannel, compact, ...more } = props;
  const { subject: callersSubject, onPhaseChange, onPaid, onCancel, fulfillmentMode = 'take_now', ...given } = more;
  const terms = { ...given, fulfillmentMode };
  const subject = callersSubject ?? chargeSubjectOf(terms);
  const [flow] = useState(() =>
    createMomoFlow(subject, { phone: initialPhone || (isNamedCustomer ? customerPhone : ''), channel: initialChannel }),
  );
  const state = useStore(flow.store);
  const { phase } = state;
  const screen = useCompactPaymentScreen();

  useEffect(() => {
    void flow.poll();
    const timer = setInterval(flow.poll, POLL_MS);
    for (const name of PAYMENT_EVENTS) socketService.on(name, flow.hear);
    return () => {
      clearInterval(timer);
      for (const name of PAYMENT_EVENTS) socketService.off(name, flow.hear);
    };
  }, [flow]);

  const tellPhase = useEffectEvent((now: MomoPhase) => onPhaseChange?.(now));
  useEffect(() => tellPhase(phase), [phase]);

  // Once the review has been seen, it must not stand in the way of the account's next payment.
  useEffect(() => {
    if (phase === 'review' && !callersSubject) return () => forgetCharge(subject);
  }, [phase, callersSubject, subject]);

  function finish(): void {
    const paid = flow.handOver();
    if (!paid) return;
    onPaid?.(paid);
    if (!callersSubject) forgetCharge(subject);
  }

  // The cart of such a sale would stand on the till for ever, with its goods gone.
  const isSaleMade = phase === 'review' && callersSubject && state.charge?.saleId;

  const charge = phase === 'entry' ? null : state.charge;
  const network = momoNetworkTheme(charge?.request.channel ?? state.channel);
  const stage = {
    flow,
    state,
    network,
    onCancel,
    amount: formatCurrency((charge ?? terms).amountCents, terms.currency),
  };
  return (
    <div
      className={cx(styles.prompt, compact || screen.compact ? styles.compact : screen.isTablet && styles.tablet)}
      style={{ '--network': network.color, '--network-ink': network.ink } as CSSProperties}
    >
      {phase === 'entry' ? (
        <MomoEntry {...stage} terms={terms} />
      ) : (
        <MomoResult
          key={phase}
          {...stage}
          phase={phase}
          onContinue={finish}
          onCancel={isSaleMade ? finish : onCancel}
        />
      )}
    </div>
  );
}
