/*
 * Plays two windows of one app against two local TCP servers that act as printers with a limited
 * roll of paper. The windows are separate imports of the printer service that share one
 * localStorage map and one lock manager. The test sells on both, lets the first printer run dry,
 * then puts in a new roll and sells until each window is back on it. Each sale has its own cashier
 * name, by which its slip is found on either paper.
 */
import { once } from 'node:events';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { cashReceipt, DRAWER_KICK } from '#tests/sample-receipts.ts';
import { closeTcp, connectTcp, writeTcp } from '../../../desktop/printing/tcp.ts';
import { describePrintResult } from './feedback.ts';
import type { enhancedPrinterService as service } from './printer-service.ts';

/**
 * Taken before beforeEach replaces navigator, so that the stub can still hand out the real lock
 * manager.
 */
const { locks } = navigator;
const CUT = '\x1dV\x01';
const LINES_OF_A_ROLL = 1000;

/** Serves one connection at a time, says how it is, and prints what it holds once it has a new roll. */
async function networkPrinter() {
  const waiting: Socket[] = [];
  const printer = { linesLeft: LINES_OF_A_ROLL, paper: '', memory: '' };
  const isOut = () => printer.linesLeft <= 0;
  const answers: Record<string, () => number> = {
    '\x01': () => (isOut() ? 0x1a : 0x12),
    '\x02': () => (isOut() ? 0x32 : 0x12),
    '\x04': () => (isOut() ? 0x72 : 0x12),
  };
  // Text moves from memory to paper up to the line feed that uses the last line, and the rest
  // stays. With one line left, 'a', a line feed and 'b' print the 'a' and keep the 'b'. Empty text
  // prints what was kept, as far as the roll goes.
  function print(text: string): void {
    printer.memory += text;
    let at = 0;
    for (; at < printer.memory.length && !isOut(); at++) if (printer.memory[at] === '\n') printer.linesLeft -= 1;
    printer.paper += printer.memory.slice(0, at);
    printer.memory = printer.memory.slice(at);
  }
  const server = createServer((line) => {
    waiting.push(line);
    line
      .on('error', () => {})
      .on('close', () => {
        waiting.splice(waiting.indexOf(line), 1);
        waiting[0]?.resume();
      });
    line.on('data', (bytes) => {
      // The text before a question is printed first, so the answer already counts the paper it
      // used.
      const [text = '', ...questions] = bytes.toString('latin1').split('\x10\x04');
      print(text);
      for (const question of questions) line.write(Buffer.from([answers[question]!()]));
    });
    if (waiting.length > 1) line.pause();
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => {
    for (const line of [...waiting]) line.destroy();
    server.close();
  });
  function putInRoll(): void {
    printer.linesLeft = LINES_OF_A_ROLL;
    print('');
  }
  // Object.assign returns the same object that print and isOut read, so a test that sets linesLeft
  // empties the roll itself.
  return Object.assign(printer, {
    port: (server.address() as AddressInfo).port,
    putInRoll,
    count: (text: string) => printer.paper.split(text).length - 1,
  });
}

beforeEach(() => {
  const stored = new Map<string, string>();
  // The sockets stay real, so the faked clock has to run along with real time, while the test can
  // still skip 30 seconds at once.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'], shouldAdvanceTime: true });
  vi.stubGlobal('navigator', { locks });
  vi.stubGlobal('window', globalThis);
  vi.stubGlobal('desktopHostAPI', {
    isDesktopHost: true,
    tcpConnect: ({ host, port }: { host: string; port: number }) => connectTcp(host, port),
    tcpWrite: ({ id, data }: { id: string; data: number[] }) => writeTcp(id, Buffer.from(data)),
    tcpClose: async (id: string) => closeTcp(id),
  });
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

async function openWindow(): Promise<typeof service> {
  vi.resetModules();
  return (await import('./printer-service.ts')).enhancedPrinterService;
}

test('from one roll of paper to the next, each customer of two windows gets one slip, and the cashiers are told', async () => {
  const [counter, kitchen] = [await networkPrinter(), await networkPrinter()];
  const [one, two] = [await openWindow(), await openWindow()];
  const common = { type: 'wifi', address: '127.0.0.1', paperSize: '80mm', enabled: true } as const;
  const { id } = one.addPrinterManual({ ...common, name: 'Counter', port: counter.port });
  one.addPrinterManual({ ...common, name: 'Kitchen', port: kitchen.port });
  expect(await Promise.all([one.connect(id), two.connect(id)])).toEqual([true, true]);

  const sales: string[] = [];
  async function sell(till: typeof service): Promise<string> {
    // push returns the new length, so the first sale is SALE1001. With four digits throughout, no
    // name is the start of another, which count would find in both.
    const sale = `SALE${String(sales.push('') + 1000)}`;
    sales[sales.length - 1] = sale;
    const receipt = cashReceipt({ id: `${sale}-0000`, cashier_name: sale });
    return describePrintResult(await till.printReceipt(receipt, { openCashDrawer: true })).message;
  }
  const slips = () => sales.map((sale) => [counter, kitchen].map(({ count }) => count(`CASHIER ${sale}`)).join('+'));

  const sent = 'Receipt sent to the printer.';
  expect(await Promise.all([sell(one), sell(two), sell(two)])).toEqual([sent, sent, sent]);
  expect([slips(), counter.count(DRAWER_KICK)]).toEqual([['1+0', '1+0', '1+0'], 3]);

  counter.linesLeft = 0;
  const told = expect.stringMatching(/“No paper”.*“Kitchen” until it is back. Open the cash drawer with its key/);
  expect([await sell(one), await sell(two)]).toEqual([told, told]);
  expect([await sell(one), await sell(two)]).toEqual([sent, sent]);
  expect([one.isConnected(id), two.isConnected(id)]).toEqual([false, false]);

  counter.putInRoll();
  // Read after the new roll has drained the printer's memory, so only what is printed from here on
  // adds to it.
  const cutsBefore = counter.count(CUT);
  // Each try moves the clock on by 30 seconds and sells once, until that sale adds one cut at the
  // counter. Earlier tries must leave no cut there, or the total below would exceed two.
  for (const till of [one, two])
    await expect
      .poll(async () => {
        const before = counter.count(CUT);
        await vi.advanceTimersByTimeAsync(30_000);
        await sell(till);
        return counter.count(CUT) - before;
      })
      .toBe(1);
  expect(counter.count(CUT)).toBe(cutsBefore + 2);
  // '1+1' would be a slip printed twice, and '0+0' one that was lost.
  expect(slips().filter((count) => count !== '1+0' && count !== '0+1')).toEqual([]);
  expect(one.getAllJobs()).toEqual([]);
});
