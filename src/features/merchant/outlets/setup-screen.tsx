/*
 * Shows one outlet's settings in five tabs and saves them one section at a time. LoadedOutlet
 * supplies the outlet to SetupEditor, which lays two sets of edits over it: one for the form, one
 * for the checkout payment options. The screen is dirty when either set is. A save sends one
 * section, reloads the outlet and only then forgets that section's edits, so entries made on other
 * tabs stay. The tax tab edits nothing and leads to another screen instead.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import type { CloudResult } from '#features/shared/use-cloud-query.ts';
import { useOpened } from '#features/shared/use-opened.ts';
import { router, useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { apiErrorMessage } from '#services/cloud/api-error.ts';
import type { OutletSetup } from '#services/merchant/outlet-config/hydrate.ts';
import { outletSetupQuery } from '#services/merchant/outlet-config/queries.ts';
import {
  SETUP_SECTIONS,
  type SetupSection,
  saveSetupSection,
} from '#services/merchant/outlet-config/setup-sections.ts';
import { OutletEntryError } from '#services/merchant/outlet-config/writes.ts';
import { isGhanaOutletForm } from '#services/sales/fiscal/outlet-form.ts';
import {
  Banner,
  Button,
  Grid,
  KeyValueList,
  Row,
  Switch,
  showInfo,
  Tabs,
  useAction,
  useConfirmLeave,
  usePageTitle,
} from '#ui/index.ts';
import { MerchantPage } from '../kit/index.ts';
import { agreesToAudience } from './final-saves.ts';
import { ConnectionNotice, LoadedOutlet } from './outlet-frame.tsx';
import { IfLoaded, ONLY_THE_OWNER_CHANGES, ReadOnly, SettingsCard, type Sources } from './pieces.tsx';
import { GeneralSection } from './sections/general.tsx';
import { CheckoutCard, PayoutCard } from './sections/payments.tsx';
import { ShippingSection } from './sections/shipping.tsx';
import { BrandingFields } from './sections/storefront.tsx';
import { EVAT_MODES } from './sections/tax.tsx';
import { type FormProps, useEdits } from './use-outlet-draft.ts';

/**
 * An id is matched against the `tab` route parameter, passed to the save as the section name and
 * printed in the button, as in "Save general". Apart from tax, which has no save button, an id
 * must therefore also be a SetupSection.
 */
const TABS = [
  { id: 'general', label: 'General' },
  { id: 'payments', label: 'Payments' },
  { id: 'delivery', label: 'Delivery' },
  { id: 'tax', label: 'Tax' },
  { id: 'branding', label: 'Branding' },
] as const;

export const OutletSetupScreen = () => (
  <LoadedOutlet query={outletSetupQuery} requestedId={useRouteParams().storeId}>
    {({ storeId }, query, loaded) => <SetupEditor storeId={storeId} query={query} loaded={loaded} />}
  </LoadedOutlet>
);

/**
 * Each switch reports only its own field. That is enough because `set` in useEdits merges the
 * change into the earlier edits.
 */
const SellingRules = ({ form, onChange, sources }: FormProps & { sources: Sources }) => (
  <SettingsCard title="Selling rules" hint="When the till refuses a sale instead of warning.">
    <IfLoaded sources={sources} needs={['shop']}>
      <Switch
        label="Block orders under a partner’s minimum"
        checked={form.blockPartnerMinimumOrder}
        onChange={(blockPartnerMinimumOrder) => onChange({ blockPartnerMinimumOrder })}
      />
      <Switch
        label="Block credit past a business’s limit"
        checked={form.blockBusinessCreditLimit}
        onChange={(blockBusinessCreditLimit) => onChange({ blockBusinessCreditLimit })}
      />
    </IfLoaded>
  </SettingsCard>
);

interface TaxOverviewProps {
  storeId: string;
  loaded: OutletSetup;
  sources: Sources;
  /**
   * Changes only the wording of the button. The tax settings can be opened for reading without it.
   */
  canUpdate: boolean;
}

/**
 * Reads the loaded form, not the edits, so the card shows what is stored even while other tabs
 * hold unsaved entries. The security key row is built from a flag and says only that a key is
 * saved.
 */
function TaxOverview({ storeId, loaded: { form, taxLines }, sources, canUpdate }: TaxOverviewProps) {
  // The stored mode counts only while fiscalEnabled is true. With it false, or with a mode that
  // EVAT_MODES does not list, the label is "Off".
  const mode = EVAT_MODES.find(({ id }) => form.fiscalEnabled && id === form.fiscalMode)?.label ?? 'Off';
  const open = () => router.push({ pathname: '/merchant/merchant-hub/outlets', params: { storeId, tab: 'tax' } });
  return (
    <SettingsCard title="Tax">
      <IfLoaded sources={sources} needs={['fiscal', 'shop']}>
        <KeyValueList
          items={[
            { label: 'Prices include tax', value: form.taxIncluded ? 'Yes' : 'No' },
            ...taxLines.map(({ name, rate_percent, enabled }) => ({
              label: name,
              value: enabled ? `${rate_percent}%` : 'Off',
            })),
            isGhanaOutletForm(form) && { label: 'EVAT mode', value: mode },
            form.fiscalTin !== '' && { label: 'TIN', value: form.fiscalTin },
            form.fiscalBranch !== '' && { label: 'Branch', value: form.fiscalBranch },
            form.fiscalHasKey && { label: 'Security key', value: 'Saved' },
          ]}
        />
      </IfLoaded>
      <Row>
        <Button variant="secondary" title={canUpdate ? 'Change tax settings' : 'See tax settings'} onPress={open} />
      </Row>
    </SettingsCard>
  );
}

/**
 * The edits live here, above the tabs, so switching tabs unmounts the fields but loses nothing
 * that was typed.
 */
function SetupEditor({
  storeId,
  query,
  loaded,
}: {
  storeId: string;
  query: CloudResult<OutletSetup>;
  loaded: OutletSetup;
}) {
  const params = useRouteParams();
  const title = usePageTitle() ?? '';
  const back = useSafeBackHandler('/merchant/outlets');
  const { can, loading } = usePermission(storeId);
  const canUpdate = can('settings', 'update');
  // The route decides the first tab only; after that the state does. A missing or unknown `tab`
  // parameter falls back to general.
  const [tab, setTab] = useState(TABS.find(({ id }) => id === params.tab)?.id ?? 'general');
  const edits = useEdits(loaded.form);
  // Payment options are not part of the form, so they get their own edits. They are wrapped in an
  // object because useEdits tracks changes by key.
  const checkout = useEdits({ payments: loaded.payments });
  const { values: form } = edits;
  const { payments } = checkout.values;
  const isDirty = edits.dirty || checkout.dirty;
  // This store, rather than loaded.store, goes into the save below as part of what was opened.
  const { store } = useOpened(loaded, isDirty);
  useConfirmLeave(isDirty);

  const [needsNumber, setNeedsNumber] = useState(false);
  const save = useAction(async (section: SetupSection) => {
    // Only the general section asks about the audience. A refusal ends the run before anything is
    // sent, and the edits stay.
    if (section === 'general' && !(await agreesToAudience(loaded.form, form))) return;
    try {
      const opened = { ...loaded, store };
      await saveSetupSection(section, { storeId, form, payments, loaded: opened, canUpdateSettings: canUpdate });
    } catch (error) {
      // An entry error that names a field opens no dialog; for the payout number, the flag passes
      // the news to the payout card. Without a field, the error's own title and message are shown.
      // Neither case reloads the outlet.
      if (error instanceof OutletEntryError) {
        setNeedsNumber(error.field === 'payoutAccountNumber');
        return error.field ? undefined : showInfo(error.title, error.message);
      }
      // After other failures the outlet is read again, so that the kept edits are compared with
      // what the cloud holds now.
      showInfo('Save failed', apiErrorMessage(error, 'Could not save.'));
      return void query.reload();
    }
    const { fields, saved } = SETUP_SECTIONS[section];
    // The reload comes before forgetting. The other way round, the fields would fall back to the
    // old loaded values until the new ones arrived.
    await query.reload();
    // `form` is the same snapshot that was sent. If "A" was saved and the user typed "AB"
    // meanwhile, "AB" differs from the snapshot and stays as an edit.
    edits.forget(Object.fromEntries(fields.map((name) => [name, form[name]])));
    if (section === 'payments') checkout.forget({ payments });
    showInfo('Saved', saved);
  });

  const sources = { failed: loaded.failed, reload: query.reload };
  const fields = { form, onChange: edits.set, sources };
  // ReadOnly leaves out the tax tab so that its button still works for people who may only look.
  // PayoutCard has needsNumber in its key, so a change of that flag mounts the card afresh and
  // drops its inner state.
  return (
    <MerchantPage
      eyebrow={title}
      title={loaded.form.displayName}
      onBack={back}
      footer={
        canUpdate &&
        tab !== 'tax' && (
          <Button size="lg" title={`Save ${tab}`} needsNetwork loading={save.busy} onPress={() => save.run(tab)} />
        )
      }
    >
      <ConnectionNotice of={query} />
      {!loading && !canUpdate && <Banner>{ONLY_THE_OWNER_CHANGES}</Banner>}
      <Tabs label={title} options={TABS} value={tab} onChange={(id) => setTab(id)} />
      <ReadOnly when={!canUpdate && tab !== 'tax'}>
        {tab === 'general' && <GeneralSection {...fields} savedAudience={loaded.form.audience} nameIsFixed />}
        <Grid gap="lg" min={380} align="start">
          {tab === 'payments' && (
            <>
              <CheckoutCard
                sources={sources}
                options={payments}
                onChange={(next) => checkout.set({ payments: next })}
              />
              <PayoutCard key={String(needsNumber)} {...fields} canUpdate={canUpdate} needsNumber={needsNumber} />
            </>
          )}
          {tab === 'delivery' && (
            <>
              <ShippingSection {...fields} />
              <SellingRules {...fields} />
            </>
          )}
          {tab === 'tax' && <TaxOverview storeId={storeId} loaded={loaded} sources={sources} canUpdate={canUpdate} />}
          {tab === 'branding' && (
            <SettingsCard title="Storefront branding">
              <BrandingFields {...fields} storeId={storeId} />
            </SettingsCard>
          )}
        </Grid>
      </ReadOnly>
    </MerchantPage>
  );
}
