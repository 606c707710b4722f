/*
 * Shows what a merchant's outlets share, in tabs for assets, outlets, price books and images. The
 * user's rights at the picked outlet decide which tabs appear and which types may be created. The
 * open tab comes from the route or from a later tap, and it decides in turn which panel and which
 * header button are drawn. A single `dialog` value controls all the dialogs, so no two can be open
 * together.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { refreshQueries } from '#features/shared/use-cloud-query.ts';
import { router, useRouteParams } from '#features/shell/navigation.tsx';
import type { PermissionPair } from '#services/auth/permissions/role-table.ts';
import { businessMediaQuery } from '#services/catalog/queries.ts';
import { merchantAssetsQuery, outletClosureQuery } from '#services/merchant/assets/queries.ts';
import type { AssetType } from '#services/merchant/assets/records.ts';
import { partnersQuery, priceBooksQuery } from '#services/partners/queries.ts';
import { Button, Placeholder, Tabs } from '#ui/index.ts';
import { AssetGalleryPanel } from '../catalog/gallery-screen.tsx';
import { MerchantPage, WithMerchant } from '../kit/index.ts';
import { PriceBooksSetupSection } from '../price-books/setup-section.tsx';
import { useMerchantOutletPicker } from '../use-outlet-picker.ts';
import { AssetEditor } from './asset-dialogs.tsx';
import { AssetList } from './asset-list.tsx';
import { AddOutletModal, PickAssetTypeSheet } from './dialogs/starters.tsx';
import { OutletList } from './outlet-list.tsx';

/**
 * The order counts: the first tab the user may read is the one that opens when the route names
 * none, or one out of reach.
 */
const TABS: { id: string; label: string; right: PermissionPair }[] = [
  { id: 'assets', label: 'Assets', right: ['settings', 'read'] },
  { id: 'outlets', label: 'Outlets', right: ['settings', 'read'] },
  { id: 'price-books', label: 'Price books', right: ['price_books', 'read'] },
  { id: 'gallery', label: 'Images', right: ['product_media', 'read'] },
];

/**
 * The right needed to create each type, which is not always a "create" right: a catalog takes the
 * right to update products, a supplier the right to update the warehouse. The order is also that
 * of the choices offered.
 */
const RIGHT_TO_CREATE: [AssetType, PermissionPair][] = [
  ['product', ['products', 'create']],
  ['catalog', ['products', 'update']],
  ['warehouse', ['warehouse', 'create']],
  ['supplier', ['warehouse', 'update']],
  ['staff', ['staff', 'create']],
];

export const AssetHubScreen = () => <WithMerchant>{(id) => <AssetHub merchantId={id} />}</WithMerchant>;

function AssetHub({ merchantId }: { merchantId: string }) {
  const params = useRouteParams();
  const { storeId, empty } = useMerchantOutletPicker();
  const rights = usePermission(storeId);
  // Rights belong to outlets: before the first one, only the cloud can refuse.
  const can = empty ? () => true : rights.can;
  // `over` is the route's tab at the time of the tap. The choice holds only while the route still
  // names that tab, so a later link to another tab wins.
  const [chosen, setChosen] = useState<{ id: string; over?: string }>();
  // Either the type picker, the outlet dialog or the asset type being created. Picking a type
  // overwrites 'pick', which swaps the sheet for the editor in one step.
  const [dialog, setDialog] = useState<'pick' | 'outlet' | AssetType>();
  const onClose = () => setDialog(undefined);

  const tabs = TABS.filter(({ right }) => can(...right));
  // Opened with "gallery", a tap on Outlets stores "outlets" over "gallery" and shows Outlets. If
  // the route then changes to "assets", the stored "gallery" no longer matches and Assets opens.
  const wanted = chosen && chosen.over === params.tab ? chosen.id : params.tab;
  // Undefined only if no tab is permitted, which is when the placeholder shows instead of the tabs
  // and no panel is drawn.
  const tab = (tabs.find(({ id }) => id === wanted) ?? tabs[0])?.id;
  // If this is empty, the Create button is left out, so the picker never opens without a choice.
  const creatable = RIGHT_TO_CREATE.filter(([, right]) => can(...right)).map(([type]) => type);

  // Refreshing covers the queries of all tabs, whichever is open. "Add outlet" asks for the right
  // to update settings, though reading them is enough to see the tab.
  return (
    <MerchantPage
      eyebrow="Setup"
      subtitle="What your outlets share."
      onRefresh={() =>
        refreshQueries(merchantAssetsQuery, outletClosureQuery, businessMediaQuery, priceBooksQuery, partnersQuery)
      }
      actions={
        tab === 'outlets'
          ? can('settings', 'update') && (
              <Button size="chrome" icon="add" title="Add outlet" needsNetwork onPress={() => setDialog('outlet')} />
            )
          : tab === 'assets' &&
            creatable.length > 0 && (
              <Button size="chrome" icon="add" title="Create" needsNetwork onPress={() => setDialog('pick')} />
            )
      }
    >
      {tab ? (
        <Tabs label="Manage" options={tabs} value={tab} onChange={(id) => setChosen({ id, over: params.tab })} />
      ) : (
        <Placeholder of="cards" />
      )}
      {tab === 'assets' && <AssetList merchantId={merchantId} can={can} />}
      {tab === 'outlets' && <OutletList merchantId={merchantId} />}
      {tab === 'price-books' && <PriceBooksSetupSection initialPartnerId={params.partner} />}
      {tab === 'gallery' && <AssetGalleryPanel merchantId={merchantId} />}

      {dialog === 'pick' && <PickAssetTypeSheet types={creatable} onClose={onClose} onPick={setDialog} />}
      {dialog === 'outlet' && (
        <AddOutletModal
          onClose={onClose}
          onProvision={(name) => router.push({ pathname: '/merchant/outlets/create', params: { name } })}
        />
      )}
      {dialog && dialog !== 'pick' && dialog !== 'outlet' && (
        <AssetEditor merchantId={merchantId} type={dialog} onClose={onClose} />
      )}
    </MerchantPage>
  );
}
