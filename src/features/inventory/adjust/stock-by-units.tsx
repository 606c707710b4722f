/*
 * Takes a quantity in one or more units of a product and reports their sum in base units to the
 * parent on each change. The typed counts are kept here by line id. One function turns them into
 * checked lines and a total, and serves both the report and the drawing, so the parent gets the
 * same total that is shown.
 */
import { useState } from 'react';
import { typingOf } from '#lib/typed-number.ts';
import { recordMeaningfulActivity } from '#services/auth/session/activity.ts';
import {
  buildStockLinesForUnits,
  formatOpeningStockTotal,
  pluralizeUnitName,
  stackToStockCountUnits,
  stockQtyError,
  totalBaseFromStockLines,
  unitConversionHint,
} from '#services/inventory/stock-entry.ts';
import { Grid, NumberField, nanWhenRefused, Skeleton, Stack, Text } from '#ui/index.ts';
import { usePackagingStacks } from '../use-packaging-stacks.ts';

interface InitialStockByUnitsProps {
  productId: string;
  disabled?: boolean;
  /** Says under the fields what stands on the shelf. */
  showTotal?: boolean;
  /** Null while nothing is typed, or something that is no quantity. */
  onBaseQuantityChange(total: number | null): void;
}

/** One field for each of the product's units. */
export function InitialStockByUnits({
  productId,
  disabled,
  showTotal,
  onBaseQuantityChange,
}: InitialStockByUnitsProps) {
  const stacks = usePackagingStacks([productId]);
  const units = stackToStockCountUnits(stacks.getStack(productId));
  const baseName = units.find((unit) => unit.isBase)?.name ?? '';
  /** NaN for a text that is no number. */
  const [typed, setTyped] = useState<Record<string, number | null>>({});

  // A count of null means an untouched field, NaN a text that is no number, and 0 a real count.
  // Typing 0 therefore gives a total, while leaving all fields empty gives null.
  function read(counts: typeof typed) {
    const lines = buildStockLinesForUnits(units).map((line, index) => {
      // Line and unit are paired by position, so the built lines must keep the order of `units`. A
      // line without a unit accepts fractions.
      const [unit, count] = [units[index], counts[line.id] ?? null];
      return {
        ...line,
        qty: String(count ?? ''),
        count,
        unit,
        error: stockQtyError(count, unit?.isFractional ?? true, unit?.conversionFactor),
      };
    });
    const isCount = lines.some(({ count }) => count !== null);
    // One wrong field makes the whole total null, so a sum of only the good fields is not passed
    // off as the count.
    const isWrong = lines.some(({ count, error }) => error || Number.isNaN(count));
    return { lines, total: isCount && !isWrong ? totalBaseFromStockLines(lines, units) : null };
  }

  function type(id: string, count: number | null): void {
    recordMeaningfulActivity();
    // Built first and used twice, because `typed` keeps its old value until the next render.
    // Reading from it here would report the total before this keystroke.
    const next = { ...typed, [id]: count };
    setTyped(next);
    onBaseQuantityChange(read(next).total);
  }

  // Until the packaging is loaded the units are not settled, so there are no fields to type into
  // yet.
  if (!stacks.loaded) return <Skeleton height={88} />;
  const { lines, total } = read(typed);
  return (
    <Stack gap="sm">
      <Grid min={130} gap="md" align="start">
        {lines.map(({ id, count, unit, error }, index) => (
          <NumberField
            key={id}
            label={unit ? pluralizeUnitName(unit.name, 2) : 'Quantity'}
            hint={unit && units.length > 1 ? unitConversionHint(unit, baseName) : undefined}
            {...typingOf(unit?.isFractional ?? true)}
            autoFocus={index === 0}
            {...nanWhenRefused(count, (count) => type(id, count))}
            error={error}
            disabled={disabled}
          />
        ))}
      </Grid>
      {showTotal && (
        <Text as="output" variant="sm" tone="muted">
          {total === null ? 'Type what you count. If there is none, type 0.' : formatOpeningStockTotal(total, baseName)}
        </Text>
      )}
    </Stack>
  );
}
