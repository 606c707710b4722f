// The older printer list, under keys of its own. Only the add-printer screen uses it; sales never print through it.

import { sleep } from '#lib/async.ts';
import { attempt, attemptSync } from '#lib/attempt.ts';
import { nowMs, SECOND_MS } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { getProfileById, PRINTER_PROFILES } from '../escpos/profiles.ts';
import { generateTestPayload } from '../escpos/sample-pages.ts';
import { escposToHtml } from '../html/roll-page.ts';
import { assertPrinter } from '../missing-printer.ts';
import { isPrinter, type PrinterFields } from '../printer-list.ts';
import { enhancedPrinterService } from '../printer-service.ts';
import { formatReceipt } from '../receipt/formatter.ts';
import type { ReceiptData } from '../receipt/types.ts';
import { WIFI_PRINTER_CONFIG } from '../settings.ts';
import { ensure } from '../transports/link.ts';
import type { Printer, PrintOptions } from '../types.ts';
import { getPrinterAdapter } from './adapters.ts';
import * as helpers from './helpers.ts';
import { bleService, tcpService } from './native-services.ts';
import { formatCurrency, formatDate, generateReceiptESCPOS } from './receipt-text.ts';

const PRINTERS_KEY = 'pos_printers';
const DEFAULT_KEY = 'pos_default_printer';
const BELL = '\x07';

const adapter = getPrinterAdapter();
/**
 * The list and the default id live in memory once loaded. Changes go through `save`, which
 * replaces the array, so a list fetched earlier does not show them.
 */
let printers: Printer[] = [];
let defaultId: string | null = null;
let isInitialized = false;

function initialize(): void {
  if (isInitialized) return;
  // Set before reading, so a failed load is not tried again at each call and the service goes on
  // with what it has.
  isInitialized = true;
  attemptSync('Error loading printers:', () => {
    const stored = keyValueStorage.getJson(PRINTERS_KEY);
    // Entries that are no printers are dropped from memory only; storage keeps them until the next
    // save.
    if (Array.isArray(stored)) printers = stored.filter(isPrinter);
    else keyValueStorage.setJson(PRINTERS_KEY, []);
    defaultId = keyValueStorage.getItem(DEFAULT_KEY);
  });
}

function getPrinters(): Printer[] {
  initialize();
  return printers;
}

/**
 * Loads the list on first use. The functions below call this before they touch `printers`
 * directly, and that order matters: otherwise they could save over a list not yet read.
 */
const find = (id: string | null): Printer | null => getPrinters().find((printer) => printer.id === id) ?? null;

function getDefaultPrinter(): Printer | null {
  initialize();
  return find(defaultId);
}

/**
 * Works out `isDefault` afresh from the default id, so the flags cannot disagree with it. Memory
 * changes first and storage follows. Each printer is copied, so objects handed out earlier keep
 * their old flags and profile.
 */
function save(list: Printer[], newDefaultId = defaultId): void {
  defaultId = newDefaultId;
  printers = list.map((printer) => ({ ...printer, isDefault: printer.id === defaultId }));
  attemptSync('Error saving printers:', () => {
    keyValueStorage.setJson(PRINTERS_KEY, printers);
    if (defaultId) keyValueStorage.setItem(DEFAULT_KEY, defaultId);
  });
}

function addPrinter(fields: PrinterFields): Printer {
  let stamp = nowMs();
  // Ids come from the clock, and two printers may be added in the same millisecond. If 1000 is
  // taken, the next gets 1001.
  while (find(`printer_${stamp}`)) stamp += 1;
  // The first printer becomes the default even when the fields say otherwise, so a list that was
  // empty has one at once.
  const isDefault = printers.length === 0 || Boolean(fields.isDefault);
  const printer = { ...fields, id: `printer_${stamp}`, isDefault, connectionFailures: 0 };
  save([...printers, printer], isDefault ? printer.id : defaultId);
  return printer;
}

function removePrinter(id: string): void {
  // An unknown id passes this check, and the list is then saved with the same printers.
  ensure(find(id)?.type !== 'device', 'Integrated device printers are managed automatically and cannot be removed.');
  const others = printers.filter((printer) => printer.id !== id);
  // When the default printer goes, the first of the others takes its place, or none if the list is
  // empty.
  save(others, id === defaultId ? (others[0]?.id ?? null) : defaultId);
}

/**
 * Rethrowing lets `printReceipt` reject with the cause, while `testPrinter` turns the same error
 * into false. A failed receipt is logged twice, once by the connection and once by the copy.
 */
const logAndThrow = (label: string) => (error: unknown) => {
  console.error(label, error);
  throw error;
};

const printToWiFiPrinter = ({ address: host, port }: Printer, text: string): Promise<boolean> =>
  tcpService
    .send({ host, port: port ?? WIFI_PRINTER_CONFIG.DEFAULT_PORT, timeout: 10 * SECOND_MS }, text)
    .catch(logAndThrow('WiFi printer error:'));

const printToBluetoothPrinter = ({ address }: Printer, text: string): Promise<boolean> =>
  bleService
    .connectToPrinter(address)
    .then((device) => {
      // The connection answers null when there is no device; stopping here keeps that null from
      // being written to.
      ensure(device, 'Could not connect to the Bluetooth printer');
      return bleService.writeToPrinter(device, text);
    })
    .catch(logAndThrow('[PrinterService] Bluetooth printer error:'));

/**
 * Being async, it rejects and does not throw at the call, so the `catch` on a copy sees the error.
 */
async function printToDevicePrinter(): Promise<boolean> {
  throw new UserError('Integrated device printers are only available on Android hardware.');
}

/**
 * A printer of any type but these three gets false, with no error.
 */
async function send(printer: Printer, text: string): Promise<boolean> {
  if (printer.type === 'wifi') return printToWiFiPrinter(printer, text);
  if (printer.type === 'bluetooth') return printToBluetoothPrinter(printer, text);
  return printer.type === 'device' && printToDevicePrinter();
}

async function testPrinter(printer: Printer, profileId = printer.profileId ?? 'escpos_standard'): Promise<boolean> {
  return (await attempt('Printer test failed:', () => send(printer, generateTestPayload(profileId)))) ?? false;
}

/** True when the first copy was sent. */
async function printReceipt(
  receipt: ReceiptData,
  given?: Printer | null,
  { openCashDrawer, beep, copies = 1 }: Pick<PrintOptions, 'openCashDrawer' | 'beep' | 'copies'> = {},
): Promise<boolean> {
  const printer = given ?? getDefaultPrinter();
  assertPrinter(printer);
  const { paperSize, profileId, type, metadata } = printer;
  // The drawer command goes ahead of the receipt and the bell after it. A profile without such a
  // command adds nothing.
  const drawer = (openCashDrawer && getProfileById(profileId).commands.openDrawer) || '';
  const text = drawer + generateReceiptESCPOS(receipt, paperSize, profileId) + (beep ? BELL : '');
  // A generic device printer gets the receipt as HTML through the adapter, so the drawer command
  // and the bell in `text` do not reach it. All the others get that same text for each copy.
  const sendCopy = () =>
    (type === 'device' && metadata?.driverKey === 'generic'
      ? adapter.printHtml(formatReceipt(receipt, paperSize).html, `Receipt ${receipt.transaction.id}`)
      : send(printer, text)
    ).catch(logAndThrow('Print receipt error:'));

  if (!(await sendCopy())) return false;
  // Starts at 2 because the first copy is out: 3 copies mean two more, a second apart. A later
  // copy that answers false is passed over, but one that throws still rejects the call.
  for (let copy = 2; copy <= copies; copy++) await sleep(SECOND_MS).then(sendCopy);
  return true;
}

export const legacyPrinterService = {
  PRINTER_PROFILES,
  ...helpers,
  formatDate,
  formatCurrency,
  delay: sleep,
  initialize,
  getPrinters,
  getDefaultPrinter,
  addPrinter,
  removePrinter,
  // An unknown id changes nothing, so the default cannot come to point at a printer that is not in
  // the list.
  setDefaultPrinter(id: string): void {
    if (find(id)) save(printers, id);
  },
  updatePrinterProfile(id: string, profileId: string): void {
    if (find(id)) save(printers.map((printer) => (printer.id === id ? { ...printer, profileId } : printer)));
  },
  testPrinter,
  printReceipt,
  generateReceiptESCPOS,
  printToWiFiPrinter,
  printToBluetoothPrinter,
  printToDevicePrinter,
  runDevicePrinterSelfTest: printToDevicePrinter,
  // Turns the raw text into HTML for the adapter, and gives false where `printReceipt` would
  // reject.
  fallbackPrint: async (text: string): Promise<boolean> =>
    (await attempt('Fallback print failed:', () => adapter.printHtml(escposToHtml(text), 'POS Fallback Print'))) ??
    false,
  generatePDFReceipt: (receipt: ReceiptData): Promise<string> => enhancedPrinterService.generatePDF(receipt),
};
