import type {
  Bytes,
  CustomerDisplayInfo,
  CustomerDisplayState,
  HostEnv,
  HostUpdateStatus,
  HtmlPrintOptions,
  HttpCacheStats,
  MenuActionMessage,
  Ok,
  Outcome,
  PowerEvent,
  RawPrinterList,
  RawPrintResult,
  SerialPortList,
  SystemPrinter,
} from './payloads.ts';

/** Adds a listener and returns the function that removes it. */
type Listen<Payload> = (callback: (payload: Payload) => void) => () => void;

/** `desktopHostAPI` of the main page. Serial and TCP requests reject on failure; the others answer with a record. */
export interface DesktopHostApi {
  isDesktopHost: true;
  versions: { chrome: string; desktopHost: string };
  ping(): Promise<Ok<{ timestamp: string; isPackaged: boolean }>>;
  getEnv(): Promise<HostEnv>;
  getHttpCacheStats(): Promise<HttpCacheStats>;
  openExternal(url: string): Promise<Outcome>;
  checkForUpdates(): Promise<Outcome<{ result: unknown }>>;
  installUpdate(): Promise<Outcome | undefined>;
  printHtml(html: string, optionsOrJobName?: HtmlPrintOptions | string): Promise<boolean>;
  getPrinters(): Promise<SystemPrinter[]>;
  rawPrintList(): Promise<RawPrinterList>;
  rawPrintWrite(job: { printerName: string; data: Bytes }): Promise<RawPrintResult>;
  /** True on every platform: real support is learned from `rawPrintList`. */
  rawPrint: true;
  serialListPorts(): Promise<SerialPortList>;
  serialOpen(port: { path: string; baudRate?: number }): Promise<Ok<{ path: string; baudRate?: number }>>;
  serialWrite(job: { path: string; data: Bytes }): Promise<true>;
  serialClose(path: string): Promise<true>;
  /** Answers the id of the new connection. `isNew`: what is known of the printer at that address no longer counts. */
  tcpConnect(target: { host: string; port?: number; isNew?: boolean }): Promise<string>;
  tcpWrite(job: { id: string; data: Bytes }): Promise<true>;
  tcpClose(id: string): Promise<true>;
  closeAllPeripherals(): Promise<Ok>;
  tcpPrint: true;
  onUpdateStatus: Listen<HostUpdateStatus>;
  onPowerMonitorEvent: Listen<PowerEvent>;
  /** The callback says whether the window may close; one that fails lets it close. */
  onBeforeClose(callback: () => boolean | Promise<boolean>): () => void;
  notifyCloseGuardReady(): Promise<Ok>;
  /** Has the page's storage written to disk now. */
  flushStorage(): Promise<Ok>;
  onMenuAction: Listen<MenuActionMessage>;
  log(level: string, source: string, message: string): void;
  writePendingUploadsBackup(contents: string): Promise<Outcome<{ path: string }>>;
  readPendingUploadsBackup(): Promise<Outcome<{ contents: string | null; path?: string }>>;
  clearPendingUploadsBackup(): Promise<Outcome>;
  getCustomerDisplayInfo(): Promise<CustomerDisplayInfo>;
  openCustomerDisplay(): Promise<Outcome & CustomerDisplayInfo>;
  closeCustomerDisplay(): Promise<Ok>;
  pushCustomerDisplayState(state: CustomerDisplayState): Promise<{ ok: boolean }>;
  onCustomerDisplayUnavailable: Listen<{ reason: 'secondary-display-lost' }>;
}

/** `customerDisplayAPI` of the second window. */
export interface CustomerDisplayApi {
  onUpdate: Listen<CustomerDisplayState>;
}

declare global {
  var __DESKTOP_HOST__: boolean | undefined;
  var desktopHostAPI: DesktopHostApi | undefined;
  var customerDisplayAPI: CustomerDisplayApi | undefined;
}
