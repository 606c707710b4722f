/*
 * Pages and searches through an outlet's products. Without a preview catalog each row can list or
 * unlist its product and set its category; with one, that catalog's products are shown without
 * controls. The panel keeps the search text and the page, and hands them to whichever of the two
 * product queries is in use. Rows write their changes at once instead of through the outlet's
 * draft, then refresh the listings and the labels, so what they show comes from the queries and
 * not from state of their own.
 */
import { useState } from 'react';
import { refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useSettled } from '#features/shared/use-settled.ts';
import { formatPrice } from '#lib/money.ts';
import { errorMessage } from '#lib/values.ts';
import { assignProductShelfLabel, updateProductCatalogListings } from '#services/cloud/business/listings.ts';
import { catalogPreviewRowMeta, EMPTY_CATALOG_PREVIEW } from '#services/merchant/outlet-config/catalog-preview.ts';
import {
  catalogPreviewQuery,
  type OutletKey,
  outletListingsQuery,
  shelfLabelsQuery,
} from '#services/merchant/outlet-config/queries.ts';
import {
  IconButton,
  ListRow,
  LoadState,
  Row,
  SearchField,
  SelectField,
  Stack,
  Switch,
  showErrorToast,
  Text,
  useAction,
} from '#ui/index.ts';
import styles from '../outlets.module.css';

const PAGE_SIZE = 20;
/**
 * Stands in for null, because the options of the select are identified by strings. It is turned
 * back into null before the write.
 */
const NO_CATEGORY = 'none';

interface RowProps {
  outlet: OutletKey;
  product: { id: string; name: string; is_listed: boolean; shelf_label_id: string | null };
  /**
   * Already formatted: the listing's own price where it has one, otherwise the product's price.
   */
  price: string | null;
  /**
   * Undefined as long as the labels are not read, which keeps the category select disabled.
   */
  labels: { id: string; name: string; store_id: string | null; outlet_ids?: string[] }[] | undefined;
}

/**
 * A label is offered if it is the outlet's own, names the outlet in outlet_ids, or is the one the
 * product has now. Without that last case the select could hold a value that none of its options
 * has.
 */
function ListingRow({ outlet: { merchantId, storeId }, product, price, labels }: RowProps) {
  // The switch and the select share this action, so a write from either one disables both until
  // the refresh is over.
  const change = useAction(async (write: () => Promise<unknown>) => {
    // The failure ends here as a toast, so the refresh below runs after a failed write too and the
    // row returns to the stored values.
    await write().catch((error) => showErrorToast(errorMessage(error, 'Could not change this product.')));
    // The labels are read again as well because they carry product counts, which a change of
    // category can shift.
    await refreshQueries(outletListingsQuery, shelfLabelsQuery);
  });
  // Its register shows a neighbour's category too, where shared products came with one.
  const offered = (labels ?? []).filter(
    ({ id, store_id, outlet_ids }) =>
      store_id === storeId || id === product.shelf_label_id || outlet_ids?.includes(storeId),
  );
  return (
    <Row wrap gap="md">
      <Switch
        className={styles.listing}
        label={product.name}
        hint={price}
        disabled={change.busy}
        checked={product.is_listed}
        onChange={(is_active) =>
          change.run(() => updateProductCatalogListings(merchantId, product.id, [{ store_id: storeId, is_active }]))
        }
      />
      <SelectField
        className={styles.category}
        size="sm"
        label={`Category of ${product.name}`}
        labelAt="hidden"
        disabled={change.busy || !labels}
        options={[{ id: NO_CATEGORY, label: 'No category' }, ...offered.map(({ id, name }) => ({ id, label: name }))]}
        value={product.shelf_label_id ?? NO_CATEGORY}
        onChange={(id) =>
          change.run(() =>
            assignProductShelfLabel(storeId, product.id, id === NO_CATEGORY ? null : id, product.shelf_label_id),
          )
        }
      />
    </Row>
  );
}

interface PanelProps {
  outlet: OutletKey;
  /** A catalog that is chosen but not saved: its products are only shown. */
  previewCatalogId: string | null;
  currency: string;
}

export function OutletCatalogListingsPanel({ outlet, previewCatalogId, currency }: PanelProps) {
  const { merchantId } = outlet;
  const [typed, setTyped] = useState('');
  const search = useSettled(typed);
  // Search, offset and limit sit in one object because it is spread as it is into the parameters
  // of both queries.
  const [page, setPage] = useState({ search, offset: 0, limit: PAGE_SIZE });
  // Set during the render, so React renders again with offset 0 before anything of the new search
  // reaches the screen. Someone at offset 40 who searches anew starts at the first match. The
  // condition turns false after that one update, which keeps it from looping.
  if (page.search !== search) setPage({ ...page, search, offset: 0 });

  const labels = useCloudQuery(shelfLabelsQuery, { merchantId }).data;
  // Just one of the two product queries gets parameters; the other gets null. Both hooks are still
  // called, as React needs the same hooks in each render.
  const listings = useCloudQuery(outletListingsQuery, previewCatalogId ? null : { ...outlet, ...page });
  const preview = useCloudQuery(
    catalogPreviewQuery,
    previewCatalogId ? { merchantId, catalogId: previewCatalogId, ...page } : null,
  );
  // Counts as 0 until the first answer, so the pager stays hidden on the first page while loading.
  const total = (previewCatalogId ? preview : listings).data?.total ?? 0;
  const nothing = {
    empty: search ? 'No products match that search.' : EMPTY_CATALOG_PREVIEW,
    // Also true for a page past the end: with 20 products left and offset 20 the empty text shows.
    // The pager remains because the offset is above 0, so the user can step back.
    isEmpty: () => total <= page.offset,
  };
  // With 45 products and offset 40 this is 45, not 60: the line reads “41–45 of 45” and the next
  // button is disabled.
  const end = Math.min(total, page.offset + PAGE_SIZE);
  // Does not check its bounds. The disabled states of the two buttons keep the offset from going
  // below 0 or past the total.
  const turn = (by: number) => setPage({ ...page, offset: page.offset + by * PAGE_SIZE });

  return (
    <Stack gap="md">
      <SearchField
        data-wants-codes
        label="Search products"
        placeholder="Search products"
        value={typed}
        onChange={setTyped}
      />
      {previewCatalogId ? (
        <LoadState of={preview} {...nothing}>
          {({ products }) =>
            products.map(({ id, name, sku, base_price_cents, shelf_label_id }) => (
              <ListRow
                key={id}
                dense
                title={name}
                subtitle={catalogPreviewRowMeta(labels?.find((label) => label.id === shelf_label_id)?.name, sku)}
                value={formatPrice(base_price_cents, currency)}
              />
            ))
          }
        </LoadState>
      ) : (
        <LoadState of={listings} {...nothing}>
          {({ products }) =>
            products.map((product) => (
              <ListingRow
                key={product.id}
                outlet={outlet}
                product={product}
                labels={labels}
                price={formatPrice(product.listing_price_cents ?? product.price_cents, currency)}
              />
            ))
          }
        </LoadState>
      )}
      {(total > PAGE_SIZE || page.offset > 0) && (
        <Row justify="flex-end">
          {total > 0 && <Text variant="sm" tone="muted" numeric>{`${page.offset + 1}–${end} of ${total}`}</Text>}
          <IconButton
            icon="chevron-back"
            label="Previous products"
            disabled={page.offset === 0}
            onPress={() => turn(-1)}
          />
          <IconButton icon="chevron-forward" label="Next products" disabled={end >= total} onPress={() => turn(1)} />
        </Row>
      )}
    </Stack>
  );
}
