/*
 * Checks price labels from their bytes to the printer that receives them. The barcode tests read
 * the command out of the job, draw its bars again and scan them, so they prove that the code is
 * readable and not just that some bytes are present. The later tests send batches through a
 * stubbed desktop host and look at the list of printers. They share one printer service: the batch
 * test expects it to be empty at first, so it must run before a test that adds printers.
 */
import JsBarcode from 'jsbarcode';
import { afterEach, expect, test, vi } from 'vitest';
import { DRAWER_KICK } from '#tests/sample-receipts.ts';
import { scan } from '#tests/scanner.ts';
import { ESCPOS, GS } from './escpos/commands.ts';
import { escposToPlainText } from './escpos/read.ts';
import { escposToHtml } from './html/roll-page.ts';
import { formatPriceLabel, type PriceLabel } from './label-formatter.ts';
import { labelPrinterChoice, printPriceLabels } from './label-print-service.ts';
import { enhancedPrinterService } from './printer-service.ts';

afterEach(() => vi.unstubAllGlobals());

/** The row of dots that a printer makes of the job's barcode command. */
function printedDots(job: string): number[] {
  // After the two command bytes come one byte for the barcode system, one for the length, and then
  // the data.
  const at = job.indexOf(`${GS}k`);
  const data = job.slice(at + 4, at + 4 + job.charCodeAt(at + 3));
  // Undoes code set C, where each byte stands for two digits: a byte of 3 is "03", so the padding
  // matters.
  const pairs = [...data.slice(2)].map((pair) => String(pair.charCodeAt(0)).padStart(2, '0')).join('');
  // The first two characters name the code set. They are cut off, and for set B doubled braces
  // become single again.
  const codeSets = { '{B': [data.slice(2).replaceAll('{{', '{'), 'CODE128B'], '{C': [pairs, 'CODE128C'] };
  const systems: Record<number, string[]> = {
    [ESCPOS.EAN13]: [data, 'EAN13'],
    [ESCPOS.EAN8]: [data, 'EAN8'],
    [ESCPOS.CODE128]: codeSets[data.slice(0, 2) as '{B'],
  };
  const [text = '', format] = systems[job.charCodeAt(at + 2)] ?? [];
  // Given a plain object, JsBarcode fills in the encodings as strings of 0 and 1 instead of
  // drawing.
  const drawn = { encodings: [] as { data: string }[] };
  JsBarcode(drawn, text, { format, flat: true });
  const barDots = job.charCodeAt(job.indexOf(`${GS}w`) + 2);
  // Widens each bar to the dots set in the job, so the length of the result is the width on paper.
  return drawn.encodings.flatMap((part) => [...part.data].flatMap((bar) => Array(barDots).fill(Number(bar))));
}

/**
 * Sixty equal rows make an image, with forty blank dots at each side as the quiet zone a scanner
 * needs.
 */
const scanLine = (dots: number[]) => scan(Array(60).fill([...Array(40).fill(0), ...dots, ...Array(40).fill(0)]));

// The cases in turn: EAN-13 with spaces around it and preferred to the SKU, EAN-8, fourteen digits
// packed in pairs, a blank barcode that gives way to a SKU with braces, a product id cut to 16
// characters, and a SKU with nothing that Code 128 can hold here.
test.each<[Omit<PriceLabel, 'currencyCode'>, string]>([
  [{ barcode: ' 6034000181142 ', sku: 'RICE' }, '6034000181142'],
  [{ barcode: '96385074' }, '96385074'],
  [{ barcode: '16034000181149' }, '16034000181149'],
  [{ barcode: ' ', sku: 'ABC-{12}' }, 'ABC-{12}'],
  [{ productId: '0b7c1f52-91aa-4c1e-8d55-0a1b2c3d4e5f' }, '0b7c1f52-91aa-4c'],
  [{ sku: 'ɛɔŋ' }, 'N/A'],
])('the barcode of %j fits narrow paper and scans as %s', async (label, code) => {
  const { escpos } = formatPriceLabel({ ...label, currencyCode: 'GHS' });
  const dots = printedDots(escpos);
  expect(dots.length).toBeLessThanOrEqual(384);
  expect(await scanLine(dots)).toBe(code);
  // An office printer draws no bars, but the cashier can type the code.
  expect(escposToHtml(escpos)).toContain(`>${code}</p>`);
});

test('a name keeps to two lines, and nothing in a label is a command or markup', () => {
  const name = `Extra Large Family Size Cream Biscuits <b>Multipack</b> of twelve tins ${DRAWER_KICK}`;
  const label = { name, storeName: `A${DRAWER_KICK}`, sku: DRAWER_KICK, barcode: '1', priceCents: 250_075 };
  const { escpos, html } = formatPriceLabel({ ...label, currencyCode: 'GHS' });
  // The first line has 29 characters, and "Biscuits" would make it 38. The price follows the
  // second line directly, which proves that the rest of the name was dropped.
  expect(escposToPlainText(escpos)).toContain('Extra Large Family Size Cream\nBiscuits <b>Multipack</b> of\n₵2,500.75');
  // The letter after the escape character may stay in the text; without that character a printer
  // takes it for a letter.
  expect(escpos).not.toContain('\x1bp');
  expect(html).not.toContain('<b>');
});

test('a batch asks for a printer, then prints each product in order with its copies', async () => {
  const jobs: string[] = [];
  vi.stubGlobal('desktopHostAPI', {
    isDesktopHost: true,
    tcpConnect: async () => 'line',
    // Each write is recorded as one job, turned back from bytes to a string.
    tcpWrite: async ({ data }: { data: number[] }) => jobs.push(String.fromCharCode(...data)),
  });
  const labels = ['Rice', 'Oil'].map((name) => ({ name, currencyCode: 'GHS' }));
  expect(await printPriceLabels(labels)).toMatchObject({ success: false, needsPrinterSetup: true });
  enhancedPrinterService.addPrinter({ name: 'Counter', type: 'wifi', address: '10.0.0.9' });
  const result = await printPriceLabels(labels, { copies: 2, productGapMs: 0, openCashDrawer: true });
  // printedCount counts products and not copies: two labels with two copies each give four jobs.
  expect(result).toMatchObject({ success: true, printedCount: 2, queued: false });
  expect(jobs.map((job) => escposToPlainText(job).split('\n')[0])).toEqual(['Rice', 'Rice', 'Oil', 'Oil']);
  // The batch asked for the cash drawer to open, yet no job may contain the kick.
  expect(jobs.join()).not.toContain(DRAWER_KICK);
});

test('printers of one name are told apart by their addresses', () => {
  enhancedPrinterService.addPrinter({ name: 'Receipt printer', type: 'wifi', address: '10.0.0.20' });
  enhancedPrinterService.addPrinter({ name: 'Receipt printer', type: 'wifi', address: '10.0.0.30' });
  enhancedPrinterService.addPrinter({ name: 'Shelf labels', type: 'wifi', address: '10.0.0.40' });
  const labels = labelPrinterChoice().options.map(({ label }) => label);
  // Just the last three options are compared, since printers from an earlier test may stand before
  // them. The address is added where a name occurs twice, and "Shelf labels" stays as it is.
  expect(labels.slice(-3)).toEqual(['Receipt printer · 10.0.0.20', 'Receipt printer · 10.0.0.30', 'Shelf labels']);
});
