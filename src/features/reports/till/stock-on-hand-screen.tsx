/*
 * Shows the floor stock of one outlet in two forms: rolled up by category, or as a list of
 * products that are low. Both forms load through one shared hook, which also holds the search text
 * and adds it to the frame's props. The search is applied afterwards, in each component, and
 * narrows only the table and the CSV. Headline figures and the chart are computed from the
 * unfiltered stock, so they stay put while the user types.
 */
import { useState } from 'react';
import { useSeesCost } from '#features/auth/use-permission.ts';
import { ShortageRow, StockBadge } from '#features/catalog/list/stock-badge.tsx';
import { counted } from '#lib/quantity.ts';
import { nowIso } from '#lib/time.ts';
import { countText } from '#lib/trade/goods/unit-counts.ts';
import { sumBy } from '#lib/values.ts';
import {
  buildLowStockCsv,
  buildStockOnHandCsv,
  lowStockStatus,
  sharePercent,
} from '#services/reports/till/breakdown-csv.ts';
import {
  type CategoryRollup,
  listStockOnHand,
  rollupStockByCategory,
  type StockOnHand,
  stockCategoryRollupMatchesQuery,
  stockOnHandRowMatchesQuery,
} from '#services/reports/till/stock-reports.ts';
import { buildPieCells } from '#ui/charts/index.ts';
import { ListRow } from '#ui/index.ts';
import { ReportFrame } from '../frame/report-frame.tsx';
import { useTillReport } from '../use-till-report.ts';
import { countColumn, formatCount, kpi, moneyColumn, onHandColumn, onHandText, openProduct } from './report-parts.tsx';

const STOCK_ON_HAND_SEARCH_PLACEHOLDER = 'Search product, SKU, or category';

/**
 * Typed by the one field it reads, so it accepts both single products and category rollups.
 */
const atCost = (row: { costValueCents: number }): number => row.costValueCents;
/**
 * The threshold is put in the quantity's place to be written in the product's own unit, as a stock
 * count would be.
 */
const thresholdText = ({ threshold, unit }: StockOnHand) => countText({ quantity: threshold, unit });
/**
 * Stock is a picture of the present, so the file is named by the date part of the current
 * timestamp and not by a range.
 */
const csvName = (stem: string): string => `${stem}_${nowIso().slice(0, 10)}.csv`;

/**
 * Both reports call this with a fixed `lowOnly`, and the query does that part of the filtering.
 * The caller gets the whole result as `stock` and the typed text as `search`, and has to combine
 * the two itself.
 */
function useStockReport(lowOnly: boolean) {
  const report = useTillReport({
    loadFailed: 'Could not load stock from this device.',
    load: ({ storeId }, db) => listStockOnHand(storeId, { lowOnly }, db),
  });
  const [searchQuery, onSearchChange] = useState('');
  // The frame is rebuilt with the search fields added. The return below must place it after the
  // spread of `report`, or the hook's own frame without a search box would win.
  const frame = { ...report.frame, searchQuery, onSearchChange, searchPlaceholder: STOCK_ON_HAND_SEARCH_PLACEHOLDER };
  return { ...report, frame, stock: report.data ?? [], search: searchQuery };
}

function OnHandReport() {
  const { frame, stock, search, money, mode, exportMenu } = useStockReport(false);
  const seesCost = useSeesCost();
  // Taken over all stock and not over the matching categories. A category worth 2500 cents out of
  // 10000 thus stays at 25% when the search leaves it alone in the table.
  const total = sumBy(stock, atCost);
  const categories = rollupStockByCategory(stock);
  // The rollup is made first and then searched, so a match keeps its category's full counts and
  // value.
  const rows = categories.filter((rollup) => stockCategoryRollupMatchesQuery(rollup, search));
  // The share falls back to 0% when there is no percentage to give.
  const shareOf = (row: CategoryRollup) => `${sharePercent(atCost(row), total) ?? 0}%`;
  // Built from all categories, so the slices agree with the total in the middle of the pie during
  // a search.
  const slices = categories.map((row) => ({ id: row.category, label: row.category, value: atCost(row) }));
  // The empty title checks `stock` and not `rows`, which tells a search without matches apart from
  // an outlet without stock.
  return (
    <ReportFrame
      {...frame}
      subtitle="This outlet · floor stock by category"
      kpis={[
        ...(seesCost ? [kpi('Value at cost', money(total))] : []),
        kpi('Products', formatCount(stock.length)),
        kpi('Low stock', formatCount(stock.filter((row) => row.isLow).length)),
      ]}
      chartTitle={seesCost ? 'Value by category' : undefined}
      chart={
        seesCost
          ? {
              kind: 'pie',
              cells: buildPieCells(slices, money, mode),
              centerTitle: 'At cost',
              centerValue: money(total),
              emptyLabel: 'No stock with a cost price',
            }
          : undefined
      }
      tableTitle="Categories"
      rows={rows}
      columns={[
        { key: 'category', label: 'Category', width: 170 },
        countColumn('items', 'Products', 90, (row) => row.items, rows),
        {
          key: 'units',
          label: 'On hand',
          width: 180,
          align: 'right',
          wraps: true,
          render: (row) => row.held,
        },
        countColumn('low', 'Low', 70, (row) => row.lowItems, rows),
        ...(seesCost
          ? [
              moneyColumn('cost', 'At cost', 130, atCost, rows),
              { key: 'share', label: 'Share', width: 80, align: 'right' as const, render: shareOf },
            ]
          : []),
      ]}
      keyExtractor={(row) => row.category}
      renderMobileRow={(row) => (
        <ListRow
          title={row.category}
          subtitle={`${row.held} · ${counted(row.items, 'product')} · ${row.lowItems} low`}
          value={seesCost ? money(atCost(row)) : undefined}
          note={seesCost && shareOf(row)}
        />
      )}
      emptyTitle={stock.length > 0 ? 'No category matches that search' : 'No stock on hand'}
      exportMenu={exportMenu({
        // The rows are the ones left by the search, while the total is still that of all stock, as
        // it is for the share column on screen.
        csv: () => ({ fileName: csvName('stock_on_hand'), content: buildStockOnHandCsv(rows, total, seesCost) }),
        done: 'Stock on hand CSV downloaded',
        failed: 'Could not export stock on hand.',
      })}
    />
  );
}

function LowReport() {
  const { frame, stock, search, money, exportMenu } = useStockReport(true);
  // Only the table, its mobile rows and the CSV use this list. The tiles count `stock`, so the
  // number to reorder does not shrink during a search.
  const rows = stock.filter((row) => stockOnHandRowMatchesQuery(row, search));
  const seesCost = useSeesCost();
  // Items at zero or below are left out, and the difference in length gives the number out of
  // stock: 12 low items with 9 still above zero make 3. It also keeps a negative count from
  // lowering the value left at cost.
  const left = stock.filter((row) => row.onHand > 0);
  return (
    <ReportFrame
      {...frame}
      subtitle="This outlet · floor stock at or below its reorder point"
      kpis={[
        kpi('To reorder', formatCount(stock.length)),
        kpi('Out of stock', formatCount(stock.length - left.length)),
        ...(seesCost ? [kpi('Left at cost', money(sumBy(left, atCost)))] : []),
      ]}
      tableTitle="Lowest first"
      rows={rows}
      columns={[
        { key: 'name', label: 'Product', width: 220 },
        { key: 'sku', label: 'SKU', width: 100 },
        { key: 'category', label: 'Category', width: 150 },
        onHandColumn(),
        { key: 'threshold', label: 'Reorder at', width: 110, align: 'right', render: thresholdText },
        {
          key: 'status',
          label: 'Status',
          width: 160,
          render: (row) => <StockBadge status={lowStockStatus(row)} />,
        },
        ...(seesCost ? [moneyColumn<StockOnHand>('cost', 'At cost', 120, atCost)] : []),
      ]}
      keyExtractor={(row) => row.productId}
      onRowPress={openProduct}
      renderMobileRow={(row) => (
        <ShortageRow
          title={row.name}
          sku={row.sku}
          lowAt={thresholdText(row)}
          onHand={onHandText(row)}
          status={lowStockStatus(row)}
          onPress={() => openProduct(row)}
        />
      )}
      emptyTitle={stock.length > 0 ? 'No product matches that search' : 'Nothing is running low'}
      exportMenu={exportMenu({
        csv: () => ({ fileName: csvName('low_stock'), content: buildLowStockCsv(rows, seesCost) }),
        done: 'Low stock CSV downloaded',
        failed: 'Could not export low stock.',
      })}
    />
  );
}

/**
 * The variants are separate components, so going from one to the other mounts a new one and the
 * search text starts empty. Any variant other than 'low' gets the category report.
 */
export const StockOnHandScreen = ({ variant }: { variant: 'on_hand' | 'low' }) =>
  variant === 'low' ? <LowReport /> : <OnHandReport />;
