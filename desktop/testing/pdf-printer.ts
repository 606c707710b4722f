import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { WebContentsPrintOptions } from 'electron';
import { app } from './app.ts';
import type { ChromiumPage } from './chromium-page.ts';

const MICROMETRES_PER_INCH = 25_400;
const SHEETS: Record<string, { width: number; height: number }> = {
  A4: { width: 210_000, height: 297_000 },
  A5: { width: 148_000, height: 210_000 },
  Letter: { width: 215_900, height: 279_400 },
};

export const PRINTERS = [{ name: 'PDF', displayName: 'PDF file', description: 'Saves each job', options: {} }];

/** Every job that was asked for; `file` is missing where it failed. */
export const printJobs: { options: WebContentsPrintOptions; file?: string }[] = [];

/** The machine's only printer. Whoever is shown the print dialog chooses it. */
export async function printToFile(page: ChromiumPage, options: WebContentsPrintOptions): Promise<boolean> {
  const job: (typeof printJobs)[number] = { options };
  const number = printJobs.push(job);
  const { deviceName, usePrinterDefaultPageSize, pageSize, margins, printBackground } = options;
  // As in Electron, a job names its paper or asks for the printer's own, never both.
  if (Boolean(pageSize) === Boolean(usePrinterDefaultPageSize)) return false;
  const paper = typeof pageSize === 'object' ? pageSize : SHEETS[pageSize ?? 'A4'];
  if (!paper || (deviceName && !PRINTERS.some(({ name }) => name === deviceName))) return false;

  const { data } = await page.send<{ data: string }>('Page.printToPDF', {
    printBackground,
    paperWidth: paper.width / MICROMETRES_PER_INCH,
    paperHeight: paper.height / MICROMETRES_PER_INCH,
    ...(margins?.marginType === 'none' && { marginTop: 0, marginRight: 0, marginBottom: 0, marginLeft: 0 }),
  });
  const file = join(app.getPath('printed'), `${Date.now()}-${number}.pdf`);
  await writeFile(file, data, 'base64');
  job.file = file;
  console.info(`[Stand-in] Printed to ${file}`);
  return true;
}
