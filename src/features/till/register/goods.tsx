/*
 * Shows the products of the outlet or van and brings the picked one into the cart. The search
 * text, the chosen shelf and the pointer are state of `Goods`; from them `useShownProducts`
 * derives the list that the grid draws and that `pick` looks into. A tap on a card goes through
 * `actions`, a pick from the search box through `pick`, and a code it does not find goes to
 * `scan`. Products that come in several units open the unit sheet by way of `unitsOf`.
 */
import { useCallback, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { PrinterAttentionBanner } from '#features/printing/status/attention-banner.tsx';
import { PrinterStatusIndicator } from '#features/printing/status/status-indicator.tsx';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { DrawerButton } from '#features/shell/chrome/drawer-context.tsx';
import { router } from '#features/shell/navigation.tsx';
import { mayOpen } from '#features/shell/routing/pages.ts';
import { findByCode, looksLikeBarcode } from '#lib/barcode.ts';
import { MINUTE_MS } from '#lib/time.ts';
import { clamp } from '#lib/values.ts';
import { FIRST_PRODUCT_NEEDED } from '#services/catalog/category-onboarding.ts';
import { hasCatalogProducts } from '#services/catalog/products/listing-status.ts';
import { STORE_TILL_CREATE_PRODUCT_HREF } from '#services/navigation/paths.ts';
import { FIELD_STOCK_EMPTY_CATALOG_TITLE, FIELD_STOCK_EMPTY_MESSAGE } from '#services/till/checkout/field-sell-gate.ts';
import type { RegisterProduct } from '#services/till/register/product.ts';
import { searchCatalog, shelvesOf } from '#services/till/register/search.ts';
import { hasSeveralUnits } from '#services/till/register/stock.ts';
import { activeStoreId, useAuthStore } from '#state/auth-store.ts';
import { useCartStore } from '#state/cart-store.ts';
import {
  Button,
  cx,
  EmptyState,
  NoResults,
  Obstacle,
  ProgressBar,
  ScrollArea,
  Skeleton,
  useNow,
  useTabTitle,
  VirtualGrid,
} from '#ui/index.ts';
import { later, useIsAtWork } from '#ui/later.tsx';
import { useCartActions } from '../cart/cart-actions.tsx';
import { useTillCurrency } from '../use-till-currency.ts';
import { OutletMissingBanner } from './outlet-missing-banner.tsx';
import { PausedSalesButton } from './paused-sales.tsx';
import { addOne, useProductActions } from './product-actions.ts';
import tileStyles from './product-card.module.css';
import { ProductCard } from './product-card.tsx';
import { ProductSearch } from './product-search.tsx';
import styles from './register.module.css';
import { ScanNotice, useScanNotice } from './scan-notice.tsx';
import type { UnitChoice } from './sell-unit-sheet.tsx';
import { ALL_SHELVES, Shelves } from './shelves.tsx';
import { useCatalog } from './use-catalog.ts';
import { useScanToCart } from './use-scan-to-cart.ts';

/**
 * The banner and the unit sheet are imported dynamically, which keeps their code out of the first
 * load of the till.
 */
const OpenVisitBanner = later(
  async () => (await import('#features/field/oversight/open-visit-banner.tsx')).OpenVisitBanner,
);
const SellUnitSheet = later(async () => (await import('./sell-unit-sheet.tsx')).SellUnitSheet, { needed: 'sale' });

const GRID = { minColumnWidth: 160, maxColumns: 5, gap: 12, rowHeight: 122 };

/**
 * Not a valid index, so `shown?.[pointer]` is undefined and a pick without a search adds nothing
 * by accident.
 */
const NOTHING_POINTED_AT = -1;

/**
 * The hook is asked here, outside the banner, so that the banner is not mounted at all while it
 * says no.
 */
const VisitBanner = () => useIsAtWork() && <OpenVisitBanner />;

/** Made once, as React then knows that a letter of the search changes nothing in them. */
const NOTICES = (
  <>
    <OutletMissingBanner />
    <PrinterAttentionBanner />
    <VisitBanner />
  </>
);
const MENU = <DrawerButton />;
const TOOLS = (
  <>
    <PausedSalesButton />
    <PrinterStatusIndicator />
  </>
);

/** The products that match the search, or else the open shelf. A search covers all shelves. */
function useShownProducts(products: readonly RegisterProduct[] | undefined, query: string, chosenShelf: string) {
  // Depends on the products alone, so typing in the search does not gather the shelves again.
  const shelves = useMemo(() => shelvesOf(products ?? []), [products]);
  // The choice itself is left alone and merely overruled while there is a query or the shelf is
  // gone. With "Drinks" open, a search for "cola" covers all shelves, and clearing it brings
  // "Drinks" back.
  const shelf = !query && shelves.includes(chosenShelf) ? chosenShelf : ALL_SHELVES;
  // Stays undefined while the products are undefined, which the grid takes as still loading; an
  // empty array means that nothing matched.
  const shown = useMemo(() => {
    if (shelf !== ALL_SHELVES) return products?.filter((product) => product.shelf_label_name === shelf);
    return products && searchCatalog(products, query);
  }, [products, query, shelf]);
  return { shelves, shelf, shown };
}

function LoadingGrid() {
  return (
    <div className={styles.loading} role="status" aria-label="Loading products">
      {[...Array(30).keys()].map((place) => (
        <Skeleton key={place} height="var(--tile)" />
      ))}
    </div>
  );
}

function NothingCalled({ query, onClear }: { query: string; onClear(): void }) {
  return (
    <NoResults title={`Nothing called “${query}”`} description="Check the spelling, or scan the barcode.">
      <Button variant="secondary" size="sm" title="Clear search" onPress={onClear} />
    </NoResults>
  );
}

/**
 * Picks the reason for an empty grid, and the order matters: a failed load comes first, as it says
 * nothing about what the outlet sells, then an empty van, then a catalog of which this outlet
 * lists nothing. Only after these does it come down to whether the user may create a product.
 */
function NoGoods({ failed, fromVan, reload }: ReturnType<typeof useCatalog>) {
  const { can } = usePermission();
  const storeId = useAuthStore(activeStoreId) ?? '';
  // Takes both rights, since the button leads to the outlets page and the choice made there
  // updates products.
  const mayList = mayOpen('/merchant/outlets', can) && can('products', 'update');
  // Without those rights the database is not asked and the result is false. While the query runs
  // `data` is undefined, so the last message below stands in until the answer comes.
  const unlisted = useLocalQuery(async (db) => mayList && hasCatalogProducts(storeId, db), [mayList, storeId]);
  if (failed)
    return (
      <EmptyState icon="alert-circle-outline" title="Products did not load" actionLabel="Try again" onAction={reload} />
    );
  if (fromVan)
    return <Obstacle icon="truck-outline" title={FIELD_STOCK_EMPTY_CATALOG_TITLE} reason={FIELD_STOCK_EMPTY_MESSAGE} />;
  if (unlisted.data) {
    return (
      <Obstacle
        icon="cube-outline"
        title="No products yet"
        reason="This outlet lists nothing from its catalog. Choose what it sells."
        actionLabel="Choose products"
        onAction={() =>
          router.push({ pathname: '/merchant/merchant-hub/outlets', params: { storeId, tab: 'catalog' } })
        }
      />
    );
  }
  return can('products', 'create') ? (
    <Obstacle
      icon="cube-outline"
      title="No products yet"
      reason={FIRST_PRODUCT_NEEDED}
      actionLabel="Add a product"
      onAction={() => router.push(STORE_TILL_CREATE_PRODUCT_HREF)}
    />
  ) : (
    <EmptyState icon="cube-outline" title="No products yet" description="What this outlet sells will stand here." />
  );
}

/** Search, shelves and the grid: every way from a product to the cart. */
export function Goods() {
  const catalog = useCatalog();
  const { products, fromVan, progress } = catalog;
  const currency = useTillCurrency();
  // Discounts begin and end by the clock, without a change of the data.
  const now = useNow(MINUTE_MS);
  const { pay, askQuantity } = useCartActions();
  const [search, setSearch] = useState('');
  const [chosenShelf, setChosenShelf] = useState(ALL_SHELVES);
  // An index into `shown`, so it has to be set back whenever the list changes through the search
  // or a shelf.
  const [pointer, setPointer] = useState(NOTHING_POINTED_AT);
  const [unitsOf, setUnitsOf] = useState<UnitChoice | null>(null);
  const actions = useProductActions(setUnitsOf, askQuantity);
  const query = search.trim();
  const { shelves, shelf, shown } = useShownProducts(products, query, chosenShelf);

  const scroller = useRef<HTMLDivElement>(null);
  // Remembers which list was last drawn, to tell a real change from an effect that merely runs
  // again.
  const listed = useRef({ query, shelf });
  // A layout effect, so that a new list is at its top before the browser paints it.
  useLayoutEffect(() => {
    // Effects also run when the tab is shown again, and then the list stays where it stood.
    if (listed.current.query !== query || listed.current.shelf !== shelf) scroller.current?.scrollTo(0, 0);
    listed.current = { query, shelf };
  }, [query, shelf]);

  // Any real text points at the first match, so it can be picked at once. Text of nothing but
  // spaces counts as empty, in line with the trimmed `query`.
  const changeSearch = useCallback((text: string) => {
    setSearch(text);
    setPointer(text.trim() ? 0 : NOTHING_POINTED_AT);
  }, []);

  // Clears the search first, because a query would overrule the shelf; this also takes the pointer
  // away.
  const openShelf = useCallback(
    (name: string) => {
      changeSearch('');
      setChosenShelf(name);
    },
    [changeSearch],
  );

  const [scanRefusal, tellOfScan] = useScanNotice();
  // With the unit sheet open, the scan gets a way to close it; otherwise it gets undefined.
  const scan = useScanToCart(tellOfScan, unitsOf ? () => setUnitsOf(null) : undefined);

  // Handles a pick from the search box. With a query, an exact code wins over the pointed product,
  // and a pick that finds nothing leaves the text there to be corrected. Without a query and with
  // nothing pointed at, it goes on to payment if the cart has lines. So a first pick adds the
  // product and clears the search, and a second one pays.
  function pick(chooseUnit: boolean) {
    // Looks through all products and not just the shown ones. It applies only while the pointer is
    // on the first match: once the cashier has moved on to another card, that card is meant.
    const byCode = query && pointer === 0 ? findByCode(products ?? [], query) : undefined;
    const product = byCode ?? shown?.[pointer];
    // A code that is only a substring of a product's code must not add that product.
    if (looksLikeBarcode(query) && !byCode) void scan(query);
    else if (product)
      (chooseUnit && hasSeveralUnits(product) ? actions.chooseUnit : byCode ? addOne : actions.add)(product);
    else if (query) return;
    else if (useCartStore.getState().items.length > 0) pay();
    // Runs without waiting for the scan, which already has its copy of the query, so the box is
    // free for the next code.
    changeSearch('');
  }

  const title = useTabTitle();
  // A move of the pointer makes a new function, but each card is handed just a boolean, so
  // `pointedAt` changes only for the card left and the card reached.
  const renderCard = useCallback(
    (product: RegisterProduct, index: number, isStop?: boolean) => (
      <ProductCard
        product={product}
        currency={currency}
        now={now}
        fromVan={fromVan}
        actions={actions}
        isStop={isStop}
        pointedAt={index === pointer}
      />
    ),
    [currency, now, fromVan, actions, pointer],
  );

  // An empty list is drawn as loading for as long as `progress` is a number, so "No products yet"
  // does not appear in the middle of a download. `progress` is a fraction: 0.4 fills 40 of 100.
  // Once it is null, a query over existing products explains itself with `NothingCalled`, and all
  // other empty lists with `NoGoods`.
  return (
    <div className={styles.goods}>
      <h1 className="sr">{title}</h1>
      {NOTICES}
      <div className={styles.top}>
        {MENU}
        <ProductSearch
          value={search}
          onChange={changeSearch}
          onMove={(by) => setPointer(clamp(pointer + by, 0, (shown?.length ?? 1) - 1))}
          onPick={pick}
        />
        {TOOLS}
      </div>
      <Shelves names={shelves} value={shelf} onChange={openShelf} />
      <div className={styles.progress}>
        {progress !== null && <ProgressBar label="Loading products" value={progress * 100} max={100} />}
      </div>
      <ScrollArea ref={scroller} className={cx(styles.grid, tileStyles.tiles)}>
        {shown && (shown.length > 0 || progress === null) ? (
          <VirtualGrid
            {...GRID}
            label="Products"
            rows={shown}
            renderRow={renderCard}
            scrollToIndex={pointer < 0 ? undefined : pointer}
            empty={
              query && products?.length ? (
                <NothingCalled query={query} onClear={() => changeSearch('')} />
              ) : (
                <NoGoods {...catalog} />
              )
            }
          />
        ) : (
          <LoadingGrid />
        )}
      </ScrollArea>
      <ScanNotice text={scanRefusal} onDismiss={() => tellOfScan(null)} />
      {unitsOf && <SellUnitSheet {...unitsOf} onClose={() => setUnitsOf(null)} />}
    </div>
  );
}
