import { useNetworkStatus } from '#platform/use-network-status.ts';
import { planFor } from '#services/till/checkout/payment.ts';
import {
  GATEWAY_OFFLINE_MESSAGES,
  type GatewayTender,
  payThroughGateway,
} from '#services/till/checkout/tender-actions.ts';
import { paymentTenderLabel } from '#services/till/checkout/tender-list.ts';
import { Banner } from '#ui/index.ts';
import { AmountDue, NextButton, PlainStep, type StepProps } from './step-parts.tsx';

const COVERED: Record<GatewayTender, string> = {
  card: 'Store credit covers this sale. No card is needed.',
  mobile_money: 'Store credit covers this sale. No MoMo prompt.',
};

function Obstacle({ tender }: { tender: GatewayTender }) {
  return useNetworkStatus().isOnline ? (
    <Banner tone="warning">{`${paymentTenderLabel(tender)} payments are not set up on this till.`}</Banner>
  ) : (
    <Banner icon="cloud-offline-outline">{GATEWAY_OFFLINE_MESSAGES[tender]}</Banner>
  );
}

/** Without a gateway only store credit can pay here, and the cashier learns so before asking for a card. */
function GatewayStep({ checkout, tender }: StepProps & { tender: GatewayTender }) {
  const { paidByCredit, creditAppliedCents } = planFor(checkout.payment, tender);
  const complete = () => checkout.run((payment) => payThroughGateway(payment, tender));
  const next = (
    <NextButton
      checkout={checkout}
      title={paidByCredit ? 'Complete with credit' : 'Choose another method'}
      autoFocus
      onPress={paidByCredit ? complete : checkout.back}
    />
  );
  return (
    <PlainStep checkout={checkout} foot={next}>
      <AmountDue checkout={checkout} label={paymentTenderLabel(tender)} credit={creditAppliedCents} />
      {paidByCredit ? <Banner tone="success">{COVERED[tender]}</Banner> : <Obstacle tender={tender} />}
    </PlainStep>
  );
}

export const CardStep = ({ checkout }: StepProps) => <GatewayStep checkout={checkout} tender="card" />;

export const MobileMoneyStep = ({ checkout }: StepProps) => <GatewayStep checkout={checkout} tender="mobile_money" />;
