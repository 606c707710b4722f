import type { PaperSize } from '#platform/bridge/paper.ts';
import type { ReceiptOptions } from './receipt/types.ts';

type PrinterType = 'bluetooth' | 'wifi' | 'usb' | 'serial' | 'device';

export interface PrinterMetadata {
  capabilities?: object;
  transport?: 'web-serial' | 'desktop-host-serial' | 'desktop-host-raw' | 'desktop-host-system';
  /** The name of the system's print queue. */
  systemName?: string;
  kind?: string;
  /** Of the serial port. */
  path?: string;
  baudRate?: number;
  usbVendorId?: number;
  usbProductId?: number;
  connectionType?: 'usb' | 'bluetooth_spp';
  migratedFrom?: 'desktop-host-system';
  /** These describe a printer inside a handheld terminal. */
  driverKey?: string;
  vendor?: string;
  model?: string;
  paperSize?: PaperSize;
  cashDrawerSupport?: boolean;
  detectionConfidence?: 'high' | 'medium' | 'low';
  notes?: string;
}

export interface Printer {
  id: string;
  name: string;
  type: PrinterType;
  /** A Bluetooth address, a host, a serial port or a queue's name. */
  address: string;
  port?: number;
  paperSize: PaperSize;
  /** By hand, so that the printer's name no longer decides. */
  paperChosen?: boolean;
  characterSet?: string;
  profileId?: string;
  /** Only an enabled printer stands in for one that fails. */
  enabled: boolean;
  isDefault: boolean;
  connectionFailures: number;
  lastPrintTime?: number;
  scaleFactor?: number;
  metadata?: PrinterMetadata;
  serviceUUID?: string;
  characteristicUUID?: string;
}

export interface DiscoveredPrinter extends Pick<Printer, 'name' | 'type' | 'address' | 'port'> {
  capabilities?: Pick<PrinterMetadata, 'transport' | 'systemName' | 'kind'>;
}

interface PrinterCapabilities extends NonNullable<DiscoveredPrinter['capabilities']> {
  paperSizes: PaperSize[];
  supportsQRCode: boolean;
  supportsBarcode: boolean;
  supportsImage: boolean;
  supportsCashDrawer: boolean;
  supportsCutter: boolean;
  maxCharactersPerLine: number;
  isDefaultSystemPrinter?: boolean;
}

/** What a search for printers reports. */
export interface FoundPrinter extends DiscoveredPrinter {
  id: string;
  source: 'cached' | 'ble_scan' | 'manual' | 'desktop_host_raw' | 'desktop_host_system';
  signalStrength?: 'excellent' | 'good' | 'fair' | 'poor' | 'unknown';
  rssi?: number;
  lastSeen: number;
  serviceUUIDs?: string[];
  /** False for another kind of Bluetooth device. */
  isPrinter: boolean;
  capabilities?: PrinterCapabilities;
}

export type ConnectionStatus = 'connected' | 'connecting' | 'disconnected' | 'error';

export interface PrinterStatus {
  printerId: string;
  status: ConnectionStatus;
  isOnline: boolean;
  lastChecked: number;
  errorMessage?: string;
}

export type PrintPriority = 'high' | 'normal' | 'low';

export interface PrintOptions extends ReceiptOptions {
  printerId?: string;
  /** False: fail rather than keep the job for later. */
  queueIfOffline?: boolean;
  /** False: a printer that only the browser's device chooser could connect counts as out of reach. */
  mayAsk?: boolean;
  priority?: PrintPriority;
  copies?: number;
  openCashDrawer?: boolean;
  beep?: boolean;
  cutPaper?: boolean;
  /** Which slip it is, so that nobody gets it twice. */
  slip?: string;
}

export interface PrintResult {
  /** Sent or queued. */
  success: boolean;
  jobId?: string;
  printerId?: string;
  duration?: number;
  queued?: boolean;
  /** Handed to the print dialog, which tells the user the rest. */
  viaDialog?: boolean;
  /** The name of the printer that it came out of, where its own has just failed. */
  standIn?: string;
  /** It should have opened the drawer, but that belongs to the printer that failed. */
  drawerStayedShut?: boolean;
  /** Why its own printer prints nothing, though it is connected: “says …”. */
  problem?: string;
  error?: string;
}
