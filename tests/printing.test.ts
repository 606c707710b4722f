/*
 * Prints receipts along four routes: the browser's own dialog, a network printer and a serial
 * printer on the desktop, and a serial printer that the browser reaches itself. The printers are
 * imitations that gather the bytes they get as text, and slips() cuts that text into finished
 * receipts. Tests switch printers off during a sale and check by position in the list that waiting
 * receipts come out later. Where a printer gets set up, the first slip is its test print, which
 * shifts the receipts by one.
 */
import { once } from 'node:events';
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { join, resolve } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { DEMO_OUTLETS, demoProductId } from '#tests/cloud.ts';
import { DESKTOP_ORIGIN, startDesktop } from '#tests/desktop.ts';
import { poweredDevice } from '#tests/power-cut.ts';
import { openPseudoTerminal } from '#tests/pseudo-terminal.ts';
import { DRAWER_KICK } from '#tests/sample-receipts.ts';
import { addToCart, goTo, lockOf, openPayment, payCash, press, sees, signIn, unlock } from '#tests/steps.ts';
import { goOffline, useShop } from '#tests/till.ts';

const shop = useShop();

const RICE = 'Perfumed rice 1 kg';
const OIL = 'Vegetable oil 1 L';
/**
 * slips() splits on these bytes, so a receipt counts once its cut has arrived. The last piece,
 * empty or unfinished, is dropped.
 */
const CUT = '\x1dV\x01';

async function startNetworkPrinter() {
  let paper = '';
  // Closing the server only stops new connections, so open ones are kept here to be destroyed when
  // the printer goes off.
  const lines = new Set<Socket>();
  const server = createServer((line) => lines.add(line.on('data', (bytes) => (paper += bytes.toString('latin1')))));
  const switchOn = (port: number) => once(server.listen(port, '127.0.0.1'), 'listening');
  function switchOff() {
    for (const line of lines) line.destroy();
    server.close();
  }
  // Port 0 lets the system choose a free port. The chosen one is read after this wait and used
  // again by switchOn, so the printer comes back at the address the desktop was given.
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
  await sees(page, 'Set up a printer');
}

test('a browser without a printer or a network prints through its own dialog', async () => {
  const page = await shop.openTill('/auth/login');
  await signIn(page);
  await goOffline(page);
  await sellRiceAndPrint(page);
  const [popup] = await Promise.all([page.waitForEvent('popup'), press(page, 'Use the print dialog instead')]);
  await popup.getByText(DEMO_OUTLETS.adum.name).waitFor();
  expect(await popup.locator('main').innerText()).toMatch(
    /SALES RECEIPT\s+Date: \d\d \w+ \d{4}\n.*Perfumed rice 1 kg +1 x GH₵32.00 GH₵32.00/s,
  );

  await popup.close();
  await page.getByRole('button', { name: 'Done' }).click();
  await goTo(page, `/product/${demoProductId('NP-101')}`);
  await press(page, 'Print price label');
  await page.getByLabel('Copies of each').fill('3');
  await press(page, 'Print');
  const [labels] = await Promise.all([page.waitForEvent('popup'), press(page, 'Use the print dialog instead')]);
  await sees(labels, 'SKU: NP-101');
  expect(await labels.getByText('SKU: NP-101').count()).toBe(3);
});

test('the desktop sets a network printer up at the first receipt, and catches up on what it missed', async () => {
  const printer = await startNetworkPrinter();
  const { page, machine } = await startDesktop({ cloud: shop.cloud });
  await page.goto(`${DESKTOP_ORIGIN}/auth/login`);
  await signIn(page);

  await sellRiceAndPrint(page);
  await press(page, 'Use the print dialog instead');
  await expect.poll(machine.printJobs).toMatchObject([{ file: expect.stringContaining('.pdf') }]);

  await page.getByRole('button', { name: 'Print receipt' }).click();
  await page.getByRole('button', { name: /^Wi‑Fi/ }).click();
  await page.getByLabel('IP address').pressSequentially('127.000.000.001', { delay: 100 });
  await page.keyboard.press('Enter');
  await sees(page, 'No printer answers at 127.0.0.1:9100');
  await page.getByLabel('Port', { exact: true }).fill(String(printer.port));
  await page.keyboard.press('Enter');
  await sees(page, 'Did the test page print clearly?');
  await press(page, 'Yes, finish');
  // The receipt that led to the setup follows the test page without another press.
  await expect.poll(printer.slips).toEqual([expect.stringContaining('TEST PRINT'), expect.stringContaining(RICE)]);
  await page.getByRole('button', { name: 'Done' }).click();

  printer.switchOff();
  await addToCart(page, OIL);
  await payCash(page);
  await sees(page, '1 receipt waiting to print');
  await printer.switchOn();
  await press(page, 'Reconnect printer');
  await expect.poll(() => printer.slips()[2]).toContain(OIL);
  await page.getByRole('button', { name: 'Printer status: connected', exact: true }).waitFor();

  printer.switchOff();
  await addToCart(page, RICE);
  // Paid with 50 for goods at 32.00, which gives the change of 18.00 looked for on the slip below.
  await payCash(page, '50');
  await press(page, 'Open printer settings');
  await sees(page, 'Waiting for Receipt printer');
  await printer.switchOn();
  // The waiting receipt has to survive the reload and print without a press on Reconnect printer.
  await page.reload();
  await expect.poll(() => printer.slips()[3]).toMatch(/Perfumed rice 1 kg.*Change: +GHS18.00/s);

  await machine.chooseMenuItem('Print Test Receipt');
  await expect.poll(() => printer.slips()[4]).toContain('TEST PRINT');
  // Of the five slips, just the first receipt starts with the drawer kick. The test prints must
  // not, nor the two receipts that came out late, at indexes 2 and 3.
  expect(printer.slips().map((slip) => slip.startsWith(DRAWER_KICK))).toEqual([false, true, false, false, false]);
});

/** A printer that the browser reaches by itself. Its paper outlives the page. */
function browserSerialPrinter() {
  let paper = '';
  const printer = {
    isOn: true,
    slips: () => paper.split(CUT).slice(0, -1),
    async plugInto(page: Page) {
      // The page calls this but it runs in the test's process; a throw here reaches the page as a
      // rejected promise, as if the write had failed.
      await page.exposeFunction('feedPrinter', (bytes: number[]) => {
        if (!printer.isOn) throw new Error('The device has been lost.');
        paper += Buffer.from(bytes).toString('latin1');
      });
      await page.addInitScript(() => {
        const { feedPrinter } = window as unknown as { feedPrinter(bytes: number[]): Promise<void> };
        const port = {
          writable: null as WritableStream | null,
          getInfo: () => ({ usbVendorId: 0x1a86, usbProductId: 0x7523 }),
          async open() {
            // Feeding nothing prints nothing but still fails while the printer is off, so open()
            // rejects then.
            await feedPrinter([]);
            // A stream whose write failed stays broken, so each open makes a new one. Bytes become
            // a plain array to cross to the test's process.
            port.writable = new WritableStream({ write: (bytes) => feedPrinter([...bytes]) });
          },
          async close() {
            port.writable = null;
          },
        };
        Object.defineProperty(navigator, 'serial', { value: { getPorts: async () => [port] } });
      });
    },
  };
  return printer;
}

test('a receipt that waits for its printer outlives a power cut, and a second cut does not bring it back', async () => {
  const printer = browserSerialPrinter();
  const device = poweredDevice(shop.url);
  async function switchOn(path: string): Promise<Page> {
    const page = await device.switchOn('/favicon.ico');
    // An init script takes effect from the next document, so the port must be in place before the
    // app loads. Opening the icon's address first puts the browser on the site without running the
    // app.
    await printer.plugInto(page);
    await page.goto(path);
    return page;
  }

  let page = await switchOn('/auth/login');
  await signIn(page);
  await sellRiceAndPrint(page);
  await page.getByRole('button', { name: /^USB cable/ }).click();
  await page.getByRole('button', { name: /already allowed/ }).click();
  await press(page, 'Yes, finish');
  await expect.poll(() => printer.slips()[1]).toContain(RICE);
  await page.getByRole('button', { name: 'Done' }).click();
  printer.isOn = false;
  await addToCart(page, OIL);
  await payCash(page);
  await sees(page, '1 receipt waiting to print');
  // The database takes its writes in turn, so the queue is saved once a search has been answered.
  await addToCart(page, RICE);
  await device.cutPower();

  // Nobody need be signed in for it.
  printer.isOn = true;
  page = await switchOn('/');
  await expect.poll(() => printer.slips()[2]).toContain(OIL);
  // Cutting the power before the queue has left localStorage could print the receipt twice, so the
  // second cut waits for that.
  await page.waitForFunction(() => !localStorage.getItem('printing:queue'));
  await signInAgain(page);
  await device.cutPower();

  page = await switchOn('/');
  await signInAgain(page);
  await page.getByRole('button', { name: 'Printer status: connected', exact: true }).waitFor();
  // Test print, rice and oil make three; a fourth would be the oil receipt brought back.
  expect(printer.slips()).toHaveLength(3);
});

/** Whether the session had reached the disk is chance. */
async function signInAgain(page: Page): Promise<void> {
  // isVisible answers at once without waiting, so one of the two screens has to be there before it
  // is asked.
  await lockOf(page)
    .or(page.getByRole('textbox', { name: 'Mobile number' }))
    .waitFor();
  await ((await lockOf(page).isVisible()) ? unlock(page) : signIn(page));
}

/** Makes Linux list `path` as a USB adapter. Answers the host's environment. */
function plugInAsUsb(path: string): Record<string, string> {
  const folder = mkdtempSync(resolve('.cache/usb-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const device = join(folder, 'ttyUSB0');
  symlinkSync(path, device);
  const listing = `P: /devices/usb1\nN: ttyUSB0\nE: DEVNAME=${device}\nE: ID_VENDOR_ID=1a86\nE: ID_MODEL_ID=7523\n`;
  writeFileSync(join(folder, 'udevadm'), `#!/bin/sh\necho '${listing}'\n`, { mode: 0o755 });
  // Being first in PATH, the folder's udevadm script is found before the system's own and prints
  // the listing whatever it is asked.
  return { PATH: `${folder}:${process.env.PATH}` };
}

test('the desktop pairs a serial printer, and says what to do when its cable is pulled', async ({ skip }) => {
  skip(process.platform !== 'linux');
  // skip throws, so the lines after this one run with an opened terminal or not at all.
  const printer = await openPseudoTerminal().catch((error) => skip(`No pseudo-terminal here: ${error.message}`));
  onTestFinished(printer.unplug);
  const slips = () => Buffer.from(printer.received).toString('latin1').split(CUT).slice(0, -1);
  const { page, machine } = await startDesktop({ cloud: shop.cloud, env: plugInAsUsb(printer.path) });
  await page.goto(`${DESKTOP_ORIGIN}/auth/login`);
  await signIn(page);

  await press(page, 'Printer status: no printer');
  await press(page, 'Add printer');
  await sees(page, 'How is it connected?');
  await page.getByRole('button', { name: /^USB cable/ }).click();
  await sees(page, 'Found 1 USB connection.');
  await page.getByRole('button', { name: /— recommended/ }).click();
  // Turning down the first test print brings a second, hence two slips before one is accepted.
  await press(page, 'No, try another');
  await expect.poll(slips).toHaveLength(2);
  await press(page, 'Yes, finish');
  await page.getByText('Connected', { exact: true }).waitFor();

  // The status has to fall to Disconnected for sleep and return by itself on waking, with no press
  // in between.
  await machine.power('suspend');
  await sees(page, 'Disconnected');
  await machine.power('resume');
  await page.getByText('Connected', { exact: true }).waitFor();

  printer.unplug();
  await press(page, 'Test');
  await page.getByRole('alertdialog').getByText('Check its cable and power').waitFor();
});
