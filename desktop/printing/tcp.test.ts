/*
 * Runs the TCP printing code against real local servers, one that only reads and one that imitates
 * a receipt printer answering status questions. The tests change the state of the imitation
 * between slips, then compare the reported message and the paper with what should have come out.
 * They wait for real timeouts, so several of them take many seconds.
 */
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '#lib/async.ts';
import { closeTcp, connectTcp, rememberAnswering, writeTcp } from './tcp.ts';

test('connections made at once stay apart, and are given up after 8 idle seconds', async () => {
  const closings: Promise<unknown>[] = [];
  // Reading has to go on, or unread bytes would hold back the end of the stream and `close` would
  // not come.
  const printer = createServer((socket) => closings.push(once(socket.resume(), 'close')));
  await once(printer.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void printer.close());
  const { port } = printer.address() as AddressInfo;

  // Both may start in the same millisecond; the ids still differ because each takes a time later
  // than the last one used.
  const [first, second] = await Promise.all([connectTcp('127.0.0.1', port), connectTcp('127.0.0.1', port)]);
  expect(first).not.toBe(second);
  expect(await writeTcp(first, Buffer.from([1]))).toBe(true);

  await expect.poll(() => closings).toHaveLength(2);
  await Promise.all(closings);
  await expect(writeTcp(first, Buffer.from([1]))).rejects.toThrow('TCP socket not connected');
});

/** Answers what it is asked, unless it is stuck, and keeps what it gets as long as it has paper. */
async function networkPrinter() {
  const state = { paper: '', hasPaper: true, isLidOpen: false, isStuck: false, msForSlip: 0 };
  // 0x1a is 0x12 with the offline bit 0x08 added. The bits in 0x12 itself mark a byte as a state.
  const online = () => (state.hasPaper && !state.isLidOpen ? 0x12 : 0x1a);
  const answers: Record<string, () => number> = {
    '\x01': online,
    '\x02': () => 0x12 | (state.isLidOpen ? 0x04 : 0) | (state.hasPaper ? 0 : 0x20),
    '\x04': () => (state.hasPaper ? 0x12 : 0x72),
  };
  const server = createServer((socket) => {
    socket.on('error', () => {});
    socket.on('data', async (bytes) => {
      if (state.isStuck) return;
      // "one " followed by a question splits into "one " and "\x01". A question alone gives an
      // empty slip, so it adds nothing to the paper.
      const [slip, ...questions] = bytes.toString('latin1').split('\x10\x04');
      if (slip) await sleep(state.msForSlip);
      for (const question of questions) socket.write(Buffer.from([answers[question]?.() ?? 0]));
      state.paper += slip;
    });
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  // Answers true, or the message of the error. The connection is closed in both cases, and
  // `closeTcp` answers true, so the message passes through.
  async function print(slip: string): Promise<string | true> {
    const id = await connectTcp('127.0.0.1', port);
    return writeTcp(id, Buffer.from(slip)).then(
      () => closeTcp(id),
      ({ message }) => closeTcp(id) && message,
    );
  }
  return Object.assign(state, { port, print });
}

test('a printer that has answered once is believed only when it does, and says why it stopped', async () => {
  const printer = await networkPrinter();
  expect(await printer.print('one ')).toBe(true);
  printer.isStuck = true;
  // Nothing answers the question sent ahead of each slip, so neither slip is sent. The first waits
  // 6 seconds, the second only 3, because the address is by then known to be silent.
  expect([await printer.print('lost '), await printer.print('lost ')]).toEqual(
    Array(2).fill('The printer takes no more data: it is busy, or has stopped'),
  );
  printer.isStuck = false;
  printer.hasPaper = false;
  expect(await printer.print('lost ')).toBe('No paper');
  printer.hasPaper = true;
  // The state 0x1a says only that it is offline. The answer to the second question, 0x16, contains
  // 0x04 for the lid.
  printer.isLidOpen = true;
  expect(await printer.print('lost ')).toBe('The lid is open');
  printer.isLidOpen = false;
  expect(await printer.print('two')).toBe(true);
  expect(printer.paper).toBe('one two');
});

test('a printer that stopped over night is not believed in the morning, unless another one is set up there', async () => {
  const printer = await networkPrinter();
  const addresses: string[] = [];
  // Replaces the whole content in place, so the array holds the latest list, as a saved setting
  // would.
  rememberAnswering([], (known) => addresses.splice(0, Infinity, ...known));
  await printer.print('one ');
  expect(addresses.join()).toContain(`:${printer.port}`);

  // A fresh copy of the module has empty maps, like a restarted program. It knows the printer only
  // through `addresses`.
  vi.resetModules();
  const restarted = await import('./tcp.ts');
  restarted.rememberAnswering(addresses, () => {});
  printer.isStuck = true;
  const slip = Buffer.from('lost ');
  const id = await restarted.connectTcp('127.0.0.1', printer.port);
  await expect(restarted.writeTcp(id, slip)).rejects.toThrow('The printer takes no more data');
  // Setting up anew forgets that this address ever answered. The stuck printer gives no answer now
  // either, so the write counts as done without confirmation.
  const other = await restarted.connectTcp('127.0.0.1', printer.port, true);
  expect(await restarted.writeTcp(other, slip)).toBe(true);
  restarted.closeAllTcp();
});

test('a slow printer gets the time that a long slip takes, rather than the slip anew', async () => {
  const printer = await networkPrinter();
  // Longer than the basic 15 seconds for a confirmation, so this passes only with the extra time
  // reckoned from the 60 lines.
  printer.msForSlip = 17_000;
  const slip = 'Perfumed rice 1 kg\n'.repeat(60);
  expect(await printer.print(slip)).toBe(true);
  expect(printer.paper).toBe(slip);
});
