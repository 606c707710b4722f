/*
 * Shows which products run short at one chosen place, beside a detail panel that leads to the ways
 * of putting it right. Provider data passes through two stages: shortage rows for the place, then
 * a text search over those rows. The selection is taken from the searched rows, and the selected
 * row is what the detail panel draws. The panel changes no stock itself; its buttons navigate away
 * with the product's id.
 */
import { useMemo, useState } from 'react';
import { ShortageRow } from '#features/catalog/list/stock-badge.tsx';
import { Chips } from '#features/shared/chips.tsx';
import { router } from '#features/shell/navigation.tsx';
import { mayOpen } from '#features/shell/routing/pages.ts';
import { dotted } from '#lib/values.ts';
import {
  type LowStockRow,
  lowStockEmptyLabel,
  lowStockReplenishHint,
  lowStockRowKey,
  lowStockRowsForPlace,
} from '#services/bayloft/low-stock.ts';
import { statusLabel, stockStatusBadgeTone } from '#services/bayloft/model.ts';
import { productMatchesOpeningQuery } from '#services/bayloft/opening-rules.ts';
import { chosenPlaceOrFloor } from '#services/bayloft/place-selection.ts';
import { unitsWord } from '#services/bayloft/unit-words.ts';
import { productStockCtaPath } from '#services/inventory/stock-status.ts';
import {
  Button,
  EmptyState,
  Grid,
  MetaTitle,
  PageStats,
  StatusBadge,
  useOnShownAgain,
  VirtualList,
} from '#ui/index.ts';
import { useBayloft } from '../bayloft-provider.tsx';
import { BayloftScreen } from '../kit/bayloft-screen.tsx';
import {
  DetailTitle,
  ListAndDetail,
  PRODUCT_SEARCH_PLACEHOLDER,
  pictureOf,
  useSelectedRow,
  useSplit,
} from '../kit/list-and-detail.tsx';
import { placeOptions } from '../kit/options.ts';

/**
 * This path and the next one are used for both the permission check and the push, so a button
 * cannot be checked against one page and open another.
 */
const TRANSFER = '/bayloft/transfer';
const COUNT = '/bayloft/count';

/**
 * The first button is either Opening stock or Transfer, not both. Opening stock needs a row that
 * was never opened and the right to adjust inventory; when either is missing, the choice falls to
 * Transfer, which has its own page check. So a never-opened row seen by a user without the adjust
 * right still offers Transfer if that page is permitted. Transfer receives this place as the
 * destination, Physical Count as the place to count.
 */
function LowStockDetail({ row }: { row: LowStockRow }) {
  const { product, place, qty, status } = row;
  const { can } = useBayloft();
  return (
    <>
      <DetailTitle title={product.name} line={dotted(product.sku, place.name)}>
        <StatusBadge label={statusLabel(status)} tone={stockStatusBadgeTone(status)} />
      </DetailTitle>
      <PageStats
        even
        items={[
          { label: 'On hand', value: `${qty} ${unitsWord(product)}` },
          { label: 'Reorder at', value: String(product.reorderFloor) },
        ]}
      />
      <p>{lowStockReplenishHint(row)}</p>
      <Grid min={200} gap="sm">
        {row.needsOpening && can('inventory', 'adjust') ? (
          <Button
            title="Opening stock"
            aria-label={`Opening stock for ${product.name}`}
            onPress={() => router.push(productStockCtaPath('opening', product.id))}
          />
        ) : (
          mayOpen(TRANSFER, can) && (
            <Button
              title="Transfer"
              onPress={() =>
                router.push({ pathname: TRANSFER, params: { productId: product.id, toPlaceId: place.id } })
              }
            />
          )
        )}
        {mayOpen(COUNT, can) && (
          <Button
            variant="outline"
            title="Physical Count"
            aria-label={`Physical Count for ${product.name}`}
            onPress={() => router.push({ pathname: COUNT, params: { productId: product.id, placeId: place.id } })}
          />
        )}
      </Grid>
    </>
  );
}

export function LowStockScreen() {
  const { balances, products, locations, stockRecords, reload } = useBayloft();
  const split = useSplit();
  const [search, setSearch] = useState('');
  // Holds only what the user picked and stays undefined until a chip is pressed. The place itself
  // is worked out from the current locations on each render, so reloaded locations need no syncing
  // with this state.
  const [chosenId, setChosenId] = useState<string>();
  const place = chosenPlaceOrFloor(locations, chosenId);
  const placeId = place?.id ?? '';
  // Search is left out on purpose of the dependencies: typing reruns only the filter below. Keep
  // this list unsearched, since its length also tells the two empty messages apart.
  const alerts = useMemo(
    () => lowStockRowsForPlace(balances, products, locations, placeId, stockRecords),
    [balances, products, locations, placeId, stockRecords],
  );
  const rows = alerts.filter(({ product }) => productMatchesOpeningQuery(product, search));
  // The list uses the same key function, so selection and list agree on what counts as the same
  // row even when a reload builds new row objects.
  const [selected, select] = useSelectedRow(rows, lowStockRowKey);
  // Stock can change on the screens opened from the detail panel, so the data is loaded again when
  // the user comes back to this one.
  useOnShownAgain(reload);

  // Tests the unsearched rows. With 5 shortages and a search that hits none, the search message
  // appears; with 0 shortages the place's own message appears, even if there is text in the search
  // box.
  const nothing =
    alerts.length === 0
      ? { title: lowStockEmptyLabel(place) }
      : { title: 'No product matches that search.', description: 'Try another name, SKU, or barcode.' };
  // The row badge knows two states here: 'low' maps to low_stock and any other status to
  // out_of_stock. A row is highlighted only in the split layout, where list and detail are visible
  // together.
  return (
    <BayloftScreen
      subtitle="Floor first. Switch warehouse to see that location. Floor uses each product’s reorder point."
      scrollable={false}
      searchQuery={search}
      onSearchChange={setSearch}
      searchPlaceholder={PRODUCT_SEARCH_PLACEHOLDER}
    >
      <ListAndDetail
        filters={
          <>
            <MetaTitle>Warehouse</MetaTitle>
            <Chips label="Warehouse" options={placeOptions(locations)} value={placeId} onChange={setChosenId} />
          </>
        }
        detail={selected && <LowStockDetail row={selected} />}
        first={rows[0]}
        openFirst={select}
        back={{ title: 'Low Stock', label: 'Back to low stock list', onPress: select }}
        emptyDetail={{
          icon: 'alert-circle-outline',
          title: 'Select a product',
          description: 'Choose a row to see on-hand vs reorder, then Opening stock, Transfer, or Physical Count.',
        }}
      >
        <VirtualList
          label="Low Stock"
          rows={rows}
          keyExtractor={lowStockRowKey}
          empty={<EmptyState icon="alert-circle-outline" {...nothing} />}
          renderRow={(row) => (
            <ShortageRow
              {...pictureOf(row.product)}
              showChevron
              title={row.product.name}
              sku={dotted(row.product.sku, row.needsOpening && 'Never opened')}
              lowAt={String(row.product.reorderFloor)}
              onHand={`${row.qty} ${unitsWord(row.product)}`}
              status={row.status === 'low' ? 'low_stock' : 'out_of_stock'}
              label={statusLabel(row.status)}
              selected={split && row === selected}
              onPress={() => select(row)}
            />
          )}
        />
      </ListAndDetail>
    </BayloftScreen>
  );
}
