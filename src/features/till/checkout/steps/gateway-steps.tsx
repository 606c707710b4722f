import { type ReactNode, useState } from 'react';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { planFor } from '#services/till/checkout/payment.ts';
import {
  GATEWAY_OFFLINE_MESSAGES,
  type GatewayTender,
  payThroughGateway,
} from '#services/till/checkout/tender-actions.ts';
import { Banner, TextField } from '#ui/index.ts';
import { AmountDue, NextButton, PlainStep, type StepProps } from './step-parts.tsx';

const TEXTS: Record<GatewayTender, { label: string; covered: string; next: string }> = {
  card: { label: 'Card', covered: 'Store credit covers this sale. No card is needed.', next: 'Charge card' },
  mobile_money: {
    label: 'Mobile money',
    covered: 'Store credit covers this sale. No MoMo prompt.',
    next: 'Send prompt',
  },
};

interface GatewayStepProps extends StepProps {
  tender: GatewayTender;
  email?: string;
  children?: ReactNode;
}

function GatewayStep({ checkout, tender, email = '', children }: GatewayStepProps) {
  const { isOnline } = useNetworkStatus();
  const { paidByCredit, creditAppliedCents } = planFor(checkout.payment, tender);
  const texts = TEXTS[tender];
  const obstacle = isOnline ? (
    <Banner tone="warning">{`${texts.label} payments are not set up on this till. Choose another method.`}</Banner>
  ) : (
    <Banner icon="cloud-offline-outline">{GATEWAY_OFFLINE_MESSAGES[tender]}</Banner>
  );
  const next = (
    <NextButton
      checkout={checkout}
      title={paidByCredit ? 'Complete with credit' : texts.next}
      autoFocus={paidByCredit || !children}
      onPress={() => checkout.run((payment) => payThroughGateway(payment, tender, email))}
    />
  );
  return (
    <PlainStep checkout={checkout} foot={next}>
      <AmountDue checkout={checkout} label={texts.label} credit={creditAppliedCents} />
      {paidByCredit ? <Banner tone="success">{texts.covered}</Banner> : children}
      {!paidByCredit && !checkout.error && obstacle}
    </PlainStep>
  );
}

export function CardStep({ checkout }: StepProps) {
  const [email, setEmail] = useState(checkout.payment.customer?.email ?? '');
  return (
    <GatewayStep checkout={checkout} tender="card" email={email}>
      <TextField label="Customer's e-mail" type="email" autoFocus value={email} onChange={setEmail} />
    </GatewayStep>
  );
}

export const MobileMoneyStep = ({ checkout }: StepProps) => <GatewayStep checkout={checkout} tender="mobile_money" />;
