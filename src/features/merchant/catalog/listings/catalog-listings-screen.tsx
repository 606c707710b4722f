/*
 * Lets a merchant decide at which outlets each product sells, and at what branch price. Listings
 * pages through the products by search text and catalog, and one row at a time can be opened to
 * show the listings editor and, for products with several sellable units, the units per branch. An
 * open row receives the full set of edited rows from the editor, cuts it down to the changed ones,
 * saves those and then refreshes the shared queries. The fresh listings flow back down through the
 * product and replace the editor's draft.
 */
import { type ReactNode, useState } from 'react';
import { refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useSettled } from '#features/shared/use-settled.ts';
import { router, useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { titleOf } from '#features/shell/routing/pages.ts';
import { formatPrice } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { dotted, errorMessage } from '#lib/values.ts';
import { type StoreListingRow, saveListings } from '#services/catalog/masters.ts';
import { formatCents } from '#services/catalog/money-cells.ts';
import {
  branchUnitsQuery,
  businessCatalogQuery,
  merchantCatalogsQuery,
  outletMarketplaceQuery,
  volumePricesQuery,
} from '#services/catalog/queries.ts';
import type { BusinessCatalogPage, CatalogProduct } from '#services/cloud/business/catalogs.ts';
import {
  Banner,
  Button,
  Card,
  EmptyState,
  FORM_SCREEN_WIDE_MAX_WIDTH,
  Icon,
  LinkButton,
  LoadState,
  MetaTitle,
  NoResults,
  Placeholder,
  Pressable,
  Row,
  SearchField,
  Stack,
  showErrorToast,
  showSuccessToast,
  Text,
  useAction,
  useReveal,
  VirtualList,
} from '#ui/index.ts';
import { MerchantPage } from '../../kit/index.ts';
import { useActiveMerchantId } from '../../use-active-merchant.ts';
import { useBusinessCurrency } from '../../use-outlet-picker.ts';
import { CatalogChips } from '../catalog-chips.tsx';
import { OutletMarketplaceSwitch } from '../outlet-marketplace-switch.tsx';
import { useProductPages } from '../use-product-pages.ts';
import { BulkAssignByCategoryPanel } from './bulk-assign-by-category-panel.tsx';
import styles from './listings.module.css';
import { ProductStoreListingsEditor } from './product-store-listings-editor.tsx';
import { StoreProductSellOptionsSection } from './store-product-sell-options-section.tsx';

/**
 * Reloads the product list, the units per branch and the marketplace state together, since a
 * listing change can show in all three. Used by the page's refresh, by a saved row and by the bulk
 * panel.
 */
const refresh = () => refreshQueries(businessCatalogQuery, branchUnitsQuery, outletMarketplaceQuery);

interface ProductRowProps {
  merchantId: string;
  product: CatalogProduct;
  currency: string;
  open: boolean;
  onToggle(): void;
}

function ProductRow({ merchantId, product, currency, open, onToggle }: ProductRowProps) {
  const { id, name, sku, listings, base_price_cents, base_uom_id } = product;
  // Taken from the saved listings, not from the editor's draft, so a branch that was just switched
  // on reaches the units section below only after it has been saved.
  const activeStoreIds = listings.filter(({ is_active }) => is_active).map(({ store_id }) => store_id);
  // Receives all rows of the editor and sends only those that differ from the listings this row
  // was rendered with.
  const save = useAction(async (rows: StoreListingRow[]) => {
    // A branch that is sent unchanged would lose the price that its manager has set meanwhile.
    const changed = rows.flatMap((row) => {
      const stored = listings.find(({ store_id }) => store_id === row.store_id);
      // The price is compared as text. The editor fills its field with the same formatCents of the
      // same cents, so an untouched field gives an identical string and the row drops out.
      // Flipping a switch off and on again drops out too.
      if (stored && row.is_active === stored.is_active && row.price_ghs === formatCents(stored.price_cents)) return [];
      // Along with the new values goes what was loaded before the edit; it is undefined when no
      // stored listing matches the row.
      return { ...row, loaded: stored && { is_active: stored.is_active, price_cents: stored.price_cents } };
    });
    try {
      // With nothing changed no save is sent, but the toast and the refresh still follow.
      if (changed.length > 0) await saveListings(merchantId, id, changed);
      showSuccessToast('Store listings updated');
      await refresh();
    } catch (error) {
      // No refresh is started on this path, so the listings stay the same array and the editor
      // keeps the draft for another try.
      showErrorToast(errorMessage(error, 'Failed to save listings'));
    }
  });
  // Params are given only while the row is open. The result is looked up by unit: the listings
  // editor gets the tiers of the base unit, the units section gets the whole map.
  const volumePrices = useCloudQuery(volumePricesQuery, open ? { merchantId, productId: id } : null).data;
  const row = useReveal<HTMLDivElement>(open);
  return (
    <Stack ref={row} className={styles.product}>
      <Pressable data-row aria-expanded={open} style={{ textAlign: 'left' }} onPress={onToggle}>
        <Row>
          <Stack gap={2} grow style={{ minWidth: 0 }}>
            <Text weight="semiBold">{name}</Text>
            <Text variant="sm" tone="muted">
              {dotted(`Base ${formatPrice(base_price_cents, currency)}`, sku, counted(activeStoreIds.length, 'outlet'))}
            </Text>
          </Stack>
          <Icon name={open ? 'chevron-up' : 'chevron-down'} size={18} />
        </Row>
      </Pressable>
      {open && (
        <ProductStoreListingsEditor
          listings={listings}
          basePriceCents={base_price_cents}
          volumePrices={volumePrices?.get(base_uom_id ?? '')}
          saving={save.busy}
          onSave={save.run}
        />
      )}
      {open && product.sellable_unit_count > 1 && (
        <StoreProductSellOptionsSection
          businessId={merchantId}
          productId={id}
          activeStoreIds={activeStoreIds}
          volumePrices={volumePrices}
        />
      )}
    </Stack>
  );
}

/**
 * Expects to be mounted anew for another merchant, because search, catalog, open row and
 * remembered stores are all local state that belongs to one merchant.
 */
function Listings({ merchantId, wayBack }: { merchantId: string; wayBack: ReactNode }) {
  const linked = useRouteParams();
  // The route may bring a search text and a product, as the products screen does with its link to
  // manage listings. Both only seed the state here; later typing and toggling do not write back to
  // the route.
  const [typed, setTyped] = useState(linked.search ?? '');
  const [catalogId, setCatalogId] = useState<string | null>(null);
  // A single id, so opening one product closes the one before it, and pressing the open one sets
  // it to null.
  const [openId, setOpenId] = useState(linked.product ?? null);
  // The field shows typed at once, while the query uses the settled text.
  const search = useSettled(typed);
  const currency = useBusinessCurrency();
  const catalogs = useCloudQuery(merchantCatalogsQuery, { merchantId });
  const page = useProductPages(businessCatalogQuery, { merchantId, search, catalogId });
  // Kept between searches, or the panel would come and go with each search.
  const [stores, setStores] = useState<BusinessCatalogPage['stores']>([]);
  // Setting state while rendering makes React render again before anything is shown. The identity
  // check ends that after one extra pass, so page.data.stores has to remain the same array as long
  // as the data is the same.
  if (page.data && page.data.stores !== stores) setStores(page.data.stores);

  // Names the outlets that sell only picked listings, for the banner. With no catalog chosen the
  // outlets of all catalogs count, otherwise those of the chosen one.
  const picking = (catalogs.data ?? [])
    .filter(({ id }) => !catalogId || id === catalogId)
    .flatMap(({ assigned_stores }) => assigned_stores)
    .filter((outlet) => outlet.catalog_listing_mode === 'pick_listings')
    .map(({ name }) => name);

  // Goes by the settled search, the one the list was queried with, so the message does not switch
  // while someone is still typing.
  const empty = search ? (
    <NoResults onClear={() => setTyped('')} />
  ) : (
    <EmptyState
      title="No product masters yet."
      description="Create them under Catalogs — they list at assigned outlets automatically. Use this screen later to delist shops that should not sell an item."
      actionLabel={titleOf('/merchant/catalogs')}
      onAction={() => router.push('/merchant/catalogs')}
    />
  );
  // What stands over the list comes at once, and what stands under it with the list: nothing moves under a finger.
  if (catalogs.loading) return <Placeholder />;
  // The open product's index is handed to the list as keptIndex; it is -1 when nothing is open or
  // the product is not among the loaded ones. The button counts what is still to come: 120 in
  // total with 50 loaded reads "Show more (70)".
  return (
    <>
      {picking.length > 0 && (
        <Banner>Only what is turned on here is sold at {picking.join(', ')}: new products stay off there.</Banner>
      )}
      <CatalogChips catalogs={catalogs.data} value={catalogId} onChange={setCatalogId} />
      <SearchField data-wants-codes placeholder="Search products" value={typed} onChange={setTyped} />
      <BulkAssignByCategoryPanel businessId={merchantId} stores={stores} onApplied={refresh} />
      <LoadState of={page} isEmpty={({ products }) => products.length === 0} empty={empty}>
        {({ products, total }) => (
          <Stack gap="sm">
            <MetaTitle>{counted(total, 'product')}</MetaTitle>
            <Card padded={false}>
              <VirtualList
                label="Products"
                rows={products}
                rowHeight={68}
                keptIndex={products.findIndex(({ id }) => id === openId)}
                renderRow={(product) => (
                  <ProductRow
                    merchantId={merchantId}
                    product={product}
                    currency={currency}
                    open={product.id === openId}
                    onToggle={() => setOpenId(product.id === openId ? null : product.id)}
                  />
                )}
              />
            </Card>
            {total > products.length && (
              <Button
                variant="secondary"
                title={`Show more (${total - products.length})`}
                loading={page.loadingMore}
                onPress={page.showMore}
              />
            )}
          </Stack>
        )}
      </LoadState>
      {!page.loading && wayBack}
    </>
  );
}

/**
 * Three states exclude each other: a merchant id shows the listings, no id while loading shows a
 * placeholder, and no id after loading shows the banner with the way back. The key on Listings
 * gives it fresh state when the active merchant changes.
 */
export function CatalogListingsScreen() {
  const { merchantId, loading } = useActiveMerchantId();
  const goBack = useSafeBackHandler('/merchant');
  const wayBack = <LinkButton onPress={goBack}>Back to Business</LinkButton>;
  return (
    <MerchantPage maxWidth={FORM_SCREEN_WIDE_MAX_WIDTH} onRefresh={refresh}>
      <Text as="p" tone="muted">
        New products are listed at every outlet on their catalog by default. Turn a branch off to hide it from that
        shop, or set a branch price when needed.
      </Text>
      <OutletMarketplaceSwitch />
      {merchantId && <Listings key={merchantId} merchantId={merchantId} wayBack={wayBack} />}
      {!merchantId && loading && <Placeholder />}
      {!merchantId && !loading && (
        <>
          <Banner tone="danger">This store is not linked to a business yet.</Banner>
          {wayBack}
        </>
      )}
    </MerchantPage>
  );
}
