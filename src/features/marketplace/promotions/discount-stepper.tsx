/*
 * Shows a campaign discount as a percentage field with minus and plus steps. The text belongs to
 * the parent: each keystroke goes out through `onChange` unchecked and comes back as `value`, from
 * which the number, the error mark and the step limits are worked out anew on every render. Steps
 * and leaving the field go through `settle`, which clamps to the campaign's bounds.
 */
import { useState } from 'react';
import { clamp } from '#lib/values.ts';
import type { Campaign } from '#services/marketplace/promotions/campaign-api.ts';
import { isDiscountValid, readDiscount } from '#services/marketplace/promotions/campaigns.ts';
import { cx, Stepper } from '#ui/index.ts';
import styles from './promotions.module.css';

interface DiscountStepperProps {
  label: string;
  campaign: Campaign;
  value: string;
  disabled?: boolean;
  onChange(text: string): void;
}

/** Tells of each key, so that the price follows and "Opt-in" takes the first tap. Leaving brings the text into bounds. */
export function DiscountStepper({ label, campaign, value, disabled, onChange }: DiscountStepperProps) {
  const { min_discount_percentage: min, max_discount_percentage: max } = campaign;
  const [isEdited, setEdited] = useState(false);
  const number = readDiscount(value);
  const isInvalid = number !== null && !isDiscountValid(number, campaign);
  // With bounds of 5 and 50, a 70 becomes "50" and a 3 becomes "5". Null or NaN gives empty text,
  // so an emptied field stays empty and does not jump to the minimum.
  const settle = (next: number | null) =>
    onChange(next === null || Number.isNaN(next) ? '' : String(clamp(next, min, max)));

  const field = (
    <label className={styles.percent}>
      <input
        aria-label={label}
        aria-invalid={isInvalid}
        inputMode="numeric"
        autoComplete="off"
        placeholder={`${min}-${max}`}
        value={value}
        disabled={disabled}
        onFocus={(event) => event.target.select()}
        onChange={(event) => {
          setEdited(true);
          onChange(event.target.value);
        }}
        onBlur={() => {
          // Only after typing: merely passing through the field would otherwise report a value as
          // if somebody had entered it.
          if (isEdited) settle(number);
          setEdited(false);
        }}
      />
      %
    </label>
  );
  return (
    <Stepper
      name="discount"
      value={value}
      disabled={disabled}
      field={field}
      className={cx(isInvalid && styles.invalid)}
      canDecrease={number !== null && number > min}
      canIncrease={number === null || number < max}
      onStep={(step) => settle(number === null ? min : number + step)}
    />
  );
}
