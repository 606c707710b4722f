/*
 * Runs whole searches against a stubbed desktop bridge and replaced radios, then reads back the
 * list of finds. The tests cover system print queues, the knocking on network addresses, and the
 * ranking and caching of Bluetooth devices. The radios object and the list are shared by the
 * module, so both are reset after a test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { printerDiscovery } from './discovery.ts';
import { radios } from './radios.ts';

const ownRadios = { ...radios };
const found = () => printerDiscovery.getDiscoveredPrinters();

afterEach(() => {
  Object.assign(radios, ownRadios);
  printerDiscovery.clearDiscoveredPrinters();
  vi.unstubAllGlobals();
});

test("finds the computer's queues that print on paper", async () => {
  // Five queues give three finds: the PDF queue and the blank name are left out.
  const names = ['POS-80C', 'Kitchen BT', 'Microsoft Print to PDF', ' ', 'Laser'];
  vi.stubGlobal('desktopHostAPI', { isDesktopHost: true, getPrinters: async () => names.map((name) => ({ name })) });
  await printerDiscovery.startDiscovery(() => {});
  expect(
    found()
      .map(({ id, type }) => `${id} ${type}`)
      .sort(),
  ).toEqual(['desktop_host_Kitchen BT bluetooth', 'desktop_host_Laser wifi', 'desktop_host_raw_POS-80C usb']);
});

test('knocks at every other address of the subnet, and hangs up', async () => {
  const tcpConnect = vi.fn(async ({ host }) => (host === '10.0.0.254' ? 'line' : Promise.reject(new Error('refused'))));
  const tcpClose = vi.fn();
  vi.stubGlobal('desktopHostAPI', { isDesktopHost: true, tcpConnect, tcpClose });
  radios.wifiAddress = async () => '10.0.0.7';
  await printerDiscovery.startDiscovery(() => {}, { types: ['wifi'] });
  expect(found()).toMatchObject([{ id: 'wifi_10.0.0.254_9100' }]);
  // Of 254 addresses the device's own is skipped, which leaves 253 calls. One connection was
  // accepted, so one is closed.
  expect([tcpConnect.mock.calls.length, tcpClose.mock.calls.length]).toEqual([253, 1]);
});

test('ranks a faint printer before a loud speaker, and remembers both', async () => {
  // The device without a name is not listed. The faint printer comes first because its name counts
  // for more than signal strength.
  const devices = [{ id: 'a', name: 'Speaker', rssi: -40 }, { id: 'b', name: 'MTP-II', rssi: -78 }, { id: 'c' }];
  radios.requestBluetoothPermissions = async () => true;
  radios.bleCentral = {
    onStateChange(listener) {
      listener('PoweredOn');
      return () => {};
    },
    scan(listener) {
      for (const device of devices) listener(null, device);
      return () => {};
    },
  };
  // The scan must run out by itself, since a stopped search does not save its finds.
  await printerDiscovery.startDiscovery(() => {}, { timeout: 1 });
  expect(found().map(({ signalStrength }) => signalStrength)).toEqual(['poor', 'excellent']);

  printerDiscovery.clearDiscoveredPrinters();
  // With no types asked for and the list emptied, the finds can come only from the stored cache.
  await printerDiscovery.startDiscovery(() => {}, { types: [] });
  expect(found().map(({ source }) => source)).toEqual(['cached', 'cached']);
});
