/*
 * Draws one sold line in a return form: a stepper for how much comes back and, once that is above
 * zero, chips for the condition of the goods. It keeps no state. Quantity and condition arrive as
 * props and go back out through the two callbacks, so the card changes only when the parent stores
 * what it was told and draws again.
 */
import { formatCurrency } from '#lib/money.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { countText } from '#lib/trade/goods/unit-counts.ts';
import { soldUnit } from '#lib/trade/goods/unit-name.ts';
import { clamp } from '#lib/values.ts';
import { formatPurchasedUomLabel, type ReturnCondition, returnQuantityStep } from '#services/sales/returns/quote.ts';
import type { ReturnableLine } from '#services/sales/returns/returned-so-far.ts';
import { Card, FilterChip, letPressPass, MetaTitle, Row, Stack, Stepper, Text } from '#ui/index.ts';

/**
 * The literal ids from `as const` let a chip hand its id straight to onCondition as a
 * ReturnCondition, so an id outside that type fails to compile.
 */
const CONDITIONS = [
  { id: 'sellable', label: 'Sellable (Floor)', icon: 'checkmark-circle-outline' },
  { id: 'damaged', label: 'Damaged (Depot)', icon: 'warning-outline' },
  { id: 'expired', label: 'Expired (Depot)', icon: 'time-outline' },
] as const;

interface ReturnLineProps {
  line: ReturnableLine;
  currency: string;
  quantity: number;
  condition: ReturnCondition;
  onQuantity(quantity: number): void;
  onCondition(condition: ReturnCondition): void;
}

export function ReturnLine({ line, currency, quantity, condition, onQuantity, onCondition }: ReturnLineProps) {
  const name = line.productName ?? 'Item';
  // The ceiling for the stepper and for "return all". At zero the line is muted and its stepper
  // disabled.
  const most = line.returnableQuantity;
  const unit = soldUnit(line);
  // Half a bag may have been sold by a unit that no longer says so; it must still be able to come back in parts.
  const step = returnQuantityStep({ ...line, isFractional: line.isFractional || !Number.isInteger(most) });

  // Jumps between the two ends only. With most at 3, a quantity of 0 becomes 3 and 3 becomes 0,
  // but 2 stays, so a partly stepped count is not lost to a stray press.
  function toggleAll() {
    if (quantity === 0) onQuantity(most);
    else if (quantity === most) onQuantity(0);
  }

  // A step is rounded first and clamped last, so the reported quantity stays within 0 and most
  // even when the step overshoots: at 2 of 2.5, a step of 1 gives 3, which is cut to 2.5.
  return (
    <Card selected={quantity > 0}>
      <Stack gap="sm">
        <Row justify="space-between">
          <Stack gap={2} grow>
            <Text weight="semiBold" lines={2} tone={most === 0 ? 'muted' : undefined}>
              {name}
            </Text>
            <Text variant="sm" tone="muted" numeric>
              {formatCurrency(line.unitPriceCents, currency)} each
            </Text>
            <Text variant="sm" tone="muted">
              {formatPurchasedUomLabel(line.selectedQuantity, most, line.returnedQuantity, unit)}
            </Text>
          </Stack>
          <Stepper
            name={name}
            value={countText({ quantity, unit: unit ?? '' })}
            valueLabel={`${quantity} of ${name}. Return all or none`}
            disabled={most === 0}
            canDecrease={quantity > 0}
            canIncrease={quantity < most}
            onStep={(direction) => onQuantity(clamp(roundQuantity(quantity + direction * step), 0, most))}
            onPressValue={toggleAll}
          />
        </Row>
        {quantity > 0 && (
          <>
            <Stack gap={0}>
              <MetaTitle as="h3">CONDITION & ROUTING</MetaTitle>
              <Text variant="sm" tone="muted">
                Can it be sold again?
              </Text>
            </Stack>
            <Row wrap role="group" aria-label={`Condition of ${name}`} ref={letPressPass}>
              {CONDITIONS.map(({ id, ...chip }) => (
                <FilterChip key={id} {...chip} selected={id === condition} onPress={() => onCondition(id)} />
              ))}
            </Row>
          </>
        )}
      </Stack>
    </Card>
  );
}
