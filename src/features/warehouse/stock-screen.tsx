/*
 * Shows the stock of one chosen warehouse as a searchable list, with a detail pane and a sheet for
 * adjusting the selected product. Two local reads feed it: what the warehouse holds and what the
 * outlet sells; they are merged into one list once both have finished loading. Search narrows that
 * list for display, while the selection is looked up in the full list. Packaging labels for rows
 * and detail come from one shared lookup, and an applied adjustment reloads both reads, so that
 * the merged list is built again.
 */
import { useMemo, useState } from 'react';
import { usePermission, useSeesCost } from '#features/auth/use-permission.ts';
import { StockBadge, stockStanding } from '#features/catalog/list/stock-badge.tsx';
import { InventoryWarehouseAdjustSheet } from '#features/inventory/adjust/warehouse-adjust-sheet.tsx';
import type { WarehouseAdjustIntent } from '#features/inventory/inventory-links.ts';
import { useScopeOutletId } from '#features/inventory/scope/use-location-scope.ts';
import { usePackagingStacks } from '#features/inventory/use-packaging-stacks.ts';
import { Chips } from '#features/shared/chips.tsx';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { formatCurrency } from '#lib/money.ts';
import { holdsSearch } from '#lib/search.ts';
import { formatStockBaseSecondary } from '#services/inventory/packaging.ts';
import {
  listHeldStock,
  listOutletStock,
  type WarehouseStockItem,
  warehouseStockStatus,
  withUnheldProducts,
} from '#services/warehouse/warehouse-stock.ts';
import { Button, Card, DetailPane, KeyValueList, Text, WORDS_TO_COME } from '#ui/index.ts';
import { NoWarehouse, RecordHeading, RecordsPage } from './records-page.tsx';
import { useChosenWarehouse } from './use-chosen-warehouse.ts';
import { countLine } from './wording.ts';

export function WarehouseStockScreen() {
  const storeId = useScopeOutletId();
  const { can } = usePermission();
  const { warehouse, options, choose, isLoading } = useChosenWarehouse();
  // The outlet's products need not wait until the cloud has said which warehouses there are.
  const sold = useLocalQuery(async (db) => (storeId ? listOutletStock(storeId, db) : []), [storeId]);
  // Without a warehouse this yields undefined, not an empty list. An empty list would pass the
  // check in the merge below and show the outlet's products as if a warehouse had been read.
  const held = useLocalQuery(async (db) => (warehouse ? listHeldStock(warehouse.id, db) : undefined), [warehouse?.id]);
  // While one of them loads, its `data` is still that of the last warehouse or outlet.
  const isLast = held.loading || sold.loading;
  // Stays undefined until both reads are finished and have data, so the rows of one warehouse are
  // not merged with the products of another during a switch.
  const items = useMemo(
    () => (isLast || !held.data || !sold.data ? undefined : withUnheldProducts(held.data, sold.data)),
    [isLast, held.data, sold.data],
  );
  // The page takes a single query state. It is that of the held stock while that read is loading
  // or has failed, and otherwise that of the outlet's products. With held stock ready and products
  // still loading, for instance, the page gets the loading state of the products.
  const slower = held.loading || held.error ? held : sold;
  // Both reads are repeated, since the merged list depends on both.
  function reload() {
    held.reload();
    sold.reload();
  }
  const [search, setSearch] = useState('');
  const [selectedId, select] = useState<string>();
  // Null means that no adjustment is under way. Otherwise it carries the product and the warehouse
  // id that the sheet is to work on.
  const [adjusting, setAdjusting] = useState<WarehouseAdjustIntent | null>(null);
  // An undefined list becomes an empty one here, so the count and the rows can be used during
  // loading too.
  const rows = useMemo(
    () => items?.filter(({ name, sku, barcode }) => holdsSearch(search, name, sku, barcode)) ?? [],
    [items, search],
  );
  // Products with zero stock are left out, because their row prints a plain 0 and needs no
  // packaging label.
  const heldIds = useMemo(() => items?.flatMap((item) => (item.stock_quantity ? item.id : [])) ?? [], [items]);
  // The selected product is added even when its stock is zero, as the detail still breaks down its
  // low-stock threshold into packages.
  const stacks = usePackagingStacks([...heldIds, selectedId]);
  // Searched in all items and not in the filtered rows, so typing a search that hides the selected
  // row leaves its detail open.
  const selected = items?.find(({ id }) => id === selectedId);

  // Turns the quantity and the threshold into labels with the same breakdown, so both read in the
  // same units. Without the right to adjust, no handler is passed and the detail shows no button.
  function detailOf(product: WarehouseStockItem, locationId: string) {
    const held = stacks.breakdown(product.id, product.stock_quantity, product.base_uom_id);
    const threshold = stacks.breakdown(product.id, product.low_stock_threshold, product.base_uom_id);
    return (
      <WarehouseStockDetail
        product={product}
        stockLabel={held.long}
        stockBaseLabel={formatStockBaseSecondary(held)}
        thresholdLabel={threshold.long}
        thresholdBaseLabel={formatStockBaseSecondary(threshold)}
        onDismiss={() => select(undefined)}
        onAdjust={can('inventory', 'adjust') ? () => setAdjusting({ productId: product.id, locationId }) : undefined}
      />
    );
  }

  // The merged items and the joint reload replace those of the single query spread into the page.
  // The warehouse chips appear from two options on, and the notice about a missing warehouse waits
  // until loading has ended, so it does not flash up at the start.
  return (
    <>
      <RecordsPage
        subtitle={warehouse?.name ?? (isLoading ? WORDS_TO_COME : undefined)}
        of={{ ...slower, data: items, reload }}
        search={{ value: search, onChange: setSearch, placeholder: 'Search stock...' }}
        summary={
          options.length > 1 && (
            <Chips label="Warehouse" options={options} value={warehouse?.id ?? null} onChange={choose} />
          )
        }
        countLine={countLine(rows.length, 'PRODUCT', search)}
        obstacle={!isLoading && !warehouse && <NoWarehouse to="hold stock" />}
        rows={rows}
        empty="No products found"
        rowOf={(item) => ({
          sign: 'cube-outline',
          title: item.name,
          subtitle: item.sku || 'No SKU',
          trailingValue: item.stock_quantity ? stacks.shortLabel(item.id, item.stock_quantity, item.base_uom_id) : '0',
          ...standingOf(item),
        })}
        selectedId={selectedId}
        onSelect={(item) => select(item?.id)}
        detail={selected && warehouse && detailOf(selected, warehouse.id)}
        emptyDetail={{ title: 'Select a product', description: 'Choose a row to see its stock and adjust it.' }}
      />
      <InventoryWarehouseAdjustSheet intent={adjusting} onClose={() => setAdjusting(null)} onApplied={reload} />
    </>
  );
}

/**
 * The result is spread into the row. A product never held here gets its own neutral label before
 * the stock status is asked, and one in stock adds nothing, so that labels mark the exceptions.
 */
function standingOf(item: WarehouseStockItem) {
  if (item.never_held) return { trailingLabel: 'Never held here', trailingTone: 'neutral' } as const;
  const status = warehouseStockStatus(item);
  return status === 'in_stock' ? {} : stockStanding(status);
}

interface DetailProps {
  product: WarehouseStockItem;
  stockLabel: string;
  stockBaseLabel?: string | null;
  thresholdLabel: string;
  thresholdBaseLabel?: string | null;
  onDismiss?(): void;
  onAdjust?(): void;
}

/**
 * The second line appears just when there is a base label; null, undefined and an empty text leave
 * the main label alone.
 */
const twoLines = (label: string, base?: string | null) => (
  <>
    {label}
    {base && (
      <Text as="div" variant="sm" tone="muted">
        {base}
      </Text>
    )}
  </>
);

/**
 * The four label props are gathered in one object by the rest pattern, already formatted by the
 * screen. For a user who may not see costs, the cost entry is false in place of a row.
 */
function WarehouseStockDetail({ product, onDismiss, onAdjust, ...labels }: DetailProps) {
  const seesCost = useSeesCost();
  const currency = useTillCurrency();
  const status = warehouseStockStatus(product);
  return (
    <DetailPane
      header={<RecordHeading title={product.name} subtitle={product.sku || 'No SKU'} onDismiss={onDismiss} />}
    >
      <Card>
        <KeyValueList
          items={[
            {
              label: 'Status',
              value: <StockBadge status={status} />,
            },
            { label: 'In stock', value: twoLines(labels.stockLabel, labels.stockBaseLabel) },
            { label: 'Low stock at', value: twoLines(labels.thresholdLabel, labels.thresholdBaseLabel) },
            { label: 'Category', value: product.category || 'General' },
            seesCost && { label: 'Unit cost', value: formatCurrency(product.cost_cents, currency) },
          ]}
        />
      </Card>
      {onAdjust && <Button title="Adjust stock" onPress={onAdjust} />}
    </DetailPane>
  );
}
