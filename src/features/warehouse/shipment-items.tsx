/*
 * Shows the items of a shipment as a table, or as cards drawn by `itemRow`. `ShipmentItems` adds
 * the currency to each item, takes the cost out for users who may not see it, and then adds the
 * cost and stock columns only if some item has a value for them.
 */
import { useSeesCost } from '#features/auth/use-permission.ts';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { formatCurrency, wholeCents } from '#lib/money.ts';
import { numberText } from '#lib/quantity.ts';
import { countText } from '#lib/trade/goods/unit-counts.ts';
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

/**
 * The column functions stand outside the component and get only the row, so the currency has to
 * travel with it.
 */
type Row = ShipmentItem & { currency: string };

const quantityOf = ({ quantity, uom_name }: ShipmentItem) =>
  countText({ quantity: quantity ?? 0, unit: uom_name ?? '' });

const COLUMNS: Column<Row>[] = [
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
  { key: 'quantity', label: 'Quantity', align: 'right', width: 120, wraps: true, render: quantityOf },
];

const BASE_UNITS: Column<Row> = {
  key: 'base_quantity',
  label: 'Base units',
  align: 'right',
  hideBelow: 460,
  // A missing count leaves the cell empty, while a count of 0 is still shown.
  render: ({ base_quantity }) => base_quantity !== null && numberText(base_quantity),
};

/**
 * `== null` covers both a missing cost and one that was set to null. Otherwise 3 units at 250
 * cents make 750; `wholeCents` is there because a fractional quantity may not give whole cents, as
 * 1.5 at 333 gives 499.5.
 */
const lineCost = ({ cost_per_unit, quantity, currency }: Row) =>
  cost_per_unit == null ? '—' : formatCurrency(wholeCents(cost_per_unit * (quantity ?? 0)), currency);

const unitCost = ({ cost_per_unit, currency }: Row) =>
  cost_per_unit != null && `${formatCurrency(cost_per_unit, currency)} each`;

const COST: Column<Row> = {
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
const ON_RECEIVING: Column<Row> = {
  key: 'onReceiving',
  label: 'Stock after',
  align: 'right',
  width: 110,
  wraps: true,
  // Some items may lack the text although the column is shown for others.
  render: ({ onReceiving = '' }) => onReceiving,
};

/**
 * A card has room for one note: the stock after receiving takes the place of the cost where it is
 * given.
 */
const itemRow = (item: Row) => (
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

/**
 * Beside the cost column, the base units give way sooner, below 640 instead of 460.
 */
export function ShipmentItems({ items }: { items: readonly ShipmentItem[] }) {
  const currency = useTillCurrency();
  const seesCost = useSeesCost();
  return (
    <DataTable
      label="Items"
      variant="list"
      rows={items.map((item) => ({ ...item, currency, ...(!seesCost && { cost_per_unit: null }) }))}
      renderCard={itemRow}
      columns={[
        ...COLUMNS,
        ...(seesCost && items.some((item) => item.cost_per_unit != null)
          ? [{ ...BASE_UNITS, hideBelow: 640 }, COST]
          : [BASE_UNITS]),
        ...(items.some((item) => item.onReceiving !== undefined) ? [ON_RECEIVING] : []),
      ]}
    />
  );
}
