/*
 * Takes a merchant through a bulk import of products: pick a file or type rows in, map the
 * columns, correct the rows, review, publish. The list hook holds the file, mapping and rows, the
 * target hook the outlet and catalog, and the review hook what would be added or repriced; this
 * screen passes their results between the steps. The review needs the known products to be read
 * first. After publishing, the rows still in the list can be fixed and sent through the same steps
 * again.
 */
import { useState } from 'react';
import { catalogProductsHref } from '#features/catalog/catalog-links.ts';
import { router, useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { counted } from '#lib/quantity.ts';
import { dotted, sumBy } from '#lib/values.ts';
import { isAsItWas } from '#services/catalog/bulk/known-products.ts';
import { bulkMappingIssues } from '#services/catalog/bulk/layout.ts';
import type { BulkPublishSummary } from '#services/catalog/bulk/publish.ts';
import { safeOutletWizardReturn } from '#services/merchant/outlet-wizard/steps.ts';
import { Banner, Button, LoadState, Steps, useAction, useConfirmLeave } from '#ui/index.ts';
import { MerchantPage, WithMerchant } from '../../kit/index.ts';
import { BulkCatalogSelect } from './bulk-catalog-select.tsx';
import { ColumnsStep } from './columns-step.tsx';
import { FileStep } from './file-step.tsx';
import { ImportProgress, ImportResults } from './results-step.tsx';
import { ReviewStep } from './review-step.tsx';
import { RowsStep } from './rows-step.tsx';
import { useBulkPublish } from './use-bulk-publish.ts';
import { useImportList } from './use-import-list.ts';
import { useImportReview } from './use-import-review.ts';
import { useImportTarget } from './use-import-target.ts';

/**
 * The order here is the order shown by the step indicator. The keys also make up the Step type, so
 * a new key needs its own entry in footers below.
 */
const STEPS = [
  { key: 'file', label: 'File' },
  { key: 'columns', label: 'Columns' },
  { key: 'rows', label: 'Products' },
  { key: 'review', label: 'Review' },
  { key: 'import', label: 'Import' },
] as const;

type Step = (typeof STEPS)[number]['key'];

export const BulkProductAddScreen = () => <WithMerchant>{(id) => <BulkAdd merchantId={id} />}</WithMerchant>;

function BulkAdd({ merchantId }: { merchantId: string }) {
  const params = useRouteParams();
  // Set when the screen was opened from the outlet wizard. It then gives the page its back button
  // and makes Done go back instead of opening the catalog's products.
  const returnTo = safeOutletWizardReturn(params.returnTo);
  // Back to the wizard that is open: a new one would lack what was typed there.
  const goBack = useSafeBackHandler(returnTo ?? undefined);
  const target = useImportTarget(merchantId);
  const { outlets, setUp, originStoreId, storeId, catalogs, usable, catalogId } = target;

  const [chosenStep, setStep] = useState<Step>('file');
  // Held here because the file step is unmounted as the import moves on. It is put on the rows to
  // add at publishing, not on those that only change price.
  const [shelfLabelId, setShelfLabelId] = useState<string | null>(null);
  const list = useImportList();
  const { file, mapping, rows, leftOut } = list;
  const [summary, setSummary] = useState<BulkPublishSummary>();

  // Runs with the result of a publish. What keepFailed leaves in rows decides whether the last
  // footer offers to fix rows or to import more. The name known is declared further down, which
  // works as long as the hook calls this after the render and not during it.
  const publish = useBulkPublish({ merchantId, storeId, originStoreId, catalogId }, (result) => {
    list.keepFailed(result, (row) => isAsItWas(row, known));
    setSummary(result);
    setStep('import');
  });
  // The last argument is true while the review is the chosen step. It goes by chosenStep, not
  // step, so it stays true while a publish that began there is running.
  const checked = useImportReview(list, { merchantId, catalogId }, chosenStep === 'review');
  const { review, known, choice, toAdd, toReprice } = checked;
  // The step changes only after the products have been read. If that read rejects, setStep is not
  // reached and the merchant stays on the rows.
  const openReview = useAction(async () => {
    await checked.readProducts();
    setStep('review');
  });
  // A running publish shows the import step whatever was chosen. If it ends without calling the
  // callback above, progress goes away and the review, still the chosen step, comes back.
  const step = publish.progress ? 'import' : chosenStep;
  useConfirmLeave(rows.length > 0);
  const sharing = usable.find(({ id }) => id === catalogId)?.assigned_stores ?? [];
  // Products in the other catalogs. The chosen one counts as 0 here because checked.productCount
  // is added for it at publishing: with 40 in the chosen catalog and 25 and null in two others
  // this is 25, and a checked count of 42 makes 67.
  const elsewhere = sumBy(usable, ({ id, productCount }) => (id === catalogId ? 0 : (productCount ?? 0)));

  function addRow() {
    list.add();
    setStep('rows');
  }

  function startAgain() {
    list.clear();
    setStep('file');
  }

  const back = (to: Step) => (
    <Button variant="secondary" title="Back" disabled={publish.busy} onPress={() => setStep(to)} />
  );
  // The step picks its entry, and an entry may be empty: there is no Next before a file is open
  // and no publish button before there is a review. Back from the rows skips the columns when no
  // file was opened. The publish button names only what will happen, such as the price changes
  // alone when nothing is added; with neither, it still speaks of importing 0.
  const footers = {
    file: file && <Button title="Next" onPress={() => setStep('columns')} />,
    columns: (
      <>
        {back('file')}
        <Button
          title="Next"
          disabled={bulkMappingIssues(mapping).length > 0}
          onPress={() => {
            // Called on the way out of the columns step, with no mapping issue left, since the
            // button is disabled until then.
            list.readFile();
            setStep('rows');
          }}
        />
      </>
    ),
    rows: (
      <>
        {back(file ? 'columns' : 'file')}
        <Button variant="secondary" title="Add row" onPress={addRow} />
        <Button title="Review" loading={openReview.busy} onPress={openReview.run} />
      </>
    ),
    review: review && (
      <>
        {back('rows')}
        <Button
          title={dotted(
            (toAdd.length > 0 || toReprice.length === 0) && `Import ${counted(toAdd.length, 'product')}`,
            toReprice.length > 0 && `Change ${counted(toReprice.length, 'price')}`,
          )}
          loading={publish.busy}
          onPress={() =>
            publish.run({
              toAdd: toAdd.map((row) => ({ ...row, shelfLabelId })),
              toReprice,
              known,
              choice,
              productCount: checked.productCount + elsewhere,
            })
          }
        />
      </>
    ),
    import: !publish.progress && (
      <>
        {rows.length > 0 ? (
          <Button variant="secondary" title={`Fix ${counted(rows.length, 'row')}`} onPress={() => setStep('rows')} />
        ) : (
          <Button variant="secondary" title="Import more" onPress={startAgain} />
        )}
        <Button
          title="Done"
          onPress={() => {
            // The list is emptied before navigating, because rows in it are what makes
            // useConfirmLeave above ask.
            startAgain();
            if (returnTo) goBack();
            else router.replace(catalogProductsHref(catalogId));
          }}
        />
      </>
    ),
  };

  // The key makes React mount a new page at every change of step, so state inside a step component
  // does not outlive its step. What has to last is held in this component and its hooks.
  return (
    <MerchantPage
      key={step}
      {...(setUp && { eyebrow: setUp.name })}
      maxWidth={step === 'rows' ? undefined : 1040}
      onBack={returnTo ? goBack : undefined}
      footer={footers[step]}
    >
      <Steps label="Steps" steps={STEPS} current={step} />
      {step === 'file' && (
        <>
          {catalogId && !catalogs.data && !catalogs.loading ? (
            <Banner icon="cloud-offline-outline">
              The catalogs cannot be listed now. Products go into this outlet's own.
            </Banner>
          ) : (
            <LoadState
              of={catalogs}
              skeleton={<BulkCatalogSelect catalogs={[]} catalogId={null} productCounts={{}} onSelect={() => {}} />}
            >
              {() => (
                <BulkCatalogSelect
                  catalogs={usable}
                  catalogId={catalogId}
                  productCounts={Object.fromEntries(usable.map(({ id, productCount }) => [id, productCount ?? null]))}
                  onSelect={target.chooseCatalog}
                />
              )}
            </LoadState>
          )}
          <FileStep
            storeId={storeId}
            fileName={file?.name}
            shelfLabelId={shelfLabelId}
            onShelfLabel={setShelfLabelId}
            onTypeIn={addRow}
            onList={(picked) => {
              list.open(picked);
              setStep('columns');
            }}
          />
        </>
      )}
      {step === 'columns' && file && (
        <ColumnsStep fileName={file.name} sniff={file.sniff} mapping={mapping} onChange={list.setMapping} />
      )}
      {step === 'rows' && (
        <RowsStep
          merchantId={merchantId}
          rows={rows}
          addedAt={list.addedAt}
          onChange={list.change}
          onRemove={list.remove}
        />
      )}
      {step === 'review' && review && (
        <ReviewStep
          rows={rows}
          review={review}
          leftOut={leftOut}
          known={known}
          choice={choice}
          outletCount={sharing.length}
          here={sharing.find(({ id }) => id === originStoreId)}
          stockOutlet={outlets.length > 1 ? outlets.find(({ id }) => id === storeId)?.name : undefined}
          onChoice={checked.setChoice}
          onChange={list.change}
          onToggle={list.toggle}
        />
      )}
      {publish.progress ? (
        <ImportProgress {...publish.progress} />
      ) : (
        step === 'import' && summary && <ImportResults {...summary} />
      )}
    </MerchantPage>
  );
}
