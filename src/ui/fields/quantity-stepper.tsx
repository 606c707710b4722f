import { type ReactNode, useState } from 'react';
import { readNumber } from '#lib/typed-number.ts';
import { clamp } from '#lib/values.ts';
import { showWarningToast } from '#platform/toast.ts';
import { Pressable } from '../controls/button.tsx';
import { Icon } from '../controls/icon.tsx';
import { cx } from '../cx.ts';
import { useModalDismissControls } from '../overlays/use-modal-dismiss-controls.ts';
import styles from './quantity-stepper.module.css';

export interface QuantityStepperProps {
  /** What is counted: the controls are called "Increase <name>" and so on. */
  name: string;
  value: number;
  onChange(value: number): void;
  min?: number;
  max?: number;
  step?: number;
  /** How many may be typed; none by default. */
  decimals?: number;
  /** Turns the minus into a bin where another step down would leave nothing. */
  onRemove?(): void;
  /** Opens the screen's own editor in place of typing here. */
  onPressValue?(): void;
  /** Shows the value in this form, and not for typing. */
  format?(value: number): string;
  disabled?: boolean;
  className?: string;
}

const STEP_DECIMALS = 6;

export function QuantityStepper(props: QuantityStepperProps) {
  const { name, value, onChange, min = 0, max = Infinity, step = 1, onRemove, onPressValue, format, disabled } = props;

  function set(wanted: number) {
    if (onRemove && wanted <= 0) return onRemove();
    const next = clamp(Number(wanted.toFixed(STEP_DECIMALS)), min, max);
    if (next !== value) onChange(next);
  }

  const removes = onRemove !== undefined && value <= step;
  const typed = !onPressValue && !format;
  return (
    <Stepper
      name={name}
      onPressValue={onPressValue}
      disabled={disabled}
      className={props.className}
      value={format?.(value) ?? value}
      field={typed && <TypedQuantity {...props} onChange={set} />}
      bin={removes}
      decreaseLabel={removes ? `Remove ${name}` : undefined}
      canDecrease={removes || value > min}
      canIncrease={value < max}
      onStep={(direction) => set(value + direction * step)}
    />
  );
}

export interface StepperProps extends Pick<QuantityStepperProps, 'name' | 'onPressValue' | 'disabled' | 'className'> {
  value: string | number;
  onStep(direction: -1 | 1): void;
  canDecrease: boolean;
  canIncrease: boolean;
  /** The next step down removes the thing. */
  bin?: boolean;
  decreaseLabel?: string;
  valueLabel?: string;
  /** In place of the value. */
  field?: ReactNode;
  /** Only its plus, until there is something to take away. */
  folded?: boolean;
  tabIndex?: number;
}

/** The bare control, for a screen that has its own rules of counting. */
export function Stepper(props: StepperProps) {
  const { name, value, onStep, canDecrease, canIncrease, bin, onPressValue, disabled, folded, tabIndex } = props;
  const shown = onPressValue ? (
    <Pressable
      aria-label={props.valueLabel ?? `Set quantity for ${name}`}
      className={styles.value}
      disabled={disabled}
      tabIndex={tabIndex}
      onPress={onPressValue}
    >
      {value}
    </Pressable>
  ) : (
    <output className={styles.value}>{value}</output>
  );
  return (
    <div className={cx(styles.stepper, props.className)}>
      {!folded && (
        <Pressable
          aria-label={props.decreaseLabel ?? `Decrease ${name}`}
          className={cx(bin && styles.stepperBin)}
          disabled={disabled || !canDecrease}
          tabIndex={tabIndex}
          onPress={() => onStep(-1)}
        >
          {bin ? <Icon name="trash-outline" /> : <span className={styles.minus} />}
        </Pressable>
      )}
      {!folded && (props.field || shown)}
      <Pressable
        aria-label={`Increase ${name}`}
        disabled={disabled || !canIncrease}
        tabIndex={tabIndex}
        onPress={() => onStep(1)}
      >
        <span className={styles.plus} />
      </Pressable>
    </div>
  );
}

/**
 * Counts only on Enter or on leaving, so that the "0" on the way to "0.5" removes nothing. What is no such number is
 * taken back with the reason.
 */
function TypedQuantity({ name, value, onChange, step = 1, decimals = 0, disabled }: QuantityStepperProps) {
  const [draft, setDraft] = useState<string | null>(null);
  useModalDismissControls({ visible: draft !== null, onDismiss: () => setDraft(null), closeOnBrowserBack: false });

  function commit(change = 0) {
    const { value: typed, refusal } = readNumber(draft ?? '', { decimals });
    setDraft(null);
    if (refusal) showWarningToast(`${refusal}. ${name} stays at ${value}.`);
    if (typed !== null || change !== 0) onChange((typed ?? value) + change);
  }

  const text = draft ?? String(value);
  return (
    <input
      aria-label={`Quantity of ${name}`}
      inputMode={decimals > 0 ? 'decimal' : 'numeric'}
      autoComplete="off"
      style={{ width: `${text.length + 1}ch` }}
      disabled={disabled}
      value={text}
      onChange={(event) => setDraft(event.target.value)}
      onFocus={(event) => event.target.select()}
      onBlur={() => commit()}
      onKeyDown={(event) => {
        const change = { ArrowUp: step, ArrowDown: -step, Enter: 0 }[event.key];
        if (change === undefined) return;
        if (change !== 0) event.preventDefault();
        commit(change);
      }}
    />
  );
}
