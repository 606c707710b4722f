/*
 * The catalog settings of one outlet: which catalog it sells from, its categories, and which
 * products are on. The catalog and the switch for new products edit the shared draft, while the
 * button that lists everything writes to the cloud at once. The section compares the drafted
 * catalog with the saved one, and while they differ it shows the drafted one as a preview and
 * holds back the controls that act on the outlet's listings as a whole.
 */
import { useCloudWrite } from '#features/shared/use-cloud-write.ts';
import { errorMessage } from '#lib/values.ts';
import { putOutletAssets } from '#services/cloud/business/outlet-assets.ts';
import {
  catalogPreviewNotice,
  isCatalogPreview,
  OUTLET_CATEGORY_PREVIEW_NOTE,
} from '#services/merchant/outlet-config/catalog-preview.ts';
import { type OutletKey, outletListingsQuery } from '#services/merchant/outlet-config/queries.ts';
import { namesOtherThanOutlet } from '#services/merchant/outlet-wizard/options.ts';
import {
  Banner,
  Button,
  Choices,
  Row,
  Stack,
  StatusBadge,
  Switch,
  showErrorToast,
  showSuccessToast,
} from '#ui/index.ts';
import { agreesToSellAll } from '../final-saves.ts';
import { Hint, IfLoaded, SettingsCard, SetupLink, type Sources } from '../pieces.tsx';
import type { OutletDraft } from '../use-outlet-draft.ts';
import { OutletCategoriesSection } from './categories.tsx';
import { OutletCatalogListingsPanel } from './listings-panel.tsx';
import { OutletProductResetSection } from './product-reset.tsx';
import { useCatalogCounts } from './use-catalog-counts.ts';

/** The switch beside it settles only what is new, and an outlet may have been opened with nothing to sell. */
function ListAllButton({ outlet: { merchantId, storeId }, disabled }: { outlet: OutletKey; disabled: boolean }) {
  // Goes past the draft: the write happens on the press, and `outletListingsQuery` is named for
  // refresh so that the product list can follow.
  const list = useCloudWrite(
    async () => {
      // A declined question ends the action before the write, with no message.
      if (!(await agreesToSellAll())) return;
      // The request names an outlet but no catalog, which is why `CatalogSection` offers the
      // button only for a saved catalog that is not being previewed.
      await putOutletAssets(merchantId, storeId, { list_all_catalog_products: true });
      showSuccessToast('This outlet sells the whole catalog now.');
    },
    {
      refreshes: [outletListingsQuery],
      onError: (error) => showErrorToast(errorMessage(error, 'Could not list the products.')),
    },
  );
  return (
    <Row>
      <Button
        variant="secondary"
        title="List all products"
        disabled={disabled}
        loading={list.busy}
        onPress={list.run}
      />
    </Row>
  );
}

interface CatalogSectionProps {
  outlet: OutletKey;
  draft: OutletDraft;
  /**
   * The catalog choice needs both `catalogs` and `assignments` from these. The switch for new
   * products is also left out when `assignments` failed.
   */
  sources: Sources;
  /** Without it the catalog is fixed, while products and categories may still be changed. */
  canUpdate: boolean;
  /**
   * Decides alone whether the reset section is drawn; `canUpdate` plays no part in it.
   */
  canReset: boolean;
}

/**
 * The listings panel is keyed by the drafted catalog, so picking another one mounts it anew and
 * carries no panel state over. The reset section is told whether the draft is dirty, and which
 * other outlets the saved catalog is assigned to.
 */
export function CatalogSection({ outlet, draft, sources, canUpdate, canReset }: CatalogSectionProps) {
  const { form, onChange, loaded } = draft;
  const countLabel = useCatalogCounts(outlet.merchantId, loaded.catalogs);
  // Taken from `loaded.form`, not from the draft, so it stays put while the user tries other
  // catalogs.
  const savedId = loaded.form.catalogId;
  // Undefined if the saved id is not among the loaded catalogs; the preview notice then says "the
  // current catalog" instead of a name.
  const saved = loaded.catalogs.find(({ id }) => id === savedId);
  // In a preview the panel gets the drafted id as `previewCatalogId`, otherwise null. The switch
  // and the list-all button are hidden meanwhile.
  const isPreview = isCatalogPreview(form.catalogId, savedId);
  // Follows the draft, so the switch and its hint change before anything is saved. Off is stored
  // as `pick_listings`.
  const listsAll = form.catalogListingMode === 'auto_all';
  // An archived catalog can be picked only if it is the saved one, so a user who tries another can
  // still return. With A active, B archived and saved, and C archived, A and B are open and C is
  // disabled.
  return (
    <Stack gap="lg">
      <SettingsCard
        title="1. Catalog"
        hint={
          <>
            The catalog this outlet sells from. Create or edit catalogs in <SetupLink />.
          </>
        }
      >
        <IfLoaded sources={sources} needs={['catalogs', 'assignments']}>
          {loaded.catalogs.length === 0 && (
            <Hint>
              No catalogs yet. Create one in <SetupLink />, then assign it here.
            </Hint>
          )}
          <Choices
            label="Catalog"
            disabled={!canUpdate}
            options={loaded.catalogs.map(({ id, name, currency, isDefault, isActive }) => ({
              id,
              label: isActive ? name : `${name} (archived)`,
              disabled: !isActive && id !== savedId,
              meta: `${countLabel(id)} · Currency: ${currency}`,
              amount: (
                <StatusBadge label={isDefault ? 'Active Main' : 'Secondary'} tone={isDefault ? 'success' : 'neutral'} />
              ),
            }))}
            value={form.catalogId}
            onChange={(catalogId) => onChange({ catalogId })}
          />
        </IfLoaded>
      </SettingsCard>
      <SettingsCard
        title="2. Categories"
        hint="Shelf groups inside this catalog, such as Drugs or Cosmetics. Add them here, then put each product in one in section 3."
      >
        {isPreview && <Banner>{OUTLET_CATEGORY_PREVIEW_NOTE}</Banner>}
        <OutletCategoriesSection {...outlet} />
      </SettingsCard>
      <SettingsCard
        title="3. What this branch sells"
        hint={
          isPreview
            ? catalogPreviewNotice(savedId && (saved?.name ?? 'the current catalog'))
            : 'Choose which products this outlet sells, and the category each one sits in.'
        }
      >
        {!isPreview && !sources.failed.includes('assignments') && (
          <Switch
            label="Add new catalog products here automatically"
            hint={
              listsAll
                ? 'New products added to this catalog are turned on here. Turn one off below to stop selling it.'
                : 'New catalog products stay off here until you turn them on below.'
            }
            disabled={!canUpdate}
            checked={listsAll}
            onChange={(on) => onChange({ catalogListingMode: on ? 'auto_all' : 'pick_listings' })}
          />
        )}
        {!isPreview && savedId && <ListAllButton outlet={outlet} disabled={!canUpdate} />}
        <OutletCatalogListingsPanel
          key={form.catalogId}
          outlet={outlet}
          previewCatalogId={isPreview ? form.catalogId : null}
          currency={form.currencyCode}
        />
      </SettingsCard>
      {canReset && (
        <OutletProductResetSection
          outlet={outlet}
          outletName={loaded.form.displayName}
          sharedWith={saved && namesOtherThanOutlet(saved.assignedStoreNames, loaded.form.displayName)}
          dirty={draft.dirty}
        />
      )}
    </Stack>
  );
}
