/*
 * Takes card and mobile money payments. Each step looks for a charge already open on the cart, and
 * one of its own kind goes before the credit screen, so a payment once begun is followed up. A
 * card goes through two presses, one to charge and one to verify, while mobile money leaves the
 * exchange to DirectReceivePrompt and finishes the sale when that reports it paid. With no such
 * charge open, a sale that credit covers is completed without either.
 */
import { useState } from 'react';
import { DirectReceivePrompt } from '#features/sales/payments/direct-receive-prompt.tsx';
import { errorMessage } from '#lib/values.ts';
import { openSecureAddress } from '#platform/open-address.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { MOMO_OFFLINE_MESSAGE } from '#services/sales/payments/online/direct-receive.ts';
import type { CardCharge } from '#services/sales/payments/online/open-charges.ts';
import { CART_SUBJECT, chargeOfCart } from '#services/till/cart/standing.ts';
import {
  CARD_OFFLINE_MESSAGE,
  chargeCard,
  FINISH_CARD_PAYMENT,
  finishMobileMoneySale,
  verifyCard,
} from '#services/till/checkout/gateway-actions.ts';
import { chargeOf, planFor } from '#services/till/checkout/payment.ts';
import { preCheckProblem } from '#services/till/checkout/pre-checks.ts';
import { completeWithCredit } from '#services/till/checkout/tender-actions.ts';
import { paymentTenderLabel } from '#services/till/checkout/tender-list.ts';
import { useCartStore } from '#state/cart-store.ts';
import { Banner, Button, OfflineNotice, TextField } from '#ui/index.ts';
import { AmountDue, Figure, NextButton, PlainStep, StepError, type StepProps } from './step-parts.tsx';
import styles from './steps.module.css';

/**
 * The keys also limit which tenders CoveredByCredit accepts.
 */
const COVERED = {
  card: 'Store credit covers this sale. No card is needed.',
  mobile_money: 'Store credit covers this sale. No MoMo prompt.',
};

/**
 * The whole charge is passed as credit, so the amount due comes out at zero: 5000 less 5000. The
 * tender still goes along with the completion, although it takes no money.
 */
function CoveredByCredit({ checkout, tender }: StepProps & { tender: keyof typeof COVERED }) {
  const complete = () => checkout.run((payment) => completeWithCredit(payment, tender));
  const next = <NextButton checkout={checkout} title="Complete with credit" autoFocus onPress={complete} />;
  return (
    <PlainStep checkout={checkout} foot={next}>
      <AmountDue checkout={checkout} label={paymentTenderLabel(tender)} credit={chargeOf(checkout.payment)} />
      <Banner tone="success">{COVERED[tender]}</Banner>
    </PlainStep>
  );
}

/**
 * Stands in for the card form while a charge is open, so the button verifies that charge and does
 * not start a second one.
 */
function OpenCardCharge({ checkout, charge }: StepProps & { charge: CardCharge }) {
  // The amount and currency are those of the charge itself, not worked out again from the payment.
  const { authorizationUrl: address, amountCents, currency, reference } = charge;
  // Does nothing without an address, in which case its button is not drawn either. A window that
  // fails to open shows up as the step's error.
  const reopen = () => address && openSecureAddress(address).catch((error) => checkout.setError(errorMessage(error)));
  const foot = (
    <>
      {address && <Button title="Open checkout window" variant="outline" onPress={reopen} />}
      <NextButton checkout={checkout} title="Verify Payment" autoFocus onPress={() => checkout.run(verifyCard)} />
    </>
  );
  return (
    <PlainStep checkout={checkout} foot={foot}>
      <Figure label="Card" note="waiting for payment" cents={amountCents} currency={currency} />
      <Banner>{FINISH_CARD_PAYMENT}</Banner>
      <OfflineNotice>{CARD_OFFLINE_MESSAGE}</OfflineNotice>
      <p className="muted">Reference {reference}</p>
    </PlainStep>
  );
}

export function CardStep({ checkout }: StepProps) {
  const { isOnline } = useNetworkStatus();
  // The customer's address only fills the field at first. Later it holds what the cashier typed,
  // even if the customer on the payment changes while the step is open.
  const [email, setEmail] = useState(checkout.payment.customer?.email ?? '');
  const { paidByCredit, creditAppliedCents } = planFor(checkout.payment, 'card');
  const charge = chargeOfCart();
  // Must come before the credit check: a sale that credit now covers may still have a card charge
  // waiting. Both returns stand after the hooks, which have to run in the same order on every
  // render.
  if (charge?.method === 'card') return <OpenCardCharge checkout={checkout} charge={charge} />;
  if (paidByCredit) return <CoveredByCredit checkout={checkout} tender="card" />;
  const pay = () => checkout.run((payment) => chargeCard(payment, email));
  // Offline, the same button leads back to the methods, so a charge cannot be started from here.
  const next = isOnline
    ? { title: 'Charge card', onPress: pay }
    : { title: 'Choose another method', onPress: checkout.back };
  return (
    <PlainStep checkout={checkout} foot={<NextButton checkout={checkout} {...next} />}>
      <AmountDue checkout={checkout} label="Card" credit={creditAppliedCents} />
      <OfflineNotice>{CARD_OFFLINE_MESSAGE}</OfflineNotice>
      <TextField
        label="Email"
        type="email"
        hint="The card's receipt goes to this address."
        autoComplete="off"
        autoFocus
        value={email}
        onChange={setEmail}
      />
    </PlainStep>
  );
}

export function MobileMoneyStep({ checkout }: StepProps) {
  const { payment, named } = checkout;
  const { metadata, customer } = payment;
  // Becomes part of the prompt's subject, which ties the payment to this sale.
  const saleId = useCartStore((cart) => cart.saleId);
  const plan = planFor(payment, 'mobile_money');
  // An open mobile money charge keeps the prompt in place even when credit covers the sale. No
  // charge, or one of another method, lets the credit screen through.
  if (plan.paidByCredit && chargeOfCart()?.method !== 'mobile_money')
    return <CoveredByCredit checkout={checkout} tender="mobile_money" />;
  return (
    <div className={styles.wallet}>
      <OfflineNotice>{MOMO_OFFLINE_MESSAGE}</OfflineNotice>
      <StepError checkout={checkout} />
      <DirectReceivePrompt
        compact
        subject={CART_SUBJECT + saleId}
        memo={payment}
        findProblem={() => preCheckProblem(payment)}
        notes={metadata.coupon_code && `Coupon ${metadata.coupon_code}`}
        couponCode={metadata.coupon_code}
        amountCents={plan.tenderCents}
        saleTotalCents={plan.partialCredit ? chargeOf(payment) : undefined}
        currency={payment.currency}
        storeId={metadata.store_id}
        customerId={named ? customer?.id : null}
        visitId={metadata.visit_id}
        items={payment.items}
        taxCents={metadata.tax_cents}
        fulfillmentMode={payment.fulfillmentMode}
        customerPhone={customer?.phone}
        isNamedCustomer={named}
        onPaid={(paid) => checkout.run(() => finishMobileMoneySale(paid))}
        onCancel={checkout.back}
      />
    </div>
  );
}
