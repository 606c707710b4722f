// How each kind of find is written down, and in which order finds are shown.
import { nowMs } from '#lib/time.ts';
import type { SystemPrinter } from '#platform/bridge/payloads.ts';
import { isLikelyThermalQueue, isVirtualOrOfficeQueue } from '#platform/bridge/queue-classifier.ts';
import { PRINTER_SERVICES } from '../transports/web-bluetooth.ts';
import type { FoundPrinter } from '../types.ts';
import type { Advertisement } from './radios.ts';

type Capabilities = NonNullable<FoundPrinter['capabilities']>;

/**
 * Shared by reference among the network finds that ofNetworkPrinter returns, so changing one
 * find's capabilities in place would change the others too.
 */
const WIFI_DEFAULTS: Capabilities = {
  paperSizes: ['80mm', '58mm'],
  supportsQRCode: true,
  supportsBarcode: true,
  supportsImage: true,
  supportsCashDrawer: true,
  supportsCutter: true,
  maxCharactersPerLine: 48,
};
/**
 * The spread has to come first, because later keys win: paper order, drawer and line length are
 * replaced, the other abilities stay as for WiFi.
 */
const BLUETOOTH_DEFAULTS: Capabilities = {
  ...WIFI_DEFAULTS,
  paperSizes: ['58mm', '80mm'],
  supportsCashDrawer: false,
  maxCharactersPerLine: 32,
};

/**
 * One match is enough. The second pattern takes short model names such as "MP-58": two to four
 * letters, then digits. None has the g flag, so test() carries no position from one name to the
 * next.
 */
const PRINTER_NAME_PATTERNS = [
  /print|pos|thermal|receipt|mtp|rpp|spp|label|barcode|ticket|mini|portable|mobile/i,
  /^[a-z]{2,4}([-_]?\d{2,4}|[-_][ivx]+$)/i,
  /^(epson|star|citizen|bixolon|sewoo|hprt|goojprt|munbyn|rongta|zj|jp|pt|bt|mp|wari|woosim|wep|milestone|nyear|netum)/i,
  /bt$|\bp[1-9]\b|^tm-/i,
];

export const matchesPrinterPatterns = (name: string): boolean => PRINTER_NAME_PATTERNS.some((sign) => sign.test(name));

/**
 * Strongest first, each with the least rssi it needs. ofAdvertisement takes the first that fits,
 * so -65 misses -50 and -60 and becomes "fair"; signalOrder uses the position as rank.
 */
const SIGNALS = [
  ['excellent', -50],
  ['good', -60],
  ['fair', -70],
  ['poor', -80],
] as const;

/**
 * The id comes from address and port alone, so adding the same pair again gives the same id, while
 * a second port on one address counts as another printer.
 */
export const ofNetworkPrinter = (address: string, port: number): FoundPrinter => ({
  id: `wifi_${address}_${port}`,
  name: `WiFi Printer (${address})`,
  type: 'wifi',
  address,
  port,
  source: 'manual',
  lastSeen: nowMs(),
  isPrinter: true,
  capabilities: WIFI_DEFAULTS,
});

/** Null for a queue that puts nothing on paper. */
export function ofSystemPrinter(queue: SystemPrinter): FoundPrinter | null {
  const name = queue.name.trim();
  // A name of nothing but spaces is dropped too, since the name also serves as address and as the
  // end of the id.
  if (!name || isVirtualOrOfficeQueue(queue)) return null;
  const shared = { name, address: name, lastSeen: nowMs(), isPrinter: true };
  const known = { ...WIFI_DEFAULTS, systemName: name, isDefaultSystemPrinter: queue.isDefault };
  // This test comes before the guess at the connection, so a thermal queue is stored as "usb" even
  // when its name mentions Bluetooth.
  if (isLikelyThermalQueue(queue)) {
    const capabilities = { ...known, transport: 'desktop-host-raw', kind: 'queue' } as const;
    return { ...shared, id: `desktop_host_raw_${name}`, type: 'usb', source: 'desktop_host_raw', capabilities };
  }
  const type = /bluetooth|bt\b/i.test(name) ? 'bluetooth' : 'wifi';
  const capabilities = { ...known, transport: 'desktop-host-system' } as const;
  return { ...shared, id: `desktop_host_${name}`, type, source: 'desktop_host_system', capabilities };
}

/** Null for a device without a name or a printer's service. */
export function ofAdvertisement({ id, rssi, serviceUUIDs, ...device }: Advertisement): FoundPrinter | null {
  // With || instead of ??, a name of blanks also gives way to localName.
  const name = device.name?.trim() || device.localName?.trim() || '';
  // Compares by substring, so a short known id is found inside a full UUID. The UUID is put in
  // lower case first, so the entries of PRINTER_SERVICES must be in lower case to match.
  const offersPrinting = serviceUUIDs?.some((uuid) =>
    PRINTER_SERVICES.some((known) => uuid.toLowerCase().includes(known)),
  );
  if (!name && !offersPrinting) return null;
  // Judged by name alone. A nameless device that offers a printer's service is listed, but with
  // isPrinter false and no capabilities.
  const isPrinter = matchesPrinterPatterns(name);
  return {
    id,
    name: name || `Bluetooth Device (${id.slice(-8)})`,
    type: 'bluetooth',
    address: id,
    source: 'ble_scan',
    signalStrength: SIGNALS.find(([, least]) => (rssi ?? -100) >= least)?.[0] ?? 'unknown',
    rssi,
    lastSeen: nowMs(),
    serviceUUIDs,
    isPrinter,
    capabilities: isPrinter ? BLUETOOTH_DEFAULTS : undefined,
  };
}

/**
 * A find with an unknown or absent signal gets 4, one place behind "poor" at 3.
 */
function signalOrder({ signalStrength }: FoundPrinter): number {
  const at = SIGNALS.findIndex(([label]) => label === signalStrength);
  return at < 0 ? SIGNALS.length : at;
}

/**
 * Printers come before other devices. Among equals the stronger signal wins, and with the same
 * signal the one seen last. Network finds carry no signal, so two of them are ordered by lastSeen.
 */
export const byRank = (a: FoundPrinter, b: FoundPrinter): number =>
  Number(b.isPrinter) - Number(a.isPrinter) ||
  (a.signalStrength === b.signalStrength ? b.lastSeen - a.lastSeen : signalOrder(a) - signalOrder(b));
