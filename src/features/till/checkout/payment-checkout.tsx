/*
 * Shows the payment dialog for one sale and swaps its main panel as the checkout moves on.
 * useCheckout holds the state: its step picks a component from STEPS, and the side panels, the
 * step and the customer picker work on the same checkout object. OpenCheckout is mounted only
 * while the payment is visible, so closing it discards that state.
 */
import { type ComponentType, useRef } from 'react';
import { useOutletEvat } from '#features/sales/fiscal/use-fiscal-print-artifact.ts';
import { dotted } from '#lib/values.ts';
import { type PaymentStep, paymentTenderLabel } from '#services/till/checkout/tender-list.ts';
import { Icon, Modal, ModalCloseButton, Pressable } from '#ui/index.ts';
import { later } from '#ui/later.tsx';
import { PauseTillButton, PauseTillKey } from '../cart/pause-till.tsx';
import { useShortcut } from '../shortcuts/use-shortcut.ts';
import styles from './payment-checkout.module.css';
import { SaleParty } from './sale-party.tsx';
import { CashTenderPanel } from './steps/cash-tender-panel.tsx';
import { ConfirmAccountStep, ConfirmBookingStep } from './steps/confirm-steps.tsx';
import { MethodStep } from './steps/method-step.tsx';
import { MissingStep, type StepProps } from './steps/step-parts.tsx';
import { TenderList } from './tender-list.tsx';
import { type CheckoutInput, useCheckout } from './use-checkout.ts';

/**
 * Exported because the register's modals open the same picker for the cart, outside the payment.
 */
export const SaleCustomerPicker = later(
  async () => (await import('#features/customers/sale-customer-picker.tsx')).SaleCustomerPicker,
  { needed: 'sale' },
);
/**
 * Card and mobile money share one module. A dynamic import that has loaded is cached, so the
 * second step does not fetch it again.
 */
const loadGateways = () => import('./steps/gateway-steps.tsx');

/**
 * Being a Record over PaymentStep, it fails to compile when a step is added to that type without a
 * panel here. The method, cash and confirm panels come with this module, while card, mobile and
 * cheque are imported on demand.
 */
const STEPS: Record<PaymentStep, ComponentType<StepProps>> = {
  method: MethodStep,
  cash: CashTenderPanel,
  card: later(async () => (await loadGateways()).CardStep, { Missing: MissingStep }),
  mobile: later(async () => (await loadGateways()).MobileMoneyStep, { Missing: MissingStep }),
  cheque: later(async () => (await import('./steps/cheque-step.tsx')).ChequeStep, {
    needed: 'sale',
    Missing: MissingStep,
  }),
  confirm_book: ConfirmBookingStep,
  confirm_account: ConfirmAccountStep,
};

/** They begin with the customer's own address or number. */
const BY_CUSTOMER: PaymentStep[] = ['card', 'mobile'];

/** Takes one sale to payment. Each opening starts afresh. */
export const PaymentCheckout = ({ visible, ...input }: CheckoutInput & { visible: boolean }) =>
  visible ? <OpenCheckout {...input} /> : null;

/** Asked ahead, so that the receipt comes up in its full width and nothing moves under the cashier's finger. */
function EvatOfReceipt() {
  // The result is dropped. In a component of its own, a re-render caused by this hook stays here
  // and does not redraw the whole checkout.
  useOutletEvat();
  return null;
}

function OpenCheckout(input: CheckoutInput) {
  const checkout = useCheckout(input);
  const { step, tender, processing, picking } = checkout;
  // A new component type makes React unmount the old panel, so a panel's local state ends with its
  // step. For the steps in BY_CUSTOMER the customer's id is also the key: going from customer 7 to
  // 8 restarts the card panel, while the cash panel keeps what it holds.
  const Step = STEPS[step];
  // Delivery is then already chosen, so the back button no longer mentions it and offers only
  // other ways to pay. With a locked tender or a split it offers neither.
  const isDelivered = checkout.payment.fulfillmentMode === 'deliver_later';
  const tools = useRef<HTMLDivElement>(null);
  useShortcut('loadOnlinePayments', input.onLoadOnlinePayments, { inDialog: true, within: tools });
  return (
    <>
      <EvatOfReceipt />
      <Modal
        visible
        aria-label="Payment"
        placement="page"
        className={styles.pay}
        data-step={step}
        busy={processing}
        closeOnBackdrop={false}
        onClose={input.onClose}
      >
        {tender ? (
          <Pressable className={styles.back} aria-label="Change method" onPress={checkout.back}>
            <Icon name="arrow-back" />
            <span>
              {paymentTenderLabel(tender)}
              <small>
                {dotted(
                  isDelivered && 'Deliver later',
                  !checkout.tenderLocked &&
                    !checkout.split &&
                    (isDelivered || checkout.stands ? 'Other ways to pay' : 'Pay another way, or deliver'),
                )}
              </small>
            </span>
          </Pressable>
        ) : (
          <p className={styles.back}>{paymentTenderLabel(null)}</p>
        )}
        <div className={styles.side}>
          <SaleParty checkout={checkout} />
          <TenderList checkout={checkout} />
        </div>
        <div className={styles.step}>
          <Step key={BY_CUSTOMER.includes(step) ? checkout.payment.customer?.id : undefined} checkout={checkout} />
        </div>
        <div ref={tools} className={styles.tools}>
          <PauseTillButton paying={processing} />
          <PauseTillKey inDialog within={tools} allowInEditable={step === 'cash'} />
          <ModalCloseButton disabled={processing} />
        </div>
      </Modal>
      <SaleCustomerPicker
        visible={picking !== null}
        storeId={input.metadata.store_id}
        currencyCode={input.currency}
        currentCustomer={input.customer}
        title={picking === 'to_deliver' ? 'Who is the delivery for?' : undefined}
        excludeDefault={input.needsNamedCustomer || picking === 'to_deliver'}
        onSelect={checkout.changeCustomer}
        onClose={() => checkout.setPicking(null)}
      />
    </>
  );
}
