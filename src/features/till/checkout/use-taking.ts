// Takes the money: one step at a time, and no sale twice.
import { useRef, useState } from 'react';
import { errorMessage } from '#lib/values.ts';
import { type Payment, refused, type TenderOutcome } from '#services/till/checkout/payment.ts';
import { isTillPaymentProcessing, setTillPaymentProcessing } from '#state/cart-store.ts';

/** Most sales are on the disk sooner, and drawing the pressed button would only hold them up. */
const SHOWN_AFTER_MS = 200;

export function useTaking(payment: Payment, onStart: () => void, onEnd: (outcome: TenderOutcome) => void) {
  const [processing, setProcessing] = useState(false);
  // A press can come between the end of a sale and the redraw that takes its button away.
  const sold = useRef(false);
  const isTaking = () => sold.current || isTillPaymentProcessing();

  async function run(action: (payment: Payment) => Promise<TenderOutcome>): Promise<void> {
    if (isTaking()) return;
    setTillPaymentProcessing(true);
    onStart();
    const drawing = setTimeout(() => setProcessing(true), SHOWN_AFTER_MS);
    const outcome = await action(payment).catch((cause: unknown) => {
      console.error('[PaymentCheckout] Payment error:', cause);
      return refused(errorMessage(cause, 'Payment failed'));
    });
    sold.current = outcome.kind === 'sold' || outcome.kind === 'sold_elsewhere';
    clearTimeout(drawing);
    setProcessing(false);
    setTillPaymentProcessing(false);
    onEnd(outcome);
  }

  return { run, processing, isTaking };
}
