import { once } from 'node:events';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { STORAGE_KEYS } from '#services/printing/settings.ts';
import { DEMO_OUTLETS } from '#tests/cloud.ts';
import { DESKTOP_ORIGIN, startDesktop } from '#tests/desktop.ts';
import { DRAWER_KICK } from '#tests/sample-receipts.ts';
import { addToCart, openPayment, payCash, signIn } from '#tests/steps.ts';
import { goOffline, useShop } from '#tests/till.ts';

const shop = useShop();

const RICE = 'Perfumed rice 1 kg';
const OIL = 'Vegetable oil 1 L';
const CUT = '\x1dV\x01';

async function startNetworkPrinter() {
  let paper = '';
  const lines = new Set<Socket>();
  const server = createServer((line) => lines.add(line.on('data', (bytes) => (paper += bytes.toString('latin1')))));
  const switchOn = (port: number) => once(server.listen(port, '127.0.0.1'), 'listening');
  function switchOff() {
    for (const line of lines) line.destroy();
    server.close();
  }
  await switchOn(0);
  onTestFinished(switchOff);
  const { port } = server.address() as AddressInfo;
  return { port, switchOn: () => switchOn(port), switchOff, slips: () => paper.split(CUT).slice(0, -1) };
}

async function sellRiceAndPrint(page: Page): Promise<void> {
  await addToCart(page, RICE);
  await openPayment(page);
  await page.getByRole('button', { name: 'Complete sale' }).click();
  await page.getByRole('button', { name: 'Print receipt' }).click();
}

test('a browser without a printer or a network prints through its own dialog', async () => {
  const page = await shop.openTill('/auth/login');
  await signIn(page);
  await goOffline(page);
  const [popup] = await Promise.all([page.waitForEvent('popup'), sellRiceAndPrint(page)]);
  await popup.getByText(DEMO_OUTLETS.adum.name).waitFor();
  expect(await popup.locator('main').innerText()).toMatch(
    /SALES RECEIPT\s+Date: \d\d \w+ \d{4}\n.*Perfumed rice 1 kg +1 x GH₵32.00 GH₵32.00/s,
  );
});

test('the desktop prints by its dialog, then over the network, and catches up on what the printer missed', async () => {
  const printer = await startNetworkPrinter();
  const { page, machine } = await startDesktop({ cloud: shop.cloud });
  await page.goto(`${DESKTOP_ORIGIN}/auth/login`);
  await signIn(page);

  await sellRiceAndPrint(page);
  await expect.poll(machine.printJobs).toMatchObject([{ file: expect.stringContaining('.pdf') }]);
  await page.getByRole('button', { name: 'Done' }).click();

  const record = { id: 'counter', name: 'Counter', type: 'wifi', address: '127.0.0.1', paperSize: '80mm' };
  await page.evaluate(({ key, printers }) => localStorage.setItem(key, JSON.stringify(printers)), {
    key: STORAGE_KEYS.PRINTERS,
    printers: [{ ...record, port: printer.port }],
  });
  await addToCart(page, RICE);
  await payCash(page, '50');
  await expect.poll(printer.slips).toEqual([expect.stringMatching(/Perfumed rice 1 kg.*Change: +GHS18.00/s)]);

  printer.switchOff();
  await addToCart(page, OIL);
  await payCash(page);
  await page.getByText('Your receipt was saved').waitFor();
  await printer.switchOn();
  await page.reload();
  await expect.poll(() => printer.slips()[1]).toContain(OIL);

  await machine.chooseMenuItem('Print Test Receipt');
  await expect.poll(() => printer.slips()[2]).toContain('PRINTER TEST');
  expect(printer.slips().map((slip) => slip.startsWith(DRAWER_KICK))).toEqual([true, false, false]);
});
