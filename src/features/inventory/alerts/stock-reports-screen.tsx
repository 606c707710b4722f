/*
 * Reports how stock moved within a chosen period, for the whole store or for the one product named
 * in the route. The preset, the store and the product drive a single local query that returns the
 * period's label, the totals and the rows together, so the heading and the figures belong to the
 * same load. The rows then decide which packaging is needed to word their changes. Wide and narrow
 * layouts share the small row helpers, so both word a movement alike.
 */
import { useState } from 'react';
import type { LocalDb } from '#db/types.ts';
import type { QuickDateId } from '#features/reports/frame/date-presets.ts';
import { DatePresets } from '#features/reports/frame/report-controls.tsx';
import { OlderSalesNotice } from '#features/shared/older-sales-notice.tsx';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { router, useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { formatRecentTime, formatStoreDateTime } from '#lib/calendar/index.ts';
import { keyInWords } from '#lib/key-in-words.ts';
import { numberText, withUnbrokenFigures } from '#lib/quantity.ts';
import { stockReasonText } from '#lib/trade/goods/stock-reasons.ts';
import { dotted } from '#lib/values.ts';
import { getInventoryProductById } from '#services/catalog/stock/inventory-list.ts';
import {
  getInventoryMovements,
  getStockMovementSummary,
  type InventoryMovement,
  inventoryReportPeriod,
} from '#services/reports/inventory-analytics.ts';
import { useAuthStore } from '#state/auth-store.ts';
import {
  Banner,
  type Column,
  DATE_TIME_PX,
  DataTable,
  EmptyState,
  ListRow,
  LoadState,
  Page,
  PageStats,
  Stack,
  Text,
} from '#ui/index.ts';
import { INVENTORY_ROUTE } from '../inventory-links.ts';
import { usePackagingStacks } from '../use-packaging-stacks.ts';

/**
 * Serves twice: as the limit of the query and as the sign that the list is full, in which case the
 * text under the figures says that only the newest rows are shown.
 */
const MOST_ROWS = 500;

/**
 * Totals and rows are read with the same query object, so they cover the same store, product and
 * dates.
 */
async function loadReport(storeId: string, preset: string, productId?: string, db?: LocalDb) {
  // The label is for display and is taken out here, so that only the period's bounds are spread
  // into the query.
  const { label, ...period } = inventoryReportPeriod(preset);
  const query = { storeId, productId, ...period, limit: MOST_ROWS };
  // Without a product in the route this stays null, no banner appears, and the query carries no
  // product.
  const product = productId ? await getInventoryProductById(storeId, productId, db) : null;
  return {
    label,
    product,
    summary: await getStockMovementSummary(query, db),
    movements: await getInventoryMovements(query, db),
  };
}

/**
 * Adds only the plus, since a number below 0 brings its own minus: 3 becomes "+3", and 0 gets no
 * sign.
 */
const signed = (quantity: number) => (quantity > 0 ? '+' : '') + numberText(quantity);
/**
 * A movement without a location name is shown as one on the shop floor.
 */
const placeOf = (row: InventoryMovement) => row.location_name ?? 'Floor';
/**
 * A missing reason is passed on as it is, so the cell stays empty and no text is looked up for it.
 */
const reasonOf = ({ reason }: InventoryMovement) => reason && stockReasonText(reason);
const kindOf = (row: InventoryMovement) => keyInWords(row.adjustment_type);

export function InventoryReportsScreen() {
  const storeId = useAuthStore((auth) => auth.selectedStore?.id ?? '');
  const { productId } = useRouteParams();
  const [preset, setPreset] = useState<QuickDateId>('thisMonth');
  // The three dependencies are exactly what the load reads, so a new preset or a changed route
  // runs it again.
  const report = useLocalQuery((db) => loadReport(storeId, preset, productId, db), [storeId, preset, productId]);
  const product = report.data?.product;
  // The route's product comes first and does not wait for the report, because the banner needs its
  // packaging even if it had no movement in the period. One product may occur many times among the
  // rows.
  const stacks = usePackagingStacks([productId, ...(report.data?.movements.map((row) => row.product_id) ?? [])]);
  // Words the change in the packaging of the row's own product and keeps its figures from breaking
  // across lines. The totals above the table are plain base units instead, because they may add up
  // products with different packaging.
  const changeOf = (row: InventoryMovement) =>
    withUnbrokenFigures(stacks.movementLabel(row.product_id, row.quantity_change, row.base_uom_id, { signed: true }));

  // Columns without a render function name a field of the row. The reason gives way on narrow
  // screens, and the change may wrap since a packaging text can be long.
  const columns: Column<InventoryMovement>[] = [
    { key: 'product_name', label: 'Product', flex: 2 },
    { key: 'when', label: 'When', width: DATE_TIME_PX, render: (row) => formatStoreDateTime(row.created_at) },
    { key: 'kind', label: 'Movement', width: 130, render: kindOf },
    { key: 'place', label: 'Place', width: 160, render: placeOf },
    { key: 'reason', label: 'Reason', flex: 2, hideBelow: 900, render: reasonOf },
    {
      key: 'change',
      label: 'Change',
      width: 200,
      align: 'right',
      wraps: true,
      render: (row) => (
        <Text weight="bold" numeric>
          {changeOf(row)}
        </Text>
      ),
    },
  ];

  // Dismissing the product banner replaces the route with the one that has no product, which
  // widens the report to the whole store without adding a step to the history. The notice about
  // older sales works out the period's start from the preset itself, so it need not wait for the
  // report.
  return (
    <Page
      subtitle="As this device knows them; totals in base units"
      onBack={useSafeBackHandler(INVENTORY_ROUTE)}
      toolbar={<DatePresets selectedId={preset} onSelect={setPreset} />}
    >
      <Stack gap="md">
        {product && (
          <Banner icon="funnel-outline" title={product.name} onDismiss={() => router.replace('/inventory-reports')}>
            {`On the floor now: ${stacks.shortLabel(product.id, product.stock_quantity, product.base_uom_id)}`}
          </Banner>
        )}
        <OlderSalesNotice from={inventoryReportPeriod(preset).startDate} />
        <LoadState
          shape="figures table"
          of={report}
          isEmpty={({ movements }) => movements.length === 0}
          empty={<EmptyState icon="swap-vertical-outline" title={`No stock moved ${report.data?.label}`} />}
        >
          {({ label, summary, movements }) => (
            <>
              <PageStats
                items={[
                  { label: `Net change ${label}`, value: signed(summary.net_change) },
                  { label: 'Added', value: numberText(summary.total_additions) },
                  { label: 'Sold', value: numberText(summary.total_sales) },
                  { label: 'Removed', value: numberText(summary.total_removals) },
                ]}
              />
              <Text as="p" variant="sm" tone="muted">
                Of these: deliveries {signed(summary.total_consignments)} · transfers {signed(summary.total_transfers)}{' '}
                · corrections {signed(summary.total_corrections)}
                {movements.length === MOST_ROWS && `. The list shows the newest ${MOST_ROWS}.`}
              </Text>
              <DataTable
                label="Stock movements"
                variant="list"
                columns={columns}
                rows={movements}
                renderCard={(row) => (
                  <ListRow
                    variant="inset"
                    title={row.product_name}
                    subtitle={dotted(kindOf(row), placeOf(row), formatRecentTime(row.created_at))}
                    detail={reasonOf(row)}
                    value={changeOf(row)}
                  />
                )}
              />
            </>
          )}
        </LoadState>
      </Stack>
    </Page>
  );
}
