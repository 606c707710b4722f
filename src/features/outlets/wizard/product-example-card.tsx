/*
 * Draws a fixed sample product, so that an owner sees which facts a well-filled product has.
 * Nothing here is read from the store's catalogue; only the two prices adapt, as they are
 * formatted in the till's currency.
 */
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { formatCurrency } from '#lib/money.ts';
import { Card, Icon, type IconName, Row, Stack, StatusBadge, Text } from '#ui/index.ts';
import styles from '../setup/setup.module.css';

/**
 * `compact` only tightens the spacing; the facts stay the same.
 */
export function ProductExampleCard({ compact }: { compact?: boolean }) {
  const currency = useTillCurrency();
  // The values are meant to agree with each other: 24 bags on hand are two cartons of 12 and lie
  // above the low stock alert of 5, and the selling price of 1200 leaves 300 over the cost of 900.
  // Change one and check the rest. The second entry of each row is also its React key, so labels
  // must stay unique.
  const facts: [IconName, string, string][] = [
    ['barcode-outline', 'Barcode', '6031234567896'],
    ['pricetag-outline', 'SKU', 'RICE-JAS-1KG'],
    ['cash-outline', 'Selling price', formatCurrency(1200, currency)],
    ['wallet-outline', 'Cost price', formatCurrency(900, currency)],
    ['cube-outline', 'Base unit', 'Each — 1 kg bag'],
    ['layers-outline', 'Pack size', 'Carton — 12 bags'],
    ['folder-outline', 'Category', 'Grocery → Grains → Rice'],
    ['archive-outline', 'Stock on hand', '24 bags'],
    ['notifications-outline', 'Low stock alert', '5 bags'],
    ['bookmark-outline', 'Shelf label (optional)', 'Aisle 3 — Dry goods'],
  ];
  return (
    <Card>
      <Stack gap={compact ? 'md' : 'lg'}>
        <Row wrap>
          <StatusBadge tone="primary" label="Example product" />
          <Text variant="sm" tone="muted">
            A well-filled product looks like this
          </Text>
        </Row>
        <Row gap="md">
          <span className={styles.avatar}>
            <Icon name="nutrition-outline" size={28} />
          </span>
          <Stack gap={2} grow>
            <Text weight="bold">Jasmine Rice (1 kg)</Text>
            <Text variant="sm" tone="muted">
              Ready for POS checkout and marketplace listing
            </Text>
          </Stack>
        </Row>
        <dl className={styles.facts}>
          {facts.map(([icon, label, value]) => (
            <div key={label}>
              <Text as="dt" variant="xs" tone="muted" uppercase>
                <Icon name={icon} size={16} />
                {label}
              </Text>
              <Text as="dd" numeric>
                {value}
              </Text>
            </div>
          ))}
        </dl>
      </Stack>
    </Card>
  );
}
