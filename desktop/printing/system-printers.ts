import type { SystemPrinter } from '#platform/bridge/payloads.ts';
import { asRecord, asText } from '../values.ts';
import { getMainWindow } from '../window/current.ts';

/** Electron doesn't say which printer is the default one; CUPS does, by this bit of "printer-type". */
const CUPS_DEFAULT_PRINTER = 0x20000;

export async function getSystemPrinters(): Promise<SystemPrinter[]> {
  const printers = (await getMainWindow()?.webContents.getPrintersAsync()) ?? [];
  return printers.map(({ name, displayName, description, options }) => {
    const texts = Object.fromEntries(Object.entries(asRecord(options)).map(([key, text]) => [key, asText(text)]));
    const isDefault = Boolean(Number(texts['printer-type']) & CUPS_DEFAULT_PRINTER);
    return { name, displayName, description, isDefault, ...(options && { options: texts }) };
  });
}
