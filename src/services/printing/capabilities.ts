// Which ways of printing this device has.
import { isDesktopHost } from '#platform/runtime.ts';

/**
 * An entry holds the label first and the description second. The keys make up PrintMethod, so a
 * method added here must also be added to WITHOUT_HARDWARE before the code type-checks.
 */
const PRINT_METHODS = {
  usb_serial: [
    'USB cable',
    'Plug in via USB. Works with COM ports or a Windows printer queue (Printer-58 / XPrinter).',
  ],
  bluetooth_ble: ['Bluetooth (BLE)', 'Wireless BLE printers (many portable XPrinter models).'],
  bluetooth_spp: ['Bluetooth (paired)', 'Pair in system Bluetooth settings, then connect here.'],
  wifi_tcp: ['Wi‑Fi / Network', 'Printer on the same network (usually port 9100).'],
  device_builtin: ['Built-in printer', 'Sunmi and similar devices with an internal printer.'],
  desktop_host_system: ['System printer (office)', 'Windows/macOS printers — OK for A4, limited for thermal receipts.'],
  fallback_pdf: ['Share PDF', 'Share or save a PDF receipt (best on iPhone / Safari).'],
  fallback_browser: ['AirPrint / Print', 'Open the system print dialog (AirPrint on iOS).'],
};

type PrintMethod = keyof typeof PRINT_METHODS;

interface PrintCapabilities {
  runtime: 'desktop_host' | 'ios' | 'pwa';
  methods: Record<PrintMethod, boolean>;
  notices: string[];
  recommended: PrintMethod;
  digitalOnly: boolean;
}

/**
 * A Map takes any string without finding inherited object members such as "toString". An unknown
 * method is shown under its own name, with an empty description.
 */
const METHOD_TEXTS = new Map(Object.entries(PRINT_METHODS));

export const methodLabel = (method: string): string => METHOD_TEXTS.get(method)?.[0] ?? method;
export const methodDescription = (method: string): string => METHOD_TEXTS.get(method)?.[1] ?? '';

const userAgent = (): string => globalThis.navigator?.userAgent ?? '';
/**
 * This tests that the API exists, not that a device is attached or permission was given.
 */
const browserOffers = (api: 'serial' | 'bluetooth'): boolean => api in (globalThis.navigator ?? {});

export const isIOSWebClient = (): boolean => /iPad|iPhone|iPod/.test(userAgent());

/**
 * Chrome and Edge also carry "Safari" in their user agent, hence the exclusions. On iOS the
 * browser's name does not matter: "iPhone CriOS" counts as Safari here.
 */
export const isSafariBrowser = (): boolean =>
  isIOSWebClient() || (/Safari/.test(userAgent()) && !/Chrome|Chromium|Edg|OPR|Firefox/.test(userAgent()));

/**
 * Methods left out of hardware count as unavailable once they are laid over WITHOUT_HARDWARE.
 */
type Reach = Pick<PrintCapabilities, 'notices' | 'digitalOnly'> & { hardware: Partial<PrintCapabilities['methods']> };

const desktopReach = (): Reach => ({
  hardware: { usb_serial: true, wifi_tcp: true, desktop_host_system: true, bluetooth_spp: browserOffers('serial') },
  notices: [
    'USB cable: COM/serial or a Windows printer queue (e.g. Printer-58 / XPrinter) with raw ESC/POS.',
    'System / office printers use HTML print and may not cut paper or print QR codes.',
  ],
  digitalOnly: false,
});

const safariReach = (): Reach => ({
  hardware: {},
  notices: [
    'This device cannot connect to USB or Bluetooth thermal printers (Safari / iOS limit).',
    'After each sale, use Share PDF or AirPrint. For XPrinter, use the desktop app or Android.',
  ],
  digitalOnly: true,
});

function browserReach(): Reach {
  // Only an explicit false counts as insecure, so a runtime that does not define isSecureContext
  // keeps its hardware methods.
  const secure = globalThis.isSecureContext !== false;
  const serial = browserOffers('serial');
  const bluetooth = browserOffers('bluetooth');
  // This looks at the APIs and not at HTTPS. Chrome over HTTP therefore gets digitalOnly false,
  // while prefersDigitalReceiptDelivery answers true because its hardware is empty.
  const digitalOnly = !serial && !bluetooth;
  const notices = [
    !secure && 'Hardware printing needs HTTPS (or localhost).',
    digitalOnly && 'Use Chrome or Edge for USB and Bluetooth printers.',
    !serial && bluetooth && 'USB/serial printing needs Chrome or Edge.',
    'Wi‑Fi network printers are not available in the browser — use the desktop or Android app.',
  ];
  // Paired Bluetooth printers are reached through the serial API, so bluetooth_spp follows serial
  // and not bluetooth.
  return {
    hardware: secure ? { usb_serial: serial, bluetooth_spp: serial, bluetooth_ble: bluetooth } : {},
    notices: notices.filter((notice) => notice !== false),
    digitalOnly,
  };
}

/**
 * The desktop host is asked first, so its user agent cannot turn it into a browser.
 */
function reach(): Reach {
  if (isDesktopHost()) return desktopReach();
  return isSafariBrowser() ? safariReach() : browserReach();
}

const WITHOUT_HARDWARE: PrintCapabilities['methods'] = {
  usb_serial: false,
  bluetooth_ble: false,
  bluetooth_spp: false,
  wifi_tcp: false,
  device_builtin: false,
  desktop_host_system: false,
  fallback_pdf: true,
  fallback_browser: true,
};

/**
 * The first available entry wins. Android Chrome without serial skips usb_serial and gets
 * bluetooth_ble. As bluetooth_spp is not listed, it can be offered but not recommended.
 */
const BEST_FIRST = ['usb_serial', 'device_builtin', 'bluetooth_ble', 'wifi_tcp', 'desktop_host_system'] as const;

/**
 * Hardware is spread after the defaults so that its values win, while the two fallbacks stay true
 * on every platform.
 */
export function getPlatformPrintCapabilities(): PrintCapabilities {
  const { hardware, ...rest } = reach();
  const browser = isIOSWebClient() ? 'ios' : 'pwa';
  return {
    ...rest,
    runtime: isDesktopHost() ? 'desktop_host' : browser,
    methods: { ...WITHOUT_HARDWARE, ...hardware },
    recommended: BEST_FIRST.find((method) => hardware[method]) ?? 'fallback_pdf',
  };
}

/** True where no thermal printer can be reached. */
export const prefersDigitalReceiptDelivery = (): boolean => !Object.values(reach().hardware).some(Boolean);

export const digitalReceiptPrimaryLabel = (): string => (isSafariBrowser() ? 'Share PDF' : 'Save / Share PDF');

export const digitalReceiptSecondaryLabel = (): string => (isSafariBrowser() ? 'AirPrint' : 'Print (browser)');
