/*
 * Browses all products of a merchant in a list with a detail pane, and deletes one after its name
 * has been typed. Search and catalog choice feed one paged query, whose products go to
 * RecordBrowser for the list, the figures above it and the detail. From the detail the user moves
 * on to the edit page or to the listings screen, or marks the product for deletion, which opens
 * the confirmation sheet. A completed deletion refreshes the shared queries and closes the sheet.
 */
import { useState } from 'react';
import { productMasterHref } from '#features/catalog/catalog-links.ts';
import { refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useSettled } from '#features/shared/use-settled.ts';
import { type Href, router } from '#features/shell/navigation.tsx';
import { formatPrice } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { dotted, errorMessage } from '#lib/values.ts';
import { deleteMaster, masterListingCounts } from '#services/catalog/masters.ts';
import { businessCatalogQuery, merchantCatalogsQuery, outletMarketplaceQuery } from '#services/catalog/queries.ts';
import { type CatalogProduct, shownOfProduct } from '#services/cloud/business/catalogs.ts';
import { Button, showErrorToast, showSuccessToast, useAction } from '#ui/index.ts';
import { ConfirmDeleteModal } from '../../assets/dialogs/confirmations.tsx';
import { RecordBrowser, WithMerchant } from '../../kit/index.ts';
import { useBusinessCurrency } from '../../use-outlet-picker.ts';
import { CatalogChips } from '../catalog-chips.tsx';
import { OutletMarketplaceSwitch } from '../outlet-marketplace-switch.tsx';
import { useProductPages } from '../use-product-pages.ts';
import { ProductMasterDetailPane } from './product-master-detail-pane.tsx';
import { useCatalogWrite } from './use-catalog-write.ts';

/**
 * The number of outlets with an active listing. It also serves as a test, where 0 means not sold.
 */
const sellingAt = (product: CatalogProduct) => masterListingCounts(product.listings).activeCount;

/**
 * Mounted only while a product is marked for deletion, so each opening starts with a fresh action
 * state.
 */
function DeleteSheet({
  merchantId,
  product,
  onClose,
}: {
  merchantId: string;
  product: CatalogProduct;
  onClose(): void;
}) {
  const remove = useAction(async (typed: string) => {
    try {
      // The typed phrase goes along to the service, as does the state of the product as this
      // screen showed it.
      await deleteMaster(merchantId, product.id, typed, shownOfProduct(product));
      // The lists are refreshed before the toast and the closing, so the sheet stays up until the
      // refresh is through.
      await refreshQueries(businessCatalogQuery, outletMarketplaceQuery);
      showSuccessToast('Product deleted');
      onClose();
    } catch (error) {
      // The sheet is not closed here, so the user can try again or cancel.
      showErrorToast(errorMessage(error, 'Could not delete the product'));
    }
  });
  return (
    <ConfirmDeleteModal
      title={`Delete ${product.name}?`}
      message="It leaves every outlet for good, with its stock. Past sales keep its name."
      confirmPhrase={product.name}
      confirmPhraseHint="Type the product's name to confirm"
      busy={remove.busy}
      onClose={onClose}
      onConfirm={remove.run}
    />
  );
}

export const MerchantProductsScreen = () => <WithMerchant>{(id) => <Products merchantId={id} />}</WithMerchant>;

function Products({ merchantId }: { merchantId: string }) {
  // Two separate rights: offersWriting shows the add button, canDelete is handed to the detail
  // pane.
  const { offersWriting, canDelete } = useCatalogWrite();
  const currency = useBusinessCurrency();
  const [typed, setTyped] = useState('');
  const [catalogId, setCatalogId] = useState<string | null>(null);
  // Keeps the whole product, not its id, so the sheet has its name and shown values even when a
  // reload or a new search takes it out of the list. Undefined means that no sheet is open.
  const [doomed, setDoomed] = useState<CatalogProduct>();
  // RecordBrowser reports the typed text through onSearch; the query and the empty message use the
  // settled form.
  const search = useSettled(typed);
  const catalogs = useCloudQuery(merchantCatalogsQuery, { merchantId }).data;
  const page = useProductPages(businessCatalogQuery, { merchantId, search, catalogId });
  // Counts all matches, also those not loaded yet, and is 0 until the first page is there.
  const total = page.data?.total ?? 0;

  // The ribbon counts the records it is given: products active at 2, 0 and 1 outlets give Shown 3,
  // Selling 2 and Not sold 1. The count line puts "50 of" before the total when 50 of 120 are
  // shown, and the bare total once all are. RecordBrowser gets the page state with data replaced
  // by the products alone.
  return (
    <>
      <RecordBrowser
        page={{
          actions: offersWriting && (
            <Button size="chrome" icon="add" title="Add product" onPress={() => router.push('/merchant/add-product')} />
          ),
        }}
        of={{ ...page, data: page.data?.products }}
        onEndReached={page.showMore}
        notice={
          <>
            <OutletMarketplaceSwitch compact />
            <CatalogChips catalogs={catalogs} value={catalogId} onChange={setCatalogId} />
          </>
        }
        searchPlaceholder="Search name, SKU or barcode"
        onSearch={setTyped}
        ribbon={(found) => [
          { key: 'shown', label: 'Shown', value: String(found.length) },
          { key: 'selling', label: 'Selling', value: String(found.filter(sellingAt).length) },
          { key: 'idle', label: 'Not sold', value: String(found.filter((product) => !sellingAt(product)).length) },
        ]}
        countLine={(shown) => `${shown < total ? `${shown} of ` : ''}${counted(total, 'product')}`}
        empty={search ? 'No products match.' : 'No products yet.'}
        rowOf={(product) => ({
          sign: 'cube-outline',
          title: product.name,
          subtitle: dotted(product.sku, `${counted(sellingAt(product), 'outlet')} selling`),
          trailingValue: formatPrice(product.base_price_cents, currency),
        })}
        detailTitle="Product"
        emptyDetail={{
          icon: 'cube-outline',
          title: 'Choose a product',
          description: 'See where it sells, and at what price.',
        }}
      >
        {(product) => {
          // Returns a handler, so the navigation happens on press and not while rendering. The
          // link to the listings sends the name as search and the id as product: the screen there
          // starts with that search, which brings the product into its list, and with that row
          // open.
          const go = (href: Href) => () => router.push(href);
          return (
            <ProductMasterDetailPane
              item={product}
              catalogName={catalogs?.find(({ id }) => id === product.catalog_id)?.name}
              canDelete={canDelete}
              onEdit={go(productMasterHref(product.id, product.catalog_id ?? '', merchantId))}
              onManageListings={go({
                pathname: '/merchant/catalog-listings',
                params: { product: product.id, search: product.name },
              })}
              onDelete={() => setDoomed(product)}
            />
          );
        }}
      </RecordBrowser>
      {doomed && <DeleteSheet merchantId={merchantId} product={doomed} onClose={() => setDoomed(undefined)} />}
    </>
  );
}
