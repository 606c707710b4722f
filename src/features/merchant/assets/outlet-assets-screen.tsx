/*
 * Lets a merchant choose the product catalog of each outlet. The selected outlet decides the
 * permission check and the assignment query, and the catalog shown is the user's unsaved pick for
 * that outlet or else the stored one. Saving asks for agreement if the catalog changes, writes it,
 * requests a sync and reloads the assignment. The panel keeps no state: it reports picks and the
 * save press to the component that owns them.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { type CloudResult, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { PageName } from '#features/shell/page-name.tsx';
import { errorMessage } from '#lib/values.ts';
import type { MerchantCatalog } from '#services/cloud/business/catalogs.ts';
import { putOutletAssets } from '#services/cloud/business/outlet-assets.ts';
import { businessOutletsQuery, outletCatalogQuery } from '#services/merchant/assets/queries.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Choices, confirm, LoadState, PageStats, Section, showInfo, showSuccessToast, useAction } from '#ui/index.ts';
import { MerchantGradientButton, RecordBrowser, RecordIdentity, WithMerchant } from '../kit/index.ts';
import { agreesToCatalog } from '../outlets/final-saves.ts';
import { Hint } from '../outlets/pieces.tsx';

/**
 * The arguments of confirm, in order; the readonly tuple lets them be spread into the call.
 */
const EMPTY_SHELF = [
  'Change this outlet’s catalog?',
  'This outlet chooses its products one by one. It will sell nothing until you turn on products of the new catalog, in its settings under Catalog.',
  { confirmText: 'Change catalog' },
] as const;

export const OutletAssets = () => <WithMerchant>{(id) => <OutletCatalogs merchantId={id} />}</WithMerchant>;

function OutletCatalogs({ merchantId }: { merchantId: string }) {
  const outlets = useCloudQuery(businessOutletsQuery, { merchantId });
  const openId = useAuthStore((state) => state.selectedStore?.id);
  const [selectedId, setSelectedId] = useState<string>();
  // Holds a single pick together with the outlet it was made for, so a pick for another outlet
  // replaces it.
  const [pick, setPick] = useState<{ storeId?: string; catalogId: string }>();
  const listed = (id?: string) => outlets.data?.find((outlet) => outlet.id === id);
  // Takes the first of these found in the loaded list: the outlet selected here, the store open in
  // the app, the first outlet. An id that is not listed is passed over. Without outlets this is
  // undefined, and the assignment query gets null.
  const storeId = (listed(selectedId) ?? listed(openId) ?? outlets.data?.[0])?.id;
  const canUpdate = usePermission(storeId).can('settings', 'update');
  const assignment = useCloudQuery(outletCatalogQuery, storeId ? { merchantId, storeId } : null);
  // A pick counts only for its own outlet. Pick a catalog for outlet A and move to B, and B shows
  // its stored one; back on A the pick is still there unless another was made on B. The empty
  // string means no catalog.
  const catalogId = pick && pick.storeId === storeId ? pick.catalogId : (assignment.data?.catalogId ?? '');

  const save = useAction(async (outletId: string) => {
    // False until the assignment has loaded. A stored null and '' both mean no catalog, so saving
    // with nothing chosen is no change.
    const hasChanged = Boolean(assignment.data) && catalogId !== (assignment.data?.catalogId ?? '');
    // An outlet that picks its products one by one gets the warning about selling nothing; the
    // others go through agreesToCatalog. This is a function so that no question is asked unless
    // the catalog has changed.
    const agrees = () =>
      assignment.data?.picksListings
        ? confirm(...EMPTY_SHELF)
        : agreesToCatalog({ merchantId, storeId: outletId }, catalogId);
    // Comes before the write, so a refusal ends the save with nothing sent and the pick still in
    // place.
    if (hasChanged && !(await agrees())) return;
    try {
      // With no catalog chosen the field is left out rather than sent empty.
      await putOutletAssets(merchantId, outletId, catalogId ? { catalog_id: catalogId } : {});
      // Reached only once the write has succeeded; a failed one goes straight to the error
      // message.
      requestSync();
      // Whoever has just answered one dialog needs no second.
      if (hasChanged) showSuccessToast('Outlet catalog updated');
      else showInfo('Saved', 'Outlet catalog updated');
      // Brings the stored value in line with the pick, so that saving again finds no change and
      // asks nothing.
      await assignment.reload();
    } catch (error) {
      showInfo('Error', errorMessage(error, 'Could not save'));
    }
  });

  // Used for the selected outlet's row alone, because the assignment is loaded for one outlet at a
  // time. The other rows show the invitation to tap.
  const standing = catalogId ? 'Catalog set' : 'No catalog';
  return (
    <RecordBrowser
      of={outlets}
      page={{ eyebrow: 'Organisation', subtitle: 'Assign a product catalog to each outlet.' }}
      current={{ id: storeId, onChange: setSelectedId }}
      searchPlaceholder="Search outlets…"
      matches={({ name }, query) => name.toLowerCase().includes(query)}
      ribbon={() => [
        { key: 'outlets', label: 'Outlets', value: String(outlets.data?.length), icon: 'storefront-outline' },
        {
          key: 'catalogs',
          label: 'Catalogs',
          value: String(assignment.data?.catalogs.length ?? '—'),
          icon: 'albums-outline',
        },
      ]}
      countLine={(count, searching) => `${count} OUTLET${count === 1 ? '' : 'S'}${searching ? ' FOUND' : ''}`}
      hint="Select an outlet to assign"
      empty={outlets.data?.length ? 'No outlets match.' : 'Create an outlet first, then assign a catalog.'}
      rowOf={({ id, name, logoUrl }) => ({
        title: name,
        avatarImageUrl: logoUrl,
        subtitle: id === storeId && assignment.data ? standing : 'Tap to assign catalog',
      })}
      detailTitle="Outlet catalog"
      emptyDetail={{
        icon: 'link-outline',
        title: 'Select an outlet',
        description: 'Choose an outlet to assign its catalog.',
      }}
    >
      {(outlet) => (
        <OutletCatalogPanel
          outlet={outlet}
          assignment={assignment}
          catalogId={catalogId}
          canUpdate={canUpdate}
          saving={save.busy}
          onPick={(catalogId) => setPick({ storeId, catalogId })}
          onSave={() => save.run(outlet.id)}
        />
      )}
    </RecordBrowser>
  );
}

interface PanelProps {
  outlet: { id: string; name: string; logoUrl: string | null };
  /**
   * Only the catalogs are read from here. The current choice arrives separately as catalogId,
   * since it may be a pick not yet saved.
   */
  assignment: CloudResult<{ catalogs: MerchantCatalog[] }>;
  catalogId: string;
  canUpdate: boolean;
  saving: boolean;
  onPick(catalogId: string): void;
  onSave(): void;
}

/**
 * The right to update governs both the choices and the save button, and saving is also barred
 * while the assignment needs the network. A catalog is barred only if is_active is exactly false,
 * so one without the flag can still be chosen.
 */
function OutletCatalogPanel({ outlet, assignment, catalogId, canUpdate, saving, onPick, onSave }: PanelProps) {
  return (
    <LoadState of={assignment} failureTitle="Could not load outlet catalog">
      {({ catalogs }) => (
        <>
          <RecordIdentity {...outlet} line="Assign the product catalog for this outlet" />
          <PageStats even items={[{ label: 'Catalog', value: catalogId ? 'Set' : 'None' }]} />
          <Section title="Catalog (pick one)">
            {catalogs.length === 0 && (
              <Hint>
                No catalogs yet — create one under <PageName of="/merchant/catalogs" />.
              </Hint>
            )}
            <Choices
              label="Catalog"
              options={catalogs.map(({ id, name, is_default, is_active }) => ({
                id,
                label: is_default ? `${name} (Main)` : name,
                disabled: is_active === false,
              }))}
              value={catalogId}
              onChange={onPick}
              disabled={!canUpdate}
            />
            {!canUpdate && <Hint>You do not have permission to change the catalog. Ask the owner.</Hint>}
          </Section>
          <MerchantGradientButton
            label="Save catalog"
            loading={saving}
            disabled={assignment.needsNetwork || !canUpdate}
            onPress={onSave}
          />
        </>
      )}
    </LoadState>
  );
}
