import { useMemo, useState } from 'react';
import { catalogProductsHref } from '#features/catalog/catalog-links.ts';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { router, useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { counted } from '#lib/quantity.ts';
import { type BulkRow, createEmptyBulkRow, selectBulkRowsToPublish } from '#services/catalog/bulk/bulk-row.ts';
import { type BulkMapping, bulkMappingIssues } from '#services/catalog/bulk/layout.ts';
import { parseBulkProductsWithMapping } from '#services/catalog/bulk/parse.ts';
import type { BulkPublishSummary } from '#services/catalog/bulk/publish.ts';
import { reviewBulkImport } from '#services/catalog/bulk/review.ts';
import { pickDefaultCatalog, readOutletCatalog } from '#services/catalog/outlet-catalog.ts';
import { merchantCatalogsQuery } from '#services/catalog/queries.ts';
import { safeOutletWizardReturn } from '#services/merchant/outlet-wizard/steps.ts';
import { useAuthStore } from '#stores/auth-store.ts';
import { Banner, Button, LoadState, Steps, useConfirmLinks } from '#ui/index.ts';
import { MerchantPage, WithMerchant } from '../../kit/index.ts';
import { BulkCatalogSelect } from './bulk-catalog-select.tsx';
import { ColumnsStep } from './columns-step.tsx';
import { FileStep, type PickedList } from './file-step.tsx';
import { ImportProgress, ImportResults } from './results-step.tsx';
import { ReviewStep } from './review-step.tsx';
import { RowsStep } from './rows-step.tsx';
import { useBulkPublish } from './use-bulk-publish.ts';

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
  const returnTo = safeOutletWizardReturn(useRouteParams().returnTo);
  // Back to the wizard that is open: a new one would lack what was typed there.
  const goBack = useSafeBackHandler(returnTo ?? undefined);
  const storeId = useAuthStore(({ selectedStore: open }) =>
    open && (open.merchant_id ?? merchantId) === merchantId ? open.id : null,
  );
  const catalogs = useCloudQuery(merchantCatalogsQuery, { merchantId });
  const outlet = useLocalQuery(['stores'], async () => (storeId ? readOutletCatalog(storeId) : null), [storeId]);
  const [chosenId, setChosenId] = useState<string>();
  const usable = catalogs.data?.filter(({ is_active }) => is_active !== false) ?? [];
  const catalogId = chosenId || outlet.data?.catalogId || pickDefaultCatalog(usable)?.id || null;

  const [chosenStep, setStep] = useState<Step>('file');
  const [shelfLabelId, setShelfLabelId] = useState<string | null>(null);
  const [list, setList] = useState<PickedList>();
  const [mapping, setMapping] = useState<BulkMapping>([]);
  const [parsed, setParsed] = useState<{ mapping?: BulkMapping; errors: string[] }>({ errors: [] });
  const [rows, setRows] = useState<BulkRow[]>([]);
  const [addedAt, setAddedAt] = useState<number>();
  const [leftOut, setLeftOut] = useState<ReadonlySet<string>>(new Set());
  const [summary, setSummary] = useState<BulkPublishSummary>();

  const publish = useBulkPublish({ merchantId, storeId, catalogId }, (result) => {
    const imported = new Set(result.results.filter(({ ok }) => ok).map(({ rowId }) => rowId));
    setRows(selectBulkRowsToPublish(rows).filter(({ id }) => !imported.has(id)));
    setSummary(result);
    setStep('import');
  });
  const step = publish.progress ? 'import' : chosenStep;
  useConfirmLinks(rows.length > 0);
  const review = useMemo(
    () =>
      chosenStep === 'review'
        ? reviewBulkImport(
            rows.filter(({ id }) => !leftOut.has(id)),
            parsed.errors,
          )
        : null,
    [chosenStep, rows, leftOut, parsed],
  );

  const change = (row: BulkRow) => setRows((all) => all.map((old) => (old.id === row.id ? row : old)));

  function addRow() {
    setAddedAt(rows.length);
    setRows([...rows, createEmptyBulkRow()]);
    setStep('rows');
  }

  /** The file is read again only for other columns, so that a look back costs no edits. */
  function readRows() {
    if (list && parsed.mapping !== mapping) {
      const { rows: read, errors } = parseBulkProductsWithMapping(list.text, mapping);
      setRows(read);
      setParsed({ mapping, errors });
      setLeftOut(new Set());
      setAddedAt(undefined);
    }
    setStep('rows');
  }

  function startAgain() {
    setList(undefined);
    setRows([]);
    setParsed({ errors: [] });
    setLeftOut(new Set());
    setStep('file');
  }

  const back = (to: Step) => (
    <Button variant="secondary" title="Back" disabled={publish.busy} onPress={() => setStep(to)} />
  );
  const footers = {
    file: list && <Button title="Next" onPress={() => setStep('columns')} />,
    columns: (
      <>
        {back('file')}
        <Button title="Next" disabled={bulkMappingIssues(mapping).length > 0} onPress={readRows} />
      </>
    ),
    rows: (
      <>
        {back(list ? 'columns' : 'file')}
        <Button variant="secondary" title="Add row" onPress={addRow} />
        <Button title="Review" onPress={() => setStep('review')} />
      </>
    ),
    review: review && (
      <>
        {back('rows')}
        <Button
          title={`Import ${counted(review.ready.length, 'product')}`}
          loading={publish.busy}
          onPress={() => publish.run(review.ready.map((row) => ({ ...row, shelfLabelId })))}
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
            startAgain();
            if (returnTo) goBack();
            else router.replace(catalogProductsHref(catalogId));
          }}
        />
      </>
    ),
  };

  return (
    <MerchantPage
      key={step}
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
            <LoadState of={catalogs}>
              {() => (
                <BulkCatalogSelect
                  catalogs={usable}
                  catalogId={catalogId}
                  productCounts={Object.fromEntries(usable.map(({ id, productCount }) => [id, productCount ?? null]))}
                  onSelect={setChosenId}
                />
              )}
            </LoadState>
          )}
          <FileStep
            storeId={storeId}
            fileName={list?.name}
            shelfLabelId={shelfLabelId}
            onShelfLabel={setShelfLabelId}
            onTypeIn={addRow}
            onList={(picked) => {
              setList(picked);
              setMapping(picked.sniff.columns.map(({ field }) => field));
              setStep('columns');
            }}
          />
        </>
      )}
      {step === 'columns' && list && (
        <ColumnsStep fileName={list.name} sniff={list.sniff} mapping={mapping} onChange={setMapping} />
      )}
      {step === 'rows' && (
        <RowsStep
          {...{ merchantId, rows, addedAt }}
          onChange={change}
          onRemove={(row) => {
            setRows(rows.filter(({ id }) => id !== row.id));
            setLeftOut(leftOut.difference(new Set([row.id])));
          }}
        />
      )}
      {step === 'review' && review && (
        <ReviewStep
          {...{ rows, review, leftOut }}
          onChange={change}
          onToggle={({ id }) => setLeftOut(leftOut.symmetricDifference(new Set([id])))}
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
