// The sockets and the Bluetooth radio of a native app. A page has neither, and these say so.
import { UserError } from '#lib/user-error.ts';
import { webBluetoothPrinter } from '../transports/web-bluetooth.ts';

/**
 * The return type `never` lets this stand in for any promised result. Its callers are async, so
 * they reject and do not throw at the call.
 */
function refuse(message: string): never {
  console.warn('[TCP Web] TCP sockets not supported on web');
  throw new UserError(message);
}

const nothing = async (): Promise<void> => {};
const no = async (): Promise<boolean> => false;

export const tcpService = {
  connect: async () => refuse('TCP sockets not supported on web. Use WebSocket or USB printing.'),
  // The Wi-Fi print of the older service ends here, and the user gets this message.
  send: async (_target: { host: string; port: number; timeout: number }, _data: string): Promise<boolean> =>
    refuse('TCP sockets not supported on web.'),
  disconnect: nothing,
  disconnectAll: nothing,
};

const pointToBrowser = async () => console.info('[BLE Web] Use Web Bluetooth / Web Serial for browser printers');

/**
 * Keeps the method names of a native radio so that callers need no case of their own. Unlike the
 * sockets, it answers no, null or nothing and does not throw.
 */
export const bleService = {
  requestPermissions: () => pointToBrowser().then(no),
  checkBluetoothState: async () => (webBluetoothPrinter.isSupported() ? 'PoweredOn' : 'Unsupported'),
  // Tells whether the browser offers Web Bluetooth, not whether the radio is switched on.
  isBluetoothEnabled: async () => webBluetoothPrinter.isSupported(),
  startScan: pointToBrowser,
  scanForPrinters: pointToBrowser,
  stopScan: nothing,
  connect: no,
  // The null makes `printToBluetoothPrinter` stop with its own message before it writes anything.
  connectToPrinter: (_address: string): Promise<object | null> => pointToBrowser().then(() => null),
  discoverCharacteristics: nothing,
  getWorkingUUIDs: () => null,
  write: no,
  writeToPrinter: (_device: object, _data: string) => no(),
  isDeviceConnected: no,
  testConnection: no,
  disconnect: nothing,
  destroy: nothing,
  getDeviceName: async () => 'Web Browser',
  connectDeviceBluetooth: no,
  writeToDeviceBluetooth: no,
  // There is never a connection to close, so this counts as done.
  disconnectDeviceBluetooth: async () => true,
};
