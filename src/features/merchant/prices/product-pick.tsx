/*
 * Lets a merchant tick products in a searchable, paged table. The ticks belong to the caller: each
 * change builds a new Set and hands it to onChange, and the component keeps just the search text.
 * Presses on a row and changes from the table's own selection both pass through pick, which
 * enforces the cap, while Clear hands over an empty set directly.
 */
import { useState } from 'react';
import { NoProducts } from '#features/catalog/no-products.tsx';
import { useSettled } from '#features/shared/use-settled.ts';
import { formatPrice } from '#lib/money.ts';
import { PRICE_UPDATE_MAX_PRODUCTS as MOST } from '#services/catalog/price-review.ts';
import { businessCatalogQuery } from '#services/catalog/queries.ts';
import type { CatalogProduct } from '#services/cloud/business/catalogs.ts';
import {
  Button,
  type Column,
  DataTable,
  LinkButton,
  LoadState,
  Row,
  SearchField,
  Stack,
  showInfoToast,
  Text,
} from '#ui/index.ts';
import { useProductPages } from '../catalog/use-product-pages.ts';
import { useBusinessCurrency } from '../use-outlet-picker.ts';

const columnsIn = (currency: string): Column<CatalogProduct>[] => [
  { key: 'name', label: 'Product' },
  { key: 'sku', label: 'SKU', width: 180, hideBelow: 520 },
  {
    key: 'price',
    label: 'Price',
    width: 112,
    align: 'right',
    render: (row) => formatPrice(row.base_price_cents, currency),
  },
];

interface ProductPickProps {
  merchantId: string;
  /**
   * Holds ids from any search or page, so it can contain products that the table does not show at
   * the moment.
   */
  picked: ReadonlySet<string>;
  onChange(ids: Set<string>): void;
}

/** Ticks the products whose prices a grid is to hold. A search keeps the ticks that it hides. */
export function ProductPick({ merchantId, picked, onChange }: ProductPickProps) {
  const currency = useBusinessCurrency();
  const [typed, setTyped] = useState('');
  // The query and the wording of the empty state both use the settled text rather than the raw
  // one, so the message fits the search that was actually run.
  const search = useSettled(typed);
  const page = useProductPages(businessCatalogQuery, { merchantId, search });

  // A Set keeps insertion order, so the cut drops the ids added last. If the cap were 3, pressing
  // a fourth row would show the toast and leave the first three ticked. A row press uses
  // symmetricDifference, which removes an id that is present, appends one that is not, and leaves
  // the caller's set untouched.
  function pick(ids: Set<string>) {
    if (ids.size > MOST) showInfoToast(`At most ${MOST} products at a time`);
    onChange(new Set([...ids].slice(0, MOST)));
  }

  return (
    <Stack gap="sm">
      <SearchField data-wants-codes placeholder="Search products" value={typed} onChange={setTyped} />
      <LoadState
        shape="table"
        of={page}
        isEmpty={({ products }) => products.length === 0}
        empty={search ? 'No products match.' : <NoProducts description="What you add can get its prices here." />}
      >
        {({ products, total }) => (
          <Stack gap="xs">
            <Row justify="space-between" style={{ minHeight: 44 }}>
              <Text variant="sm" tone="muted">
                {picked.size} picked
                {total > products.length && ` · showing ${products.length} of ${total}`}
              </Text>
              {picked.size > 0 && <LinkButton onPress={() => onChange(new Set())}>Clear</LinkButton>}
            </Row>
            <DataTable
              label="Products"
              variant="list"
              columns={columnsIn(currency)}
              rows={products}
              selection={{ keys: picked, onChange: pick, nameOf: ({ name }) => name }}
              onRowPress={({ id }) => pick(picked.symmetricDifference(new Set([id])))}
            />
            {total > products.length && (
              <Button variant="secondary" title="Show more" loading={page.loadingMore} onPress={page.showMore} />
            )}
          </Stack>
        )}
      </LoadState>
    </Stack>
  );
}
