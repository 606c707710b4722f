/*
 * Shows the sample products that can be sourced, as a grid or a list, with a search and a switch
 * for nearby sellers. The screen owns the search, the view and which sheet is open, and passes the
 * nearby switch on to the cards and the comparison sheet. A press on a card sets the product to
 * compare, and that opens the sheet.
 */
import { useState } from 'react';
import { router } from '#features/shell/navigation.tsx';
import { holdsSearch } from '#lib/search.ts';
import { NEAR_ME_REGION } from '#services/merchant/sourcing/offers.ts';
import { MOCK_PRODUCTS, type SourcingProduct } from '#services/merchant/sourcing/sample-data.ts';
import { Button, FilterChip, Grid, NoResults, Row, SearchField, Segmented, Stack } from '#ui/index.ts';
import { ProductGridCard, ProductListCard } from './product-cards.tsx';
import { CartSheet, ComparisonSheet } from './sheets.tsx';
import { CartChip, SourcingPage } from './sourcing-page.tsx';

const VIEWS = [
  { id: 'grid', label: 'Grid' },
  { id: 'list', label: 'List' },
];

/**
 * Depends on nothing in the screen, so it stands outside and stays the same function across
 * renders.
 */
const openSeller = (id: string) => router.push({ pathname: '/merchant/sourcing/store/[id]', params: { id } });

export function SourcingBrowseScreen() {
  const [search, setSearch] = useState('');
  const [nearMe, setNearMe] = useState(false);
  const [view, setView] = useState('grid');
  // The product is also the switch: the sheet is there while one is set, and closing it sets
  // undefined again.
  const [compared, compare] = useState<SourcingProduct>();
  const [cartOpen, setCartOpen] = useState(false);
  // Worked out again on each render from the search alone. The nearby switch removes no product;
  // it changes which offers the cards and the sheet count.
  const products = MOCK_PRODUCTS.filter(({ name, brand, category, barcode }) =>
    holdsSearch(search, name, brand, category, barcode),
  );
  // The props both kinds of card share. The grid card also takes onRoleSelect, which opens the
  // seller's page.
  const cardOf = (product: SourcingProduct) => ({ product, nearMe, onCompare: () => compare(product) });

  // With no match, NoResults stands above an empty grid or list. Its clear button empties the
  // search but leaves the nearby switch and the view as they are.
  return (
    <SourcingPage
      eyebrow="Sourcing · Online · Mockup"
      subtitle="Sample sellers and prices. An order here creates no stock and no warehouse receive."
      actions={<CartChip onPress={() => setCartOpen(true)} />}
    >
      <SearchField data-wants-codes placeholder="Search products or brands" value={search} onChange={setSearch} />
      <Row wrap justify="space-between">
        <FilterChip
          icon="location-outline"
          label={`Near me · ${NEAR_ME_REGION}`}
          selected={nearMe}
          onPress={() => setNearMe(!nearMe)}
        />
        <Row>
          <Segmented label="View" options={VIEWS} value={view} onChange={setView} />
          <Button
            size="sm"
            variant="ghost"
            icon="receipt-outline"
            title="Purchases"
            onPress={() => router.push('/merchant/sourcing/purchases')}
          />
        </Row>
      </Row>
      {products.length === 0 && <NoResults onClear={() => setSearch('')} />}
      {view === 'grid' ? (
        <Grid min={250} gap="md" align="stretch">
          {products.map((product) => (
            <ProductGridCard key={product.id} {...cardOf(product)} onRoleSelect={openSeller} />
          ))}
        </Grid>
      ) : (
        <Stack gap="sm">
          {products.map((product) => (
            <ProductListCard key={product.id} {...cardOf(product)} />
          ))}
        </Stack>
      )}
      {compared && <ComparisonSheet product={compared} nearMe={nearMe} onClose={() => compare(undefined)} />}
      {cartOpen && <CartSheet onClose={() => setCartOpen(false)} />}
    </SourcingPage>
  );
}
