/*
 * Draws the product rows as table columns or as cards, and opens a product when its row or card is
 * pressed. The cells that need only the row are plain functions outside the component, while the
 * price cell and the card are built inside because they need the currency. Extra selling prices
 * don't fit in the row, so a link in the price cell stores that row in state, and a sheet shows
 * its prices until it is closed.
 */
import { type ReactNode, useCallback, useMemo, useState } from 'react';
import { CodeCell, MoneyCell, ProductThumb } from '#features/shared/product-cells.tsx';
import { formatCurrency } from '#lib/money.ts';
import { withUnbrokenFigures } from '#lib/quantity.ts';
import { dotted } from '#lib/values.ts';
import { router } from '#platform/navigation.ts';
import type { StoreProductRow } from '#services/catalog/list/store-products.ts';
import { formatProductExpiry } from '#services/catalog/products/expiry.ts';
import {
  AvatarListRow,
  type Column,
  DataTable,
  KeyValueList,
  LinkButton,
  Row,
  Sheet,
  StatusBadge,
  Text,
} from '#ui/index.ts';
import { productDetailHref } from '../catalog-links.ts';
import { productRowSubtitle, productVisibilityBadge, STORE_PRODUCTS_COLUMN_WIDTHS as WIDTHS } from './list-model.ts';
import { StockBadge, stockStanding } from './stock-badge.tsx';

/**
 * Has one entry for each value that a row's `expiryTone` can take; 'ok' is stressed and 'none' is
 * muted.
 */
const EXPIRY_TONES = { none: 'muted', expired: 'danger', soon: 'warning', ok: 'strong' } as const;

/**
 * Shared by the table rows and the cards, so both lead to the same page.
 */
const open = ({ id }: StoreProductRow) => router.push(productDetailHref(id));

/**
 * Strictly lower: a selling price of 900 against a list price of 1000 is an offer, equal prices
 * are not, and neither is a selling price above the list price.
 */
const isOnOffer = (row: StoreProductRow) => row.baseSellPriceCents < row.baseListPriceCents;

/**
 * Only an inactive product carries a badge, so a row without one is active.
 */
const nameCell = (row: StoreProductRow) => (
  <Row gap="md">
    <ProductThumb product={row} borderRadius={10} />
    <Text weight="medium" lines={2}>
      {withUnbrokenFigures(row.name)}
    </Text>
    {!row.isActive && <StatusBadge label="Inactive" />}
  </Row>
);

const skuCell = ({ sku }: StoreProductRow) => <CodeCell code={sku} />;

const statusCell = ({ stockStatus }: StoreProductRow) => <StockBadge status={stockStatus} />;

const expiryCell = (row: StoreProductRow) => (
  <Text variant="sm" tone={EXPIRY_TONES[row.expiryTone]} lines={2}>
    {formatProductExpiry(row.expiresOn, row.expiryKind)}
  </Text>
);

/**
 * Fits the row's columns into the few places of a list card: codes or expiry below the name, the
 * price at the end, and the old price with the expiry beneath it.
 */
function ProductCard({ row, currency }: { row: StoreProductRow; currency: string }) {
  // The codes have first claim on the subtitle. With a SKU, the expiry moves to the end of the
  // card, and only if the product has a date; without SKU and barcode, the expiry takes the
  // subtitle and isn't repeated.
  const [codes, expiry] = [productRowSubtitle(row), formatProductExpiry(row.expiresOn, row.expiryKind)];
  return (
    <AvatarListRow
      variant="inset"
      title={row.name}
      subtitle={dotted(codes || expiry, productVisibilityBadge(row.isActive))}
      trailingValue={formatCurrency(row.baseSellPriceCents, currency)}
      {...stockStanding(row.stockStatus)}
      trailingMeta={
        dotted(
          isOnOffer(row) && `was ${formatCurrency(row.baseListPriceCents, currency)}`,
          codes && row.expiresOn && expiry,
        ) || undefined
      }
      sign="cube-outline"
      avatarImageUrl={row.imageUrl}
      avatarThumbnailUrl={row.imageThumbnailUrl}
      avatarLocalPath={row.imagePath}
      showChevron
      onPress={() => open(row)}
    />
  );
}

interface StoreProductsTableProps {
  rows: StoreProductRow[];
  currency: string;
  empty: ReactNode;
  /**
   * Handed through to the table, which calls for the next page by it.
   */
  onEndReached(): void;
}

/**
 * `table` keeps the rows, the empty state and the end callback, which go to `DataTable` untouched.
 */
export function StoreProductsTable({ currency, ...table }: StoreProductsTableProps) {
  // Null keeps the sheet closed. It holds the row as it was when pressed, so a reload of `rows`
  // doesn't alter a sheet that is already open.
  const [priced, setPriced] = useState<StoreProductRow | null>(null);
  // Keeps its identity until the currency changes, so a render caused by opening the sheet doesn't
  // hand the table a new function.
  const renderCard = useCallback((row: StoreProductRow) => <ProductCard row={row} currency={currency} />, [currency]);
  // Kept between renders for the same reason. The currency is the only dependency, because
  // `setPriced` is stable and the other cells are defined outside.
  const columns = useMemo((): Column<StoreProductRow>[] => {
    // Puts the link to further prices first, then the struck-out list price of an offer, and the
    // selling price last, so that the selling prices line up at the right edge.
    const priceCell = (row: StoreProductRow) => (
      <Row justify="flex-end">
        {row.extraSellPrices.length > 0 && (
          <Text variant="sm" tone="muted">
            <LinkButton
              style={{ color: 'inherit' }}
              aria-label={`More prices of ${row.name}`}
              onPress={() => setPriced(row)}
            >
              more…
            </LinkButton>
          </Text>
        )}
        {isOnOffer(row) && (
          <Text variant="sm" tone="muted" numeric>
            <s>{formatCurrency(row.baseListPriceCents, currency)}</s>
          </Text>
        )}
        <MoneyCell weight="bold" cents={row.baseSellPriceCents} currency={currency} fitsBelowCents={100_000} />
      </Row>
    );
    // The order here is the order on screen. The name takes a flexible share, and the other
    // columns have fixed widths.
    return [
      { key: 'name', label: 'Name', flex: 2.2, render: nameCell },
      { key: 'sku', label: 'SKU', width: WIDTHS.sku, render: skuCell },
      { key: 'status', label: 'Status', width: WIDTHS.status, render: statusCell },
      { key: 'expiry', label: 'Expiry', width: WIDTHS.expiry, render: expiryCell },
      { key: 'price', label: 'Selling price', width: WIDTHS.price, align: 'right', render: priceCell },
    ];
  }, [currency]);

  // The sheet puts the base price in front of the extra ones, giving it the same shape so that one
  // mapping formats them all.
  return (
    <>
      <DataTable
        {...table}
        label="Products"
        variant="list"
        columns={columns}
        renderCard={renderCard}
        onRowPress={open}
      />
      {priced && (
        <Sheet
          visible
          placement="center"
          width={360}
          title={priced.name}
          subtitle="Selling prices"
          onClose={() => setPriced(null)}
        >
          <KeyValueList
            items={[{ unitLabel: 'Base', priceCents: priced.baseSellPriceCents }, ...priced.extraSellPrices].map(
              ({ unitLabel, priceCents }) => ({ label: unitLabel, value: formatCurrency(priceCents, currency) }),
            )}
          />
        </Sheet>
      )}
    </>
  );
}
