/*
 * Shows the products of one catalog at a time and lets the user tick some for a price update. The
 * catalog list loads first; the chosen or default catalog then drives the product query, together
 * with the settled search text. Ticks are kept as ids apart from the loaded rows, and the footer
 * sends them on in the link to the price update. Refreshing reloads both queries.
 */
import { useState } from 'react';
import { addProductMasterHref, catalogProductsHref, priceUpdateHref } from '#features/catalog/catalog-links.ts';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useSettled } from '#features/shared/use-settled.ts';
import { router } from '#features/shell/navigation.tsx';
import { formatPrice } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { dotted, toggled } from '#lib/values.ts';
import { pickDefaultCatalog } from '#services/catalog/outlet-catalog.ts';
import { catalogProductsQuery, merchantCatalogsQuery } from '#services/catalog/queries.ts';
import type { MerchantCatalog } from '#services/cloud/business/catalogs.ts';
import {
  Button,
  Checkbox,
  FORM_SCREEN_WIDE_MAX_WIDTH,
  LinkButton,
  ListRow,
  LoadState,
  MetaTitle,
  Row,
  SearchableSelect,
  SearchField,
  Text,
  VirtualList,
} from '#ui/index.ts';
import { MerchantGradientButton, MerchantPage, WithMerchant } from '../kit/index.ts';
import { useBusinessCurrency } from '../use-outlet-picker.ts';

/**
 * The most rows asked for at once, and there is no button for more. With 350 matches the heading
 * reads "200 of 350 products", and a search is the way to the rest.
 */
const PAGE_SIZE = 200;

/**
 * A default catalog used by outlets A and B gets the parts "Default" and "A, B". Joining an empty
 * list gives an empty string and not null, hence || for the fallback text.
 */
const detailsOf = ({ is_default, assigned_stores }: MerchantCatalog) =>
  dotted(is_default && 'Default', assigned_stores.map(({ name }) => name).join(', ') || 'No outlet sells from it');

export const CatalogsEntryScreen = () => <WithMerchant>{(id) => <Catalogs merchantId={id} />}</WithMerchant>;

function Catalogs({ merchantId }: { merchantId: string }) {
  const currency = useBusinessCurrency();
  const catalogs = useCloudQuery(merchantCatalogsQuery, { merchantId });
  // Stays null until the user chooses, so that the default can be worked out from the list when it
  // arrives.
  const [chosenId, setChosenId] = useState<string | null>(null);
  const [typed, setTyped] = useState('');
  const search = useSettled(typed);
  // Ids, not rows, so a new search leaves them alone. The count in the footer can therefore
  // include products that the list does not show.
  const [ticked, setTicked] = useState<string[]>([]);

  // Looked up afresh on each render. A chosen catalog that is gone after a reload falls back to
  // the default one instead of leaving an id without a catalog.
  const catalog = catalogs.data?.find(({ id }) => id === chosenId) ?? pickDefaultCatalog(catalogs.data ?? []);
  // The products have to wait for the catalog list, since their query needs an id from it. Until
  // then it gets null instead of parameters.
  const products = useCloudQuery(
    catalogProductsQuery,
    catalog ? { merchantId, catalogId: catalog.id, search, limit: PAGE_SIZE } : null,
  );
  // Works from the latest ids rather than those of the render, so quick presses in a row do not
  // undo one another.
  const toggle = (id: string) => setTicked((ids) => toggled(ids, id));

  // Without a catalog there is nothing to open or update, so the footer is left out along with the
  // "Add product" button.
  const dock = catalog && (
    <Row gap="md" wrap grow>
      <Row gap="md" style={{ flex: '1 0 auto' }}>
        <Text weight="semiBold">{ticked.length} selected</Text>
        {ticked.length > 0 && <LinkButton onPress={() => setTicked([])}>Clear</LinkButton>}
      </Row>
      <Row style={{ flex: '1 1 320px' }}>
        <Button
          style={{ flex: 1 }}
          variant="secondary"
          title="Open catalog"
          onPress={() => router.push(catalogProductsHref(catalog.id))}
        />
        <Button
          style={{ flex: 1 }}
          title="Update prices"
          disabled={ticked.length === 0}
          onPress={() => router.push(priceUpdateHref(ticked))}
        />
      </Row>
    </Row>
  );

  return (
    <MerchantPage
      maxWidth={FORM_SCREEN_WIDE_MAX_WIDTH}
      footer={dock}
      onRefresh={() => Promise.all([catalogs.reload(), products.reload()])}
      actions={
        catalog && (
          <MerchantGradientButton
            compact
            label="Add product"
            icon="add"
            iconPosition="start"
            onPress={() => router.push(addProductMasterHref(catalog.id, merchantId))}
          />
        )
      }
    >
      <LoadState of={catalogs} empty="This business has no catalog yet.">
        {(all) => (
          <>
            <SearchableSelect
              label="Catalog"
              hint={catalog && detailsOf(catalog)}
              options={all.map((each) => ({ id: each.id, label: each.name, meta: detailsOf(each) }))}
              value={catalog?.id ?? null}
              onChange={(id) => {
                setChosenId(id);
                // The ticks belong to the catalog that was on show. If kept, products of the
                // former catalog would go into the price update unseen.
                setTicked([]);
              }}
            />
            <SearchField data-wants-codes placeholder="Search products…" value={typed} onChange={setTyped} />
            <LoadState
              of={products}
              isEmpty={(page) => page.products.length === 0}
              empty={search ? 'No products match.' : 'No products in this catalog yet.'}
            >
              {({ products: rows, total }) => (
                <>
                  <MetaTitle uppercase>
                    {rows.length < total && `${rows.length} of `}
                    {counted(total, 'product')}
                  </MetaTitle>
                  <VirtualList
                    surface
                    label="Products"
                    rows={rows}
                    renderRow={({ id, name, sku, base_price_cents }) => (
                      <ListRow
                        leading={
                          <Checkbox
                            aria-label={`Select ${name}`}
                            checked={ticked.includes(id)}
                            onChange={() => toggle(id)}
                          />
                        }
                        title={name}
                        subtitle={sku ?? 'No SKU'}
                        value={formatPrice(base_price_cents, currency)}
                        selected={ticked.includes(id)}
                        onPress={() => toggle(id)}
                      />
                    )}
                  />
                </>
              )}
            </LoadState>
          </>
        )}
      </LoadState>
    </MerchantPage>
  );
}
