/*
 * Tests listing and opening with a mocked library; `doMock` takes effect because the code imports
 * `serialport` inside each call.
 */
import { expect, test, vi } from 'vitest';
import { listSerialPorts, openSerialPort } from './serial.ts';

test('a receipt printer is told by its adapter', async () => {
  // The first matches by manufacturer, whatever its capitals. The second has 0416 only in its
  // path, which is not searched.
  const ports = [{ path: 'COM3', manufacturer: 'QINHENG Electronics' }, { path: 'COM0416' }];
  vi.doMock('serialport', () => ({ SerialPort: { list: async () => ports } }));
  expect((await listSerialPorts()).ports).toMatchObject([
    { friendlyName: 'COM3', likelyXPrinter: true },
    { likelyXPrinter: false },
  ]);
});

test('without the library the page is told so', async () => {
  vi.doMock('serialport', () => Promise.reject(new Error('Cannot find module')));
  expect(await listSerialPorts()).toEqual({ supported: false, ports: [], reason: 'serial_library_not_installed' });
  await expect(openSerialPort('COM3', 9600)).rejects.toThrow('serial port library not installed');
});
