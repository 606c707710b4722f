import { formatCurrency } from '#lib/money.ts';
import type { SaleLinePayload } from '#services/sales/payments/tenders/checkout-metadata.ts';
import { formatSellQuantityValue } from '#services/till/sell-quantity.ts';
import { cx, Text, WholeSizes } from '#ui/index.ts';
import { PartnerBookLineLabel } from '../cart/line-price.tsx';
import styles from './sale-lines.module.css';

interface SaleLinesProps {
  lines: readonly SaleLinePayload[];
  currency: string;
  className?: string;
}

export function SaleLines({ lines, currency, className }: SaleLinesProps) {
  return (
    <ul aria-label="Items" className={cx(styles.lines, className)}>
      {lines.map((line) => (
        <li key={`${line.product_id}:${line.selected_uom_id}`}>
          <span>
            <Text lines={2}>
              <WholeSizes text={line.product_name} />
            </Text>
            {line.conversion_factor !== 1 && <span className={styles.unit}>{line.selected_uom_name}</span>}
            <PartnerBookLineLabel item={line} />
          </span>
          <span className={styles.price}>
            {formatSellQuantityValue(line.selected_quantity)} × {formatCurrency(line.unit_price_cents, currency)}
          </span>
        </li>
      ))}
    </ul>
  );
}
