import { cx } from '../cx.ts';
import styles from './date-field.module.css';
import { TextField, type TextFieldProps } from './text-field.tsx';

/** A calendar day as `2026-03-31`, or the empty text; `min` and `max` in the same form. */
export const DatePickerField = (props: TextFieldProps) => (
  <TextField type="date" placeholder="Select date" max="9999-12-31" {...props} />
);

export interface DayRange {
  from: string;
  to: string;
}

export interface DateRangeFieldProps extends Pick<TextFieldProps, 'labelAt' | 'size' | 'disabled' | 'className'> {
  value: DayRange;
  onChange(range: DayRange): void;
  max?: string;
  fromLabel?: string;
  toLabel?: string;
}

export function DateRangeField(props: DateRangeFieldProps) {
  const { value, onChange, max = '9999-12-31', fromLabel = 'From', toLabel = 'To', className, ...both } = props;
  const reversed = value.from !== '' && value.to !== '' && value.to < value.from;
  return (
    <div className={cx(styles.range, className)}>
      <DatePickerField
        {...both}
        label={fromLabel}
        value={value.from}
        max={value.to || max}
        onChange={(from) => onChange({ ...value, from })}
      />
      <DatePickerField
        {...both}
        label={toLabel}
        value={value.to}
        min={value.from || undefined}
        max={max}
        error={reversed ? 'Choose a day on or after the start' : null}
        onChange={(to) => onChange({ ...value, to })}
      />
    </div>
  );
}
