// The tenders that take no money now ask once before they book it.
import type { ReactNode } from 'react';
import { formatCurrency } from '#lib/money.ts';
import { chargeOf, planFor } from '#services/till/checkout/payment.ts';
import { bookCashOnDelivery, chargeOnAccount } from '#services/till/checkout/tender-actions.ts';
import { paymentTenderLabel } from '#services/till/checkout/tender-list.ts';
import { Button, Total } from '#ui/index.ts';
import { SaleLines } from '../sale-lines.tsx';
import { AmountDue, NextButton, PlainStep, type StepProps } from './step-parts.tsx';
import styles from './steps.module.css';

/**
 * The wording comes from the calling step. The amounts and the action follow from the tender, so a
 * caller cannot show one tender and book another.
 */
interface ConfirmProps extends StepProps {
  tender: 'on_account' | 'cod';
  heading: string;
  /**
   * Text of the big button, which may differ from the heading.
   */
  title: string;
  /** By how much of the sale store credit covers. */
  details: { all: string; part: string; none: string };
  backTitle: string;
  children: ReactNode;
}

/**
 * Frame shared by both confirm steps. It works out the plan for the tender, picks the matching
 * detail and amount for the button, and books only when that button is pressed.
 */
function Confirm({ checkout, tender, heading, title, details, backTitle, children }: ConfirmProps) {
  const { payment } = checkout;
  // When credit pays for everything, the button shows the whole charge instead of the account
  // debt. Otherwise it shows accountDebtCents, the part that credit leaves open.
  const plan = planFor(payment, tender);
  // Any mode other than deliver_later reads as taking the goods now.
  const handover = payment.fulfillmentMode === 'deliver_later' ? 'Deliver later' : 'Take now';
  const foot = (
    <>
      <Button title={backTitle} variant="outline" aria-disabled={checkout.processing} onPress={checkout.back} />
      <NextButton
        checkout={checkout}
        title={title}
        detail={plan.paidByCredit ? details.all : plan.partialCredit ? details.part : details.none}
        amount={formatCurrency(plan.paidByCredit ? chargeOf(payment) : plan.accountDebtCents, payment.currency)}
        autoFocus
        onPress={() => checkout.run(tender === 'cod' ? bookCashOnDelivery : chargeOnAccount)}
      />
    </>
  );
  return (
    <PlainStep checkout={checkout} foot={foot}>
      <header className={styles.heading}>
        <h2>{heading}</h2>
        <p>{[payment.customer?.name ?? 'Customer', paymentTenderLabel(tender), handover].join(' · ')}</p>
      </header>
      {children}
    </PlainStep>
  );
}

/**
 * Confirms a sale on the customer's account. The sentence about what the customer will owe appears
 * only while some debt is left, so a sale paid by credit does not mention owing.
 */
export function ConfirmAccountStep({ checkout }: StepProps) {
  const { payment } = checkout;
  // Same payment and tender as the plan inside Confirm, so the sentence and the button name the
  // same debt. If accountDebtCents is 3000, both show 3000.
  const { accountDebtCents } = planFor(payment, 'on_account');
  return (
    <Confirm
      checkout={checkout}
      tender="on_account"
      heading="Charge on account"
      title="Charge on account"
      details={{
        all: 'Paid by store credit',
        part: 'Credit covers part. The rest goes on account',
        none: 'Charges the customer account',
      }}
      backTitle="Change method"
    >
      <AmountDue checkout={checkout} label="Total" />
      {accountDebtCents > 0 && (
        <p>
          {payment.customer?.name ?? 'The customer'} will owe {formatCurrency(accountDebtCents, payment.currency)} for
          this.
        </p>
      )}
      <p className="muted">
        Checkout already chose On account. This charges the customer account and completes the sale.
      </p>
    </Confirm>
  );
}

/**
 * The none text is used only when no credit applies. The two credit texts are the same for both
 * tenders and stand in the step itself.
 */
const BOOKINGS = {
  on_account: { title: 'Book on account', none: 'Books the order — customer is charged on account' },
  cod: { title: 'Book CoD order', none: 'Creates a cash-on-delivery booking' },
};

/**
 * Confirms an order with its lines in view, either on account or as cash on delivery. The total is
 * the full charge, before credit, while the button may show only the part that stays owed.
 */
export function ConfirmBookingStep({ checkout }: StepProps) {
  const { payment } = checkout;
  // With no booking pending, the step falls back to the account.
  const tender = checkout.pendingBook ?? 'on_account';
  const { title, none } = BOOKINGS[tender];
  return (
    <Confirm
      checkout={checkout}
      tender={tender}
      heading="Confirm booking"
      title={title}
      details={{
        all: 'Paid by store credit. Not delivered until you mark it.',
        part: 'Credit covers part. The rest stays on the account',
        none,
      }}
      backTitle={checkout.tenderLocked ? 'Change method' : 'Back'}
    >
      <SaleLines lines={payment.items} currency={payment.currency} className={styles.lines} />
      <Total label="Total" cents={chargeOf(payment)} currency={payment.currency} />
    </Confirm>
  );
}
