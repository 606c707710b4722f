// Turns a port or a queue into a printer that is saved and connected. Pairing it again updates the same record.

import type { PaperSize } from '#platform/bridge/paper.ts';
import { getDesktopHostApi } from '#platform/runtime.ts';
import { printerConnectionManager as connections } from '../connections.ts';
import { addPrinterManual, findPrinter, getPrinters, updatePrinter } from '../printer-list.ts';
import { DEFAULT_BAUD_RATE } from '../settings.ts';
import { openDesktopSerial, openRawQueue } from '../transports/desktop-links.ts';
import { ensure, type Link } from '../transports/link.ts';
import { webSerialLink } from '../transports/open-link.ts';
import { webBluetoothPrinter } from '../transports/web-bluetooth.ts';
import { PRINTER_USB_VENDORS, type SerialPort, webSerialPrinter } from '../transports/web-serial.ts';
import type { Printer, PrinterMetadata } from '../types.ts';
import { paperOfProfile, type UsbConfig } from './usb-configs.ts';

/**
 * Everything here may be left out: `keep` then fills in the profile, takes the paper from the
 * profile, and makes the printer the default unless `isDefault` is false.
 */
interface PairOptions {
  name?: string;
  profileId?: string;
  paperSize?: PaperSize;
  isDefault?: boolean;
}

/**
 * For a browser port the ids only help to find it, and the saved ones are read from the port
 * itself. For a desktop port they are saved as given here.
 */
interface PortOptions extends PairOptions {
  vendorId?: number;
  productId?: number;
  baudRate?: number;
}

/**
 * How a printer is reached. On pairing again these fields replace those of the saved record,
 * except the name, which `keep` chooses.
 */
type Route = Pick<Printer, 'name' | 'type' | 'address' | 'metadata'>;

/**
 * Taken by position, so the order of `PRINTER_USB_VENDORS` matters: moving an entry across the
 * seventh place changes which profile a newly chosen port starts with.
 */
const XPRINTER_VENDORS = PRINTER_USB_VENDORS.slice(0, 7);

/** A port that is held open would keep its old speed. */
async function release(isSame: (printer: Printer) => unknown): Promise<Printer | undefined> {
  const known = getPrinters().find(isSame);
  if (known) await connections.disconnect(known);
  return known;
}

/**
 * The name given by the caller wins, then the one already saved, then the one made up from the
 * route. Metadata is merged key by key: old keys survive unless the route names them, and a key
 * the route sets to undefined counts as named.
 */
async function keep(known: Printer | undefined, route: Route, options: PairOptions): Promise<Printer> {
  // A caller that gives no profile resets a known printer to `xprinter_80mm`, so one that wants
  // the saved profile kept has to pass it in.
  const { profileId = 'xprinter_80mm', paperSize = paperOfProfile(profileId), isDefault = true } = options;
  const name = options.name || known?.name || route.name;
  const fields = {
    ...route,
    name,
    profileId,
    paperSize,
    isDefault,
    metadata: { ...known?.metadata, ...route.metadata },
  };
  // A record that can no longer be updated is added afresh, the same as one that was never known.
  const updated = known && (await updatePrinter(known.id, fields));
  return updated ?? addPrinterManual({ ...fields, characterSet: 'utf8', enabled: true });
}

/**
 * For links that pairing opened by itself. The connection manager did not make them, so it has to
 * be told, or it would not know the printer is connected.
 */
function connected(printer: Printer, link: Link): Printer {
  connections.markExternallyConnected(printer, link);
  return printer;
}

async function pairBrowserPort(port: SerialPort, options: PortOptions, whenRefused: string): Promise<Printer> {
  const { usbVendorId, usbProductId } = port.getInfo();
  const { portId: address, name } = webSerialPrinter.getPortInfo(port);
  // Ids recognise a printer whose address has changed. Without the check on `usbVendorId`, a port
  // with no ids would equal every saved serial printer that has none, as undefined matches
  // undefined.
  const hasIds = ({ metadata }: Printer) =>
    usbVendorId && metadata?.usbVendorId === usbVendorId && metadata.usbProductId === usbProductId;
  const known = await release(
    (printer) => printer.type === 'serial' && (printer.address === address || hasIds(printer)),
  );
  // Opened before anything is saved, so a refused port leaves no new record behind.
  ensure(await webSerialPrinter.connect(port, options.baudRate), whenRefused);
  const metadata: PrinterMetadata = {
    usbVendorId,
    usbProductId,
    transport: 'web-serial',
    baudRate: webSerialPrinter.getConnectionInfo(port)?.baudRate ?? options.baudRate,
    connectionType: usbVendorId ? 'usb' : 'bluetooth_spp',
  };
  // The given name goes into the route and is blanked in the options, so a saved name beats it. A
  // printer saved as “Kitchen” and paired again as “USB printer” stays “Kitchen”.
  const printer = await keep(
    known,
    { name: options.name || name, type: 'serial', address, metadata },
    { ...options, name: undefined },
  );
  return connected(printer, webSerialLink(port));
}

/** Through the browser's chooser; null when the user picks nothing. */
export async function pairUsbSerialPrinter({ usbOnly = true, ...options }: PairOptions & { usbOnly?: boolean } = {}) {
  ensure(
    webSerialPrinter.isSupported(),
    'USB/serial printing is not supported in this browser. Use Chrome, Edge, or the desktop app.',
  );
  const port = await webSerialPrinter.requestPrinter(usbOnly);
  if (!port) return null;
  // A port that reports no vendor is looked up as 0. The result is only a starting point: a
  // profile passed by the caller wins.
  const usual = XPRINTER_VENDORS.includes(port.getInfo().usbVendorId ?? 0) ? 'xprinter_80mm' : 'escpos_standard';
  const refused = 'Could not open the serial port. Check the cable and try again.';
  return pairBrowserPort(port, { ...options, profileId: options.profileId ?? usual }, refused);
}

/** Null when the browser allows no such port. */
export async function pairAuthorizedWebSerialPrinter(options: PortOptions): Promise<Printer | null> {
  const port = await webSerialPrinter.findAuthorizedPort(options.vendorId, options.productId);
  const refused = 'Could not open the USB printer. Unplug it, plug it back in, and try again.';
  return port && pairBrowserPort(port, options, refused);
}

export async function pairDesktopHostSerialPrinter(options: PortOptions & { path: string }): Promise<Printer> {
  const host = getDesktopHostApi();
  ensure(host?.serialOpen, 'Desktop USB printing is not available. Try Chrome/Edge or reinstall the desktop app.');
  const { path, baudRate = DEFAULT_BAUD_RATE, vendorId: usbVendorId, productId: usbProductId } = options;
  // The path is compared with both the address and the metadata, so a record that holds it in
  // either place is updated and not doubled.
  const known = await release(
    ({ type, address, metadata }) => type === 'serial' && [address, metadata?.path].includes(path),
  );
  const route: Route = {
    name: `USB Printer (${path})`,
    type: 'serial',
    address: path,
    metadata: { path, transport: 'desktop-host-serial', baudRate, usbVendorId, usbProductId, connectionType: 'usb' },
  };
  // The link is opened from the route, before saving: if the port does not open, the error leaves
  // the list without a new record.
  const link = await openDesktopSerial(host, route);
  return connected(await keep(known, route, options), link);
}

export async function pairDesktopHostRawPrinter(options: PairOptions & { systemName: string }): Promise<Printer> {
  ensure(
    getDesktopHostApi()?.rawPrintWrite,
    'Windows RAW printing is not available. Use the desktop app on Windows, or connect via COM / Wi‑Fi.',
  );
  // Trimmed before both the check and the search, so a name of spaces is refused and “XP-80C ”
  // finds the record of “XP-80C”.
  const systemName = options.systemName.trim();
  ensure(systemName, 'Windows printer name is required');
  const transport = 'desktop-host-raw';
  const known = await release(
    ({ address, metadata }) => metadata?.transport === transport && [address, metadata.systemName].includes(systemName),
  );
  const metadata = { transport, systemName, kind: 'queue', connectionType: 'usb' } as const;
  const printer = await keep(known, { name: systemName, type: 'usb', address: systemName, metadata }, options);
  // Unlike the serial case, the queue is opened from the saved printer, so `keep` has to come
  // first.
  return connected(printer, await openRawQueue(printer));
}

/** Through the browser's chooser; null when the user picks nothing. */
export async function pairBluetoothPrinter(options: Pick<PairOptions, 'isDefault'> = {}): Promise<Printer | null> {
  const device = await webBluetoothPrinter.requestPrinter();
  if (!device) return null;
  ensure(await webBluetoothPrinter.connect(device), 'Failed to establish Bluetooth connection');
  const known = getPrinters().find(({ type, address }) => type === 'bluetooth' && address === device.id);
  const route: Route = { name: device.name || 'Bluetooth Printer', type: 'bluetooth', address: device.id };
  // Passing the saved profile stops `keep` from falling back to its 80 mm default. The paper is
  // worked out from that profile again: a first pairing gets 58 mm.
  const printer = await keep(known, route, { ...options, profileId: known?.profileId ?? 'xprinter_58mm' });
  await connections.connect(printer);
  return printer;
}

/** Moves a printer to other settings; a serial port is opened again at the new speed. Null for an unknown id. */
export async function applyUsbAutoConfig(
  id: string,
  { profileId, paperSize, baudRate }: Pick<UsbConfig, 'profileId' | 'paperSize' | 'baudRate'>,
): Promise<Printer | null> {
  const before = findPrinter(id);
  // Speed means something to a serial port only, so for other printers `baudRate` is dropped and
  // the connection is left as it is.
  if (before?.type !== 'serial') return updatePrinter(id, { profileId, paperSize });
  await connections.disconnect(before);
  // The old metadata is carried along because the path, the transport and the USB ids in it are
  // needed below to find the port again.
  const printer = await updatePrinter(id, { profileId, paperSize, metadata: { ...before.metadata, baudRate } });
  if (!printer) return null;

  const host = getDesktopHostApi();
  if (host?.serialOpen && printer.metadata?.transport === 'desktop-host-serial') {
    // The new settings are already saved by now, and a failure here does not undo them.
    const link = await openDesktopSerial(host, printer).catch((error) => {
      console.error('[PrinterService] Desktop baud switch failed:', error);
      throw error;
    });
    return connected(printer, link);
  }
  const port = await webSerialPrinter.findAuthorizedPort(printer.metadata?.usbVendorId, printer.metadata?.usbProductId);
  // With no allowed port to open, the printer is returned with its new settings but not connected.
  if (!port) return printer;
  ensure(await webSerialPrinter.reconnectAtBaud(port, baudRate), 'Could not reconnect USB printer at new speed.');
  return connected(printer, webSerialLink(port));
}
