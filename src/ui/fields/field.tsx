import { type ReactNode, useId } from 'react';
import { Pressable } from '../controls/button.tsx';
import { Icon } from '../controls/icon.tsx';
import { cx } from '../cx.ts';
import styles from './field.module.css';

/** What every field takes. */
export interface FieldProps {
  label: string;
  /** `hidden` leaves the label to screen readers. */
  labelAt?: 'above' | 'inside' | 'hidden';
  hint?: ReactNode;
  /** Says what to do, in place of the hint. */
  error?: string | null;
  size?: 'sm' | 'md' | 'big';
  className?: string;
  /** Set by `useForm`, which finds its first wrong field by it. */
  'data-form'?: string;
}

/** Spread on the control, to tie it to its label, hint and error. */
export interface ControlProps {
  id: string;
  'aria-invalid'?: true;
  'aria-describedby'?: string;
}

interface FrameProps extends FieldProps {
  /** Leaves out the box, for a control that draws its own. */
  bare?: boolean;
  children(control: ControlProps): ReactNode;
}

/** Parts a field's own props from those meant for its control. */
export function splitFieldProps<Props extends FieldProps>(props: Props) {
  const { label, labelAt, hint, error, size, className, 'data-form': form, ...rest } = props;
  return [{ label, labelAt, hint, error, size, className, 'data-form': form }, rest] as const;
}

export function Field(props: FrameProps) {
  const { label, labelAt = 'above', hint, error, size = 'md', className, bare, children } = props;
  const id = useId();
  const note = error || hint;
  const inside = labelAt === 'inside' && !bare;
  const control = children({
    id,
    'aria-invalid': error ? true : undefined,
    'aria-describedby': note ? `${id}-note` : undefined,
  });
  const caption = (look?: string) => (
    <label htmlFor={id} className={look}>
      {label}
    </label>
  );
  return (
    <div className={cx(styles.field, className)} data-form={props['data-form']}>
      {!inside && caption(labelAt === 'hidden' ? 'sr' : styles.label)}
      {bare ? (
        control
      ) : (
        <div className={cx(styles.box, styles[size], inside && styles.inside)}>
          {control}
          {inside && caption(styles.floating)}
        </div>
      )}
      {note && (
        <p
          key={error ? 'error' : 'hint'}
          id={`${id}-note`}
          role={error ? 'alert' : undefined}
          className={error ? styles.error : styles.note}
        >
          {note}
        </p>
      )}
    </div>
  );
}

/** Hands the focus to the input beside it, so that one can type on. */
export function ClearButton({ onPress, label = 'Clear' }: { onPress(): void; label?: string }) {
  return (
    <Pressable
      aria-label={label}
      className={styles.clear}
      onClick={(event) => event.currentTarget.parentElement?.querySelector('input')?.focus()}
      onPress={onPress}
    >
      <Icon name="close-circle" size={18} />
    </Pressable>
  );
}
