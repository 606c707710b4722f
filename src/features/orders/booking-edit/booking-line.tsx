/*
 * Draws one line of an order that is being edited, with a field for the quantity and buttons to
 * step it. Typed text is read as a number by the rules for whole or fractional goods, while steps
 * follow the line's own selling limits. Both report to the parent, which owns the quantity and
 * passes the changed line back.
 */
import { formatCurrency } from '#lib/money.ts';
import { getMaxSellQuantity, stepSellQuantity } from '#lib/trade/goods/sell-quantity.ts';
import { readNumber, typingOf } from '#lib/typed-number.ts';
import { dotted, firstText } from '#lib/values.ts';
import { Row, Stack, Stepper, Text, useTypedNumber } from '#ui/index.ts';
import type { EditLine } from './edit-lines.ts';

interface BookingLineProps {
  line: EditLine;
  currency: string;
  disabled: boolean;
  onQuantity(quantity: number | null): void;
  onRemove(): void;
}

export function BookingLine({ line, currency, disabled, onQuantity, onRemove }: BookingLineProps) {
  const name = line.product_name ?? 'Item';
  // A line whose field was emptied steps as if from 0, though the field itself stays empty and
  // doesn't show a 0.
  const quantity = line.quantity ?? 0;
  const typing = useTypedNumber({ value: line.quantity, onChange: onQuantity }, (text) =>
    readNumber(text, typingOf(Boolean(line.is_fractional))),
  );
  const text = typing.text ?? String(line.quantity ?? '');
  // Null means that there is no step in this direction, which disables the button. 0 means that
  // the step would use up the line.
  const stepped = (direction: number) => stepSellQuantity(quantity, direction, line, getMaxSellQuantity(line));
  const removes = stepped(-1) === 0;
  // "Added" for a line new to the order, "Booked 3" when 3 was changed to 5, and false when the
  // quantity stands as booked.
  const was =
    line.originalQuantity === null ? 'Added' : line.originalQuantity !== quantity && `Booked ${line.originalQuantity}`;
  const unit = firstText(line.selected_uom_name, line.selected_uom_abbreviation);

  function step(direction: number) {
    // A step to 0 removes the line and never reports 0 as a quantity. That agrees with the bin and
    // the "Remove" label, which come from the same calculation.
    const next = stepped(direction);
    if (next === 0) onRemove();
    else if (next !== null) onQuantity(next);
  }

  return (
    <Row>
      <Stack gap={0} grow>
        <Text weight="semiBold" lines={2}>
          {name}
        </Text>
        <Text variant="sm" tone="muted" numeric>
          {dotted(formatCurrency(line.unit_price_cents, currency), unit, was)}
        </Text>
      </Stack>
      <Stepper
        name={name}
        value={text}
        disabled={disabled}
        bin={removes}
        decreaseLabel={removes ? `Remove ${name}` : undefined}
        canDecrease={stepped(-1) !== null}
        canIncrease={stepped(1) !== null}
        onStep={step}
        field={
          <input
            aria-label={`Quantity for ${name}`}
            inputMode={line.is_fractional ? 'decimal' : 'numeric'}
            autoComplete="off"
            style={{ width: `${text.length + 1}ch` }}
            disabled={disabled}
            aria-invalid={typing.refusal !== undefined || undefined}
            value={text}
            onFocus={(event) => event.target.select()}
            onChange={(event) => typing.type(event.target.value)}
            onBlur={typing.onBlur}
          />
        }
      />
    </Row>
  );
}
