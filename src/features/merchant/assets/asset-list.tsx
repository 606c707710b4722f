/*
 * Shows a merchant's assets as one list, narrowed by type, catalog and search text, and opens the
 * dialogs that edit, remove or retire a row. The typed text settles first, then goes to the cloud
 * query with the catalog; the answer is filtered again here by type and, for rows other than
 * products, by the same text. Catalogs found in the answer are counted by a second query. The
 * table gets the rows, the counts and a function that works out each row's actions. One state
 * holds the open dialog and its asset, so two cannot be open together.
 */
import { useState } from 'react';
import { productMasterHref } from '#features/catalog/catalog-links.ts';
import { Chips } from '#features/shared/chips.tsx';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useSettled } from '#features/shared/use-settled.ts';
import { router } from '#features/shell/navigation.tsx';
import { counted } from '#lib/quantity.ts';
import { holdsSearch } from '#lib/search.ts';
import type { PermissionCheck } from '#services/auth/permissions/role-table.ts';
import { merchantCatalogsQuery } from '#services/catalog/queries.ts';
import { merchantAssetsQuery } from '#services/merchant/assets/queries.ts';
import type { AssetType, MerchantAsset } from '#services/merchant/assets/records.ts';
import { catalogCountsQuery } from '#services/merchant/outlet-config/queries.ts';
import { Banner, Button, EmptyState, LoadState, NoResults, SearchField, useAction } from '#ui/index.ts';
import { CatalogChips } from '../catalog/catalog-chips.tsx';
import { Hint } from '../outlets/pieces.tsx';
import { AssetEditor, AssetRemoval, ProductRetirement } from './asset-dialogs.tsx';
import { AssetTable, type RowHandlers } from './asset-table.tsx';

const FILTERS = [
  { id: 'all', label: 'All' },
  { id: 'product', label: 'Products' },
  { id: 'catalog', label: 'Catalogs' },
  { id: 'warehouse', label: 'Warehouses' },
  { id: 'supplier', label: 'Suppliers' },
] as const;

/**
 * Does nothing for an asset without an href, so a row may carry this handler even when it has
 * nowhere to go.
 */
const follow = ({ href }: MerchantAsset) => href && router.push(href);

export function AssetList({ merchantId, can }: { merchantId: string; can: PermissionCheck }) {
  const [filter, setFilter] = useState<(typeof FILTERS)[number]['id']>('all');
  const [typed, setTyped] = useState('');
  const [chosenCatalog, setCatalogId] = useState<string | null>(null);
  const [open, setOpen] = useState<{ dialog: 'edit' | 'remove' | 'retire'; asset: MerchantAsset }>();
  const search = useSettled(typed);
  // The chosen catalog counts only while Products is the filter. It stays in state meanwhile, so
  // going from Products to Suppliers and back restores it, while the list for Suppliers is asked
  // for with null.
  const catalogId = filter === 'product' ? chosenCatalog : null;
  const list = useCloudQuery(merchantAssetsQuery, { merchantId, catalogId, search });
  const catalogs = useCloudQuery(merchantCatalogsQuery, { merchantId }).data;
  // Taken before the type and text filters, so hiding catalog rows does not change what is
  // counted. Until the list has data this is undefined, and the count query gets null instead of
  // arguments.
  const catalogIds = list.data?.assets.filter(({ type }) => type === 'catalog').map(({ entityId }) => entityId);
  const counts = useCloudQuery(catalogCountsQuery, catalogIds ? { merchantId, catalogIds } : null);
  const retry = useAction(list.reload);

  const isShown = (type: AssetType) => filter === 'all' || filter === type;
  // The cloud has searched the products.
  const isFound = ({ type, name, code, param1, param2 }: MerchantAsset) =>
    type === 'product' || holdsSearch(search, [name, code, param1, param2].join(' '));
  // Both tests must pass. With 'all' as the filter and 'kumasi' as the search, a warehouse stays
  // if its joined name, code and parameters hold the text, while a product stays whatever those
  // fields say.
  const rows = list.data?.assets.filter((asset) => isShown(asset.type) && isFound(asset)) ?? [];
  // A failed type counts only if the current filter shows it: a failed supplier load warns under
  // All and Suppliers, not under Products. It also keeps the empty state away, since a part that
  // did not load is not the same as having nothing.
  const failed = FILTERS.filter(({ id }) => id !== 'all' && isShown(id) && list.data?.failed.includes(id));

  const opens = (dialog: NonNullable<typeof open>['dialog']) => (asset: MerchantAsset) => setOpen({ dialog, asset });
  const openProduct = ({ entityId, catalogId: home }: MerchantAsset) =>
    router.push(productMasterHref(entityId, home ?? '', merchantId));
  // Decides per row what the table may offer; a handler left undefined removes its link. Products
  // and catalogs go by the 'products' permission, the other types by 'warehouse'. A product keeps
  // onDelete without the update right, but the table still asks for the asset's own canDelete.
  function handlersOf({ type, editor }: MerchantAsset): RowHandlers {
    const mayChange = can(type === 'product' || type === 'catalog' ? 'products' : 'warehouse', 'update');
    const onEdit = mayChange ? opens('edit') : undefined;
    // An asset with an editor is viewed by editing it, so without the update right it gets no view
    // link. One without an editor opens whatever the rights: a product on its master page, the
    // others by their href.
    return {
      onView: editor ? onEdit : type === 'product' ? openProduct : follow,
      onOpenCatalog: follow,
      onDelete: mayChange || type === 'product' ? opens('remove') : undefined,
      onRetire: can('products', 'delete') ? opens('retire') : undefined,
    };
  }

  // Chosen by the settled text, not the typed one, so the message fits the list on screen.
  const empty = search ? (
    <NoResults onClear={() => setTyped('')} />
  ) : (
    <EmptyState icon="cube-outline" title="Nothing here yet" description="Create it once, and any outlet can use it." />
  );
  // Props shared by the three dialogs, or undefined while none is open. Closing clears the whole
  // state, so the dialog unmounts and the next one starts afresh.
  const dialog = open && { merchantId, asset: open.asset, onClose: () => setOpen(undefined) };
  return (
    <>
      <SearchField placeholder="Search assets" value={typed} onChange={setTyped} />
      <Chips label="Type" options={FILTERS} value={filter} onChange={setFilter} />
      {filter === 'product' && <CatalogChips catalogs={catalogs} value={catalogId} onChange={setCatalogId} />}
      {failed.length > 0 && (
        <Banner
          tone="warning"
          action={<Button size="sm" variant="secondary" title="Try again" loading={retry.busy} onPress={retry.run} />}
        >
          Could not be loaded: {failed.map(({ label }) => label).join(', ')}.
        </Banner>
      )}
      <LoadState shape="table" of={list} isEmpty={() => rows.length === 0 && failed.length === 0} empty={empty}>
        {({ productsLeftOut }) => (
          <>
            {productsLeftOut > 0 && isShown('product') && (
              <Hint>{counted(productsLeftOut, 'more product')} can be found by searching.</Hint>
            )}
            {rows.length > 0 && <AssetTable assets={rows} filter={filter} counts={counts} handlersOf={handlersOf} />}
          </>
        )}
      </LoadState>
      {dialog && open.dialog === 'edit' && <AssetEditor type={open.asset.type} {...dialog} />}
      {dialog && open.dialog === 'remove' && <AssetRemoval {...dialog} />}
      {dialog && open.dialog === 'retire' && <ProductRetirement {...dialog} />}
    </>
  );
}
