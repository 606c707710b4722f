/*
 * Runs pairing from discovery to a saved printer, with the real service and only the browser and
 * desktop globals replaced by fakes. The fakes keep just enough state, such as the speed a port
 * was opened at, to show what reached the device. The service's printer list is shared by the
 * tests, so it is emptied after each one, before the fake globals are taken away.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { formatPrinterDiagForSupport } from '#services/support/printer-details.ts';
import { usePrinterSetupPrompt } from '#state/printer-setup-store.ts';
import { printerAdvice } from '../advice.ts';
import { enhancedPrinterService as service } from '../printer-service.ts';
import { runPrintOrOfferSetup } from '../setup-prompt.ts';
import { connectUsbPrinter } from './connect-step.ts';
import { discoverUsbCandidates } from './usb-candidates.ts';
import { USB_AUTO_CONFIGS } from './usb-configs.ts';

// The support text is built for real in one test below; only the part about the surroundings is
// left blank.
vi.mock('#services/support/environment.ts', () => ({
  collectSupportEnvironment: async () => ({}),
  formatSupportEnvironmentLines: () => [],
}));

afterEach(async () => {
  for (const { id } of service.getPrinters()) await service.removePrinter(id);
  vi.unstubAllGlobals();
});

/**
 * `writable` is null until `open` and again after `close`, as on a real port, so code that looks
 * at it sees whether the port is open.
 */
function browserPort(ids: { usbVendorId?: number; usbProductId?: number }) {
  const port = {
    writable: null as WritableStream | null,
    getInfo: () => ids,
    open: vi.fn(async () => void Object.assign(port, { writable: new WritableStream() })),
    close: async () => void Object.assign(port, { writable: null }),
  };
  return port;
}

function windowsTill() {
  // Speed by path. `serialOpen` leaves a path that is already open at its first speed, so a speed
  // change shows up here only if the port was closed in between.
  const open = new Map<string, number>();
  const host = {
    isDesktopHost: true,
    serialListPorts: async () => ({
      supported: true,
      ports: [
        { path: 'COM1' },
        { path: 'COM3', vendorId: '1A86', productId: '7523', friendlyName: 'USB-SERIAL CH340 (COM3)' },
      ],
    }),
    serialOpen: vi.fn(async ({ path, baudRate }) => open.has(path) || open.set(path, baudRate)),
    serialClose: async (path: string) => open.delete(path),
    rawPrintList: async () => ({
      supported: true,
      printers: [{ name: 'Office' }, { name: 'XP-80C', likelyThermal: true }],
    }),
    rawPrintWrite: vi.fn(async () => ({ ok: true })),
  };
  vi.stubGlobal('desktopHostAPI', host);
  // The same adapter that the desktop lists as COM3, seen through the browser. The desktop gives
  // its ids as hex text, the browser as numbers, and discovery has to see that they match.
  vi.stubGlobal('navigator', {
    serial: { getPorts: async () => [browserPort({ usbVendorId: 0x1a86, usbProductId: 0x7523 })] },
  });
  return { host, open };
}

test('lists each way to a printer once, the likely ones first', async () => {
  windowsTill();
  const { candidates, selectableQueues } = await discoverUsbCandidates();
  // Three entries, not four: the browser's port has the ids of COM3 and is dropped. COM1 has no
  // vendor to recommend it, so it comes last.
  expect(candidates.map(({ label, detail }) => [label, detail])).toEqual([
    ['USB printer — recommended', 'COM3'],
    ['XP-80C — recommended', 'Windows printer queue'],
    ['USB printer', 'COM1'],
  ]);
  expect(selectableQueues.map(({ label }) => label)).toEqual(['Office']);
});

test.each([
  ['This browser cannot talk to USB receipt printers.', undefined],
  ['No Windows printer queue found for this USB printer yet.', []],
  ['No recommended receipt printer found yet — you can choose a Windows printer.', [{ name: 'Office' }]],
])('says "%s"', async (statusLine, printers) => {
  vi.stubGlobal(
    'desktopHostAPI',
    printers && { isDesktopHost: true, rawPrintList: async () => ({ supported: true, printers }) },
  );
  expect(await discoverUsbCandidates()).toMatchObject({ statusLine });
});

test('pairing again updates the one record, and a new speed reaches the port', async () => {
  const { host, open } = windowsTill();
  const [port, queue] = (await discoverUsbCandidates()).candidates;
  // Each is paired twice, in turns, which must still leave two records. The first one saved ends
  // up as the default although connecting asks for `isDefault: false`.
  for (const candidate of [queue, port, queue]) await connectUsbPrinter(candidate);
  const { id } = await connectUsbPrinter(port);
  expect(service.getPrinters().map(({ name, isDefault }) => [name, isDefault])).toEqual([
    ['XP-80C', true],
    ['USB printer', false],
  ]);
  expect(host.rawPrintWrite).not.toHaveBeenCalled();

  await service.applyUsbAutoConfig(id, USB_AUTO_CONFIGS[1]!);
  expect([open.get('COM3'), service.isConnected(id)]).toEqual([115200, true]);
  // Pairing starts again from the first configuration, so the port must be closed and reopened to
  // get from 115200 back to 9600.
  await connectUsbPrinter(port);
  expect([open.get('COM3'), service.isConnected(id)]).toEqual([9600, true]);
});

// In the first two cases the chooser rejects. With null it hands over a port, and opening that
// port is what fails.
test.each([
  [new DOMException('No port selected', 'NotFoundError'), 'Tap “Choose from list” or check the cable'],
  [new DOMException('Blocked by policy', 'SecurityError'), 'Allow USB and Bluetooth devices'],
  [null, 'Check the cable and try again'],
])('a browser that answers %s saves nothing and says what to do', async (refusal, advice) => {
  const port = browserPort({ usbVendorId: 1046 });
  port.open.mockRejectedValue(new Error('Failed to open'));
  vi.stubGlobal('navigator', { serial: { requestPort: async () => (refusal ? Promise.reject(refusal) : port) } });
  expect(await connectUsbPrinter().catch(printerAdvice)).toContain(advice);
  expect(service.getPrinters()).toEqual([]);
  // The dot does not cross a line break, so the failure has to be the last entry before the
  // closing line.
  expect(await formatPrinterDiagForSupport()).toMatch(/(WARN|ERROR) usb\.connect\.\w+: .*\n\n— Paste this/);
});

test('a print that found no printer runs once on the Bluetooth printer that is then paired', async () => {
  const paper: number[] = [];
  const write = async (bytes: Uint8Array) => void paper.push(...bytes);
  const characteristic = { properties: { write: true }, writeValueWithResponse: write };
  const gatt = {
    connected: true,
    connect: async () => {},
    disconnect: () => {},
    getPrimaryService: async () => ({ getCharacteristics: async () => [characteristic] }),
  };
  const requestDevice = vi.fn(async () => Object.assign(new EventTarget(), { id: 'a1', name: 'MTP-II', gatt }));
  vi.stubGlobal('navigator', { bluetooth: { requestDevice } });
  const onError = vi.fn();
  await runPrintOrOfferSetup(service.openCashDrawer, onError);
  expect(usePrinterSetupPrompt.getState().visible).toBe(true);

  expect(await service.pairBluetoothPrinter()).toMatchObject({ name: 'MTP-II', paperSize: '58mm', isDefault: true });
  usePrinterSetupPrompt.getState().finish();
  // Finishing the set-up starts the waiting job without handing back a promise to await, hence the
  // poll. ESC p is the command that opens a cash drawer.
  await expect.poll(() => String.fromCharCode(...paper)).toContain('\x1bp');
  // One call to the chooser shows that the job used the printer just paired and did not ask again.
  expect([requestDevice.mock.calls.length, onError.mock.calls]).toEqual([1, []]);
});
