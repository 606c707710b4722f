import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import type { SerialPort } from 'serialport';
import type { Ok, SerialPortInfo, SerialPortList } from '#platform/bridge/payloads.ts';
import { printerTrouble } from '#platform/bridge/printer-trouble.ts';
import { messageOf } from '../values.ts';

/** Slow USB printers have small buffers, and lose what doesn't fit. */
const CHUNK_BYTES = 512;
const CHUNK_PAUSE_MS = 5;
/** A printer without paper stops reading, and the write would wait for ever. */
const STALL_MS = 10_000;
const RECEIPT_PRINTER_SIGNS = /xprinter|ch340|qinheng|1a86|0416/i;

const openPorts = new Map<string, SerialPort>();

/** The library is optional: without it the page uses the browser's own serial support. */
const loadLibrary = (): Promise<typeof SerialPort | null> =>
  import('serialport').then(
    (library) => library.SerialPort,
    () => null,
  );

function describePort(port: Omit<SerialPortInfo, 'likelyXPrinter'>): SerialPortInfo {
  const { path, manufacturer, serialNumber, vendorId, productId, friendlyName } = port;
  const likelyXPrinter = RECEIPT_PRINTER_SIGNS.test([manufacturer, friendlyName, vendorId].join(' '));
  return { path, manufacturer, serialNumber, vendorId, productId, friendlyName: friendlyName || path, likelyXPrinter };
}

export async function listSerialPorts(): Promise<SerialPortList> {
  const Port = await loadLibrary();
  if (!Port) return { supported: false, ports: [], reason: 'serial_library_not_installed' };
  try {
    return { supported: true, ports: (await Port.list()).map(describePort) };
  } catch (error) {
    return { supported: false, ports: [], error: messageOf(error) };
  }
}

export async function openSerialPort(path: string, baudRate: number): Promise<Ok<{ path: string; baudRate?: number }>> {
  const Port = await loadLibrary();
  if (!Port) throw printerTrouble('no_serial_support');
  if (openPorts.has(path)) return { ok: true, path };

  const port = new Port({ path, baudRate, dataBits: 8, stopBits: 1, parity: 'none', autoOpen: false });
  await promisify(port.open).call(port);
  // By now the path may have been opened anew.
  const forget = () => openPorts.get(path) === port && openPorts.delete(path);
  port.on('close', forget).on('error', (error) => {
    console.warn(`[Serial] ${path} failed:`, error);
    forget();
    if (port.isOpen) port.close();
  });
  openPorts.set(path, port);
  return { ok: true, path, baudRate };
}

type Step = (port: SerialPort, done: (error?: Error | null) => void) => void;

/** What the printer has not read yet must not come out later: the page prints the whole job again. */
async function abandon(path: string, port: SerialPort): Promise<void> {
  if (openPorts.get(path) === port) openPorts.delete(path);
  await new Promise<void>((resolve) => port.flush(() => resolve()));
  port.close((error) => error && console.warn(`[Serial] ${path} did not close cleanly:`, error));
}

export async function writeSerialPort(path: string, bytes: Buffer): Promise<true> {
  // Asked before every step: the library keeps a write to a closed port waiting until it opens again.
  const port = openPorts.get(path);
  const step = (run: Step) =>
    new Promise<void>((resolve, reject) => {
      if (!port?.isOpen) return reject(new Error(`Serial port not open: ${path}`));
      const timer = setTimeout(() => {
        reject(printerTrouble('stalled'));
        void abandon(path, port);
      }, STALL_MS);
      run(port, (error) => {
        clearTimeout(timer);
        if (error) reject(error);
        else resolve();
      });
    });

  for (let offset = 0; offset < bytes.length; offset += CHUNK_BYTES) {
    await step((port, done) => port.write(bytes.subarray(offset, offset + CHUNK_BYTES), done));
    await pause(CHUNK_PAUSE_MS);
  }
  await step((port, done) => port.drain(done));
  return true;
}

export async function closeSerialPort(path: string): Promise<true> {
  const port = openPorts.get(path);
  openPorts.delete(path);
  if (port?.isOpen) {
    await new Promise<void>((resolve) =>
      port.close((error) => {
        if (error) console.warn(`[Serial] ${path} did not close cleanly:`, error);
        resolve();
      }),
    );
  }
  return true;
}

export async function closeAllSerialPorts(): Promise<void> {
  for (const path of [...openPorts.keys()]) await closeSerialPort(path);
}
