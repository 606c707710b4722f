/*
 * Edits a phone number as a country picker beside a text input, both writing to one `PhoneValue`
 * that the caller owns. What is typed is also kept as a draft, so that the input can show it as
 * written while the parsed value goes to `onChange` with every key. On leaving, the draft is
 * dropped and the parsed number shows.
 */
import { type ComponentProps, memo, useState } from 'react';
import { COUNTRY_DIAL_CODES, countryName, findCountryByCode } from '#lib/dial-codes.ts';
import { type PhoneValue, phoneValueFromTypedText, updatePhoneValue } from '#lib/phone.ts';
import { Icon } from '../controls/icon.tsx';
import { cx } from '../cx.ts';
import field from './field.module.css';
import { Field, type FieldProps, splitFieldProps } from './field.tsx';
import { openByKey } from './open-by-key.ts';
import styles from './phone-field.module.css';

export interface PhoneFieldProps extends FieldProps, Omit<ComponentProps<'input'>, 'value' | 'onChange' | 'size'> {
  value: PhoneValue;
  onChange(value: PhoneValue): void;
  labelAt?: 'above' | 'hidden';
}

/**
 * Without props, the memo keeps the long country list from being rendered again at every key
 * typed.
 */
const Countries = memo(() =>
  COUNTRY_DIAL_CODES.map(({ countryCode, dialCode }) => (
    <option key={countryCode} value={countryCode}>
      {countryName(countryCode)} ({dialCode})
    </option>
  )),
);

export function PhoneField(props: PhoneFieldProps) {
  const [frame, { value, onChange, ...input }] = splitFieldProps(props);
  // A number typed key by key with its "+234" must stay whole until the country can be read from it.
  const [draft, setDraft] = useState<string | null>(null);
  // The draft is shown only while it still parses to the current national number, so a value
  // changed from outside replaces it. Otherwise the number appears in groups: `8012345678` reads
  // `801 234 5678`.
  const meansValue = draft !== null && phoneValueFromTypedText(value, draft).nationalNumber === value.nationalNumber;
  const look = frame.size === 'big' && styles.big;

  // Only digits, `+` and spaces survive: `(080) 12-3` becomes `080 123`.
  function type(text: string) {
    const typed = text.replace(/[^\d+ ]/g, '');
    setDraft(typed);
    onChange(phoneValueFromTypedText(value, typed));
  }

  return (
    <Field {...frame}>
      {(control) => (
        <>
          <span className={cx(styles.country, look)}>
            <span aria-hidden>{value.dialCode}</span>
            <Icon name="chevron-down" size={16} />
            <select
              aria-label="Country"
              value={value.countryCode}
              disabled={input.disabled}
              onChange={(event) => onChange(updatePhoneValue(value, findCountryByCode(event.target.value) ?? {}))}
              onKeyDown={openByKey}
            >
              <Countries />
            </select>
          </span>
          <input
            type="tel"
            autoComplete="off"
            {...input}
            {...control}
            className={cx(field.control, 'num', look)}
            value={meansValue ? draft : value.nationalNumber.replace(/\d{3}(?=\d\d)/g, '$& ')}
            onChange={(event) => type(event.target.value)}
            onBlur={(event) => {
              // This handler takes the place of the one spread in from `input`, so it has to call
              // that one itself.
              setDraft(null);
              input.onBlur?.(event);
            }}
          />
        </>
      )}
    </Field>
  );
}
