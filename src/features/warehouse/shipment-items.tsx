import { type Column, DataTable, Text } from '#ui/index.ts';

interface ShipmentItem {
  product_name: string | null;
  sku: string | null;
  uom_name: string | null;
  quantity: number | null;
  base_quantity: number | null;
  /** The destination's stock once this is received, in base units. */
  onReceiving?: number;
}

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
  {
    key: 'quantity',
    label: 'Quantity',
    align: 'right',
    render: (item) => `${item.quantity ?? 0} ${item.uom_name ?? ''}`,
  },
  { key: 'base_quantity', label: 'Base units', align: 'right', hideBelow: 460 },
];

const ON_RECEIVING: Column<ShipmentItem> = { key: 'onReceiving', label: 'Stock after', align: 'right', width: 110 };

export const ShipmentItems = ({ items }: { items: readonly ShipmentItem[] }) => (
  <DataTable
    label="Items"
    rows={items}
    columns={items.some((item) => item.onReceiving !== undefined) ? [...COLUMNS, ON_RECEIVING] : COLUMNS}
  />
);
