/*
 * Shows what is due while no way to pay is chosen, and lets the continue shortcut take the first
 * tender on offer. Without tenders the shortcut does nothing and the text asks for a named
 * customer.
 */
import { useRef } from 'react';
import { useShortcut } from '../../shortcuts/use-shortcut.ts';
import { AmountDue, StepError, type StepProps } from './step-parts.tsx';
import styles from './steps.module.css';

/** No tender is chosen: the list beside or below this does the work. */
export function MethodStep({ checkout }: StepProps) {
  const step = useRef<HTMLDivElement>(null);
  const [first] = checkout.tenders;
  useShortcut('primaryContinue', () => first && checkout.choose(first.id), { inDialog: true, within: step });
  return (
    <div ref={step} className={styles.plain}>
      <AmountDue checkout={checkout} />
      <StepError checkout={checkout} />
      <p className="muted wide-only">{first ? 'Choose how the customer pays.' : 'Pick a named customer to go on.'}</p>
    </div>
  );
}
