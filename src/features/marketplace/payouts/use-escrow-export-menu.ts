/*
 * Offers a set of report rows as a CSV or a PDF download through two menu items. A press runs one
 * shared action with the kind of file: it names the file, builds the content, passes it to the
 * export service and tells the result in a toast. Both items share that action, so its busy state
 * stands for the whole menu.
 */
import { plainAmount } from '#lib/money.ts';
import { nowIso } from '#lib/time.ts';
import {
  buildEscrowCsv,
  buildEscrowPdfHtml,
  type EscrowExportColumn,
  type EscrowExportFormatters,
} from '#services/marketplace/payouts/escrow-export.ts';
import { reportExportService } from '#services/reports/report-export.ts';
import { showInfoToast, showSuccessToast, showWarningToast, useAction } from '#ui/index.ts';

interface EscrowExport<Row> {
  title: string;
  subtitle: string;
  fileBase: string;
  /** Undefined while they are not known. */
  rows: readonly Row[] | undefined;
  /**
   * A function because each format needs its own columns: the CSV gets them with plainAmount for
   * money, the PDF with the caller's formatters.
   */
  columns(formatters: EscrowExportFormatters): readonly EscrowExportColumn<Row>[];
  formatters: EscrowExportFormatters;
  generatedLabel(): string;
}

const KINDS = {
  csv: { label: 'Download CSV', done: 'Report exported', failed: 'Failed to export report. Please try again.' },
  pdf: { label: 'Download PDF', done: 'PDF ready', failed: 'Failed to create PDF. Please try again.' },
};

export function useEscrowExportMenu<Row>({
  title,
  subtitle,
  fileBase,
  rows,
  columns,
  formatters,
  generatedLabel,
}: EscrowExport<Row>) {
  const { run, busy } = useAction(async (kind: keyof typeof KINDS) => {
    // An empty list leaves the menu items enabled, so this message is what answers the press.
    if (!rows?.length) return showInfoToast('There is nothing to export for the current filters.');
    // The first ten characters of the ISO time are its date, so two exports of one kind on the
    // same day get the same name.
    const name = `${fileBase}_${nowIso().slice(0, 10)}.${kind}`;
    try {
      // A spreadsheet adds up no amount that has its currency before it.
      const inFile = { ...formatters, money: plainAmount };
      if (kind === 'csv') await reportExportService.exportCsv(name, buildEscrowCsv(rows, columns(inFile)));
      else
        await reportExportService.exportPdf(
          name,
          buildEscrowPdfHtml(title, `${subtitle} Generated ${generatedLabel()}.`, rows, columns(formatters)),
        );
      showSuccessToast(KINDS[kind].done);
    } catch (error) {
      console.error(`[${fileBase}] ${kind} export failed`, error);
      showWarningToast(KINDS[kind].failed);
    }
  });
  const items = (['csv', 'pdf'] as const).map((key) => ({
    key,
    label: KINDS[key].label,
    disabled: !rows,
    onPress: () => void run(key),
  }));
  return { isLoading: busy, items };
}
