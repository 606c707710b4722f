import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import type { CustomerDisplayState } from '#platform/bridge/payloads.ts';
import { BARE_PAGES, startDesktop } from '#tests/desktop.ts';
import { openPseudoTerminal } from '#tests/pseudo-terminal.ts';

const start = () => startDesktop({ pages: BARE_PAGES });

/** A failure crosses the bridge as a plain record, of which Playwright shows nothing. */
const ask = (page: Page, call: string, argument: object): Promise<unknown> =>
  page.evaluate(`desktopHostAPI.${call}(${JSON.stringify(argument)}).catch(({ message }) => {
    throw new Error(message);
  })`);

/** Every byte value, in an order that shows a lost or swapped chunk. */
const receipt = (length: number) => Array.from({ length }, (_, index) => (index + (index >> 8)) % 256);

test('a receipt reaches a slow, talkative network printer whole; sleep ends the connection', async () => {
  const received: Buffer[] = [];
  // The printer talks first and reads nothing for half a second, so the sender has to cope with an
  // unexpected byte and with data piling up.
  const printer = createServer((socket) => {
    socket.write(Buffer.from([0x12]));
    setTimeout(() => socket.on('data', (chunk: Buffer) => received.push(chunk)), 500);
  });
  await once(printer.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void printer.close());
  const target = { host: '127.0.0.1', port: (printer.address() as AddressInfo).port };
  const { page, machine } = await start();
  const connect = async () => String(await ask(page, 'tcpConnect', target));
  const write = (id: string, data: number[]) => ask(page, 'tcpWrite', { id, data });

  // The receipt goes in two writes, of 1,000 and 299,000 bytes, so a mix-up between writes would
  // show as well as one within a write.
  const data = receipt(300_000);
  const id = await connect();
  await write(id, data.slice(0, 1000));
  await write(id, data.slice(1000));
  // Closing comes straight after the last write, while the printer may still be reading; what was
  // accepted must still arrive.
  await page.evaluate((id) => desktopHostAPI!.tcpClose(id), id);
  // The first connection also asks whether this printer can confirm its jobs.
  const whole = Buffer.from([16, 4, 1, ...data]);
  // Waits on the length first, 300,003 bytes with the three of the query, and compares the
  // contents once. A mismatch then gives a short message instead of a huge dump.
  await expect.poll(() => Buffer.concat(received).length).toBe(whole.length);
  expect(Buffer.concat(received).equals(whole)).toBe(true);

  const next = await connect();
  // Suspending drops the open connection, so its id is no longer known to the host.
  await machine.power('suspend');
  await expect(write(next, [1])).rejects.toThrow('TCP socket not connected');
  // With the printer no longer listening, a new connection is refused and the error has to reach
  // the page.
  printer.close();
  await expect(connect()).rejects.toThrow('ECONNREFUSED');
});

test('a receipt reaches a serial printer whole, until it is unplugged', async ({ skip }) => {
  // `skip` throws, so the test goes no further without a terminal and `printer` is set from here
  // on.
  const printer = await openPseudoTerminal().catch((error) => skip(`No pseudo-terminal here: ${error.message}`));
  onTestFinished(printer.unplug);
  const { path, received } = printer;
  const { page } = await start();
  const open = () => page.evaluate((path) => desktopHostAPI!.serialOpen({ path }), path);
  const write = (data: number[]) => ask(page, 'serialWrite', { path, data });

  await expect(write([1])).rejects.toThrow(`Serial port not open: ${path}`);
  expect(await open()).toEqual({ ok: true, path, baudRate: 9600 });
  // Opening a port that is already open succeeds and leaves out the baud rate, as nothing was set
  // up anew.
  expect(await open()).toEqual({ ok: true, path });
  expect([await write(receipt(5000)), await write([])]).toEqual([true, true]);
  // `received` has to be one array that grows in place, since the poll looks at the same reference
  // each time.
  await expect.poll(() => received).toEqual(receipt(5000));

  printer.unplug();
  // The first write after unplugging may fail with any error. After it the port counts as closed,
  // which the next write shows.
  await expect(write(receipt(2000))).rejects.toThrow();
  await expect(write([1])).rejects.toThrow('Serial port not open');
});

test('a silent job for a printer that is gone falls back to the dialog once, and leaves no window', async () => {
  const { page, machine } = await start();
  const options = { silent: true, deviceName: 'Unplugged', paperSize: '80mm' };
  expect(await page.evaluate((options) => desktopHostAPI!.printHtml('<p>100% #1 GH₵</p>', options), options)).toBe(
    true,
  );

  // Two jobs and no more: the silent one, then one with the dialog and no printer named. The paper
  // size must survive the fallback: 80 / 25.4 × 72 is about 226.8 points, so a width starting with
  // 226 or 227 passes.
  const jobs = await machine.printJobs();
  expect(jobs.map(({ options }) => [options.silent, options.deviceName])).toEqual([
    [true, 'Unplugged'],
    [false, ''],
  ]);
  // 80 mm, in points.
  expect(readFileSync(jobs[1]!.file!, 'latin1')).toMatch(/MediaBox \[0 0 22[67]/);
  await expect.poll(machine.windows).toHaveLength(1);
});

test('a document too long for a data address is printed all the same', async () => {
  const { page, machine } = await start();
  // The sign takes three bytes in UTF-8 and nine characters once percent-encoded, so this comment
  // alone would add 2.7 million characters to an address.
  const report = `<p>GH₵</p><!-- ${'₵'.repeat(300_000)} -->`;
  expect(await page.evaluate((report) => desktopHostAPI!.printHtml(report, 'Report'), report)).toBe(true);
  expect(await machine.printJobs()).toHaveLength(1);
});

test('the customer display shows the cart as text, and says when its monitor goes', async () => {
  const { page, machine } = await start();
  const push = (state: CustomerDisplayState) =>
    page.evaluate((state) => desktopHostAPI!.pushCustomerDisplayState(state), state);
  const open = () => page.evaluate(() => desktopHostAPI!.openCustomerDisplay());
  // The names contain markup that must come out as text, and the logo cannot load. Amounts are in
  // hundredths, so 3248 shows as 32.48. The total is taken as given, not summed from the items.
  const cart: CustomerDisplayState = {
    mode: 'cart',
    storeName: 'adum <b>Market</b>',
    logoUrl: 'https://127.0.0.1:1/missing.png',
    currencyCode: 'GHS',
    items: [{ name: '<img src=x onerror="alert(1)"> & rice', quantity: 2.5, unitLabel: 'kg', lineTotalCents: 3248 }],
    totalCents: 123_456,
  };

  // Without a second monitor, opening gives a reason, and a push is answered with a plain refusal
  // instead of an error.
  expect(await open()).toMatchObject({ ok: false, error: expect.stringContaining('No second monitor') });
  expect(await push(cart)).toEqual({ ok: false });

  const bounds = { x: 1920, y: 0, width: 1024, height: 768 };
  await machine.setOtherDisplays([bounds]);
  const [display] = await Promise.all([page.context().waitForEvent('page'), open()]);
  await expect
    .poll(() => display.locator('#cart').innerText())
    .toMatch(
      /adum <b>Market<\/b>\s+<img src=x onerror="alert\(1\)"> & rice\s+2\.5 kg\s+GH.*32\.48\s+Total.*1,234\.56/s,
    );
  expect(await display.evaluate('typeof desktopHostAPI')).toBe('undefined');
  // The display fills its own monitor, but the focus stays with the till so that the cashier can
  // go on typing.
  await expect
    .poll(machine.windows)
    .toMatchObject([{ isFocused: true }, { bounds, mode: 'fullscreen', isShown: true }]);

  expect(await push({ ...cart, items: [] })).toEqual({ ok: true });
  await display.getByText('Your order will appear here').waitFor();
  // With no logo to show, the first letter of the store name takes its place, as a capital.
  expect(await display.locator('#logo').innerText()).toBe('A');

  // The listener has to be in place before the monitor goes. `void` keeps the call's return value
  // from being sent back to the test.
  await page.evaluate('void desktopHostAPI.onCustomerDisplayUnavailable((news) => { window.news = news })');
  await machine.setOtherDisplays([]);
  await expect.poll(() => page.evaluate('window.news')).toEqual({ reason: 'secondary-display-lost' });
  await expect.poll(machine.windows).toHaveLength(1);
});
