/*
 * Lets a day be typed as text or picked from the browser's calendar, and pairs two such fields
 * into a range. Both ways of entry go through `write`, which keeps the text as a draft and reports
 * a day to the caller only when it differs from `value`. The caller owns the value; the draft
 * holds what the value cannot, such as a half-typed date. Leaving the field or pressing Enter
 * finishes the draft.
 */
import { useRef, useState } from 'react';
import { Icon } from '../controls/icon.tsx';
import { cx } from '../cx.ts';
import styles from './date-field.module.css';
import { TextField, type TextFieldProps } from './text-field.tsx';
import { completeYear, readTypedDay, shapeTypedDay, showDay } from './typed-day.ts';

interface DatePickerFieldProps extends Omit<TextFieldProps, 'ref'> {
  /** Names the calendar for a screen reader, which otherwise meets only the text. */
  pickerLabel?: string;
}

/**
 * Typed and shown day first: the browser's own date input follows its language, and may read 03/04 as March.
 * The value is `2026-03-31`, or empty while the text is no day; `min` and `max`, in that form, limit the calendar.
 */
export function DatePickerField({
  value,
  onChange,
  min,
  max = '9999-12-31',
  pickerLabel,
  ...field
}: DatePickerFieldProps) {
  const input = useRef<HTMLInputElement>(null);
  // `finished` marks text the user is done with, so that an error shows then and not during
  // typing.
  const [draft, setDraft] = useState<{ text: string; finished?: boolean } | null>(null);
  // A value set from outside replaces what was typed.
  const typed = draft && readTypedDay(draft.text) === value ? draft : null;
  const text = typed?.text ?? showDay(value);

  function write(next: string, finished = false): void {
    const day = readTypedDay(next);
    // A finished day drops the draft, and the field shows `value` in its standard form. Finished
    // text that is no day stays, to be corrected under the error.
    setDraft(finished && day ? null : { text: next, finished });
    if (day !== value) onChange(day);
  }
  // Does nothing without a live draft, so merely passing through the field reports no change.
  const finish = () => typed && write(completeYear(text), true);

  // The native input serves for its calendar: it is out of the tab order, a click opens the picker
  // where the browser has `showPicker`, and a key pressed on it sends the focus to the text.
  const calendar = (
    <span className={styles.calendar}>
      <Icon name="calendar-outline" />
      <input
        type="date"
        aria-hidden={!pickerLabel}
        aria-label={pickerLabel}
        tabIndex={-1}
        disabled={field.disabled || field.readOnly}
        value={value}
        min={min}
        max={max}
        onClick={(event) => event.currentTarget.showPicker?.()}
        onKeyDown={() => input.current?.focus()}
        onChange={(event) => write(showDay(event.target.value), true)}
      />
    </span>
  );

  return (
    <TextField
      inputMode="numeric"
      placeholder="DD/MM/YYYY"
      selectOnFocus
      {...field}
      ref={input}
      suffix={calendar}
      value={text}
      data-refused={text && !value ? '' : undefined}
      error={typed?.finished && text ? 'Enter a date as DD/MM/YYYY' : field.error}
      onChange={(next) => write(shapeTypedDay(next, text))}
      onBlur={(event) => {
        // Runs before the caller's own handler, so that `onChange` has already been called with
        // the completed day.
        finish();
        field.onBlur?.(event);
      }}
      onKeyDown={(event) => {
        if (event.key === 'Enter') finish();
        field.onKeyDown?.(event);
      }}
    />
  );
}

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
  // Text comparison suffices, since year, month and day stand in that order at fixed widths:
  // `2026-03-31` sorts before `2026-04-01`. The check is needed because `min` and `max` limit the
  // calendar, not the typing.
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
