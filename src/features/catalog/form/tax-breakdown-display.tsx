/*
 * Shows how a tax-inclusive price divides into the pre-tax amount and its tax, or a short note
 * where there is no tax to show. `decomposeLine` does the arithmetic in cents, and the component
 * only chooses between note and breakdown and formats the figures. The props extend `TaxSettings`,
 * so they are handed over whole as the tax settings.
 */
import type { CSSProperties } from 'react';
import { formatCurrency } from '#lib/money.ts';
import { decomposeLine, type TaxSettings } from '#lib/trade/money/tax.ts';
import { Divider, Icon, KeyValueList, Row, Stack, Text } from '#ui/index.ts';
import styles from './form.module.css';

interface TaxBreakdownDisplayProps extends TaxSettings {
  displayPriceCents: number;
  taxExempt?: boolean;
  currencyCode: string;
  style?: CSSProperties;
}

const Note = ({ children }: { children: string }) => (
  <Row>
    <Icon name="information-circle-outline" size={18} color="var(--neutral-muted)" />
    <Text variant="sm" tone="neutral">
      {children}
    </Text>
  </Row>
);

/** How a price, which already holds its tax, splits up. */
export function TaxBreakdownDisplay(props: TaxBreakdownDisplayProps) {
  const { displayPriceCents, taxExempt, currencyCode, style } = props;
  const tax = decomposeLine(displayPriceCents, props, taxExempt);
  const money = (cents: number) => formatCurrency(cents, currencyCode);
  // A price of 0 holds no tax, which must not read as if the outlet collected none.
  const collected = tax.taxEnabled || (!taxExempt && props.taxEnabled && displayPriceCents <= 0);
  // Exemption is named first in the note, because an exempt product has no tax even where the
  // outlet collects it. With taxes on and a price of 0, this branch is skipped and the breakdown
  // appears with zero amounts.
  if (!collected) {
    return (
      <div className={styles.tax} style={style}>
        <Note>
          {taxExempt ? 'This product is tax exempt.' : 'Tax is disabled. Enable Collect taxes under Outlets → Tax.'}
        </Note>
      </div>
    );
  }

  // An outlet with named tax components gets one line for each; otherwise a single line carries
  // the rate, so 0.2 reads "Tax (20.00%):". The rate falls back to the setting when the split
  // reports 0, as it can for a price that holds no tax.
  const lines = props.components?.length
    ? tax.components.map(({ name, cents }) => ({ label: `${name}:`, value: money(cents) }))
    : [{ label: `Tax (${((tax.taxRate || props.taxRate) * 100).toFixed(2)}%):`, value: money(tax.taxAmount) }];
  return (
    <Stack gap="sm" className={styles.tax} style={style}>
      <KeyValueList items={[{ label: 'Display Price (incl. tax):', value: money(tax.displayPrice), strong: true }]} />
      <Divider />
      <KeyValueList items={[{ label: 'Pre-tax Amount:', value: money(tax.preTaxAmount) }, ...lines]} />
      <Note>{`Customer pays ${money(tax.displayPrice)} total`}</Note>
    </Stack>
  );
}
