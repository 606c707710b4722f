/*
 * Shows the completed returns of the selected store in two views, a log and a summary by product.
 * One local read gives both lists; search and the chosen product narrow them first, and the KPI
 * filter comes last, just before the table. Pressing a product leads to the log of that product,
 * and pressing a log entry opens its sheet. The chosen product and the open entry are kept as
 * keys, not as objects, so each render looks them up in the latest data.
 */
import { useState } from 'react';
import type { LocalDb } from '#db/types.ts';
import { usePermission } from '#features/auth/use-permission.ts';
import { Chips } from '#features/shared/chips.tsx';
import { OlderSalesNotice } from '#features/shared/older-sales-notice.tsx';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useSyncEnd } from '#features/shared/use-sync-end.ts';
import { type Path, router, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { mayOpen } from '#features/shell/routing/pages.ts';
import { knownCurrency } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import {
  buildProductReturnSummaries,
  buildReturnLog,
  filterProductSummaries,
  filterReturnLog,
  queryReturnLines,
} from '#services/sales/returns/return-log.ts';
import { useAuthStore } from '#state/auth-store.ts';
import {
  Banner,
  Button,
  EmptyState,
  HelperText,
  LoadState,
  NoResults,
  Page,
  type PageHeaderAction,
  PageHeaderActions,
  Row,
  SearchField,
  Segmented,
  Stack,
} from '#ui/index.ts';
import { INVENTORY_ROUTE, ISOLATION_DEPOT_ROUTE, ORDER_RETURNS_ROUTE } from '../inventory-links.ts';
import { ReturnSheet } from './return-sheet.tsx';
import {
  filterByKpi,
  formatReasonTallies,
  INVENTORY_RETURNS_VIEW_CHIPS,
  inventoryReturnsKpiChips,
  inventoryReturnsLogUnitsLabel,
  type ReturnsKpi,
  type ReturnsView,
  toggleInventoryReturnsKpi,
  VIEW_TEXTS,
} from './returns-model.ts';
import { ProductReturnsTable, ReturnLogTable } from './returns-tables.tsx';

/** Their keys are the ways that they open. */
const LINKS: (PageHeaderAction & { key: Path })[] = [
  {
    key: ISOLATION_DEPOT_ROUTE,
    label: 'Isolation Depot',
    icon: 'warning-outline',
    onPress: () => router.push(ISOLATION_DEPOT_ROUTE),
  },
  {
    key: ORDER_RETURNS_ROUTE,
    label: 'Process Return',
    icon: 'return-down-back-outline',
    primary: true,
    onPress: () => router.push(ORDER_RETURNS_ROUTE),
  },
];

/**
 * Both lists are built from the same lines, so they cannot disagree about a return. Without a
 * store the lines are empty, and so no query is made.
 */
async function loadReturns(storeId: string | undefined, db?: LocalDb) {
  const lines = storeId ? await queryReturnLines(storeId, null, db) : [];
  return { log: buildReturnLog(lines), products: buildProductReturnSummaries(lines) };
}

export function InventoryReturnsScreen() {
  const store = useAuthStore((auth) => auth.selectedStore);
  const { can } = usePermission();
  const returns = useLocalQuery((db) => loadReturns(store?.id, db), [store?.id]);
  useSyncEnd(returns.reload);
  const [view, setView] = useState<ReturnsView>('log');
  const [kpi, setKpi] = useState<ReturnsKpi>('all');
  const [search, setSearch] = useState('');
  // Stays set when the user switches views: it filters the log, and in the product view it marks
  // the selected row. If the product is gone after a reload, the lookup finds nothing and the log
  // is shown without that filter.
  const [productKey, setProductKey] = useState<string | null>(null);
  // If the entry is no longer in the log, the lookup below gives undefined and the sheet is not
  // drawn.
  const [openId, setOpenId] = useState<string | null>(null);

  // Before the first answer `data` is missing, so both lists start out empty and the lookups below
  // need no checks.
  const { log = [], products = [] } = returns.data ?? {};
  const texts = VIEW_TEXTS[view];
  const product = products.find((summary) => summary.productKey === productKey);
  const opened = log.find((entry) => entry.id === openId);
  // The KPI filter is left out on purpose of order: the chips count these rows, and the tables
  // apply the filter afterwards. The product narrows the log alone.
  const [entries, summaries] = [
    filterReturnLog(log, search, product?.productKey),
    filterProductSummaries(products, search),
  ];

  // Search and KPI are reset together with the product, because a text typed for the product list
  // could otherwise hide the entries the user asked for. A key also moves to the log, while null
  // clears the filters and leaves the view as it is.
  function showLogOf(key: string | null): void {
    setProductKey(key);
    setSearch('');
    setKpi('all');
    if (key) setView('log');
  }
  // Used by both tables. Clearing also drops the product, since that filter may be what left the
  // log empty.
  const noMatch = (
    <NoResults description="Try clearing filters or another search term." onClear={() => showLogOf(null)} />
  );

  // Emptiness is judged by the whole log, not by the filtered rows, so a search without a match
  // shows `noMatch` and not "No returns yet". The chips get the rows of the current view, before
  // the KPI filter. The banner's figures come from the product's summary, so they cover all its
  // loaded returns and do not change with the search. The switch between views sets `view` alone
  // and keeps search and KPI. The sheet stands outside `LoadState` and depends on `opened` alone.
  return (
    <Page
      subtitle={texts.subtitle}
      onBack={useSafeBackHandler(INVENTORY_ROUTE)}
      toolbar={<SearchField data-wants-codes placeholder={texts.placeholder} value={search} onChange={setSearch} />}
      actions={<PageHeaderActions actions={LINKS.filter(({ key }) => mayOpen(key, can))} />}
    >
      <Stack gap="sm">
        <Row justify="space-between" wrap>
          <Chips
            label="Outcome"
            options={inventoryReturnsKpiChips(view === 'log' ? entries : summaries, view)}
            value={kpi}
            onChange={(chosen) => setKpi(toggleInventoryReturnsKpi(kpi, chosen))}
          />
          <Segmented<ReturnsView> label="View" options={INVENTORY_RETURNS_VIEW_CHIPS} value={view} onChange={setView} />
        </Row>
        <OlderSalesNotice from={null} />
        {view === 'log' && product ? (
          <Banner
            title={product.productName}
            action={<Button size="sm" variant="secondary" title="Show all" onPress={() => showLogOf(null)} />}
          >
            {counted(product.returnCount, 'return')} · {inventoryReturnsLogUnitsLabel(product)} ·{' '}
            {formatReasonTallies(product.reasons)}
          </Banner>
        ) : (
          <HelperText as="p">{texts.hint}</HelperText>
        )}
        <LoadState
          shape="table"
          of={returns}
          isEmpty={() => log.length === 0}
          empty={<EmptyState icon="return-down-back-outline" title="No returns yet" description={texts.empty} />}
        >
          {() =>
            view === 'log' ? (
              <ReturnLogTable
                rows={filterByKpi(entries, kpi)}
                currency={knownCurrency(store?.currency_code)}
                empty={noMatch}
                selectedKey={openId}
                onRowPress={({ id }) => setOpenId(id)}
              />
            ) : (
              <ProductReturnsTable
                rows={filterByKpi(summaries, kpi)}
                empty={noMatch}
                selectedKey={productKey}
                onRowPress={(summary) => showLogOf(summary.productKey)}
              />
            )
          }
        </LoadState>
      </Stack>
      {opened && (
        <ReturnSheet entry={opened} currency={knownCurrency(store?.currency_code)} onClose={() => setOpenId(null)} />
      )}
    </Page>
  );
}
