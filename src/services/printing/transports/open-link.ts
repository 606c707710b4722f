// Which transport a printer takes, and the ones that the browser has by itself.
import { getDesktopHostApi } from '#platform/runtime.ts';
import { PrinterError, troubleOf } from '../advice.ts';
import type { Printer } from '../types.ts';
import { openDesktopSerial, openRawQueue, openSystemPrinter, openTcp, serialPathOf } from './desktop-links.ts';
import { ensure, type Link } from './link.ts';
import { webBluetoothPrinter } from './web-bluetooth.ts';
import { type SerialPort, webSerialPrinter } from './web-serial.ts';

/**
 * Ends in a throw either way, so a promise it is chained to keeps its type. Only a SecurityError
 * is reworded; other errors go on unchanged.
 */
function explainMissingTap(error: unknown): never {
  const needsTap = error instanceof DOMException && error.name === 'SecurityError';
  ensure(!needsTap, 'Bluetooth connection requires user interaction. Please connect from printer settings.');
  throw error;
}

/**
 * Takes no printer, since the page holds one Bluetooth device at a time: a live connection is used
 * again, and the chooser opens only without one.
 */
async function openBluetooth(): Promise<Link> {
  ensure(webBluetoothPrinter.isSupported(), 'Web Bluetooth not supported in this browser');
  if (!webBluetoothPrinter.isConnected()) {
    const device = await webBluetoothPrinter.requestPrinter().catch(explainMissingTap);
    ensure(device, 'User cancelled printer selection');
    ensure(await webBluetoothPrinter.connect(device), 'Failed to establish Bluetooth connection', 'no_bluetooth');
  }
  return {
    // A plain write failure comes back as false and has to become a throw here, as send promises.
    // A stall is thrown by printEscPos itself and keeps its own code.
    send: async (job) =>
      ensure(await webBluetoothPrinter.printEscPos(job), 'Web Bluetooth write failed', 'no_bluetooth'),
    isAlive: webBluetoothPrinter.isConnected,
    close: async () => webBluetoothPrinter.disconnect(),
  };
}

/**
 * Expects a port that is already connected, because it opens nothing itself.
 */
export const webSerialLink = (port: SerialPort): Link => ({
  send: async (job) => ensure(await webSerialPrinter.printEscPos(port, job), 'Serial print write failed', 'unplugged'),
  isAlive: () => webSerialPrinter.isConnected(port),
  close: () => webSerialPrinter.disconnect(port),
});

async function openWebSerial({ metadata = {} }: Printer): Promise<Link> {
  ensure(webSerialPrinter.isSupported(), 'Web Serial API is not supported in this browser');
  const { usbVendorId, usbProductId, baudRate } = metadata;
  const allowed = await webSerialPrinter.getPairedPrinters();
  // With a vendor id, that lookup alone decides. Without one, a port that reports no USB vendor
  // comes first: of two allowed ports where only the first reports one, the second is used.
  const port = usbVendorId
    ? await webSerialPrinter.findAuthorizedPort(usbVendorId, usbProductId)
    : (allowed.find((one) => !one.getInfo().usbVendorId) ?? allowed[0]);
  ensure(port, 'No authorized serial ports found. Please pair the printer again (USB cable → Select port).');
  ensure(await webSerialPrinter.connect(port, baudRate), 'Failed to connect to Serial printer', 'unplugged');
  return webSerialLink(port);
}

async function openSerial(printer: Printer): Promise<Link> {
  const host = getDesktopHostApi();
  // A Bluetooth port has no ids by which the host could find it.
  if (!host?.serialOpen || printer.metadata?.connectionType === 'bluetooth_spp') return openWebSerial(printer);
  return openDesktopSerial(host, printer).catch((error) => {
    // A known path such as COM3 names the port, so its failure is reported unless the host has no
    // serial support. Without a path, any failure leads on to Web Serial.
    if (serialPathOf(printer) && troubleOf(error) !== 'no_serial_support') throw error;
    console.warn('[Connection] Desktop serial unavailable, falling back to Web Serial:', error);
    return openWebSerial(printer);
  });
}

/** Neither a browser nor the desktop host can drive the printer inside a handheld terminal. */
const openBuiltIn = async (): Promise<Link> => ({
  // Opening such a printer succeeds, so the trouble shows only once a job is sent.
  async send(_job, { metadata }) {
    throw new PrinterError(metadata ? 'Native device printing not available' : 'Device printer metadata missing');
  },
  isAlive: () => true,
});

const OPENERS = {
  'desktop-host-raw': openRawQueue,
  'desktop-host-system': openSystemPrinter,
  wifi: openTcp,
  bluetooth: openBluetooth,
  device: openBuiltIn,
  serial: openSerial,
  usb: openSerial,
};

/**
 * Only these two transports override the type. A usb printer marked desktop-host-serial still
 * comes out as usb and goes to openSerial.
 */
export function transportOf({ metadata, type }: Printer): keyof typeof OPENERS {
  const named = metadata?.transport;
  return named === 'desktop-host-raw' || named === 'desktop-host-system' ? named : type;
}

export async function openLink(printer: Printer): Promise<Link> {
  const transport = transportOf(printer);
  // At run time the type may lie outside the union, and a plain lookup would also find inherited
  // names such as toString.
  ensure(Object.hasOwn(OPENERS, transport), `Unsupported printer type: ${printer.type}`);
  return OPENERS[transport](printer);
}

/** Whether opening it would put the browser's device chooser in front of the cashier. */
export const needsChooser = (printer: Printer): boolean =>
  transportOf(printer) === 'bluetooth' && !webBluetoothPrinter.isConnected();
