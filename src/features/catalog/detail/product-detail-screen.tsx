/*
 * Loads one product and decides which page stands for it: a loading or missing state, a read-only
 * page for sales reps, or the full workspace. The screen queries the local database by product and
 * outlet, reloads on sync events, and settles whose product it is and what the member may do
 * before it picks. The workspace then creates a single editor and hands it to the fields and
 * cards, so the total in the footer, the Save button and the question on leaving all follow the
 * same unsaved state.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import type { LocalDb } from '#db/types.ts';
import { type PermissionHandle, usePermission } from '#features/auth/use-permission.ts';
import { useIsForAnotherBusiness } from '#features/merchant/use-outlet-picker.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { formatCurrency } from '#lib/money.ts';
import { UserError } from '#lib/user-error.ts';
import { dotted } from '#lib/values.ts';
import { acknowledge } from '#platform/alerts.ts';
import { canDeleteProducts } from '#services/catalog/products/delete-product.ts';
import { loadProductDetails, type ProductDetails } from '#services/catalog/products/product-details.ts';
import { chargeWith, storedPriceInputs } from '#services/catalog/products/product-edits.ts';
import { syncEvents } from '#services/outbox/sync-events.ts';
import { activeStoreId, useAuthStore } from '#state/auth-store.ts';
import { useWorkspaceModeStore } from '#state/workspace-mode-store.ts';
import {
  Button,
  EmptyState,
  hasOpenLayer,
  IconButton,
  LoadState,
  Page,
  Panel,
  Placeholder,
  ProductListThumb,
  StatusBadge,
  Total,
  useConfirmLeave,
  WorkPage,
} from '#ui/index.ts';
import { productRowSubtitle } from '../list/list-model.ts';
import { PrintPriceLabelModal } from '../print-price-label-modal.tsx';
import { GeneralFields } from './general-fields.tsx';
import { PhotosCard } from './photos-card.tsx';
import { DiscountCard, PriceAndUnitsCard, TaxCard } from './price-cards.tsx';
import { ProductNotHere, useIsElsewhere } from './product-not-here.tsx';
import { isSalesRepCatalogReadOnly, SalesRepCards } from './sales-rep-cards.tsx';
import { StatusCard } from './status-card.tsx';
import { StockCard } from './stock-card.tsx';
import { useProductEditor } from './use-product-editor.ts';

/**
 * Spread into the header of both the workspace and the sales rep page. It reads the stored
 * product, so a name that is still being typed does not show here.
 */
const headerOf = ({ product }: ProductDetails) => ({
  title: product.name,
  subtitle: productRowSubtitle(product),
  leading: (
    <ProductListThumb
      size={44}
      imageUrl={product.image_url}
      thumbnailUrl={product.image_thumbnail_url}
      localPath={product.image_path}
    />
  ),
});

function useSaveKey(save: () => void): void {
  // An effect event sees the `save` of the latest render. The listener can therefore be added once
  // and still not run a save that holds outdated values.
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 's' || !(event.ctrlKey || event.metaKey) || event.shiftKey || event.altKey) return;
    // Comes before the check for open layers, so the browser's own save dialog stays shut even
    // when a dialog is open and nothing is saved.
    event.preventDefault();
    if (!hasOpenLayer()) save();
  });
  useEffect(() => {
    // The controller itself serves as the listener's options: `addEventListener` reads its
    // `signal` property, and aborting it removes the listener.
    const removal = new AbortController();
    window.addEventListener('keydown', (event) => onKeyDown(event), removal);
    return () => removal.abort();
  }, []);
}

interface WorkspaceProps {
  details: ProductDetails;
  currency: string;
  access: PermissionHandle;
  onBack(): void;
  onDeleted(): void;
}

function Workspace({ details, currency, access, onBack, onDeleted }: WorkspaceProps) {
  const { product } = details;
  const isAway = useIsForAnotherBusiness();
  // What is charged with the saved inputs. It is the baseline for "New price" and "was", and the
  // starting point for the printed label.
  const stored = chargeWith(details, storedPriceInputs(details));
  const storeName = useAuthStore((state) => state.selectedStore?.name);
  const isManager = canDeleteProducts(access.role);
  // The two rights are tested separately: prices go by the role, through the same check that
  // allows deleting, and master data by the `update` permission on products. Save appears with
  // either of them.
  const editor = useProductEditor(details, { price: isManager, masters: access.can('products', 'update') });
  // The label is printed with the stored charge in place of the product's list price. It thus
  // includes a saved offer, but never a price that is only typed.
  const [printing, setPrinting] = useState(false);
  useSaveKey(editor.save.run);
  // Armed only while there are unsaved changes, so leaving an untouched page asks nothing.
  useConfirmLeave(editor.dirty);

  const { unitPriceCents, listPriceCents } = editor.charge;
  // Either figure is enough. A new offer of 800 on a list price of 1000 moves only the unit price,
  // while a higher list price under a fixed offer may move only the list price. In the first case
  // the footer reads "New price", with both the offer and the former price in its note.
  const isRepriced = unitPriceCents !== stored.unitPriceCents || listPriceCents !== stored.listPriceCents;
  const footer = (
    <>
      <Total
        label={isRepriced ? 'New price' : 'Price'}
        note={dotted(
          unitPriceCents < listPriceCents && `on offer, from ${formatCurrency(listPriceCents, currency)}`,
          isRepriced && `was ${formatCurrency(stored.unitPriceCents, currency)}`,
        )}
        cents={unitPriceCents}
        currency={currency}
      />
      {(editor.may.price || editor.may.masters) && (
        <Button size="next" title="Save" keyHint="Ctrl S" loading={editor.save.busy} onPress={editor.save.run} />
      )}
    </>
  );
  const cards = { details, currency, editor };
  // Until the editor has loaded, neither the general fields nor the cards are mounted, so nobody
  // can type into values that are yet to arrive.
  return (
    <WorkPage
      {...headerOf(details)}
      follow="after"
      onBack={onBack}
      actions={
        <>
          {!details.isActive && <StatusBadge label="Inactive" />}
          <IconButton
            icon="pricetag-outline"
            label="Print price label"
            title="Print price label"
            onPress={() => setPrinting(true)}
          />
        </>
      }
      panel={
        <Panel title="General" footer={footer}>
          {!editor.isLoading && <GeneralFields details={details} editor={editor} />}
        </Panel>
      }
    >
      {/* The packs stand above all else, which would make way for them. */}
      {editor.isLoading ? (
        <Placeholder of="form" />
      ) : (
        <>
          <PriceAndUnitsCard {...cards} />
          {/* Its stock is changed on pages of the open outlet. */}
          <StockCard details={details} readOnly={isAway} />
          <DiscountCard {...cards} />
          <TaxCard {...cards} />
          <PhotosCard details={details} mayEdit={isManager} />
          <StatusCard details={details} role={access.role} onDeleted={onDeleted} />
        </>
      )}
      <PrintPriceLabelModal
        visible={printing}
        products={[{ ...product, price_cents: stored.unitPriceCents }]}
        storeName={storeName}
        currencyCode={currency}
        onClose={() => setPrinting(false)}
      />
    </WorkPage>
  );
}

async function load(productId: string, storeId: string | null, db?: LocalDb) {
  try {
    // The `await` is needed: a promise returned without it would reject outside the `try`, and the
    // raw error would get past the `catch`.
    return await loadProductDetails(productId, storeId, db);
  } catch (cause) {
    console.error('[ProductDetailScreen] Failed to load:', cause);
    throw new UserError('Unable to load product details. Please try again.', { cause });
  }
}

export function ProductDetailScreen({ productId }: { productId: string }) {
  const storeId = useAuthStore(activeStoreId);
  const isAway = useIsForAnotherBusiness();
  const workspaceMode = useWorkspaceModeStore((state) => state.mode);
  const query = useLocalQuery((db) => load(productId, storeId, db), [productId, storeId]);
  // Data counts only if it is for the current `productId`, so a result left over from another
  // product never appears under this address.
  const found = query.data?.product.id === productId ? query.data : null;
  const isElsewhere = useIsElsewhere(found?.merchantId);
  // A product of another business is treated as missing from here on; `isElsewhere` is kept only
  // to choose the right words.
  const details = isElsewhere ? null : found;
  // Rights are looked up at the open outlet. If the page is for another business, or no outlet is
  // open, the product's own store decides, which is unknown until the details are there.
  const access = usePermission((!isAway && storeId) || details?.storeId);
  const onBack = useSafeBackHandler('/(tabs)/products');
  // The outbox announces no change of its own.
  useEffect(() => syncEvents.subscribe(query.reload), [query.reload]);

  if (!details || details.product.deleted_at || access.loading) {
    // Nothing is called gone before the query has finished, and while only the rights are loading
    // the placeholder stays. A deleted product still has details and gets its own notice. Without
    // details the title depends on whether the product belongs to another business or was not
    // found at all.
    const isGone = !query.loading && (!details || Boolean(details.product.deleted_at));
    return (
      <Page onBack={onBack}>
        <LoadState
          of={query}
          isEmpty={() => isGone}
          empty={
            details ? (
              <EmptyState icon="cube-outline" title="This product was deleted" />
            ) : (
              <ProductNotHere title={isElsewhere ? undefined : 'This product is not on this device'} />
            )
          }
        >
          {() => <Placeholder of="form" />}
        </LoadState>
      </Page>
    );
  }

  const { currency } = details;
  // Comes after the hooks of this component, which must run on every render. The editor's hooks
  // live in `Workspace`, so this page never starts them.
  if (isSalesRepCatalogReadOnly({ memberRole: access.role, workspaceMode })) {
    return (
      <Page {...headerOf(details)} compact maxWidth={720} onBack={onBack}>
        <SalesRepCards details={details} currency={currency} />
      </Page>
    );
  }

  // Back would only close the notice, so the screen is left once that is gone.
  const onDeleted = () =>
    acknowledge(
      'Product deleted',
      `${details.product.name} was removed from every till. Past sales keep its name.`,
    ).then(onBack);
  // The key gives each product a fresh workspace; otherwise typed values and an open print dialog
  // would carry over to the next product.
  return (
    <Workspace
      key={productId}
      details={details}
      currency={currency}
      access={access}
      onBack={onBack}
      onDeleted={onDeleted}
    />
  );
}
