/*
 * Leads the user through an outlet's setup step by step, over a draft that the parent owns. Each
 * render combines the loaded outlet with the draft's unsaved choices, and from that come the block
 * on Continue, the status summary and the review rows. The wizard itself holds only the current
 * step and writes nothing to the cloud when it moves. On the last step the button calls onFinish,
 * and the parent does the saving.
 */
import { type ReactNode, useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { catalogPreviewQuery, type OutletKey } from '#services/merchant/outlet-config/queries.ts';
import {
  hasNothingToSell,
  type ReviewInput,
  wizardReadiness,
  wizardReviewRows,
} from '#services/merchant/outlet-wizard/review.ts';
import {
  canOpenWizardStep,
  OUTLET_WIZARD_STEPS,
  outletWizardStepIndex,
  type WizardStep,
  wizardContinueBlock,
} from '#services/merchant/outlet-wizard/steps.ts';
import { Banner, Button, Icon, ListRow, Row, Stack, Text, WizardFrame } from '#ui/index.ts';
import { EnvironmentFields } from '../environment-fields.tsx';
import { Hint, IfLoaded, type Sources } from '../pieces.tsx';
import { IdentityFields } from '../sections/general.tsx';
import type { OutletDraft } from '../use-outlet-draft.ts';
import { CatalogStep, OperationsStep, ProductsStep, WarehouseStep } from './steps.tsx';

/**
 * Limits the product names that are fetched, not the count: the total comes as a separate number.
 */
const SAMPLE_SIZE = 5;

interface SummaryProps {
  setup: ReviewInput;
  canOpen(step: WizardStep): boolean;
  onOpen(step: WizardStep): void;
}

function StatusSummary({ setup, canOpen, onOpen }: SummaryProps) {
  // The lead sentence and the rows come from one call, so they describe the same state of the
  // draft.
  const { lead, rows } = wizardReadiness(setup);
  // A row counts as required as soon as it has a `required` key, whatever the value; the others
  // get "Optional" after the label. A step that cannot be opened yet shows a lock and has no press
  // handler.
  return (
    <Stack gap="xs">
      <Hint>{lead}</Hint>
      {rows.map(({ step, label, value, ok, ...row }) => (
        <ListRow
          key={label}
          dense
          accessibilityLabel={`${label}. ${value}. ${ok ? 'Ready' : 'Needs attention'}`}
          leading={
            <Icon
              name={ok ? 'checkmark-circle' : 'alert-circle'}
              size={20}
              color={ok ? 'var(--success)' : 'var(--warning)'}
            />
          }
          title={'required' in row ? label : `${label} · Optional`}
          subtitle={value}
          muted={!canOpen(step)}
          showChevron={canOpen(step)}
          trailing={!canOpen(step) && <Icon name="lock-closed-outline" size={16} />}
          onPress={canOpen(step) ? () => onOpen(step) : undefined}
        />
      ))}
    </Stack>
  );
}

interface WizardProps {
  outlet: OutletKey;
  draft: OutletDraft;
  sources: Sources;
  notice: ReactNode;
  saving: boolean;
  /**
   * True when the review finds nothing to sell, so the parent can react to that when it saves.
   */
  onFinish(sellsNothing: boolean): void;
  /** To the settings, where the outlet's products are turned on. */
  onChooseProducts(): void;
  onLeave(): void;
}

export function OutletSetupWizard(props: WizardProps) {
  const { outlet, draft, sources, notice, saving, onFinish, onChooseProducts, onLeave } = props;
  const { form, onChange, loaded, lists } = draft;
  const { can } = usePermission(outlet.storeId);
  // Every mount starts at the first step. Entries live in the draft, so going back and forth loses
  // none of them.
  const [step, setStep] = useState<WizardStep>('outlet');
  // Null when no catalog is chosen or the chosen id is not among the loaded ones. The sample query
  // then gets null instead of its input, and the products step shows no content of its own.
  const catalog = loaded.catalogs.find(({ id }) => id === form.catalogId) ?? null;
  // Another catalog, or one that is to list everything, is listed whole when it is saved.
  const isAsListed =
    form.catalogId === loaded.form.catalogId && form.catalogListingMode === loaded.form.catalogListingMode;
  // With catalog A loaded and still chosen in the same listing mode, the sample is limited to what
  // this outlet sells. After switching to B, soldAtStoreId is null and the sample covers B as a
  // whole.
  const samples = useCloudQuery(
    catalogPreviewQuery,
    catalog && {
      merchantId: outlet.merchantId,
      catalogId: catalog.id,
      soldAtStoreId: isAsListed ? outlet.storeId : null,
      limit: SAMPLE_SIZE,
    },
  );

  // The draft's catalog and warehouses replace the loaded ones, so the step rules react to a
  // choice before it is saved.
  const state = { ...loaded, catalogId: form.catalogId, warehouseIds: lists.warehouseIds };
  // Null means the user may go on. Otherwise it is the text for the banner, and the same value
  // disables the button.
  const block = wizardContinueBlock(step, state);
  // Undefined after the last step, which turns Continue into "Save outlet" and hides the summary.
  const next = OUTLET_WIZARD_STEPS[outletWizardStepIndex(step) + 1]?.key;
  // Joins unsaved entries with loaded records for the summary and the review. While no sample has
  // arrived, the count is null and productCountKnown is false, so "not known" is kept apart from a
  // true count of 0.
  const setup: ReviewInput = {
    outletName: form.displayName.trim(),
    outletCode: form.code,
    currency: form.currencyCode,
    catalog,
    productCountKnown: samples.data !== undefined,
    productCount: samples.data?.total ?? null,
    productNames: samples.data?.products.map(({ name }) => name) ?? [],
    warehouses: loaded.warehouses.filter(({ id }) => lists.warehouseIds.includes(id)),
    suppliers: loaded.suppliers.filter(({ id }) => lists.supplierIds.includes(id)),
    posPayments: lists.posPayments,
    form,
  };
  // The summary and the review draw on all of these parts at once, so both go through the same
  // guard.
  const ifAllLoaded = (rows: ReactNode) => (
    <IfLoaded sources={sources} needs={['catalogs', 'warehouses', 'suppliers', 'assignments', 'tenders', 'shop']}>
      {rows}
    </IfLoaded>
  );
  const shared = { outlet, draft, sources, can };
  return (
    <WizardFrame
      eyebrow="Guided setup"
      title={loaded.form.displayName}
      onBack={onLeave}
      steps={OUTLET_WIZARD_STEPS}
      current={step}
      onStep={setStep}
      onNext={() => (next ? setStep(next) : onFinish(hasNothingToSell(setup)))}
      nextLabel={next ? 'Continue' : 'Save outlet'}
      nextDisabled={block !== null}
      busy={saving}
      summary={
        next
          ? ifAllLoaded(
              <StatusSummary
                setup={setup}
                canOpen={(target) => canOpenWizardStep(step, target, state)}
                onOpen={setStep}
              />,
            )
          : null
      }
    >
      {notice}
      {block && <Banner>{block}</Banner>}
      {step === 'outlet' && (
        <>
          <IdentityFields form={form} onChange={onChange} />
          <EnvironmentFields value={form} countryCode={form.countryCode} onChange={onChange} />
        </>
      )}
      {step === 'catalog' && <CatalogStep {...shared} />}
      {step === 'products' && catalog && (
        <ProductsStep {...shared} catalog={catalog} samples={samples} onChooseProducts={onChooseProducts} />
      )}
      {step === 'warehouse' && <WarehouseStep {...shared} />}
      {step === 'operations' && <OperationsStep {...shared} />}
      {step === 'review' &&
        ifAllLoaded(
          wizardReviewRows(setup).map((row) => (
            <Row key={row.label} gap="md">
              <Stack grow gap={0}>
                <Hint>{row.label}</Hint>
                <Text>{row.value}</Text>
              </Stack>
              <Button
                size="sm"
                variant="ghost"
                title="Change"
                aria-label={`Change ${row.label}`}
                onPress={() => setStep(row.step)}
              />
            </Row>
          )),
        )}
    </WizardFrame>
  );
}
