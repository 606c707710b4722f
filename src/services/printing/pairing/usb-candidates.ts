// Everything on a USB cable that could be a receipt printer, named for a shopkeeper.
import { attempt } from '#lib/attempt.ts';
import { dotted, firstText } from '#lib/values.ts';
import type { RawPrinter, SerialPortInfo } from '#platform/bridge/payloads.ts';
import { getDesktopHostApi } from '#platform/runtime.ts';
import { PRINTER_USB_VENDORS, type SerialPort, webSerialPrinter } from '../transports/web-serial.ts';
import type { UsbSource } from './usb-configs.ts';

/**
 * `source` decides which optional fields are filled: `path` for a desktop port, `systemName` and
 * `rawKind` for a Windows queue, `portId` for a port the browser already allows. Connecting relies
 * on that to choose its way.
 */
export interface UsbCandidate {
  id: string;
  label: string;
  detail: string;
  recommended: boolean;
  source: UsbSource;
  path?: string;
  systemName?: string;
  rawKind?: 'queue';
  vendorId?: number;
  productId?: number;
  portId?: string;
}

interface UsbDiscovery {
  webSerialSupported: boolean;
  desktopHostSerialSupported: boolean;
  desktopHostRawSupported: boolean;
  /**
   * The host's own count if it gives one, otherwise the length of its list. It may exceed the
   * queues offered, since nameless and repeated ones are left out.
   */
  rawQueueCount: number;
  /**
   * A listing that failed also counts as `unsupported`. `found` means any queue at all, not a
   * likely receipt printer.
   */
  rawQueueState: 'found' | 'none' | 'unsupported';
  /** Windows queues that do not look like receipt printers. */
  selectableQueues: UsbCandidate[];
  candidates: UsbCandidate[];
  /**
   * Looks at `candidates` only, so it can be `none` while `selectableQueues` still has something
   * to offer.
   */
  status: 'unsupported' | 'none' | 'found';
  statusLine: string;
  helpSteps: string[];
}

const TAG = '[UsbSetup]';

/**
 * Keys are decimal: 6790 is the 1A86 that Windows shows. Undefined is allowed as a key so that a
 * port without a vendor can be looked up without a check.
 */
const VENDOR_LABELS = new Map<number | undefined, string>([
  ...[6790, 1659, 4292, 1027].map((id) => [id, 'USB adapter'] as const),
  ...[1046, 1155].map((id) => [id, 'Thermal printer chip'] as const),
  [5380, 'GOOJPRT'],
  [1208, 'Epson'],
  [1305, 'Star'],
]);

const FIRST_STEPS = [
  'Make sure the printer is powered ON and paper is loaded.',
  'Unplug the USB cable, wait 3 seconds, plug it back in.',
];
const DRIVER_STEPS = [
  ...FIRST_STEPS,
  'On Windows: open Settings → Bluetooth & devices → Printers & scanners. If the receipt printer is missing, add it or install the XPrinter bill/receipt driver, then try again.',
  'If Windows only shows “USB Printing Support” in Device Manager and no printer in Printers & scanners, install the manufacturer’s Windows driver (XPrinter “Bill product driver”), then rescan.',
  'You can also connect over Wi‑Fi (port 9100) if your printer supports it.',
];
const GENERAL_STEPS = [
  ...FIRST_STEPS,
  'Use the USB cable that came with the printer (or a data cable, not charge-only).',
  'On Windows: Tavo can use a COM port or a Windows printer queue (e.g. Printer-58 / XPrinter). If neither appears, add the printer in Windows Settings or install the receipt driver.',
  'Prefer the desktop app or Chrome/Edge (not Safari).',
];
const UNSUPPORTED_STEPS = [
  'Open Tavo POS in the desktop app, or in Chrome / Edge.',
  'Safari and Firefox cannot connect to USB thermal printers.',
  'You can still print receipts as PDF or use Wi‑Fi if your printer supports it.',
];

const isPrinterVendor = (vendorId?: number): boolean => PRINTER_USB_VENDORS.some((id) => id === vendorId);
/**
 * Connecting cuts this ending off again to get the printer's name. If the wording changes here and
 * not there, it ends up in saved names.
 */
const marked = (label: string, recommended: boolean): string => (recommended ? `${label} — recommended` : label);

/**
 * Text is read as hexadecimal, so '7523' becomes 29987, the number a browser reports for the same
 * device. Numbers pass unchanged; null, empty or unreadable text gives undefined.
 */
function readUsbId(id: string | number | null | undefined): number | undefined {
  const value = typeof id === 'number' ? id : Number.parseInt(id ?? '', 16);
  return Number.isNaN(value) ? undefined : value;
}

type PortNames = Partial<Pick<SerialPortInfo, 'friendlyName' | 'manufacturer' | 'path'>>;

export function formatUsbPortLabel(port: PortNames & { vendorId?: number; recommended?: boolean }) {
  const vendor = VENDOR_LABELS.get(port.vendorId);
  // Outside Windows a port has no name but its path.
  const friendlyName = port.friendlyName?.startsWith('/') ? null : port.friendlyName;
  // The port number goes first, then everything from the chip's name onwards: “USB-SERIAL CH340
  // (COM3)” ends as “USB printer”. Text in front of the chip's name stays.
  let label = (firstText(friendlyName, port.manufacturer, vendor) ?? 'USB printer')
    .replace(/\(COM\d+\)/gi, '')
    .replace(/(USB[- ]?Serial|QinHeng|CH340).*/i, 'USB printer')
    .trim();
  // Catches what is left when the name was nothing but a port, such as “COM3” or “(COM3)”.
  if (/^(COM\d+)?$/i.test(label)) label = port.recommended ? 'Receipt printer' : 'USB printer';
  // The vendor is added only where the label does not already speak of USB.
  const detail = dotted(port.path, !/usb/i.test(label) && vendor) || 'Plugged in via USB';
  // The caller adds its own mark to a recommended label, so one that came with the name is taken
  // off to avoid showing it twice.
  return { label: port.recommended ? label.replace(/\s*\(recommended\)/i, '') : label, detail };
}

export const formatRawQueueLabel = ({ name, displayName }: Partial<RawPrinter>) => ({
  label: firstText(displayName, name) ?? 'Windows receipt printer',
  detail: 'Windows printer queue',
});

function ofHostPort(port: SerialPortInfo): UsbCandidate {
  const { path } = port;
  const ids = { vendorId: readUsbId(port.vendorId), productId: readUsbId(port.productId) };
  const recommended = port.likelyXPrinter || isPrinterVendor(ids.vendorId);
  // The order of the spreads matters: `ids` comes after `port`, so the numbers replace the host's
  // text and the vendor can be looked up.
  const { label, detail } = formatUsbPortLabel({ ...port, ...ids, recommended });
  return {
    id: `desktop-host:${path}`,
    label: marked(label, recommended),
    detail,
    recommended,
    source: 'desktop_host',
    path,
    ...ids,
  };
}

/**
 * Takes the trimmed name separately because `queue.name` may still have spaces around it, and
 * pairing finds a saved queue by this name.
 */
function ofQueue(systemName: string, queue: RawPrinter): UsbCandidate {
  const { label, detail } = formatRawQueueLabel(queue);
  const recommended = Boolean(queue.likelyThermal);
  const id = `desktop-host-raw:${systemName}`;
  return {
    id,
    label: marked(label, recommended),
    detail,
    recommended,
    source: 'desktop_host_raw',
    systemName,
    rawKind: 'queue',
  };
}

/**
 * The label says “already allowed” even when the vendor makes it recommended; that then shows only
 * in the sorting.
 */
function ofAllowedPort(port: SerialPort): UsbCandidate {
  const { usbVendorId: vendorId, usbProductId: productId } = port.getInfo();
  return {
    id: `web:${vendorId ?? 0}:${productId ?? 0}`,
    label: `${VENDOR_LABELS.get(vendorId) ?? 'USB printer'} — already allowed`,
    detail: vendorId ? 'Previously selected on this computer' : 'Previously selected serial port',
    recommended: isPrinterVendor(vendorId),
    source: 'web_serial_paired',
    vendorId,
    productId,
    portId: `usb-${vendorId ?? 0}-${productId ?? 0}`,
  };
}

type Verdict = Pick<UsbDiscovery, 'status' | 'statusLine' | 'helpSteps'>;

function verdictOn(found: Omit<UsbDiscovery, keyof Verdict>): Verdict {
  if (!found.webSerialSupported && !found.desktopHostSerialSupported && !found.desktopHostRawSupported) {
    const statusLine = 'This browser cannot talk to USB receipt printers.';
    return { status: 'unsupported', statusLine, helpSteps: UNSUPPORTED_STEPS };
  }
  const { length } = found.candidates;
  if (length > 0) {
    const statusLine = length === 1 ? 'Found 1 USB connection.' : `Found ${length} USB connections.`;
    return { status: 'found', statusLine, helpSteps: GENERAL_STEPS };
  }
  // True only when the host can list queues, lists none, and offers no serial ports either. A
  // queue in the list, even an unlikely one, rules it out, so the driver steps never go with the
  // line about choosing a Windows printer.
  const lacksDriver = found.rawQueueState === 'none' && !found.desktopHostSerialSupported;
  const nothing = lacksDriver
    ? 'No Windows printer queue found for this USB printer yet.'
    : 'No USB printer detected yet.';
  const others = 'No recommended receipt printer found yet — you can choose a Windows printer.';
  const statusLine = found.selectableQueues.length > 0 ? others : nothing;
  return { status: 'none', statusLine, helpSteps: lacksDriver ? DRIVER_STEPS : GENERAL_STEPS };
}

/** Never throws: a source that fails adds nothing. */
export async function discoverUsbCandidates(): Promise<UsbDiscovery> {
  const host = getDesktopHostApi();
  // The three lists are asked for together. Without a desktop host the optional calls give
  // undefined, which is handled below like a source that failed.
  const [serial, raw, allowed = []] = await Promise.all([
    attempt(`${TAG} Failed to list serial ports:`, () => host?.serialListPorts?.()),
    attempt(`${TAG} Failed to list Windows queues:`, () => host?.rawPrintList?.()),
    attempt(`${TAG} Failed to list the allowed ports:`, webSerialPrinter.getPairedPrinters),
  ]);
  const listed = raw?.printers ?? [];
  // Keyed by the trimmed name, so names that differ only in outer spaces become one queue: the
  // later entry's details, at the earlier one's place. An empty name is dropped on the next line.
  const byName = new Map(listed.map((queue) => [queue.name.trim(), queue]));
  const queues = [...byName].flatMap(([name, queue]) => (name ? ofQueue(name, queue) : []));

  const candidates = [...(serial?.ports ?? []).map(ofHostPort), ...queues.filter((queue) => queue.recommended)];
  for (const port of allowed.map(ofAllowedPort)) {
    const isSame = (other: UsbCandidate) => other.vendorId === port.vendorId && other.productId === port.productId;
    // A port without a vendor id cannot be compared, so it is always added. The list grows as the
    // loop runs, so two allowed ports with the same ids also leave just one entry.
    if (!port.vendorId || !candidates.some(isSame)) candidates.push(port);
  }

  const whenSupported = listed.length > 0 ? 'found' : 'none';
  // Sorting keeps the order among equals, so both the recommended and the rest run from desktop
  // ports through queues to browser ports.
  const found = {
    webSerialSupported: webSerialPrinter.isSupported(),
    desktopHostSerialSupported: Boolean(serial?.supported),
    desktopHostRawSupported: Boolean(raw?.supported),
    rawQueueCount: raw?.queueCount ?? listed.length,
    rawQueueState: raw?.supported ? whenSupported : 'unsupported',
    selectableQueues: queues.filter((queue) => !queue.recommended),
    candidates: candidates.sort((a, b) => Number(b.recommended) - Number(a.recommended)),
  } as const;
  return { ...found, ...verdictOn(found) };
}
