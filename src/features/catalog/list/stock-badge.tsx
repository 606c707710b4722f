// How the stock of a product stands, on every list: a badge where it needs a look, quiet words where it doesn't.
import type { ComponentProps } from 'react';
import { dotted } from '#lib/values.ts';
import { formatStockStatusLabel, type StockStanding } from '#services/inventory/stock-status.ts';
import { AvatarListRow, StatusBadge, Text } from '#ui/index.ts';
import { productStockTrailingTone } from './list-model.ts';

export const StockBadge = ({ status }: { status: StockStanding }) =>
  productStockTrailingTone(status) === 'neutral' ? (
    <Text variant="sm" tone="muted">
      {formatStockStatusLabel(status)}
    </Text>
  ) : (
    <StatusBadge label={formatStockStatusLabel(status)} tone={productStockTrailingTone(status)} />
  );

/** The same under the figure of an `AvatarListRow`. */
export const stockStanding = (status: StockStanding, label = formatStockStatusLabel(status)) => {
  const tone = productStockTrailingTone(status);
  return tone === 'neutral'
    ? { trailingLabel: label, trailingTone: tone }
    : { trailingValueBadge: label, trailingValueBadgeTone: tone };
};

type RowProps = ComponentProps<typeof AvatarListRow>;

interface LowStockRowProps extends Omit<RowProps, 'subtitle' | 'trailingValue'> {
  sku: string | null | undefined;
  onHand: string;
  lowAt: string | null;
  status: StockStanding;
  /** Where the page has its own word for the status. */
  label?: string;
}

/** A product that runs out. */
export const ShortageRow = ({ sku, onHand, lowAt, status, label, ...row }: LowStockRowProps) => (
  <AvatarListRow
    variant="inset"
    sign="cube-outline"
    subtitle={dotted(sku, lowAt && `Low at ${lowAt}`)}
    trailingValue={onHand}
    {...stockStanding(status, label)}
    {...row}
  />
);
