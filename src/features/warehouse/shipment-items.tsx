import { formatCurrency, wholeCents } from '#lib/money.ts';
import { dotted } from '#lib/values.ts';
import { type Column, DataTable, ListRow, Text } from '#ui/index.ts';

interface ShipmentItem {
  product_name: string | null;
  sku: string | null;
  uom_name: string | null;
  quantity: number | null;
  base_quantity: number | null;
  /** Of one `uom_name`, in cents. */
  cost_per_unit?: number | null;
  /** The destination's stock once this is received, in its packs. */
  onReceiving?: string;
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
];

const BASE_UNITS: Column<ShipmentItem> = { key: 'base_quantity', label: 'Base units', align: 'right', hideBelow: 460 };

const lineCost = ({ cost_per_unit, quantity }: ShipmentItem) =>
  cost_per_unit == null ? '—' : formatCurrency(wholeCents(cost_per_unit * (quantity ?? 0)), 'GHS');

const unitCost = ({ cost_per_unit }: ShipmentItem) =>
  cost_per_unit != null && `${formatCurrency(cost_per_unit, 'GHS')} each`;

const COST: Column<ShipmentItem> = {
  key: 'cost_per_unit',
  label: 'Cost',
  align: 'right',
  width: 120,
  render: (item) => (
    <>
      {lineCost(item)}
      <Text as="div" variant="xs" tone="muted">
        {unitCost(item)}
      </Text>
    </>
  ),
};
const ON_RECEIVING: Column<ShipmentItem> = { key: 'onReceiving', label: 'Stock after', align: 'right', width: 110 };

const itemRow = (item: ShipmentItem) => (
  <ListRow
    title={item.product_name ?? 'Product'}
    subtitle={item.sku || 'No SKU'}
    value={quantityOf(item)}
    note={
      item.onReceiving === undefined
        ? item.cost_per_unit != null && dotted(lineCost(item), unitCost(item))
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
      ...(items.some((item) => item.cost_per_unit != null) ? [{ ...BASE_UNITS, hideBelow: 640 }, COST] : [BASE_UNITS]),
      ...(items.some((item) => item.onReceiving !== undefined) ? [ON_RECEIVING] : []),
    ]}
  />
);
