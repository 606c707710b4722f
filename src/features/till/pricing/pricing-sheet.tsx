import { useRef, useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { formatCurrency } from '#lib/money.ts';
import { showWarningToast } from '#platform/toast.ts';
import { loadUnitCosts } from '#services/till/agreed-prices.ts';
import { getCartLineUnitLabel } from '#services/till/cart/line-view.ts';
import { applyAgreedPrices } from '#services/till/cart/prices.ts';
import { dropAgreedPrice, withUnitPrice } from '#services/till/cart/pricing.ts';
import { cartTotalCents } from '#services/till/cart/totals.ts';
import { useCartStore } from '#stores/cart-store.ts';
import type { AgreedPriceApproval, CartItem } from '#stores/cart-types.ts';
import { Button, MoneyField, Row, Sheet, Stack, Text, Total } from '#ui/index.ts';
import { useScanIntoField } from '../shortcuts/use-scan-into-field.ts';
import { useTillCurrency } from '../use-till-currency.ts';

const priorCentsOf = (line: CartItem): number => dropAgreedPrice(line).price_cents;

export function PricingSheet({ approval, onClose }: { approval: AgreedPriceApproval; onClose(): void }) {
  const items = useCartStore((cart) => cart.items);
  const currency = useTillCurrency();
  const costs = useLocalQuery([], () => loadUnitCosts(items), [items]).data;
  /** Null: the field is empty, and the line keeps its price. */
  const [typed, setTyped] = useState<Record<string, number | null>>({});
  const centsOf = (line: CartItem) => typed[line.id] ?? line.price_cents;
  const total = cartTotalCents(items.map((line) => withUnitPrice(line, centsOf(line))));
  const givenAway = cartTotalCents(items.map(dropAgreedPrice)) - total;

  const rows = useRef<HTMLDivElement>(null);
  useScanIntoField(rows, typed, (before) => {
    setTyped(before);
    showWarningToast('That looks like a barcode, not a price.');
  });

  function apply() {
    const agreed = items
      .filter((line) => centsOf(line) !== line.price_cents)
      .map((line) => ({
        id: line.id,
        unitPriceCents: centsOf(line),
        priorUnitPriceCents: priorCentsOf(line),
        unitCostCents: costs?.get(line.id) ?? null,
      }));
    if (agreed.length > 0) applyAgreedPrices(agreed, approval);
    onClose();
  }

  const footer = (
    <Stack gap="sm" grow>
      <Total
        label="New total"
        note={givenAway > 0 && <span className="bad">{formatCurrency(givenAway, currency)} given away</span>}
        cents={total}
        currency={currency}
      />
      <Button type="submit" size="lg" fullWidth keyHint="Enter" title="Apply prices" />
    </Stack>
  );
  return (
    <Sheet visible title="Dynamic Pricing" width={560} footer={footer} onSubmit={apply} onClose={onClose}>
      <Stack ref={rows} gap="md">
        {items.map((line, index) => (
          <Row key={line.id} gap="md">
            <Stack gap={0} grow>
              <Text weight="semiBold" lines={2}>
                {line.name}
              </Text>
              <Text variant="sm" tone="muted" numeric>
                {`${line.quantity} ${getCartLineUnitLabel(line) ?? ''} × ${formatCurrency(priorCentsOf(line), currency)}`}
                {centsOf(line) < (costs?.get(line.id) ?? 0) && <b className="bad"> Below cost</b>}
              </Text>
            </Stack>
            <div style={{ flex: '0 0 148px' }}>
              <MoneyField
                label={`Unit price of ${line.name}`}
                labelAt="hidden"
                autoFocus={index === 0}
                selectOnFocus
                currency={currency}
                value={line.id in typed ? (typed[line.id] ?? null) : line.price_cents}
                onChange={(cents) => setTyped({ ...typed, [line.id]: cents })}
              />
            </div>
          </Row>
        ))}
      </Stack>
    </Sheet>
  );
}
