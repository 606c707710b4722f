// What travels on the channels: plain data only, copied across.

/** Whole numbers from 0 to 255, one for each byte. */
export type Bytes = number[];

/**
 * Without a type argument this is just `{ ok: true }`, as an intersection with `unknown` adds
 * nothing.
 */
export type Ok<Fields = unknown> = { ok: true } & Fields;
/**
 * Test `ok` before reading further: the fields exist on one branch and `error` on the other.
 */
export type Outcome<Fields = unknown> = Ok<Fields> | { ok: false; error: string };

/** In place of an answer, as Electron brings nothing of an error across but its text. The page's request rejects with it. */
export interface Failed {
  failure: { message: string; code: string };
}

export interface HostEnv {
  platform: string;
  arch: string;
  appVersion: string;
  isPackaged: boolean;
}

export interface HttpCacheStats {
  bytes: number | null;
  maxBytes: number;
  measurable: boolean;
}

/**
 * The status decides which fields exist, so narrow on it before reading `version`, `percent` or
 * `error`. Release notes have no known shape and need a check before use.
 */
export type HostUpdateState =
  | { status: 'idle' | 'checking' }
  | { status: 'available'; version: string; releaseNotes?: unknown }
  | { status: 'not-available' | 'downloaded'; version: string }
  | { status: 'downloading'; percent: number; transferred: number; total: number }
  | { status: 'error'; error: string };

/**
 * The intersection applies to each member of the union, so narrowing by `status` still works here.
 */
export type HostUpdateStatus = HostUpdateState & { source: 'desktop-host' };

export type PowerEvent = 'suspend' | 'resume' | 'lock-screen' | 'unlock-screen';

export interface HtmlPrintOptions {
  jobName?: string;
  deviceName?: string;
  silent?: boolean;
  /** "80mm", "58mm", a page-size name such as "A4", or a size in micrometres. */
  paperSize?: string | { width: number; height: number };
  marginsType?: 'default' | 'none' | 'printableArea' | 'custom';
  copies?: number;
}

export interface SystemPrinter {
  name: string;
  displayName: string;
  description: string;
  isDefault: boolean;
  options?: Record<string, string>;
}

/**
 * With `options` dropped, the queue classifier can judge such an entry by its names and
 * description alone.
 */
export interface RawPrinter extends Omit<SystemPrinter, 'options'> {
  likelyThermal: boolean;
  kind: 'queue';
}

export interface RawPrinterList {
  supported: boolean;
  printers: RawPrinter[];
  reason?: 'not_windows' | 'ffi_unavailable' | 'no_queue' | 'list_failed';
  queueCount?: number;
  error?: string;
}

/**
 * The code lets a caller branch without matching the words of `error`. The type ties none of the
 * optional details to a particular code, so each may be absent.
 */
export interface RawPrintFailure {
  ok: false;
  error: string;
  code:
    | 'invalid_printer_name'
    | 'path_targets_not_allowed'
    | 'empty_payload'
    | 'payload_too_large'
    | 'unknown_queue'
    | 'not_windows'
    | 'ffi_unavailable'
    | 'open_failed'
    | 'start_doc_failed'
    | 'start_page_failed'
    | 'write_failed'
    | 'end_doc_failed'
    | 'exception';
  size?: number;
  max?: number;
  printerName?: string;
  jobId?: number;
  win32Error?: number;
  stage?: string;
  bytesWritten?: number;
}

/**
 * Failures may carry a job id and a byte count too, so their presence is no sign of success: `ok`
 * alone decides.
 */
export type RawPrintResult = Ok<{ printerName: string; jobId: number; bytesWritten: number }> | RawPrintFailure;

export interface SerialPortInfo {
  path: string;
  /**
   * This and the other optional texts can be missing or null, so a check for `undefined` alone is
   * not enough.
   */
  manufacturer?: string | null;
  serialNumber?: string | null;
  vendorId?: string | null;
  productId?: string | null;
  friendlyName?: string | null;
  likelyXPrinter: boolean;
}

export interface SerialPortList {
  supported: boolean;
  ports: SerialPortInfo[];
  reason?: 'serial_library_not_installed';
  error?: string;
}

export type MenuAction = 'force-sync' | 'print-test' | 'printer-reconnect' | 'open-printer-setup';

export interface MenuActionMessage {
  action: MenuAction;
  payload?: unknown;
}

export interface CustomerDisplayInfo {
  displayCount: number;
  hasSecondary: boolean;
  /**
   * The type does not tie this to `hasSecondary`, so test the bounds themselves for null.
   */
  secondaryBounds: { x: number; y: number; width: number; height: number } | null;
}

interface CustomerDisplayItem {
  name: string;
  quantity: number;
  lineTotalCents: number;
  unitLabel: string | null;
}

/**
 * Each message is a whole state and not a change to the last one: even in 'idle' mode the items
 * and the total must be given.
 */
export interface CustomerDisplayState {
  mode: 'cart' | 'idle';
  storeName: string;
  logoUrl: string | null;
  currencyCode: string;
  items: CustomerDisplayItem[];
  totalCents: number;
}
