import { wholeCents } from '#lib/money.ts';
import { type Column, DataTable, ListRow, Text } from '#ui/index.ts';
import { cedis } from './wording.ts';

interface ShipmentItem {
  product_name: string | null;
  sku: string | null;
  uom_name: string | null;
  quantity: number | null;
  base_quantity: number | null;
  /** Of one `uom_name`, in cents. */
  cost_per_unit?: number | null;
  /** The destination's stock once this is received, in base units. */
  onReceiving?: number;
}

const quantityOf = ({ quantity, uom_name }: ShipmentItem) => `${quantity ?? 0} ${uom_name ?? ''}`;

const COLUMNS: Column<ShipmentItem>[] = [
  {
    key: 'product_name',
    label: 'Item',
    flex: 2,
    render: ({ product_name, sku }) => (
      <>
        {product_name ?? 'Product'}
        <Text as="div" variant="xs" tone="muted">
          {sku || 'No SKU'}
        </Text>
      </>
    ),
  },
  { key: 'quantity', label: 'Quantity', align: 'right', render: quantityOf },
  { key: 'base_quantity', label: 'Base units', align: 'right', hideBelow: 460 },
];

const costOf = ({ cost_per_unit, quantity, uom_name }: ShipmentItem) =>
  cost_per_unit == null
    ? '—'
    : `${cedis(wholeCents(cost_per_unit * (quantity ?? 0)))} (${cedis(cost_per_unit)} a ${uom_name ?? 'unit'})`;

const COST: Column<ShipmentItem> = { key: 'cost_per_unit', label: 'Cost', align: 'right', flex: 2, render: costOf };
const ON_RECEIVING: Column<ShipmentItem> = { key: 'onReceiving', label: 'Stock after', align: 'right', width: 110 };

const itemRow = (item: ShipmentItem) => (
  <ListRow
    title={item.product_name ?? 'Product'}
    subtitle={item.sku || 'No SKU'}
    value={quantityOf(item)}
    note={
      item.onReceiving === undefined
        ? item.cost_per_unit !== undefined && costOf(item)
        : `Stock after ${item.onReceiving}`
    }
  />
);

export const ShipmentItems = ({ items }: { items: readonly ShipmentItem[] }) => (
  <DataTable
    label="Items"
    rows={items}
    renderCard={itemRow}
    columns={[
      ...COLUMNS,
      ...(items.some((item) => item.cost_per_unit !== undefined) ? [COST] : []),
      ...(items.some((item) => item.onReceiving !== undefined) ? [ON_RECEIVING] : []),
    ]}
  />
);
