/*
 * Draws one cart line with its price as a money field and a slider, both of which report through
 * the same `onChange`. It keeps no price of its own: the parent works out `cents` and passes it
 * back in. What is shown of cost and margin depends on whether this user may see costs.
 */
import { useSeesCost } from '#features/auth/use-permission.ts';
import { formatCurrency } from '#lib/money.ts';
import { countText } from '#lib/trade/goods/unit-counts.ts';
import { clamp, dotted } from '#lib/values.ts';
import { getCartLineUnitLabel } from '#services/till/cart/line-view.ts';
import { dropAgreedPrice } from '#services/till/cart/pricing.ts';
import { agreedPriceSliderBounds, isBelowCost, marginPercent } from '#services/till/price-arithmetic.ts';
import type { CartItem } from '#state/cart-types.ts';
import { MoneyField, Slider, Text } from '#ui/index.ts';
import styles from './pricing-sheet.module.css';

/**
 * The unit price the line has without its agreed price. The pricing sheet measures what is given
 * away from it, so agreeing a price a second time still compares with the price before the first.
 */
export const priorCentsOf = (line: CartItem): number => dropAgreedPrice(line).price_cents;

interface PriceLineProps {
  line: CartItem;
  /** The unit price as it would be agreed. */
  cents: number;
  /** The field was emptied; the line then keeps its price. */
  isBlank: boolean;
  /**
   * Null when no cost is known for the line, which includes the time before the costs have loaded.
   */
  costCents: number | null;
  currency: string;
  autoFocus: boolean;
  onChange(cents: number | null): void;
}

export function PriceLine({ line, cents, isBlank, costCents, currency, autoFocus, onChange }: PriceLineProps) {
  const seesCost = useSeesCost();
  // Without the right to see costs the bounds are worked out as if there were none, since a range
  // built on the cost would hint at it. The field may hold a price outside the range: with bounds
  // of 800 and 1200 and 500 typed, the slider stands at 800 while the field and `cents` stay at
  // 500.
  const { minCents, maxCents } = agreedPriceSliderBounds(line.public_unit_price_cents, seesCost ? costCents : null);
  const margin = marginPercent(cents, costCents);
  // The second entry is a falsy value and no text when the cost is hidden, unknown or zero. The
  // no-break space keeps the word and its amount on one row.
  const facts = [
    `${countText({ quantity: line.quantity, unit: getCartLineUnitLabel(line) ?? '' })} × ${formatCurrency(priorCentsOf(line), currency)}`,
    seesCost && costCents && `cost\u00a0${formatCurrency(costCents, currency)}`,
  ];
  return (
    <div className={styles.line}>
      <div className={styles.name}>
        <Text weight="semiBold" lines={2}>
          {line.name}
        </Text>
        <Text variant="sm" tone="muted" numeric>
          {dotted(...facts)}
        </Text>
      </div>
      <MoneyField
        label={`Unit price of ${line.name}`}
        labelAt="hidden"
        autoFocus={autoFocus}
        selectOnFocus
        currency={currency}
        value={isBlank ? null : cents}
        onChange={onChange}
      />
      <Slider
        label="Dynamic pricing unit price"
        labelAt="hidden"
        min={minCents}
        max={maxCents}
        value={clamp(cents, minCents, maxCents)}
        disabled={maxCents <= minCents}
        onChange={onChange}
      />
      {isBelowCost(cents, costCents) ? (
        <Text variant="sm" weight="semiBold" tone="danger" className={styles.margin}>
          Below cost
        </Text>
      ) : (
        <Text variant="sm" tone="muted" numeric className={styles.margin}>
          {seesCost && margin !== null && `${margin.toFixed(1)}% margin`}
        </Text>
      )}
    </div>
  );
}
