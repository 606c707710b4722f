/*
 * Lists the products of one catalog, named by the route, with search and loading on scroll. The
 * typed text is settled before it reaches the paged query, and pressing a row opens that product's
 * own page. Whether the user may write decides both if the add button is shown and what the empty
 * list advises.
 */
import { useState } from 'react';
import { addProductMasterHref, productMasterHref } from '#features/catalog/catalog-links.ts';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useSettled } from '#features/shared/use-settled.ts';
import { router, useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { formatPrice } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { dotted } from '#lib/values.ts';
import { masterListingCounts } from '#services/catalog/masters.ts';
import { catalogProductsQuery, merchantCatalogsQuery } from '#services/catalog/queries.ts';
import type { CatalogProduct } from '#services/cloud/business/catalogs.ts';
import {
  Button,
  EmptyState,
  FORM_SCREEN_WIDE_MAX_WIDTH,
  ListRow,
  LoadState,
  MetaTitle,
  NoResults,
  SearchField,
  VirtualList,
} from '#ui/index.ts';
import { MerchantPage, WithMerchant } from '../../kit/index.ts';
import { useBusinessCurrency } from '../../use-outlet-picker.ts';
import { useProductPages } from '../use-product-pages.ts';
import { useCatalogWrite } from './use-catalog-write.ts';

/**
 * The line under a product's name: base price, SKU and the number of outlets where its listing is
 * active. Outlets where it is switched off are left out of the number.
 */
const lineOf = ({ base_price_cents, sku, listings }: CatalogProduct, currency: string) =>
  dotted(
    formatPrice(base_price_cents, currency),
    sku,
    `${counted(masterListingCounts(listings).activeCount, 'outlet')} selling`,
  );

/**
 * Masters starts from a known merchant id, which its queries and links all need.
 */
export const CatalogProductsScreen = () => <WithMerchant>{(id) => <Masters merchantId={id} />}</WithMerchant>;

function Masters({ merchantId }: { merchantId: string }) {
  // The catalog comes from the route, not from a picker, and goes into the product query and into
  // the links for adding and opening a product.
  const catalogId = useRouteParams().catalogId ?? '';
  const { offersWriting } = useCatalogWrite();
  const currency = useBusinessCurrency();
  // The field is bound to the typed text and the query to the settled one, so input stays
  // immediate while the list waits for a pause.
  const [typed, setTyped] = useState('');
  const search = useSettled(typed);
  // Looked up in the merchant's catalogs only for the title. It is undefined until they have
  // loaded, or when none has this id, and the page then goes without a title while the products
  // load on their own.
  const catalog = useCloudQuery(merchantCatalogsQuery, { merchantId }).data?.find(({ id }) => id === catalogId);
  const page = useProductPages(catalogProductsQuery, { merchantId, catalogId, search });

  // Has to agree with the button below: the text that mentions Add product master is used under
  // the same condition that shows it.
  const advice = offersWriting
    ? 'Tap Add product master above. New masters list at every outlet on this catalog.'
    : 'Ask an owner or manager to add product masters to this catalog.';
  // An empty search result offers to clear the text; an empty catalog explains how products get
  // there.
  const empty = search ? (
    <NoResults onClear={() => setTyped('')} />
  ) : (
    <EmptyState icon="cube-outline" title="No products on this catalog yet" description={advice} />
  );
  // The back handler is a hook called inside the markup. That works because nothing returns before
  // this point, so an early return added above would change the order of hooks. Further pages load
  // when the end of the list is reached, not by a button.
  return (
    <MerchantPage
      maxWidth={FORM_SCREEN_WIDE_MAX_WIDTH}
      title={catalog?.name}
      subtitle="Define product masters here. New products list at assigned outlets by default — delist later from Outlet listings."
      onBack={useSafeBackHandler('/merchant/catalogs')}
      onRefresh={page.reload}
    >
      {offersWriting && (
        <Button
          icon="add"
          title="Add product master"
          needsNetwork
          style={{ alignSelf: 'start' }}
          onPress={() => router.push(addProductMasterHref(catalogId, merchantId))}
        />
      )}
      <SearchField
        data-wants-codes
        placeholder="Search masters"
        value={typed}
        onChange={setTyped}
        onEnter={page.reload}
      />
      <LoadState of={page} isEmpty={({ products }) => products.length === 0} empty={empty}>
        {({ products, total }) => (
          <>
            <MetaTitle>{counted(total, 'product')}</MetaTitle>
            <VirtualList
              surface
              label="Product masters"
              rows={products}
              onEndReached={page.showMore}
              renderRow={(product) => (
                <ListRow
                  showChevron
                  title={product.name}
                  subtitle={lineOf(product, currency)}
                  onPress={() => router.push(productMasterHref(product.id, catalogId, merchantId))}
                />
              )}
            />
          </>
        )}
      </LoadState>
    </MerchantPage>
  );
}
