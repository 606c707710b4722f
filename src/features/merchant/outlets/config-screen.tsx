/*
 * Edits the settings of one outlet, either in tabs or in a guided setup that takes the place of
 * the whole page. Both work on the same draft, made from the loaded settings, and save through the
 * same action, so moving between them loses no input. A save that reports something incomplete or
 * a missing number leads the user out of the guided setup to the tab concerned. Rights are worked
 * out once here and passed down to the sections.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import type { CloudResult } from '#features/shared/use-cloud-query.ts';
import { router, useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import type { HydratedOutlet } from '#services/merchant/outlet-config/hydrate.ts';
import { canResetOutletProducts } from '#services/merchant/outlet-config/product-reset.ts';
import { type OutletKey, outletConfigQuery } from '#services/merchant/outlet-config/queries.ts';
import {
  Banner,
  Button,
  confirmLeave,
  FORM_SCREEN_SETTINGS_MAX_WIDTH,
  Icon,
  ListRow,
  Stack,
  Tabs,
  useConfirmLeave,
  usePageTitle,
} from '#ui/index.ts';
import { MerchantOutletPickerChips, MerchantPage } from '../kit/index.ts';
import { useMerchantOutletPicker } from '../use-outlet-picker.ts';
import { CatalogSection } from './catalog/catalog-section.tsx';
import { ConnectionNotice, LoadedOutlet } from './outlet-frame.tsx';
import { ONLY_THE_OWNER_CHANGES, ReadOnly } from './pieces.tsx';
import { SuppliersSection, WarehousesSection } from './sections/assignments.tsx';
import { GeneralSection } from './sections/general.tsx';
import { PaymentsSection } from './sections/payments.tsx';
import { ShippingSection } from './sections/shipping.tsx';
import { StorefrontSection } from './sections/storefront.tsx';
import { TaxSection } from './sections/tax.tsx';
import { useOutletDraft } from './use-outlet-draft.ts';
import { useSaveOutlet } from './use-save-outlet.ts';
import { OutletSetupWizard } from './wizard/setup-wizard.tsx';

/**
 * The ids are literal types through “as const”, and the list also decides which tab names in the
 * address are accepted.
 */
const OUTLET_TABS = [
  { id: 'general', label: 'General', icon: 'options-outline' },
  { id: 'catalog', label: 'Catalog', icon: 'bag-handle-outline' },
  { id: 'warehouses', label: 'Warehouses', icon: 'business-outline' },
  { id: 'suppliers', label: 'Suppliers', icon: 'car-outline' },
  { id: 'payments', label: 'Payments', icon: 'card-outline' },
  { id: 'shipping', label: 'Shipping', icon: 'boat-outline' },
  { id: 'tax', label: 'Tax', icon: 'receipt-outline' },
  { id: 'storefront', label: 'Storefront', icon: 'globe-outline' },
] as const;

export function OutletConfigScreen() {
  // An empty storeId falls through to createdStoreId as well, because of the “||”.
  const { storeId, createdStoreId, wizard } = useRouteParams();
  // The editor is keyed by the wizard parameter. It reads that parameter only when it mounts, so a
  // changed value has to mount it anew to take effect; its tab and draft then start over too.
  return (
    <LoadedOutlet query={outletConfigQuery} requestedId={storeId || createdStoreId}>
      {(outlet, query, loaded) => <OutletEditor key={wizard} outlet={outlet} query={query} loaded={loaded} />}
    </LoadedOutlet>
  );
}

interface EditorProps {
  outlet: OutletKey;
  /**
   * Kept beside the loaded data for its reload and for the connection notice; loaded is the same
   * result once it is known to be there.
   */
  query: CloudResult<HydratedOutlet>;
  loaded: HydratedOutlet;
}

function OutletEditor({ outlet, query, loaded }: EditorProps) {
  const params = useRouteParams();
  const title = usePageTitle() ?? '';
  const back = useSafeBackHandler('/merchant/outlets');
  const { outlets } = useMerchantOutletPicker();
  const { can, role, loading } = usePermission(outlet.storeId);
  // Two separate questions: the right to update settings, and being the owner. The save and the
  // storefront section use the second one.
  const [canUpdate, isOwner] = [can('settings', 'update'), role === 'owner'];
  const draft = useOutletDraft(loaded);
  // A tab in the address that is not in the list gives “general”. The address counts only at the
  // start; after that the state decides.
  const [tab, setTab] = useState(OUTLET_TABS.find(({ id }) => id === params.tab)?.id ?? 'general');
  const [inWizard, setInWizard] = useState(params.wizard === '1');
  // The wizard's own steps lead to other screens and back.
  useConfirmLeave(draft.dirty && !inWizard);
  // Serves as the key of the general section. Each refused save raises it, so the section mounts
  // again with wasRefused set, even if its tab was open already.
  const [refusals, setRefusals] = useState(0);
  const [needsNumber, setNeedsNumber] = useState(false);
  const save = useSaveOutlet(outlet, draft, {
    canUpdate,
    isOwner,
    // The guided setup has to close first, since the tabs are not rendered while it is open.
    onIncomplete() {
      setInWizard(false);
      setTab('general');
      setRefusals(refusals + 1);
    },
    // Same way out as above, but to the payments tab, which is told that a number is needed.
    onMissingNumber() {
      setInWizard(false);
      setTab('payments');
      setNeedsNumber(true);
    },
  });

  // Goes to the sections and the guided setup, so they know which sources could not be read and
  // can ask for them again.
  const sources = { failed: loaded.failed, reload: query.reload };
  const notice = <ConnectionNotice of={query} />;
  // The hooks all stand above this return, so switching between the guided setup and the tabs does
  // not change their order.
  if (inWizard) {
    const leave = () => setInWizard(false);
    // Used in two ways: directly from the guided setup, and as what is handed to the save when the
    // setup ends with an outlet that sells nothing. In other cases the save gets leave, which
    // returns to the tab chosen before.
    const chooseProducts = () => {
      leave();
      setTab('catalog');
    };
    return (
      <OutletSetupWizard
        outlet={outlet}
        draft={draft}
        sources={sources}
        notice={notice}
        saving={save.busy}
        onFinish={(sellsNothing) => save.run(sellsNothing ? chooseProducts : leave)}
        onChooseProducts={chooseProducts}
        onLeave={leave}
      />
    );
  }

  const fields = { form: draft.form, onChange: draft.onChange, sources };
  // Follows the draft, so warehouses linked or unlinked but not yet saved are already reflected in
  // the line. An id without a loaded warehouse has no name and is dropped.
  const linked = loaded.warehouses.filter(({ id }) => draft.lists.warehouseIds.includes(id)).map(({ name }) => name);
  // If either source failed, an empty list would not prove that nothing is linked. The line is
  // then left out instead of saying “none yet”.
  const knowsWarehouses = !loaded.failed.some((source) => source === 'warehouses' || source === 'assignments');
  // Choosing the outlet that is already open does nothing. For another one, the draft's unsaved
  // state is passed to confirmLeave, and the current tab goes along. The address is replaced, so
  // switching outlets adds no steps to the history.
  const switchTo = (storeId: string) =>
    storeId !== outlet.storeId &&
    confirmLeave(draft.dirty, () =>
      router.replace({ pathname: '/merchant/merchant-hub/outlets', params: { storeId, tab } }),
    );
  // The warehouses, suppliers and catalog sections stand outside ReadOnly and get canUpdate
  // themselves, so a new tab must either go inside it or handle that right on its own. The banner
  // about missing rights waits until they are loaded, or it would flash up for people who do have
  // them.
  return (
    <MerchantPage
      eyebrow={title}
      title={loaded.form.displayName}
      onBack={back}
      actions={
        canUpdate && (
          <Button
            variant="secondary"
            size="chrome"
            icon="sparkles-outline"
            aria-label="Guided setup"
            onPress={() => setInWizard(true)}
          >
            <span className="wide-only">Guided setup</span>
          </Button>
        )
      }
      footer={
        draft.dirty && (
          <>
            <Button size="lg" variant="secondary" title="Discard" disabled={save.busy} onPress={draft.discard} />
            <Button size="lg" title="Save outlet" needsNetwork loading={save.busy} onPress={() => save.run()} />
          </>
        )
      }
    >
      <MerchantOutletPickerChips scrolls outlets={outlets} selectedId={outlet.storeId} onSelect={switchTo} />
      {notice}
      {!loading && !canUpdate && (
        <Banner>
          {tab === 'catalog'
            ? 'Only the owner can change which catalog this outlet sells from.'
            : ONLY_THE_OWNER_CHANGES}
        </Banner>
      )}
      {params.createdStoreId && (
        <Banner tone="success">Your new outlet is ready. Check its payments and taxes before the first sale.</Banner>
      )}
      <Tabs label={title} options={OUTLET_TABS} value={tab} onChange={(id) => setTab(id)} />
      <ReadOnly when={!canUpdate}>
        {tab === 'general' && (
          <GeneralSection
            key={refusals}
            {...fields}
            savedAudience={loaded.form.audience}
            wasRefused={refusals > 0}
            warehouseLine={knowsWarehouses ? `Linked warehouses: ${linked.join(', ') || 'none yet'}.` : undefined}
          />
        )}
        {tab === 'payments' && (
          <PaymentsSection draft={draft} sources={sources} canUpdate={canUpdate} needsNumber={needsNumber} />
        )}
        <Stack style={{ maxWidth: FORM_SCREEN_SETTINGS_MAX_WIDTH }}>
          {tab === 'shipping' && <ShippingSection {...fields} />}
          {tab === 'tax' && <TaxSection {...fields} canUpdate={canUpdate} />}
          {tab === 'storefront' && <StorefrontSection {...fields} storeId={outlet.storeId} isOwner={isOwner} />}
        </Stack>
      </ReadOnly>
      {(tab === 'general' || tab === 'shipping') && (
        <ListRow
          variant="card"
          leading={<Icon name="shield-checkmark-outline" />}
          title="Selling rules"
          subtitle="When the till refuses a sale instead of warning."
          showChevron
          onPress={() =>
            router.push({
              pathname: '/merchant/outlets/[storeId]',
              params: { storeId: outlet.storeId, tab: 'delivery' },
            })
          }
        />
      )}
      {tab === 'warehouses' && <WarehousesSection draft={draft} sources={sources} canUpdate={canUpdate} />}
      {tab === 'suppliers' && <SuppliersSection draft={draft} sources={sources} canUpdate={canUpdate} />}
      {tab === 'catalog' && (
        <CatalogSection
          outlet={outlet}
          draft={draft}
          sources={sources}
          canUpdate={canUpdate}
          canReset={canResetOutletProducts(role)}
        />
      )}
    </MerchantPage>
  );
}
