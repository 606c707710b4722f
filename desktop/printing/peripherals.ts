/*
 * Answers the page's requests to list, open, write and close serial ports and TCP connections.
 * Each handler takes the unknown request apart, checks its fields here, and passes plain values to
 * serial.ts or tcp.ts. A bad field throws before any device is touched.
 */
import { IPC_CHANNELS } from '#platform/bridge/channels.ts';
import type { Ok } from '#platform/bridge/payloads.ts';
import { handleRequest } from '../bridge/requests.ts';
import { asRecord, asText, isNumber, toBytes } from '../values.ts';
import { restoreKnownPrinters } from './known-printers.ts';
import { closeAllSerialPorts, closeSerialPort, listSerialPorts, openSerialPort, writeSerialPort } from './serial.ts';
import { closeAllTcp, closeTcp, connectTcp, writeTcp } from './tcp.ts';

const DEFAULT_BAUD_RATE = 9600;
const DEFAULT_TCP_PORT = 9100;

/**
 * The return type never lets this stand after || and ??, where the result keeps the type of the
 * valid value.
 */
function invalid(what: string): never {
  throw new Error(`Invalid ${what}`);
}

const text = (value: unknown, what: string): string => asText(value).trim() || invalid(what);

const bytes = (value: unknown): Buffer => toBytes(value) ?? invalid('data');

// A port that is a text would be taken for the path of a local socket.
const count = (value: unknown, what: string): number =>
  isNumber(value) && Number.isInteger(value) && value > 0 ? value : invalid(what);

/**
 * Serves both the page's request and the suspend of the computer. The TCP connections are closed
 * once the serial ports are done.
 */
export async function closeAllPeripherals(): Promise<Ok> {
  await closeAllSerialPorts();
  closeAllTcp();
  return { ok: true };
}

export function registerSerialTcpHandlers(): void {
  restoreKnownPrinters();
  handleRequest(IPC_CHANNELS.APP_SERIAL_LIST, listSerialPorts);
  handleRequest(IPC_CHANNELS.APP_SERIAL_OPEN, (port) => {
    const { path, baudRate } = asRecord(port);
    // Only a missing baud rate becomes 9600. A 0 or the text '9600' is refused.
    return openSerialPort(text(path, 'path'), count(baudRate ?? DEFAULT_BAUD_RATE, 'baud rate'));
  });
  handleRequest(IPC_CHANNELS.APP_SERIAL_WRITE, (job) => {
    const { path, data } = asRecord(job);
    return writeSerialPort(text(path, 'path'), bytes(data));
  });
  // Closing does not insist on a path: an empty one is passed on instead of throwing, unlike in
  // open and write.
  handleRequest(IPC_CHANNELS.APP_SERIAL_CLOSE, (path) => closeSerialPort(asText(path).trim()));
  handleRequest(IPC_CHANNELS.APP_TCP_CONNECT, (target) => {
    const { host, port, isNew } = asRecord(target);
    // Only a literal true counts as new, so a text such as 'false' cannot switch it on.
    return connectTcp(text(host, 'host'), count(port ?? DEFAULT_TCP_PORT, 'port'), isNew === true);
  });
  handleRequest(IPC_CHANNELS.APP_TCP_WRITE, (job) => {
    const { id, data } = asRecord(job);
    return writeTcp(asText(id), bytes(data));
  });
  handleRequest(IPC_CHANNELS.APP_TCP_CLOSE, (id) => closeTcp(asText(id)));
  handleRequest(IPC_CHANNELS.APP_PERIPHERALS_CLOSE_ALL, closeAllPeripherals);
}
