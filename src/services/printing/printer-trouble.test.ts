/*
 * Runs the real print service against three printers built in the test: a TCP server, a
 * pseudo-terminal and an imitation Bluetooth device. Each offers the same levers for stalling,
 * breaking off and switching off, and keeps what it received as text. Four slips are sold on each
 * printer, one at peace and three through trouble, and the paper is then compared with what print
 * answered. Network and serial bytes pass through the desktop modules behind a stubbed global,
 * Bluetooth through a stubbed navigator. The printers are tested side by side with one service and
 * one queue.
 */
import { once } from 'node:events';
import { mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '#lib/async.ts';
import { openPseudoTerminal } from '#tests/pseudo-terminal.ts';
import { closeSerialPort, openSerialPort, writeSerialPort } from '../../../desktop/printing/serial.ts';
import { closeTcp, connectTcp, writeTcp } from '../../../desktop/printing/tcp.ts';
import { enhancedPrinterService as service } from './printer-service.ts';
import type { Printer } from './types.ts';

/** A printer that can be got into trouble. */
interface StandIn {
  fields: Pick<Printer, 'type' | 'address' | 'port' | 'metadata'>;
  /** Of a slip that is long enough for a trouble in the middle. */
  slipLength: number;
  /**
   * All the text received since the start, including what came before a break, so that a slip
   * printed twice can be counted.
   */
  paper(): string;
  /** While it is on, the printer reads nothing, as without paper. */
  stall(on: boolean): void;
  /** The line goes once that many bytes have come, until `switchOn`. */
  breakAfter(bytes: number): void;
  switchOff(): unknown;
  switchOn(): unknown;
}

/**
 * Marks a status question within the stream. The network printer answers each one, and
 * withoutQuestions cuts it out along with the character after it, so 'ab', a question and 'cd'
 * read as 'abcd'. Otherwise a question in the middle of a slip would make it look torn.
 */
const QUESTION = '\x10\x04';
/** One more character says what is asked. */
const withoutQuestions = (text: string) =>
  text
    .split(QUESTION)
    .map((part, index) => (index > 0 ? part.slice(1) : part))
    .join('');

async function networkPrinter(): Promise<StandIn> {
  let paper = '';
  // Bytes the printer still takes before the line breaks. Infinity means no break is planned, and
  // it stays Infinity whatever is subtracted.
  let left = Infinity;
  let isStalled = false;
  const lines = new Set<Socket>();
  const server = createServer((line) => {
    lines.add(line);
    line.on('error', () => {}).on('close', () => lines.delete(line));
    line.on('data', (bytes) => {
      // Latin-1 turns each byte into one character, so lengths of text are counts of bytes.
      const text = bytes.toString('latin1');
      // Only what fits reaches the paper. With 10 left and a chunk of 16, ten characters are
      // printed, `left` becomes -6 and the line goes. A chunk of exactly 10 would leave 0 and the
      // line standing.
      paper += text.slice(0, left);
      left -= text.length;
      if (left < 0) switchOff();
      else for (const _ of text.split(QUESTION).slice(1)) line.write('\x12');
    });
    // Stalling pauses the lines that are open at that moment, so one opened during the stall has
    // to be paused here.
    if (isStalled) line.pause();
  });
  // Port 0 lets the system pick a free port. Switching on again listens on that same port, because
  // the service has stored it as the printer's address.
  const listen = (port: number) => once(server.listen(port, '127.0.0.1'), 'listening');
  await listen(0);
  const { port } = server.address() as AddressInfo;
  function switchOff(): void {
    left = Infinity;
    // Closing the server only stops new connections, so the open ones are destroyed one by one.
    for (const line of lines) line.destroy();
    server.close();
  }
  onTestFinished(switchOff);
  return {
    fields: { type: 'wifi', address: '127.0.0.1', port },
    slipLength: 20_000,
    paper: () => withoutQuestions(paper),
    stall(on) {
      isStalled = on;
      for (const line of lines) {
        if (on) line.pause();
        else line.resume();
      }
    },
    breakAfter(bytes) {
      left = bytes;
    },
    switchOff,
    // If the server never went down it is left alone, since listening twice is an error.
    switchOn: () => server.listening || listen(port),
  };
}

async function serialPrinter(): Promise<StandIn> {
  const folder = mkdtempSync(join(tmpdir(), 'serial-'));
  // A link with a fixed name stands in front of the terminal. Every switching on opens a new
  // terminal with a path of its own, while the service keeps using this address.
  const address = join(folder, 'ttyUSB0');
  let before = '';
  let breakAt = Infinity;
  // Uses `terminal` ahead of its declaration, which works only because it is first called after
  // the opening below has finished.
  const read = () => terminal.received.length > breakAt && switchOff();
  let terminal = await openPseudoTerminal(read);
  const paper = () => before + Buffer.from(terminal.received).toString('latin1');
  const plugIn = () => symlinkSync(terminal.path, address);
  function switchOff(): void {
    terminal.unplug();
    // With the link gone, the address cannot be opened until the printer is plugged in again.
    // `force` allows for switching off twice, as happens when the test ends.
    rmSync(address, { force: true });
  }
  plugIn();
  onTestFinished(() => {
    switchOff();
    rmSync(folder, { recursive: true });
  });
  return {
    fields: { type: 'serial', address, metadata: { path: address } },
    slipLength: 100_000,
    paper,
    // Looks up `terminal` at each call, because switchOn replaces it.
    stall: (on) => terminal.stall(on),
    breakAfter(bytes) {
      // The limit counts from the terminal's first byte. With 200,000 received and a break wanted
      // after 50,000, it is 250,000.
      breakAt = terminal.received.length + bytes;
    },
    switchOff,
    async switchOn() {
      switchOff();
      // The old terminal's text must be saved before the new one takes its place, or earlier slips
      // would vanish from the paper. The limit is lifted as well, as the new terminal counts from
      // zero.
      before = paper();
      breakAt = Infinity;
      terminal = await openPseudoTerminal(read);
      plugIn();
    },
  };
}

async function bluetoothPrinter(): Promise<StandIn> {
  let paper = '';
  let left = Infinity;
  let isOn = true;
  // Every write waits for this promise. It is resolved while the printer runs, and a stall puts an
  // open one in its place.
  let resume = Promise.withResolvers<void>();
  resume.resolve();
  async function write(bytes: Uint8Array): Promise<void> {
    await resume.promise;
    // Checked after the wait, so that a write held up by a stall fails if the connection went away
    // meanwhile.
    if (!gatt.connected) throw new Error('GATT Server is disconnected');
    paper += Buffer.from(bytes).toString('latin1');
    left -= bytes.length;
    // Unlike on the network, the chunk that crosses the limit is printed whole and its write
    // succeeds. The next write is the one that fails.
    if (left < 0) switchOff();
  }
  const characteristic = { properties: { write: true }, writeValueWithResponse: write };
  const gatt = {
    connected: false,
    async connect() {
      if (!isOn) throw new Error('Bluetooth Device is no longer in range.');
      gatt.connected = true;
    },
    disconnect() {
      gatt.connected = false;
      // Browsers report a lost connection as an event on the device, so the imitation does too.
      device.dispatchEvent(new Event('gattserverdisconnected'));
    },
    getPrimaryService: async () => ({ getCharacteristics: async () => [characteristic] }),
  };
  const device = Object.assign(new EventTarget(), { id: 'ble', gatt });
  vi.stubGlobal('navigator', { bluetooth: { requestDevice: async () => device } });
  function switchOff(): void {
    isOn = false;
    left = Infinity;
    gatt.disconnect();
  }
  return {
    fields: { type: 'bluetooth', address: 'ble' },
    slipLength: 100,
    paper: () => paper,
    stall(on) {
      if (on) resume = Promise.withResolvers();
      else resume.resolve();
    },
    breakAfter(bytes) {
      left = bytes;
    },
    switchOff,
    switchOn() {
      // Only makes connecting possible again. The service has to connect by itself.
      isOn = true;
    },
  };
}

afterEach(() => vi.unstubAllGlobals());

test.skipIf(process.platform !== 'linux')('every slip comes out whole and once, or the cashier is told', async () => {
  vi.stubGlobal('desktopHostAPI', {
    isDesktopHost: true,
    tcpConnect: ({ host, port }: { host: string; port: number }) => connectTcp(host, port),
    tcpWrite: ({ id, data }: { id: string; data: number[] }) => writeTcp(id, Buffer.from(data)),
    tcpClose: async (id: string) => closeTcp(id),
    serialOpen: ({ path, baudRate }: { path: string; baudRate: number }) => openSerialPort(path, baudRate),
    serialWrite: ({ path, data }: { path: string; data: number[] }) => writeSerialPort(path, Buffer.from(data)),
    serialClose: closeSerialPort,
  });

  async function sellThroughTrouble(printer: StandIn) {
    const record = { name: printer.fields.type, paperSize: '80mm', enabled: true, ...printer.fields } as const;
    const { id: printerId } = service.addPrinterManual(record);
    // The sale's name stands at both ends, so only an unbroken slip matches. A torn slip followed
    // by a whole one counts as one.
    const slipOf = (sale: string) => `<${sale}${'.'.repeat(printer.slipLength)}${sale}>`;
    const wholeSlips = (sale: string) => printer.paper().split(slipOf(sale)).length - 1;
    const outcomes: { printer: string; sale: string; isOnceOrTold: boolean }[] = [];

    async function sell(sale: string, getIntoTrouble: () => unknown, mend: () => unknown): Promise<void> {
      await getIntoTrouble();
      const { queued: isTold = false } = await service.print(slipOf(sale), { printerId });
      // Mending starts only after print has settled, so print must come to an answer while the
      // printer is still in trouble.
      await mend();
      // Allows up to 100 rounds with 100 ms of waiting in each, and stops at the first whole slip.
      // Bytes may still be arriving after print has returned, and a queued slip needs a queue run.
      for (let tries = 0; tries < 100 && wholeSlips(sale) === 0; tries++) {
        await sleep(100);
        await service.processQueue();
      }
      // A cashier who was told that the slip waits may find it more than once, but it must come
      // out. Without such notice there must be exactly one.
      const isOnceOrTold = isTold ? wholeSlips(sale) > 0 : wholeSlips(sale) === 1;
      outcomes.push({ printer: record.type, sale, isOnceOrTold });
    }
    const nothing = () => {};
    await sell('at peace', nothing, nothing);
    await sell(
      'stalled',
      () => printer.stall(true),
      () => printer.stall(false),
    );
    // Breaks halfway through the slip: after 10,000 bytes on the network, 50,000 on the serial
    // line and 50 over Bluetooth.
    await sell('broken off', () => printer.breakAfter(printer.slipLength / 2), printer.switchOn);
    await sell('switched off', printer.switchOff, printer.switchOn);
    return outcomes;
  }

  const printers = await Promise.all([networkPrinter(), serialPrinter(), bluetoothPrinter()]);
  const outcomes = (await Promise.all(printers.map(sellThroughTrouble))).flat();
  // The expected list is built from the outcomes themselves, so a failure shows which printer and
  // which sale went wrong.
  expect(outcomes).toEqual(outcomes.map(({ printer, sale }) => ({ printer, sale, isOnceOrTold: true })));
  expect(service.getAllJobs()).toEqual([]);
});
