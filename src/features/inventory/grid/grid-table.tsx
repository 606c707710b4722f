/*
 * Draws the stock rows of the inventory model, as table rows with one cell per visible column and
 * as cards through renderCard. It keeps no state: rows, columns, ticked ids and handlers come from
 * the model, and changes go back through it. A column's key picks its renderer from one map, and
 * quantities and money pass through two shared formatters. The same press handler serves rows and
 * cards, and labelSelection decides whether a press ticks a product or starts an adjustment.
 */
import type { ReactNode } from 'react';
import { StockBadge, stockStanding } from '#features/catalog/list/stock-badge.tsx';
import { NoProducts } from '#features/catalog/no-products.tsx';
import { CodeCell, MoneyCell, ProductThumb } from '#features/shared/product-cells.tsx';
import { withUnbrokenFigures } from '#lib/quantity.ts';
import { dotted, withEach } from '#lib/values.ts';
import { LISTED_TEXTS } from '#services/catalog/products/product-columns.ts';
import { decomposeStock } from '#services/inventory/packaging.ts';
import { AvatarListRow, type Column, DataTable, EmptyState, NoResults, Row, Spinner, Text } from '#ui/index.ts';
import type { InventoryColumnKey } from './columns.ts';
import type { InventoryGridModel, InventoryRow } from './use-inventory-grid.ts';

/**
 * Used by both empty states that show when no filter is set.
 */
const HELD_PRODUCTS = 'Products that this outlet sells or holds appear here.';

type Cell = (row: InventoryRow) => ReactNode;

/**
 * A SKU of nothing but spaces trims to an empty text, so it too reads "No SKU".
 */
const subtitleOf = (row: InventoryRow): string => dotted(row.sku?.trim() || 'No SKU', row.shelfLabelName?.trim());

export function InventoryGridTable({ model }: { model: InventoryGridModel }) {
  const { rows, list, currencyCode: currency, labelSelection } = model;
  // Takes a quantity in base units. The packs already travel with the row, so drawing a cell reads
  // nothing from the database.
  const inPacks = (row: InventoryRow, quantity: number) =>
    withUnbrokenFigures(decomposeStock(quantity, row.packs, row.baseUomId).short);
  // Rounds first, so that a fraction of a cent never reaches the cell: 1234.6 is shown as 1235
  // cents.
  const money = (cents: number) => (
    <MoneyCell cents={Math.round(cents)} currency={currency} fitsBelowCents={1_000_000} />
  );

  // An empty text gets the dash as well as null, because the test is || and not ??.
  const text = (value: string | null) => (
    <Text variant="sm" lines={2}>
      {value || '—'}
    </Text>
  );

  // The Record type demands a renderer for each column key, so a new key fails to compile until it
  // has one. The plain text columns are spread in first; an entry below with the same key replaces
  // theirs.
  const cells: Record<InventoryColumnKey, Cell> = {
    ...withEach(
      {},
      LISTED_TEXTS,
      (column): Cell =>
        (row) =>
          text(row[column]),
    ),
    name: (row) => (
      <Row gap="md">
        <ProductThumb product={row} borderRadius={10} />
        <Text weight="medium" lines={2}>
          {withUnbrokenFigures(row.name)}
        </Text>
      </Row>
    ),
    sku: (row) => <CodeCell code={row.sku} />,
    status: ({ stockStatus }) => <StockBadge status={stockStatus} />,
    onHand: (row) => <Text weight="bold">{inPacks(row, row.displayedQtyBase)}</Text>,
    price: (row) => money(row.chargedCents),
    stockValue: (row) => money(row.stockValueCents),
    shelf: (row) => text(row.shelfLabelName),
    barcode: (row) => <CodeCell code={row.barcode} />,
    // Compares with null, so a cost of 0 is still drawn as money and only a missing one as a dash.
    cost: (row) => (row.costCents === null ? '—' : money(row.costCents)),
    threshold: (row) => inPacks(row, row.lowStockThreshold),
    active: (row) => (row.isActive ? 'Yes' : 'No'),
    pendingSync: (row) => (row.hasPendingSync ? 'Pending' : '—'),
  };
  // Filtering model.columns keeps their order, whatever order the visible keys were chosen in, and
  // a visible key that is not among them draws nothing. The name column flexes in place of a fixed
  // width.
  const columns = model.columns
    .filter(({ key }) => model.visibleColumnKeys.includes(key))
    .map(
      ({ key, label, width, display }): Column<InventoryRow> => ({
        key,
        label,
        ...(key === 'name' ? { flex: 2.4 } : { width }),
        align: display === 'money' || display === 'packaging-short' ? 'right' : 'left',
        wraps: display === 'packaging-short',
        render: cells[key],
      }),
    );

  // Set.delete returns false when the id was absent, and only then is it added: ticking b in {a,
  // b} leaves {a}, and ticking it again brings b back. It works on a copy, so the set held by the
  // model is not changed in place.
  function tick({ id }: InventoryRow): void {
    const keys = new Set(labelSelection);
    if (!keys.delete(id)) keys.add(id);
    model.setLabelSelection(keys);
  }
  // An empty set is truthy, so presses already tick before anything is selected; only null means
  // adjusting. model.adjust is undefined for a user without the right, and then the cards get no
  // press handler either.
  const onRowPress = labelSelection ? tick : model.adjust;

  return (
    <>
      <DataTable
        label="Inventory"
        variant="list"
        rowHeight={64}
        rows={rows}
        columns={columns}
        onRowPress={onRowPress}
        onEndReached={list.loadMore}
        selection={
          labelSelection
            ? { keys: labelSelection, onChange: model.setLabelSelection, nameOf: (row) => row.name }
            : undefined
        }
        empty={
          model.isFiltered ? (
            <NoResults
              title="No products match your filters"
              description="Try clearing filters or another search term."
              onClear={model.clearFilters}
            />
          ) : model.scope.kind === 'all' ? (
            <NoProducts description={HELD_PRODUCTS} />
          ) : (
            <EmptyState icon="cube-outline" title="No products here" description={HELD_PRODUCTS} />
          )
        }
        renderCard={(row) => (
          <AvatarListRow
            variant="inset"
            title={row.name}
            subtitle={subtitleOf(row)}
            trailingValue={inPacks(row, row.displayedQtyBase)}
            {...stockStanding(row.stockStatus)}
            sign="cube-outline"
            avatarImageUrl={row.imageUrl}
            avatarThumbnailUrl={row.imageThumbnailUrl}
            avatarLocalPath={row.imagePath}
            selected={labelSelection?.has(row.id)}
            onPress={onRowPress && (() => onRowPress(row))}
          />
        )}
      />
      {rows.length > 0 && (
        <Row justify="center">
          <Text variant="sm" tone="muted" role="status">
            {rows.length} of {list.data?.totalMatching} products
          </Text>
          {list.loadingMore && <Spinner />}
        </Row>
      )}
    </>
  );
}
