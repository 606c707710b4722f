// The printers of this device. While there are any, exactly one is the default.
import { nowMs } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import { isRecord, parseJson } from '#lib/values.ts';
import { isLikelyThermalName } from '#platform/bridge/queue-classifier.ts';
import { durableKeyRestored, durableStorage } from '#platform/durable-storage.ts';
import { printerConnectionManager } from './connections.ts';
import { printersChanged } from './events.ts';
import { takeFromOthers } from './other-windows.ts';
import { NETWORK_PRINTER_NAME } from './printer-name.ts';
import { STORAGE_KEYS } from './settings.ts';
import { queueNameOf } from './transports/desktop-links.ts';
import type { DiscoveredPrinter, Printer } from './types.ts';

/**
 * The id and the failure count are set by addPrinterManual, so a caller cannot pass them.
 */
export type PrinterFields = Omit<Printer, 'id' | 'connectionFailures' | 'isDefault'> & { isDefault?: boolean };
type AddPrinterOptions = Partial<Omit<PrinterFields, keyof DiscoveredPrinter | 'enabled'>>;

let printers: Printer[] | undefined;
/** The stored list that `printers` was made from. */
let seen: string | null = null;

/**
 * Falls back to the first printer when the wanted id is null or no longer in the list. Comparing
 * by object, not by id, marks exactly one even if two entries shared an id; an empty list stays
 * empty.
 */
function withDefault(list: Printer[], wantedId?: string | null): Printer[] {
  const chosen = list.find(({ id }) => id === wantedId) ?? list[0];
  return list.map((printer) => ({ ...printer, isDefault: printer === chosen }));
}

/**
 * Without a defaultId, or with undefined, the present default is read before the list is replaced,
 * and so is kept. If that printer is no longer in the list, withDefault takes the first.
 */
function save(list: Printer[], defaultId = getDefaultPrinter()?.id): void {
  printers = withDefault(list, defaultId);
  const chosen = printers.find(({ isDefault }) => isDefault);
  durableStorage.setJson(STORAGE_KEYS.PRINTERS, printers);
  // Read back after the write, so that getPrinters does not take this tab's own change for one
  // from another tab.
  seen = durableStorage.getItem(STORAGE_KEYS.PRINTERS);
  if (chosen) durableStorage.setItem(STORAGE_KEYS.DEFAULT_PRINTER, chosen.id);
  else durableStorage.removeItem(STORAGE_KEYS.DEFAULT_PRINTER);
  printersChanged.emit();
}

/** A receipt printer that was set up as an office printer cuts and opens the drawer only when sent raw bytes. */
function movedToRawPrinting(printer: Printer): Printer {
  // Returning the same object tells reloadPrinters that nothing was changed, so a copy here would
  // cause a write at each load.
  if (printer.metadata?.transport !== 'desktop-host-system') return printer;
  const systemName = queueNameOf(printer) ?? '';
  if (![systemName, printer.name].some(isLikelyThermalName)) return printer;
  return {
    ...printer,
    type: 'usb',
    address: systemName,
    metadata: {
      ...printer.metadata,
      transport: 'desktop-host-raw',
      systemName,
      kind: 'queue',
      connectionType: 'usb',
      migratedFrom: 'desktop-host-system',
    },
  };
}

/** The set-up used to put the address into the name, where a 58 was taken for narrow paper, and could be saved as such. */
function withoutAddressInName(printer: Printer): Printer {
  const { name, address, type, profileId, paperChosen, paperSize } = printer;
  // The second pattern also finds a proposed name whose address has changed since. A typed name
  // such as "Receipt printer 58" matches neither and is left alone.
  const wasProposed = name === `${NETWORK_PRINTER_NAME} ${address}` || /^Receipt printer (\d+\.){3}\d+$/.test(name);
  if (type !== 'wifi' || !wasProposed) return printer;
  // Only the wide profile without a paper chosen by hand is put back to 80mm; otherwise the saved
  // size stands.
  const isWide = profileId === 'xprinter_80mm' && !paperChosen;
  return { ...printer, name: NETWORK_PRINTER_NAME, paperSize: isWide ? '80mm' : paperSize };
}

export const isPrinter = (value: unknown): value is Printer => isRecord(value) && typeof value.id === 'string';

durableKeyRestored.subscribe((key) => {
  if (key !== STORAGE_KEYS.PRINTERS) return;
  reloadPrinters();
  printersChanged.emit();
});

export function reloadPrinters(): void {
  seen = durableStorage.getItem(STORAGE_KEYS.PRINTERS);
  const stored = parseJson(seen);
  // When the stored text is no list, the printers in memory are kept rather than lost.
  const loaded = Array.isArray(stored) ? stored.filter(isPrinter) : (printers ?? []);
  const moved = loaded.map(movedToRawPrinting).map(withoutAddressInName);
  printers = withDefault(moved, durableStorage.getItem(STORAGE_KEYS.DEFAULT_PRINTER));
  // Must come after `seen` and `printers` are set: save asks for the default through getPrinters,
  // which would otherwise load again without end.
  if (moved.some((printer, at) => printer !== loaded[at])) save(printers);
}

/** Follows what another tab stores, or the next print here would write the old list back. */
export function getPrinters(): Printer[] {
  if (!printers || seen !== durableStorage.getItem(STORAGE_KEYS.PRINTERS)) reloadPrinters();
  return printers ?? [];
}

export function getDefaultPrinter(): Printer | null {
  return getPrinters().find(({ isDefault }) => isDefault) ?? null;
}

/** The printer with that id; without an id, the default one. */
export const findPrinter = (id?: string): Printer | null =>
  getPrinters().find((printer) => (id ? printer.id === id : printer.isDefault)) ?? null;

export function setDefaultPrinter(id: string): void {
  if (findPrinter(id)) save(getPrinters(), id);
}

export function addPrinterManual(fields: PrinterFields): Printer {
  const others = getPrinters();
  let stamp = nowMs();
  // Two printers added in the same millisecond would share an id. If printer_1000 and printer_1001
  // exist, the next one becomes printer_1002.
  while (findPrinter(`printer_${stamp}`)) stamp += 1;
  const isDefault = Boolean(fields.isDefault) || others.length === 0;
  const printer = { ...fields, id: `printer_${stamp}`, isDefault, connectionFailures: 0 };
  // Passing undefined lets save keep the present default.
  save([...others, printer], isDefault ? printer.id : undefined);
  return printer;
}

export function addPrinter(found: DiscoveredPrinter, options: AddPrinterOptions = {}): Printer {
  const { name, type, address, port, capabilities } = found;
  // The address alone decides; a known printer is returned as it is, and the options are not
  // applied to it.
  const known = getPrinters().find((printer) => printer.address === address);
  if (known) return known;
  const { transport, systemName, kind } = capabilities ?? {};
  // Metadata from the options comes last, so it wins over what the discovery found.
  const metadata = { capabilities, transport, systemName, kind, ...options.metadata };
  const paperSize = options.paperSize ?? '58mm';
  return addPrinterManual({ ...options, name, type, address, port, paperSize, enabled: true, metadata });
}

async function disconnect(printer: Printer): Promise<void> {
  await printerConnectionManager.disconnect(printer);
  await takeFromOthers(printer.id);
}

/**
 * Name, paper and profile are left out, so changing them keeps the connection. Metadata is
 * compared as text, so even another order of its keys counts as a new route.
 */
const routeOf = ({ type, address, port, metadata }: Printer) => JSON.stringify([type, address, port, metadata]);

/** A printer that is now reached another way is disconnected; the next job connects it anew. */
export async function updatePrinter(id: string, changes: Partial<Omit<Printer, 'id'>>): Promise<Printer | null> {
  const before = findPrinter(id);
  if (!before) return null;
  const after = { ...before, ...changes };
  const list = getPrinters().map((printer) => (printer.id === id ? after : printer));
  // Setting isDefault to false does not leave the list without a default, because save marks one
  // anew by id.
  save(list, changes.isDefault ? id : undefined);
  // The old record is passed, since the open connection belongs to the old address.
  if (routeOf(before) !== routeOf(after)) await disconnect(before);
  return findPrinter(id);
}

export async function removePrinter(id: string): Promise<boolean> {
  // An empty id must be stopped here, because findPrinter would answer it with the default
  // printer.
  const printer = id ? findPrinter(id) : null;
  if (!printer) return false;
  if (printer.type === 'device') throw new UserError('Built-in device printers cannot be removed');
  await disconnect(printer);
  // The list is read again after the wait, so that changes made during the disconnect are not
  // undone.
  save(getPrinters().filter((other) => other.id !== id));
  return true;
}
