// What every step of the payment sheet is made of.
import { type ReactNode, useRef } from 'react';
import { formatCurrency } from '#lib/money.ts';
import { chargeOf } from '#services/till/checkout/payment.ts';
import { Banner, Button, cx, Money, type TextProps } from '#ui/index.ts';
import { useShortcut, useShortcutLabel } from '../../shortcuts/use-shortcut.ts';
import { useSinglePress } from '../single-press.ts';
import type { Checkout } from '../use-checkout.ts';
import styles from './steps.module.css';

export interface StepProps {
  checkout: Checkout;
}

interface FigureProps {
  label: string;
  cents: number;
  currency: string;
  note?: string | null;
  tone?: TextProps['tone'];
  className?: string;
}

export function Figure({ label, note, className, ...money }: FigureProps) {
  return (
    <p className={cx(styles.figure, className)}>
      <span className="eyebrow">
        {label}
        {note && <span className={styles.note}> · {note}</span>}
      </span>
      <Money {...money} as="output" aria-label={label} lead exact className={styles.amount} />
    </p>
  );
}

interface AmountDueProps extends StepProps {
  label?: string;
  /** What store credit and cash have paid already. */
  credit?: number;
  cash?: number;
}

export function AmountDue({ checkout: { payment }, label = 'To pay', credit = 0, cash = 0 }: AmountDueProps) {
  const { currency } = payment;
  const paid = [
    cash > 0 && `${formatCurrency(cash, currency)} cash`,
    credit > 0 && `${formatCurrency(credit, currency)} credit`,
  ];
  const note = credit + cash > 0 ? `after ${paid.filter(Boolean).join(' and ')}` : null;
  const cents = chargeOf(payment) - credit - cash;
  return <Figure label={label} note={note} cents={cents} currency={currency} className={styles.due} />;
}

export const StepError = ({ checkout: { error } }: StepProps) => error && <Banner tone="danger">{error}</Banner>;

interface NextButtonProps extends StepProps {
  title: string;
  /** A second line, and a figure at the end. */
  detail?: string;
  amount?: string;
  autoFocus?: boolean;
  /** A pointer leaves the focus in the field that has it. Moving it would be drawn before the sale is sent off. */
  keepsFocus?: boolean;
  onPress(): void;
}

/** The step's one big button. Enter presses it from anywhere in the sheet. */
export function NextButton(props: NextButtonProps) {
  const { checkout, title, detail, amount, autoFocus, keepsFocus, onPress } = props;
  const button = useRef<HTMLButtonElement>(null);
  useShortcut('primaryContinue', onPress, { inDialog: true, allowInEditable: true, within: button });
  return (
    <Button
      ref={button}
      size="next"
      aria-label={title}
      aria-description={[amount, detail].filter(Boolean).join('. ') || undefined}
      autoFocus={autoFocus}
      className={cx(amount && styles.spread)}
      keyHint={useShortcutLabel('primaryContinue')}
      loading={checkout.processing}
      onMouseDown={keepsFocus ? (event) => event.preventDefault() : undefined}
      onClick={useSinglePress(onPress)}
    >
      <span>
        {title}
        {detail && <small className={styles.detail}>{detail}</small>}
      </span>
      {amount && <span className={cx('num', styles.sum)}>{amount}</span>}
    </Button>
  );
}

/** In the place of a step whose code never reached this device. */
export const MissingStep = ({ checkout }: StepProps) => (
  <PlainStep checkout={checkout} foot={null}>
    <AmountDue checkout={checkout} />
    <Banner icon="cloud-offline-outline">
      This way to pay is not on the device yet. It needs the network once. Choose another one meanwhile.
    </Banner>
  </PlainStep>
);

/**
 * A step that is read from top to bottom. Its foot stays in view and ends with the big button, where every tender has it:
 * whoever has just chosen one is on the way there.
 */
export function PlainStep({ checkout, foot, children }: StepProps & { foot: ReactNode; children: ReactNode }) {
  return (
    <div className={styles.plain}>
      {children}
      <div className={styles.foot}>
        <StepError checkout={checkout} />
        {foot}
      </div>
    </div>
  );
}
