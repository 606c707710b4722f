// The one Bluetooth Low Energy printer that the page holds at a time.
import { createChain, singleFlight, sleep, withTimeoutOr } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { createSignal } from '#lib/signal.ts';
import { SECOND_MS } from '#lib/time.ts';
import { chunk } from '#lib/values.ts';
import { printerTrouble } from '#platform/bridge/printer-trouble.ts';
import { troubleOf } from '../advice.ts';
import { toBytes } from '../escpos/text.ts';
import { unlessChooserClosed } from './chooser.ts';

interface Characteristic {
  uuid: string;
  properties: { write: boolean; writeWithoutResponse: boolean };
  writeValueWithResponse(bytes: Uint8Array): Promise<void>;
  writeValueWithoutResponse(bytes: Uint8Array): Promise<void>;
}

interface GattServer {
  connected: boolean;
  connect(): Promise<unknown>;
  disconnect(): void;
  getPrimaryService(uuid: string): Promise<{ getCharacteristics(): Promise<Characteristic[]> }>;
}

interface BluetoothDevice extends EventTarget {
  id: string;
  name?: string;
  gatt: GattServer;
}

interface Bluetooth {
  requestDevice?(options: { filters: { namePrefix: string }[]; optionalServices: string[] }): Promise<BluetoothDevice>;
}

const TAG = '[WebBluetooth]';

/**
 * Used twice: as the search order for a connected printer, and as the optional services in the
 * chooser request, without which the browser would deny access to them.
 */
export const PRINTER_SERVICES = [
  '000018f0-0000-1000-8000-00805f9b34fb',
  '49535343-fe7d-4ae5-8fa9-9fafd205e455',
  '0000ff00-0000-1000-8000-00805f9b34fb',
  'e7810a71-73ae-499d-8c15-faa9aef0c3f2',
];
/**
 * The order is a preference: if a service offers several of these, the earliest here is taken.
 */
const WRITE_CHARACTERISTICS = [
  '00002af1-0000-1000-8000-00805f9b34fb',
  '49535343-8841-43f4-a8d4-ecbe34729bb3',
  '0000ff02-0000-1000-8000-00805f9b34fb',
  'bef8d6c9-9c21-4c9e-b632-bd58c1009f9f',
];
/**
 * Split at spaces, so a prefix that itself contains a space cannot be added to this string.
 */
const PRINTER_NAME_PATTERNS = 'Printer POS TM- Star RPP MTP PT- Thermal Receipt ZJ- GOOJPRT HPRT Xprinter'.split(' ');

/**
 * A job of 1000 bytes goes out as 50 pieces with 49 pauses between them, so it takes at least 2450
 * ms.
 */
const CHUNK_BYTES = 20;
const CHUNK_PAUSE_MS = 50;
/** A printer without paper stops answering, and the write would wait for ever. */
const WRITE_TIMEOUT_MS = 10 * SECOND_MS;
const RECONNECT_DELAYS_MS = [1000, 2000, 4000];
const KEEP_ALIVE_MS = 25 * SECOND_MS;
const STATUS_REQUEST = [16, 4, 1];

/**
 * Stays set after a drop so that reconnect knows whom to call, while the characteristic is
 * cleared. Only disconnect lets go of it.
 */
let device: BluetoothDevice | null = null;
let characteristic: Characteristic | null = null;
let keepAlive: ReturnType<typeof setInterval> | undefined;

const dropped = createSignal(TAG);
/** The keep-alive waits its turn too: in the middle of a job it would be printed. */
const inOrder = createChain();

const bluetooth = () => (globalThis.navigator as { bluetooth?: Bluetooth } | undefined)?.bluetooth;

function noted<T>(message: string, answer: T): T {
  console.info(`${TAG} ${message}`);
  return answer;
}

/**
 * Needs both: the GATT line can be up before a characteristic to write to has been found.
 */
const isConnected = (): boolean => Boolean(device?.gatt.connected && characteristic);

async function findWriteCharacteristic(gatt: GattServer): Promise<Characteristic | undefined> {
  for (const uuid of PRINTER_SERVICES) {
    // A service that the printer lacks is answered with an error.
    const offered = await gatt
      .getPrimaryService(uuid)
      .then((service) => service.getCharacteristics())
      .catch((): Characteristic[] => []);
    // Goes through the wanted list first, so its order wins over the order in which the printer
    // names its characteristics. Without a match, the first writable one of the service has to do.
    const known = WRITE_CHARACTERISTICS.flatMap((wanted) => offered.filter((one) => one.uuid === wanted));
    const found = known[0] ?? offered.find(({ properties }) => properties.write || properties.writeWithoutResponse);
    if (found) return found;
  }
}

async function writePiece(target: Characteristic, piece: number[], withResponse: boolean): Promise<void> {
  const bytes = Uint8Array.from(piece);
  const writing = withResponse ? target.writeValueWithResponse(bytes) : target.writeValueWithoutResponse(bytes);
  if ((await withTimeoutOr(writing, WRITE_TIMEOUT_MS, 'stalled')) !== 'stalled') return;
  // The browser takes no other write while this one hangs. The drop starts the reconnection.
  device?.gatt.disconnect();
  throw printerTrouble('stalled');
}

/**
 * Prefers a write with response where there is one, the opposite of write, which prefers the kind
 * without.
 */
async function askForStatus(): Promise<void> {
  if (characteristic) await writePiece(characteristic, STATUS_REQUEST, characteristic.properties.write);
}

function forgetLink(): void {
  characteristic = null;
  clearInterval(keepAlive);
}

/**
 * The default is read at each call, so a reconnection takes the device held at that moment.
 */
async function connect(target = device): Promise<boolean> {
  if (!target) return noted('No device specified', false);
  if (target === device && isConnected()) return noted('Already connected', true);
  const found = await attempt(`${TAG} Connect failed:`, async () => {
    await target.gatt.connect();
    return findWriteCharacteristic(target.gatt);
  });
  // A failed connection and a printer without a usable characteristic both end here, with the
  // earlier state untouched.
  if (!found) {
    console.warn(`${TAG} Could not find printer service/characteristic`);
    return false;
  }
  // Stops the earlier keep-alive first; once its handle is overwritten, nothing could clear that
  // timer.
  forgetLink();
  device = target;
  characteristic = found;
  // Adding the same function to the same device again has no effect, so reconnections do not pile
  // up listeners.
  target.addEventListener('gattserverdisconnected', handleDrop);
  keepAlive = setInterval(() => attempt(`${TAG} Keep-alive failed`, () => inOrder(askForStatus)), KEEP_ALIVE_MS);
  return true;
}

/**
 * Drops that come while a run is under way share it. The three waits add up to 7 seconds; after
 * the last failure nothing tries again by itself.
 */
const reconnect = singleFlight(async () => {
  for (const [made, delay] of RECONNECT_DELAYS_MS.entries()) {
    console.info(`${TAG} Reconnecting in ${delay} ms (attempt ${made + 1} of ${RECONNECT_DELAYS_MS.length})`);
    await sleep(delay);
    // disconnect may have been called during the wait, and then there is nothing left to
    // reconnect.
    if (!device) return;
    if (await connect()) return console.info(`${TAG} Reconnected successfully`);
  }
});

function handleDrop(event: Event): void {
  // A device that was let go or replaced is no longer the held one, so its drop starts no
  // reconnection.
  if (event.target !== device) return;
  console.info(`${TAG} Device disconnected`);
  // Comes before the signal, so that subscribers who ask isConnected already get false.
  forgetLink();
  dropped.emit();
  void reconnect();
}

/** Opens the browser's chooser, which needs a tap; null when the user closes it. */
async function requestPrinter(): Promise<BluetoothDevice | null> {
  const filters = PRINTER_NAME_PATTERNS.map((namePrefix) => ({ namePrefix }));
  const choice = bluetooth()?.requestDevice?.({ filters, optionalServices: PRINTER_SERVICES });
  if (!choice) return noted('Not supported in this browser', null);
  const chosen = await unlessChooserClosed(choice);
  if (!chosen) return noted('User cancelled device selection', null);
  // Picking the held device again keeps its link. Another one ends the old link and is held at
  // once, but isConnected stays false until connect has run.
  if (chosen !== device) {
    disconnect();
    device = chosen;
  }
  return chosen;
}

async function write(bytes: number[]): Promise<boolean> {
  // Fixed for the whole job: a reconnection halfway cannot send the remaining pieces over a new
  // characteristic.
  const target = characteristic;
  if (!target) return noted('Not connected to printer', false);
  try {
    for (const [index, piece] of chunk(bytes, CHUNK_BYTES).entries()) {
      if (index > 0) await sleep(CHUNK_PAUSE_MS);
      await writePiece(target, piece, !target.properties.writeWithoutResponse);
    }
    return true;
  } catch (error) {
    console.error(`${TAG} Print failed:`, error);
    // A stall goes up as an error so that its code reaches the caller; other failures are only
    // logged and answered with false.
    if (troubleOf(error) === 'stalled') throw error;
    return false;
  }
}

/**
 * The device is cleared before the line is cut, because handleDrop would otherwise take this for a
 * drop and reconnect.
 */
function disconnect(): void {
  const gatt = device?.gatt;
  device = null;
  forgetLink();
  if (gatt?.connected) gatt.disconnect();
}

/**
 * The bytes are copied only when the job's turn comes, so the caller must leave them unchanged
 * until then.
 */
const print = (bytes: Iterable<number>): Promise<boolean> => inOrder(() => write([...bytes]));
const printText = (text: string): Promise<boolean> => print(new TextEncoder().encode(text));

/**
 * These functions use the module's state and not this, so they can be handed on by themselves, as
 * openBluetooth does with isConnected.
 */
export const webBluetoothPrinter = {
  isSupported: (): boolean => Boolean(bluetooth()?.requestDevice),
  requestPrinter,
  connect,
  disconnect,
  isConnected,
  print,
  printText,
  printEscPos: (job: string): Promise<boolean> => print(toBytes(job)),
  testPrint: () => printText('\n--- TEST PRINT ---\nTavo POS Web Bluetooth\nConnection successful!\n\n\n\n'),
  // Tells which device is held, even while its line is down; null when there is none.
  getDeviceInfo: () => device && { name: device.name ?? 'Unknown', id: device.id },
  onDisconnect: dropped.subscribe,
};
