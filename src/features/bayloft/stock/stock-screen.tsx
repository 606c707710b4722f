/*
 * Lists stock by product across the chosen warehouses, with search, quantity filter, CSV download
 * and a detail panel. Products are narrowed by the search, then combined with balances, places and
 * the quantity filter into rows. Those same rows feed the list, the selection and the export, so
 * the three agree. The place and quantity choices are held by the provider, while the search text
 * belongs to this screen.
 */
import { useMemo, useState } from 'react';
import { NoProducts } from '#features/catalog/no-products.tsx';
import { Chips } from '#features/shared/chips.tsx';
import { router } from '#features/shell/navigation.tsx';
import { nowMs } from '#lib/time.ts';
import { stockStatusBadgeTone } from '#services/bayloft/model.ts';
import { productMatchesOpeningQuery } from '#services/bayloft/opening-rules.ts';
import { selectedStockLocations } from '#services/bayloft/place-selection.ts';
import {
  buildStockListRows,
  buildStocksCsv,
  stockAlertLabel,
  stocksCsvFileName,
} from '#services/bayloft/stock-list.ts';
import { stockHeadline } from '#services/bayloft/unit-words.ts';
import { reportExportService } from '#services/reports/report-export.ts';
import { EmptyState, showSuccessToast, showWarningToast, useAction, useUiDensity, VirtualList } from '#ui/index.ts';
import { useBayloft } from '../bayloft-provider.tsx';
import { BayloftScreen } from '../kit/bayloft-screen.tsx';
import { PlaceMultiSelect } from '../kit/controls.tsx';
import {
  ListAndDetail,
  PRODUCT_SEARCH_PLACEHOLDER,
  ProductRow,
  useSelectedRow,
  useSplit,
} from '../kit/list-and-detail.tsx';
import { BayloftLinks } from './bayloft-links.tsx';
import { StockDetail } from './stock-detail.tsx';

/**
 * The 'all' id stands for no quantity filter and is compared by name further down, so renaming it
 * means changing that test too.
 */
const STOCK_QTY_FILTERS = [
  { id: 'all', label: 'All qty' },
  { id: 'hide-zeros', label: 'Hide zeros' },
  { id: 'zeros-only', label: 'Zeros only' },
] as const;

export function StockScreen() {
  const { products, balances, locations, hydrate, ...view } = useBayloft();
  // These filters are held outside this screen, so unmounting it does not in itself reset them.
  // The search text is local and starts empty on each mount.
  const { selectedPlaceIds, setSelectedPlaceIds, stockQtyFilter, setStockQtyFilter } = view;
  const split = useSplit();
  const { stackTitleAndPrice } = useUiDensity();
  const [search, setSearch] = useState('');
  // Memoised to keep the same array between renders: it is a dependency of the rows below, and a
  // fresh array each time would rebuild them on every render.
  const places = useMemo(() => selectedStockLocations(locations, selectedPlaceIds), [locations, selectedPlaceIds]);
  // The search runs on the products first, so rows are built only for matches. The quantity filter
  // is applied by the builder, which has the balances and places needed to judge it.
  const rows = useMemo(() => {
    const found = products.filter((product) => productMatchesOpeningQuery(product, search));
    return buildStockListRows(found, balances, places, stockQtyFilter);
  }, [products, balances, places, stockQtyFilter, search]);
  // Keyed by product id, like the list itself, because the row objects are replaced whenever a
  // filter, the search or the balances change.
  const [selected, select] = useSelectedRow(rows, ({ product }) => product.id);

  // Exports what the list shows. If a search leaves 3 of 40 products, the file is built from those
  // 3. The file name is made from the places and the quantity filter and does not mention the
  // search.
  const download = useAction(async () => {
    try {
      const fileName = stocksCsvFileName(places, stockQtyFilter, new Date(nowMs()));
      // Awaited inside the try, so the success message waits for the export to finish and a
      // rejected export lands in the catch.
      await reportExportService.exportCsv(fileName, buildStocksCsv(rows, places));
      showSuccessToast('Stocks CSV downloaded');
    } catch (error) {
      // The error stops here: details go to the console, the user gets a short warning, and the
      // action finishes normally instead of rejecting.
      console.warn('[Bayloft] stocks export failed', error);
      showWarningToast('Could not download stocks.');
    }
  });

  // Trimmed, so a box holding only spaces does not count as a search in this hint. The hint is
  // shown only when products exist but no row is left; an empty catalogue gets its own message.
  const hint = search.trim()
    ? 'No product matches that search. Try another name, SKU, or barcode.'
    : 'Try another warehouse or qty filter.';
  // Download stays disabled until the provider reports 'ready', which keeps a half-loaded list out
  // of the file. The detail is stacked when list and detail do not fit side by side, or when the
  // density setting asks for stacking.
  return (
    <BayloftScreen
      early={!search && stockQtyFilter === 'all'}
      scrollable={false}
      searchQuery={search}
      onSearchChange={setSearch}
      searchPlaceholder={PRODUCT_SEARCH_PLACEHOLDER}
      headerExtension={<BayloftLinks />}
      actions={[
        {
          key: 'download',
          label: 'Download',
          icon: 'download-outline',
          disabled: hydrate !== 'ready',
          onPress: download.run,
        },
        {
          key: 'transfer',
          label: 'Transfer',
          icon: 'swap-horizontal-outline',
          onPress: () => router.push('/(tabs)/bayloft/transfer'),
        },
      ]}
    >
      <ListAndDetail
        filters={
          <>
            <PlaceMultiSelect places={locations} selectedIds={selectedPlaceIds} onChange={setSelectedPlaceIds} />
            <Chips
              label="Quantity filters"
              options={STOCK_QTY_FILTERS}
              value={stockQtyFilter}
              onChange={setStockQtyFilter}
            />
          </>
        }
        detail={selected && <StockDetail row={selected} stacked={!split || stackTitleAndPrice} />}
        first={rows[0]}
        openFirst={select}
        back={{ title: 'Stocks', label: 'Back to stock list', onPress: select }}
        emptyDetail={{
          icon: 'cube-outline',
          title: 'Select a product',
          description: 'Choose a row to view pack breakdown and stock actions.',
        }}
      >
        <VirtualList
          label="Stocks"
          rows={rows}
          keyExtractor={({ product }) => product.id}
          empty={
            products.length === 0 ? (
              <NoProducts description="Their stock at each place is shown here." />
            ) : (
              <EmptyState icon="cube-outline" title="No stock rows" description={hint} />
            )
          }
          renderRow={(row) => (
            <ProductRow
              product={row.product}
              subtitle={row.product.sku}
              trailingValue={stockHeadline(row.product, row.total)}
              trailingValueBadge={stockAlertLabel(row.status)}
              trailingValueBadgeTone={stockStatusBadgeTone(row.status)}
              selected={split && row === selected}
              onPress={() => select(row)}
            />
          )}
        />
      </ListAndDetail>
    </BayloftScreen>
  );
}
