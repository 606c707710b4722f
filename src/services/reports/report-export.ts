/*
 * Hands a finished report to the user, CSV text as a download and a page through the print dialog,
 * under a name with the right ending.
 */
import { downloadTextFileInBrowser } from '#platform/download.ts';
import { printDocument } from '#platform/print-document.ts';

/**
 * Case matters: "a.csv" stays, but "a.CSV" becomes "a.CSV.csv".
 */
const withSuffix = (fileName: string, suffix: string): string =>
  fileName.endsWith(suffix) ? fileName : fileName + suffix;

export const reportExportService = {
  async exportCsv(fileName: string, content: string): Promise<void> {
    downloadTextFileInBrowser(withSuffix(fileName, '.csv'), content);
  },

  /** The user saves the PDF from the print dialog. */
  exportPdf: (fileName: string, page: string): Promise<void> =>
    printDocument(page, {
      jobName: withSuffix(fileName, '.pdf'),
      whenBlocked: 'Unable to open print window for PDF export.',
    }),
};
