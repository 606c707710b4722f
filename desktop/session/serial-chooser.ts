/*
 * Settles up to one port without asking, and otherwise lets the user pick in a message box; a
 * missing window or a failing box counts as no choice.
 */
import { dialog, type SerialPort } from 'electron';
import { getMainWindow } from '../window/current.ts';

const NO_PORT = '';

/** Answers a page's own request for a serial port with the id of one, or with none. */
export async function chooseSerialPort(ports: Pick<SerialPort, 'portId' | 'displayName'>[]): Promise<string> {
  if (ports.length <= 1) return ports[0]?.portId ?? NO_PORT;
  const window = getMainWindow();
  if (!window) return NO_PORT;
  try {
    const { response } = await dialog.showMessageBox(window, {
      type: 'question',
      title: 'Select Printer Connection',
      message: 'Multiple USB/Serial devices were found. Please select your printer:',
      buttons: [...ports.map((port) => port.displayName || `Serial Port (ID: ${port.portId})`), 'Cancel'],
      defaultId: 0,
      cancelId: ports.length,
    });
    // Buttons stand in the order of the ports, with Cancel behind them: for two ports it is 2,
    // where the array has nothing.
    return ports[response]?.portId ?? NO_PORT;
  } catch (error) {
    console.warn('[Serial] Could not ask for a port:', error);
    return NO_PORT;
  }
}
