/*
 * Lists the lines of a sale with name, quantity and unit price. Nothing is multiplied or added up
 * here: 3 of an item at 200 cents reads as 3 × 200, not 600.
 */
import { formatCurrency } from '#lib/money.ts';
import { withUnbrokenFigures } from '#lib/quantity.ts';
import { countText } from '#lib/trade/goods/unit-counts.ts';
import { firstText } from '#lib/values.ts';
import type { SaleLinePayload } from '#services/sales/payments/tenders/checkout-metadata.ts';
import { cx, Text } from '#ui/index.ts';
import { PartnerBookLineLabel } from '../cart/line-price.tsx';
import styles from './sale-lines.module.css';

interface SaleLinesProps {
  lines: readonly SaleLinePayload[];
  currency: string;
  className?: string;
}

/**
 * With neither an abbreviation nor a name, the unit is empty text.
 */
const unitOf = (line: SaleLinePayload): string =>
  firstText(line.selected_uom_abbreviation, line.selected_uom_name) ?? '';

export function SaleLines({ lines, currency, className }: SaleLinesProps) {
  // One product may be sold in two units, so the key joins both ids: product 7 in units 1 and 2
  // gives 7:1 and 7:2. Two lines with the same pair would clash.
  return (
    <ul aria-label="Items" className={cx(styles.lines, className)}>
      {lines.map((line) => (
        <li key={`${line.product_id}:${line.selected_uom_id}`}>
          <span>
            <Text lines={2}>{withUnbrokenFigures(line.product_name)}</Text>
            <PartnerBookLineLabel item={line} />
          </span>
          <span className={styles.price}>
            {countText({ quantity: line.selected_quantity, unit: unitOf(line) })} ×{' '}
            {formatCurrency(line.unit_price_cents, currency)}
          </span>
        </li>
      ))}
    </ul>
  );
}
