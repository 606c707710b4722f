/*
 * Draws the customer import as four steps in one frame: pick a file, match its columns, check the
 * rows, import them. The state and the work live in `useCustomerImport`; this component picks the
 * heading, the next button and the body for the current step. Choosing a file, checking and saving
 * move the step on themselves when they get that far, while the frame's step list can go back
 * through `goTo`.
 */
import { counted, numberText } from '#lib/quantity.ts';
import { customerCsvTemplate } from '#services/customers/import/mapped-rows.ts';
import { validateCustomerMapping } from '#services/customers/import/targets.ts';
import { Banner, Button, Checkbox, FileField, PageStats, ProgressBar, Row, Text, WizardFrame } from '#ui/index.ts';
import { crmCountStatItem } from '../crm-stats.ts';
import { MappingStep } from './mapping-step.tsx';
import { OutcomeList, saveCsv } from './outcome-list.tsx';
import { useCustomerImport } from './use-customer-import.ts';

/**
 * The keys are the step names of `useCustomerImport` and also index the `frame` table below, so a
 * new step has to be added in all three.
 */
const STEPS = [
  { key: 'file', label: 'File' },
  { key: 'columns', label: 'Columns' },
  { key: 'check', label: 'Check' },
  { key: 'import', label: 'Import' },
] as const;

/**
 * Each key of `of` is printed as a label, in the order in which the keys are written.
 */
const Counts = ({ of }: { of: Record<string, number> }) => (
  <PageStats items={Object.entries(of).map(([label, count]) => crmCountStatItem(label, count))} />
);

export function CustomerImportWizard({ storeId, onClose }: { storeId: string; onClose(): void }) {
  const wizard = useCustomerImport(storeId);
  // `progress` and `batch` split the last step in two: the bar shows while there is progress and
  // no batch, the result once the batch is there. "Left out" is the number of checked rows without
  // a result in the batch: 100 checked rows and 92 results give 8.
  const { step, file, mapping, validation, progress, batch, chosenCount } = wizard;
  // Worked out again on each render, so an issue disappears as soon as the mapping that caused it
  // is mended. Any issue blocks the next step; without a file there is nothing to judge.
  const issues = file ? validateCustomerMapping(mapping, file.headers) : [];
  // Holds the props that differ by step, and `[step]` takes the one set that applies. On the first
  // step "next" just moves on, which serves a user who came back with a file already read; picking
  // a file goes to the columns without it.
  const frame = {
    file: { heading: 'Choose a CSV file', nextDisabled: !file, onNext: () => wizard.goTo('columns') },
    columns: { heading: 'Match the columns', nextDisabled: issues.length > 0, onNext: wizard.check },
    check: {
      heading: 'Check the rows',
      nextLabel: `Import ${counted(chosenCount, 'customer')}`,
      nextDisabled: chosenCount === 0,
      onNext: wizard.save,
    },
    import: {
      heading: batch ? `${counted(batch.success, 'customer')} imported` : 'Importing',
      nextLabel: 'Done',
      onNext: onClose,
    },
  }[step];
  // The text comes from the last invalid record, so this relies on the validator putting its note
  // about a truncated file at the end. It shows with the check and again with the result, because
  // the rows that were cut off are missing from both.
  const cutOff = validation?.truncated && <Banner tone="warning">{validation.invalidRecords.at(-1)?.error}</Banner>;

  return (
    <WizardFrame
      {...frame}
      title="Import customers"
      subtitle={file && `${file.name} · ${counted(file.rowCount, 'row')}`}
      // Rows that are saved must be checked again before they can be imported again.
      steps={STEPS.map((each) => ({ ...each, disabled: step === 'import' && each.key === 'check' }))}
      current={step}
      busy={wizard.busy}
      onStep={wizard.goTo}
      onBack={onClose}
    >
      {wizard.error && <Banner tone="danger">{wizard.error}</Banner>}
      {step === 'file' && (
        <>
          <FileField
            label="Customer list"
            hint="Only a name is needed. Customers who are here already are skipped, never changed."
            accept=".csv,.tsv,.txt,text/csv"
            fileName={file?.name}
            busy={wizard.busy}
            onPick={([picked]) => wizard.pick(picked)}
          />
          <Row>
            <Button
              variant="ghost"
              icon="download-outline"
              title="CSV template"
              onPress={() => saveCsv('customers-template.csv', customerCsvTemplate())}
            />
          </Row>
        </>
      )}
      {step === 'columns' && file && (
        <>
          {issues.length > 0 && <Banner tone="warning">{issues.map(({ message }) => message).join(' ')}</Banner>}
          <MappingStep file={file} mapping={mapping} onChange={wizard.setMapping} />
        </>
      )}
      {step === 'check' && validation && (
        <>
          {cutOff}
          <Counts
            of={{
              Ready: validation.summary.ready,
              Warnings: validation.summary.warnings,
              'Needs review': validation.summary.review,
              Skipped: validation.summary.skipped,
            }}
          />
          {validation.summary.review > 0 && (
            <Checkbox
              label="Also import the rows that need review"
              hint="Without the phone or email that another customer has. It is kept in their notes."
              checked={wizard.withReview}
              onChange={wizard.setWithReview}
            />
          )}
          <OutcomeList outcomes={validation.outcomes} />
        </>
      )}
      {step === 'import' && progress && !batch && (
        <>
          <ProgressBar label="Importing customers" value={progress.done} max={progress.total} />
          <Row justify="space-between">
            <Text as="output" numeric>
              {numberText(progress.done)} of {numberText(progress.total)}
            </Text>
            <Button variant="secondary" title="Stop" onPress={wizard.stop} />
          </Row>
        </>
      )}
      {step === 'import' && validation && batch && (
        <>
          {cutOff}
          <Counts
            of={{
              Imported: batch.success,
              Failed: batch.failed,
              Stopped: batch.notStarted,
              'Left out': validation.summary.total - batch.results.length,
            }}
          />
          <OutcomeList outcomes={validation.outcomes} results={batch.results} />
        </>
      )}
    </WizardFrame>
  );
}
