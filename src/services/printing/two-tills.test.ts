/*
 * Lets two instances of the printer service, each with its own module state, sell at the same
 * moment on a local TCP server that reads one connection at a time. The stubbed host API passes
 * their bytes to the TCP functions of the desktop code, and the server gathers what arrives in one
 * string of paper. The assertions read that string, so they see the order in which the slips came
 * out.
 */
import { once } from 'node:events';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { DRAWER_KICK } from '#tests/sample-receipts.ts';
import { closeTcp, connectTcp, writeTcp } from '../../../desktop/printing/tcp.ts';
import type { enhancedPrinterService } from './printer-service.ts';

/** One more character says what is asked. */
const QUESTION = '\x10\x04';

/** Serves one line at a time. The next one waits unread, or is refused. */
async function busyPrinter(whenBusy: 'waits' | 'is refused') {
  let paper = '';
  const lines: Socket[] = [];
  const server = createServer((line) => {
    lines.push(line.pause());
    line
      .on('error', () => {})
      .on('close', () => {
        lines.splice(lines.indexOf(line), 1);
        serveFirst();
      });
    line.on('data', (bytes) => {
      // Each piece after the first starts with the character that says what is asked, so that one
      // is dropped and the rest is paper. 'AB', a question and 'CD' give one answer and 'ABCD'.
      const [slip, ...questions] = bytes.toString('latin1').split(QUESTION);
      paper += slip;
      for (const question of questions) {
        line.write('\x12');
        paper += question.slice(1);
      }
    });
    serveFirst();
  });
  function serveFirst(): void {
    lines[0]?.resume();
    if (whenBusy === 'waits') return;
    // Closing a server keeps its open connections, so the first line goes on while a new one is
    // refused. Once the last line is gone, it listens again on the port that the tills were given.
    if (lines.length > 0) server.close();
    else if (!server.listening) server.listen(port, '127.0.0.1');
  }
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  onTestFinished(() => {
    // Without its close listener, a destroyed line can't start the server again through
    // serveFirst.
    server.removeAllListeners('connection').close();
    for (const line of lines) line.removeAllListeners('close').destroy();
  });
  return { port, paper: () => paper };
}

beforeEach(() => {
  vi.stubGlobal('navigator', {});
  vi.stubGlobal('desktopHostAPI', {
    isDesktopHost: true,
    tcpConnect: ({ host, port }: { host: string; port: number }) => connectTcp(host, port),
    tcpWrite: ({ id, data }: { id: string; data: number[] }) => writeTcp(id, Buffer.from(data)),
    tcpClose: async (id: string) => closeTcp(id),
  });
});
afterEach(() => vi.unstubAllGlobals());

async function openTill(port: number): Promise<typeof enhancedPrinterService> {
  vi.resetModules();
  const till = (await import('./printer-service.ts')).enhancedPrinterService;
  till.addPrinterManual({ name: 'Shared', type: 'wifi', address: '127.0.0.1', port, paperSize: '80mm', enabled: true });
  return till;
}

test.each(['waits', 'is refused'] as const)(
  'two tills sell on one printer, whose second line %s: each gets its slips and its drawer at once',
  async (whenBusy) => {
    const printer = await busyPrinter(whenBusy);
    const tills = [await openTill(printer.port), await openTill(printer.port)];
    for (const sale of [1, 2, 3]) {
      const results = await Promise.all(
        tills.map((till, at) => till.print(`<${at}.${sale}>`, { openCashDrawer: true, copies: 2 })),
      );
      expect(results.map(({ queued = false }) => queued)).toEqual([false, false]);
      // The copies of a slip lie together.
      for (const at of [0, 1]) expect(printer.paper()).toContain(`${DRAWER_KICK}<${at}.${sale}><${at}.${sale}>`);
    }
    // Three sales, two tills and two copies make 12 slips, and 12 brackets cut the paper into 13
    // pieces.
    expect(printer.paper().split('<')).toHaveLength(13);
    expect(tills.map((till) => till.isConnected(till.getDefaultPrinter()?.id ?? ''))).toEqual([true, true]);
  },
);
