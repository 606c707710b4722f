// A printer on a USB cable or a paired Bluetooth port, reached by the browser itself.
import { sleep, withTimeoutOr } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { SECOND_MS } from '#lib/time.ts';
import { chunk } from '#lib/values.ts';
import { troubleOf } from '../advice.ts';
import { toBytes } from '../escpos/text.ts';
import { DEFAULT_BAUD_RATE } from '../settings.ts';
import { unlessChooserClosed } from './chooser.ts';
import { ensure } from './link.ts';

export interface SerialPort {
  readonly writable: WritableStream<Uint8Array> | null;
  readonly connected?: boolean;
  open(options: { baudRate: number }): Promise<void>;
  close(): Promise<void>;
  getInfo(): { usbVendorId?: number; usbProductId?: number };
}

interface Serial {
  getPorts(): Promise<SerialPort[]>;
  requestPort(options: { filters?: { usbVendorId: number }[] }): Promise<SerialPort>;
}

const TAG = '[WebSerial]';
/** Makers of receipt printers, and of the USB chips inside them. */
export const PRINTER_USB_VENDORS = [0x1a86, 0x0416, 0x0483, 0x1504, 0x067b, 0x10c4, 0x0403, 0x4348, 0x28e9];
/** Epson and Star, whose printers need no chip of another maker. */
const PRINTER_MAKERS = [0x04b8, 0x0519];
const CHUNK_BYTES = 512;
const CHUNK_PAUSE_MS = 5;
/** A printer without paper stops reading, and the write would wait for ever. */
const WRITE_TIMEOUT_MS = 10 * SECOND_MS;

const baudRates = new WeakMap<SerialPort, number>();

const serial = () => (globalThis.navigator as { serial?: Serial } | undefined)?.serial;

const getPairedPrinters = async (): Promise<SerialPort[]> => (await serial()?.getPorts()) ?? [];

const isConnected = (port: SerialPort): boolean => port.connected !== false && Boolean(port.writable);

/**
 * Opens the browser's chooser; null when the user closes it. A second chooser needs a press of its own: by the time the
 * first is closed, the browser takes the old one for too old.
 */
async function requestPrinter(usbOnly = false): Promise<SerialPort | null> {
  const api = serial();
  ensure(api, 'Web Serial API is not supported in this browser');
  const filters = [...PRINTER_USB_VENDORS, ...PRINTER_MAKERS].map((usbVendorId) => ({ usbVendorId }));
  return unlessChooserClosed(api.requestPort(usbOnly ? { filters } : {}));
}

async function disconnect(port: SerialPort): Promise<void> {
  if (baudRates.delete(port)) await attempt(`${TAG} Failed to close the port:`, () => port.close());
}

async function connect(port: SerialPort, baudRate = DEFAULT_BAUD_RATE): Promise<boolean> {
  if (isConnected(port)) return true;
  // A port that lost its cable still counts as open.
  await disconnect(port);
  await attempt(`${TAG} Failed to open the port:`, async () => {
    await port.open({ baudRate });
    baudRates.set(port, baudRate);
  });
  return baudRates.has(port);
}

async function printEscPos(port: SerialPort, job: string): Promise<boolean> {
  const writer = port.writable?.getWriter();
  if (!writer) return false;
  try {
    for (const piece of chunk(toBytes(job), CHUNK_BYTES)) {
      const outcome = await withTimeoutOr(writer.write(Uint8Array.from(piece)), WRITE_TIMEOUT_MS, 'stalled');
      ensure(outcome !== 'stalled', 'The printer takes no more data', 'stalled');
      await sleep(CHUNK_PAUSE_MS);
    }
    return true;
  } catch (error) {
    console.error(`${TAG} Print failed:`, error);
    void attempt(`${TAG} Failed to abort the write:`, () => writer.abort());
    if (troubleOf(error) === 'stalled') throw error;
    return false;
  } finally {
    writer.releaseLock();
  }
}

async function findAuthorizedPort(vendorId?: number, productId?: number): Promise<SerialPort | null> {
  const isWanted = ({ usbVendorId, usbProductId }: ReturnType<SerialPort['getInfo']>) =>
    usbVendorId === vendorId && (productId === undefined || usbProductId === productId);
  return (await getPairedPrinters()).find((port) => isWanted(port.getInfo())) ?? null;
}

function getPortInfo(port: SerialPort): { portId: string; name: string } {
  const { usbVendorId, usbProductId = 0 } = port.getInfo();
  if (usbVendorId === undefined) return { portId: 'serial', name: 'Serial printer' };
  const ids = [usbVendorId, usbProductId].map((id) => id.toString(16).padStart(4, '0')).join(':');
  return { portId: `usb:${ids}`, name: `USB printer (${ids})` };
}

export const webSerialPrinter = {
  isSupported: (): boolean => Boolean(serial()),
  requestPrinter,
  getPairedPrinters,
  findAuthorizedPort,
  connect,
  disconnect,
  isConnected,
  printEscPos,
  getPortInfo,
  getConnectionInfo: (port: SerialPort) => (baudRates.has(port) ? { baudRate: baudRates.get(port) } : undefined),
  async reconnectAtBaud(port: SerialPort, baudRate: number): Promise<boolean> {
    await disconnect(port);
    return connect(port, baudRate);
  },
};
