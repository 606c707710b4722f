// The state of one opening of the payment sheet.
import { useEffect, useEffectEvent, useState } from 'react';
import { formatCurrency } from '#lib/money.ts';
import type { PaymentMethodId } from '#lib/trade/money/payment-methods.ts';
import { showAlert } from '#platform/alerts.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import type { Customer } from '#services/customers/types.ts';
import type { PaymentMetadata, SaleLinePayload } from '#services/sales/payments/tenders/checkout-metadata.ts';
import { CUSTOMER_CHANGE_BLOCKED_MESSAGE, setCheckout } from '#services/till/cart/prices.ts';
import { FINISH_CARD_PAYMENT, verifyCard } from '#services/till/checkout/gateway-actions.ts';
import { leaveToOtherWindow } from '#services/till/checkout/open-sale.ts';
import type { CashThenCheque, TenderOutcome } from '#services/till/checkout/payment.ts';
import { leaveCharge } from '#services/till/checkout/tender-actions.ts';
import {
  resolvePaymentEntryStep,
  type TenderPolicy,
  tendersForSale,
  usualTender,
} from '#services/till/checkout/tender-list.ts';
import type { CompletedSaleRecord } from '#services/till/checkout/types.ts';
import { bringCartToThisMinute } from '#services/till/register/catalog.ts';
import { setTillPaymentCloser } from '#services/till/session/pause.ts';
import { isTillPaymentProcessing, useCart } from '#state/cart-store.ts';
import { forNextCustomer, NO_CASH } from './steps/cash-entry.ts';
import { useForesight } from './use-foresight.ts';
import { useHandover } from './use-handover.ts';
import { usePayment } from './use-payment.ts';
import { useTaking } from './use-taking.ts';

export interface CheckoutInput {
  /** Before a partner's coupon. */
  amount: number;
  currency: string;
  metadata: PaymentMetadata;
  cartItems: SaleLinePayload[];
  customer: Customer | null;
  /** The walk-in customer can't be picked. */
  needsNamedCustomer?: boolean;
  policy: TenderPolicy;
  initialMethod?: PaymentMethodId;
  /** The amount that was typed while the sheet opened. */
  typedAhead?: string;
  /** The caller has fixed the tender: changing it means leaving the sheet. */
  tenderLocked?: boolean;
  onCustomerChange(customer: Customer): void;
  onLoadOnlinePayments(): void;
  onSuccess(record: CompletedSaleRecord): void;
  onClose(): void;
}

export type Checkout = ReturnType<typeof useCheckout>;

/**
 * The tender on show is worked out on each render from three things: what somebody chose, what the
 * sale allows and what charge is out. The cashier's taps go through `choose`, `back`,
 * `pickCustomer` and `changeCustomer`, while `follow` turns the outcome of a payment step into the
 * next step, a dialog or the end of the sheet. Both sides move through `enter`.
 */
export function useCheckout(input: CheckoutInput) {
  const { policy, tenderLocked, onClose } = input;
  const cart = useCart();
  // Undefined until somebody chooses. Null: the list is open.
  const [chosen, setChosen] = useState<PaymentMethodId | null | undefined>(input.initialMethod);
  // Only the first render's connection counts. A line that drops or returns while the sheet is
  // open doesn't change what `usualTender` is told.
  const [canBook] = useState(useNetworkStatus().isOnline && !tenderLocked);
  // No initial method counts as cash, so '50' is kept both for undefined and for 'cash', but
  // dropped for 'cheque'. An empty string becomes null, because `hasCash` below takes any other
  // value as an amount.
  const typedAhead = ((input.initialMethod ?? 'cash') === 'cash' && input.typedAhead) || null;
  const [cash, setCash] = useState({ ...NO_CASH, typed: typedAhead });
  const [split, setSplit] = useState<CashThenCheque | null>(null);
  const [error, setError] = useState<string | null>(null);

  // The callback reads `taking`, which is declared further down. It must not be called while this
  // line is still running, or it would reach a constant that has no value yet.
  const { payment, charge, named, coupon, credit, stands } = usePayment(input, cart, (dueCents) => {
    // The sale that is just being recorded spends the credit itself.
    if (taking.isTaking()) return;
    setError(`The customer’s store credit has changed. To pay now: ${formatCurrency(dueCents, input.currency)}`);
  });
  const { fulfillmentMode } = payment;
  const tenders = tendersForSale(policy, named, fulfillmentMode);
  // A charge that is under way can be finished even if the outlet has stopped taking its tender.
  const isChosen = chosen && (tenders.some(({ id }) => id === chosen) || chosen === charge?.method);
  const hasCash = cash.typed !== null || cash.picked !== null;
  // Worked out anew on each render, so as long as nobody has chosen, cash that is typed or picked
  // can still change the usual tender.
  const usual = usualTender(tenders, canBook, hasCash);
  // A choice that the sale no longer allows gives null and so opens the list. If 'cheque' was
  // chosen and then drops out of `tenders`, the cashier sees the list again, unless a cheque
  // charge is out.
  const tender = chosen === undefined ? usual : isChosen ? chosen : null;

  const taking = useTaking(payment, () => setError(null), follow);
  const { run, processing } = taking;

  // The closer is registered once, on mount, but `onClose` may be a new function on each render.
  // The effect event calls the latest one without registering again.
  const close = useEffectEvent(onClose);
  useEffect(() => {
    setTillPaymentCloser(() => close());
    return () => {
      setTillPaymentCloser(null);
      // While the sheet is open its sale has to hold still, so the cart is brought up to date on
      // leaving. Nothing waits for it.
      void bringCartToThisMinute();
    };
  }, []);

  const awaitingCents = useForesight(payment, tender, input.cartItems);

  const { floorLocationId } = policy;
  const handover = useHandover({ cart, payment, named, floorLocationId, setError, onClose });
  const { picking, setPicking, modeLocked, setMode, askForNamedCustomer } = handover;

  // Every step goes through here, so an old error or split can't stay behind: a split survives
  // only if it is passed along with the step.
  function enter(next: typeof chosen, nextSplit: CashThenCheque | null = null): void {
    setChosen(next);
    setSplit(nextSplit);
    setError(null);
  }

  function askToVerify(): void {
    showAlert('Complete Payment', FINISH_CARD_PAYMENT, [
      { text: 'Verify Payment', onPress: () => void run(verifyCard) },
      { text: 'Close', style: 'cancel' },
    ]);
  }

  function follow(outcome: TenderOutcome): void {
    if (outcome.kind === 'needs_customer') askForNamedCustomer();
    // The split is kept with the step, so that `back` leads from this cheque to the cash it
    // belongs to and not to the list.
    if (outcome.kind === 'needs_cheque') enter('cheque', outcome.split);
    if (outcome.kind === 'already_paid') {
      enter(outcome.method);
      showAlert('Already paid', 'The customer has paid for this sale. Take no more money, only finish it.');
    }
    if (outcome.kind === 'needs_verifying') askToVerify();
    if (outcome.kind === 'refused') {
      setError(outcome.message);
      if (outcome.dialogTitle) showAlert(outcome.dialogTitle, outcome.message);
    }
    // The record is handed over before the sheet closes. There is none to hand over for
    // `sold_elsewhere` below, so that branch only closes and leaves.
    if (outcome.kind === 'sold') {
      input.onSuccess(outcome.record);
      onClose();
    }
    if (outcome.kind === 'sold_elsewhere') {
      onClose();
      void leaveToOtherWindow(outcome.saleId);
    }
  }

  /** Before the cash is counted or the cheque is written, the cashier hears how the payment that is out stands. */
  async function leaveChargeFor(next: PaymentMethodId): Promise<void> {
    // Set inside the action, because the code after `run` needs the answer of `leaveCharge`
    // itself. Null means that nothing stands in the way: it is passed on as `stopped`, for which
    // `follow` has no branch, and the next tender opens. With any other answer the tender isn't
    // entered from here.
    let unfinished: TenderOutcome | null = null;
    await run(async () => {
      unfinished = await leaveCharge();
      return unfinished ?? { kind: 'stopped' };
    });
    if (!unfinished) enter(next);
  }

  function choose(next: PaymentMethodId): void {
    // A tap on the tender that is already open is ignored, as entering it again would wipe its
    // split and its error.
    if (tenderLocked || isTillPaymentProcessing() || next === tender) return;
    // Only a charge by another tender has to be left first. Going back from the list to the
    // charge's own method opens it directly.
    if (charge && charge.method !== next) void leaveChargeFor(next);
    else enter(next);
  }

  function back(): void {
    if (isTillPaymentProcessing()) return;
    // The split comes first: even where the tender is locked, the cheque step leads back to the
    // cash before the sheet can be left.
    if (split) enter('cash');
    else if (tenderLocked) onClose();
    else enter(null);
  }

  function pickCustomer(): void {
    if (isTillPaymentProcessing()) return;
    // A charge that is out was asked of this customer, so the picker stays shut and the cashier
    // reads why.
    if (charge) setError(CUSTOMER_CHANGE_BLOCKED_MESSAGE);
    else setPicking('any');
  }

  function changeCustomer(next: Customer): void {
    input.onCustomerChange(next);
    // The picker was opened by the wish to deliver later, and only now can that be granted.
    // `useHandover` takes the mode back as long as the customer isn't a named one, so the new
    // customer is passed on first.
    if (picking === 'to_deliver') setCheckout({ fulfillmentMode: 'deliver_later' });
    setCash(forNextCustomer(cash));
    // The cheque of a split was worked out for the customer before, so the step returns to cash.
    // Otherwise the choice stays as it was: undefined still follows the usual tender, and null
    // keeps the list open.
    enter(split ? 'cash' : chosen);
  }

  return {
    ...resolvePaymentEntryStep(tender, fulfillmentMode),
    payment,
    named,
    sellsOnAccount: policy.tenders.includes('on_account'),
    tenders,
    tender,
    tenderLocked,
    modeLocked,
    typedAhead,
    cash,
    setCash,
    split,
    awaitingCents,
    credit,
    coupon,
    stands,
    paid: charge?.paid === true,
    error,
    setError,
    processing,
    picking,
    setPicking,
    pickCustomer,
    choose,
    back,
    run,
    setMode,
    changeCustomer,
  };
}
