// How the stock of a product stands, on every list: a badge where it needs a look, quiet words where it doesn't.
import type { ComponentProps } from 'react';
import type { StockStatus } from '#lib/trade/goods/stock-status.ts';
import { dotted } from '#lib/values.ts';
import { formatStockStatusLabel } from '#services/inventory/stock-status.ts';
import { AvatarListRow, StatusBadge, Text } from '#ui/index.ts';
import { productStockTrailingTone } from './list-model.ts';

export const StockBadge = ({ status }: { status: StockStatus }) =>
  status === 'in_stock' ? (
    <Text variant="sm" tone="muted">
      {formatStockStatusLabel(status)}
    </Text>
  ) : (
    <StatusBadge label={formatStockStatusLabel(status)} tone={productStockTrailingTone(status)} />
  );

/** The same under the figure of an `AvatarListRow`. */
export const stockStanding = (status: StockStatus, label = formatStockStatusLabel(status)) =>
  status === 'in_stock'
    ? { trailingLabel: label, trailingTone: productStockTrailingTone(status) }
    : { trailingValueBadge: label, trailingValueBadgeTone: productStockTrailingTone(status) };

type RowProps = ComponentProps<typeof AvatarListRow>;

interface LowStockRowProps extends Omit<RowProps, 'subtitle' | 'trailingValue'> {
  sku: string | null | undefined;
  onHand: string;
  lowAt: string | null;
  status: StockStatus;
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
