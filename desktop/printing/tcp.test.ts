import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { connectTcp, writeTcp } from './tcp.ts';

test('connections made at once stay apart, and are given up after 8 idle seconds', async () => {
  const closings: Promise<unknown>[] = [];
  const printer = createServer((socket) => closings.push(once(socket.resume(), 'close')));
  await once(printer.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void printer.close());
  const { port } = printer.address() as AddressInfo;

  const [first, second] = await Promise.all([connectTcp('127.0.0.1', port), connectTcp('127.0.0.1', port)]);
  expect(first).not.toBe(second);
  expect(await writeTcp(first, Buffer.from([1]))).toBe(true);

  await expect.poll(() => closings).toHaveLength(2);
  await Promise.all(closings);
  await expect(writeTcp(first, Buffer.from([1]))).rejects.toThrow('TCP socket not connected');
});
