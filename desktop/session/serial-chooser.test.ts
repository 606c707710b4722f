/*
 * Checks that a box opens only when there are two ports, and which id each button then gives.
 */
import { dialog } from 'electron';
import { expect, test, vi } from 'vitest';
import { chooseSerialPort } from './serial-chooser.ts';

vi.mock('electron', () => ({ dialog: { showMessageBox: vi.fn() } }));
vi.mock('../window/current.ts', () => ({ getMainWindow: () => ({}) }));

const ports = [{ portId: 'a', displayName: 'USB-SERIAL CH340' }, { portId: 'b' }];

test.each([
  [0, null, ''],
  [1, null, 'a'],
  [2, 'Serial Port (ID: b)', 'b'],
  [2, 'Cancel', ''],
])('%i ports, button %s: "%s"', async (count, button, portId) => {
  const box = vi.mocked(dialog.showMessageBox).mockReset();
  // The label is looked up in the buttons the chooser passed: 'Serial Port (ID: b)' is 1 and so
  // port b, 'Cancel' is 2.
  box.mockImplementation(async (...args: any[]): Promise<any> => ({ response: args[1].buttons.indexOf(button) }));
  expect(await chooseSerialPort(ports.slice(0, count))).toBe(portId);
  expect(box).toHaveBeenCalledTimes(button ? 1 : 0);
});
