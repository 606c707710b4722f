/*
 * Draws one unit of a product as an editable card and holds no state of its own. The row comes in
 * through props, and an edit goes back to the parent as a partial row, a flag to toggle or a
 * removal. The parent answers with a new row, which the fields then show.
 */
import { useSeesCost } from '#features/auth/use-permission.ts';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { typingOf } from '#lib/typed-number.ts';
import { isUnitFlagOn, type UnitFlag, type UnitRow } from '#services/warehouse/unit-settings.ts';
import {
  Card,
  Checkbox,
  Grid,
  IconButton,
  MoneyField,
  NumberField,
  Section,
  Stack,
  StatusBadge,
  TextField,
} from '#ui/index.ts';

const FLAGS: [UnitFlag, string][] = [
  ['allow_buying', 'Bought'],
  ['allow_selling', 'Sold'],
  ['pos_enabled', 'At the till'],
  ['marketplace_enabled', 'On the marketplace'],
  ['is_default_buy', 'Default buy'],
  ['is_default_sell', 'Default sell'],
  ['is_default_pos', 'POS default'],
  ['is_default_marketplace', 'Marketplace default'],
  ['warehouse_enabled', 'In the warehouse'],
  ['is_fractional', 'Fractions allowed'],
];

interface UnitRowCardProps {
  row: UnitRow;
  name: string;
  isBase: boolean;
  /**
   * Decides how the factor is typed, because that factor counts base units. The two quantity
   * fields follow this row's own `is_fractional` instead.
   */
  isBaseSoldInParts: boolean;
  /**
   * Carries only the fields that changed, so the parent must merge them into the row.
   */
  onChange(fields: Partial<UnitRow>): void;
  /**
   * Kept apart from `onChange` because the parent works out a toggle over the whole list of rows.
   */
  onToggle(flag: UnitFlag): void;
  onRemove(): void;
}

export function UnitRowCard({ row, name, isBase, isBaseSoldInParts, ...card }: UnitRowCardProps) {
  const { onChange, onToggle, onRemove } = card;
  const currency = useTillCurrency();
  // Without this permission the buy cost is not drawn, but it stays in the row, since edits name
  // only their own field.
  const seesCost = useSeesCost();
  // Ties a nullable number to its input: `figure('sell_price_cents')` given 250 reports `{
  // sell_price_cents: 250 }`, and an emptied field reports null.
  const figure = (field: `${'buy_cost' | 'sell_price'}_cents` | `${'min' | 'max'}_sell_quantity`) => ({
    value: row[field] ?? null,
    onChange: (value: number | null) => onChange({ [field]: value }),
  });
  // The factor does not use `figure`: 0 is shown as an empty field, and an emptied field goes back
  // as 0, not null.
  return (
    <Card>
      <Section
        title={name}
        action={
          isBase ? (
            <StatusBadge label="Base unit" tone="primary" />
          ) : (
            <IconButton icon="trash-outline" label={`Remove ${name}`} onPress={onRemove} />
          )
        }
      >
        <Stack gap="md">
          <Grid min={125} align="start">
            <NumberField
              label="Base units in one"
              {...typingOf(isBaseSoldInParts)}
              value={row.conversion_factor || null}
              onChange={(factor) => onChange({ conversion_factor: factor ?? 0 })}
            />
            {seesCost && <MoneyField label="Buy cost" currency={currency} {...figure('buy_cost_cents')} />}
            <MoneyField label="Sell price" currency={currency} {...figure('sell_price_cents')} />
            <TextField
              label="Display name"
              placeholder={name}
              value={row.display_name ?? ''}
              onChange={(display_name) => onChange({ display_name })}
            />
            <NumberField
              label="Least per sale"
              {...typingOf(isUnitFlagOn(row, 'is_fractional'))}
              {...figure('min_sell_quantity')}
            />
            <NumberField
              label="Most per sale"
              {...typingOf(isUnitFlagOn(row, 'is_fractional'))}
              {...figure('max_sell_quantity')}
            />
          </Grid>
          <Grid min={190} gap="xs">
            {FLAGS.map(([flag, label]) => (
              <Checkbox key={flag} label={label} checked={isUnitFlagOn(row, flag)} onChange={() => onToggle(flag)} />
            ))}
          </Grid>
        </Stack>
      </Section>
    </Card>
  );
}
