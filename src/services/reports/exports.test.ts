/*
 * Checks how reports leave the app: as a CSV saved by the platform, as a PDF sent to print, and as
 * a sales export fetched from the cloud. The browser download is mocked and the transport is
 * replaced through setApiFetch, so the tests look at what would be saved, printed or requested.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { downloadTextFileInBrowser } from '#platform/download.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { type Fetch, setApiFetch } from '#services/cloud/transport.ts';
import { reportExportService } from './report-export.ts';
import { salesExportService } from './sales-export.ts';

vi.mock('#platform/download.ts');
const saved = vi.mocked(downloadTextFileInBrowser);

// saved is shared by the whole file, and the last test expects it not to have been called, so
// calls from earlier tests must not linger.
afterEach(() => {
  saved.mockClear();
  setApiFetch();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

function cloudAnswers(status: number, token: string | null = 'token') {
  vi.spyOn(secureStorage, 'getAuthToken').mockResolvedValue(token);
  // A new Response for each request, because a body can be read just once and the sales export
  // test downloads twice.
  const send = vi.fn<Fetch>(async () => new Response('"receipt"', { status }));
  setApiFetch(send);
  return send;
}

test.each(['report', 'report.csv'])('%s is saved as report.csv', async (name) => {
  await reportExportService.exportCsv(name, 'a');
  expect(saved).toHaveBeenCalledWith('report.csv', 'a');
});

test('a PDF is printed from a new window, and fails when that is blocked', async () => {
  const popup = { document: { write: vi.fn(), close: vi.fn() }, focus: vi.fn(), print: vi.fn() };
  // The first open returns the popup; the second returns undefined, which stands for a blocked
  // window.
  vi.stubGlobal('window', { open: vi.fn().mockReturnValueOnce(popup) });
  await reportExportService.exportPdf('day', '<p>Day</p>');
  expect(popup.document.write).toHaveBeenCalledWith('<p>Day</p>');
  expect(popup.print).toHaveBeenCalledOnce();
  await expect(reportExportService.exportPdf('day', '')).rejects.toThrow('Unable to open print window for PDF export.');
});

test('the desktop host prints a PDF through the bridge, and a cancelled dialog is no success', async () => {
  const printHtml = vi.fn().mockResolvedValueOnce(true).mockResolvedValueOnce(false);
  vi.stubGlobal('desktopHostAPI', { isDesktopHost: true, printHtml });
  await reportExportService.exportPdf('day', '<p>Day</p>');
  expect(printHtml).toHaveBeenCalledWith('<p>Day</p>', { jobName: 'day.pdf' });
  await expect(reportExportService.exportPdf('day', '<p>Day</p>')).rejects.toThrow('cancelled');
});

test('the sales export asks for local days and saves what comes', async () => {
  const send = cloudAnswers(200);
  // Months count from zero, so this is 1 to 31 March in local time. East of UTC, local midnight on
  // 1 March is still 28 February in UTC, and a date taken from there would be a day early.
  const { fileName } = await salesExportService.downloadSalesCsv(
    's1',
    new Date(2026, 2, 1),
    new Date(2026, 2, 31, 23, 59),
  );
  await salesExportService.downloadSalesCsv('s1');
  expect(send.mock.calls.map(([url]) => url.split('?')[1])).toEqual([
    'store_id=s1&start_date=2026-03-01&end_date=2026-03-31',
    'store_id=s1',
  ]);
  expect(fileName).toMatch(/^sales_export_\d{4}-\d\d-\d\d_\d{13}\.csv$/);
  expect(saved).toHaveBeenCalledWith(fileName, '"receipt"');
});

test.each([
  ['token', 500, 'The server could not generate the sales export.', 1],
  [null, 401, 'You must be signed in to export sales.', 0],
])('with token %s a failed sales export (%i) saves nothing', async (token, statusCode, message, requests) => {
  // The stub answers 500 in both cases, so the 401 without a token must come from the service
  // itself, before a request is made.
  const send = cloudAnswers(500, token);
  await expect(salesExportService.downloadSalesCsv('s1')).rejects.toMatchObject({ message, statusCode });
  expect(send).toHaveBeenCalledTimes(requests);
  expect(saved).not.toHaveBeenCalled();
});
