import { useState } from 'react';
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
import { Grid, Skeleton, Stack, Text, TextField } from '#ui/index.ts';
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
  const [typed, setTyped] = useState<Record<string, string>>({});

  function read(texts: typeof typed) {
    const lines = buildStockLinesForUnits(units).map((line, index) => {
      const [unit, qty] = [units[index], texts[line.id] ?? ''];
      return { ...line, qty, unit, error: stockQtyError(qty, unit?.isFractional ?? true) };
    });
    const isCount = lines.some((line) => line.qty.trim()) && !lines.some((line) => line.error);
    return { lines, total: isCount ? totalBaseFromStockLines(lines, units) : null };
  }

  function type(id: string, text: string): void {
    recordMeaningfulActivity();
    const next = { ...typed, [id]: text };
    setTyped(next);
    onBaseQuantityChange(read(next).total);
  }

  if (!stacks.loaded) return <Skeleton height={88} />;
  const { lines, total } = read(typed);
  return (
    <Stack gap="sm">
      <Grid min={130} gap="md" align="start">
        {lines.map(({ id, qty, unit, error }, index) => (
          <TextField
            key={id}
            label={unit ? pluralizeUnitName(unit.name, 2) : 'Quantity'}
            hint={unit && units.length > 1 ? unitConversionHint(unit, baseName) : undefined}
            inputMode="decimal"
            autoComplete="off"
            autoFocus={index === 0}
            selectOnFocus
            value={qty}
            onChange={(text) => type(id, text)}
            {...{ error, disabled }}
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
