/*
 * Tests the life of the desktop window: a second start, its remembered place, links, development
 * runs, the question before closing, and recovery from a crashed or hung page. Tests with time
 * limits first call `holdClock` and then move the host's clock by hand, so minutes pass at once
 * and a limit can be checked to the millisecond. Results are read from the windows, the message
 * boxes, the log and whether the process has exited.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { describe, expect, onTestFinished, test } from 'vitest';
import { BARE_PAGES, DESKTOP_ORIGIN, type Desktop, startDesktop } from '#tests/desktop.ts';

const start = () => startDesktop({ pages: BARE_PAGES });
const windowCount = async ({ machine }: Desktop) => (await machine.windows()).length;

test('a second start brings the first to the front and ends', async () => {
  const desktop = await start();
  // Minimized first, so that the window being shown again can only come from the second start.
  await desktop.machine.minimize();

  expect(await desktop.startSecond()).toBe(0);

  await expect.poll(desktop.machine.windows).toMatchObject([{ mode: 'normal', isShown: true, isFocused: true }]);
  // The second start ended before logging a start of its own.
  expect(desktop.readLog().match(/Process start/g)).toHaveLength(1);
});

test('the window comes back where it was, and a deep route survives a reload', async () => {
  const first = await start();
  // `pushState` changes the address without asking for it, so the reload is the first request for
  // this path. It must be answered with the page although no such file is there.
  await first.page.evaluate(() => history.pushState(null, '', '/customers/42/ledger'));
  await first.page.reload();
  expect(first.page.url()).toBe(`${DESKTOP_ORIGIN}/customers/42/ledger`);
  expect(await first.page.title()).toBe('Bare page');

  const bounds = { x: 100, y: 50, width: 1200, height: 800 };
  // The window is maximized and then minimized before quitting. It must come back maximized, not
  // minimized, and still know the bounds it had before either.
  await first.machine.moveWindow(bounds);
  await first.machine.maximize();
  await first.machine.minimize();
  await first.page.evaluate(() => void desktopHostAPI!.onBeforeClose(() => true));
  await first.machine.quit();

  const second = await first.startAgain();
  expect(await second.machine.windows()).toMatchObject([{ bounds, mode: 'maximized' }]);
});

test('a page gets no new window; web addresses go to the system browser', async () => {
  const { page, machine } = await start();
  // Only the web address may go out, with its capital letters untouched; the other three are
  // dropped.
  await page.evaluate(() => {
    for (const url of ['mailto:a@b.example', 'app://bundle/', 'file:///etc/passwd', 'HTTPS://help.example/']) open(url);
  });
  await expect.poll(machine.handedOver).toEqual(['HTTPS://help.example/']);
  expect(page.context().pages()).toHaveLength(1);
});

test('a development run waits for its server and has no updater', async () => {
  const server = createServer((_request, response) => response.end('Up at last')).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  // The server was opened just to learn a free port. Closing it makes the app's first loads fail,
  // and it listens on the same port again further down.
  server.close();
  onTestFinished(() => void server.close());
  const desktop = await startDesktop({
    pages: BARE_PAGES,
    isPackaged: false,
    env: { DESKTOP_HOST_START_URL: `http://127.0.0.1:${port}` },
  });

  // Waiting for this line proves that the app was already retrying when the server came up.
  await expect.poll(desktop.readLog).toContain('[dev-load] Retry 3/40 in 1200ms (ERR_CONNECTION_REFUSED)');
  server.listen(port, '127.0.0.1');
  await desktop.page.getByText('Up at last').waitFor();

  expect(await desktop.page.evaluate(() => desktopHostAPI!.checkForUpdates())).toEqual({
    ok: false,
    error: 'auto-updater disabled in unpackaged / desktop-host:dev build',
  });
  await expect(desktop.machine.chooseMenuItem('Check for Updates…')).rejects.toThrow('offers no');
});

describe('the close guard', () => {
  /** A page that shows its dialog when asked, and answers when the test calls `answer`. */
  async function startWithDialog(): Promise<Desktop> {
    const desktop = await start();
    await desktop.page.evaluate(() => {
      // Telling the host that the dialog is ready ends the short wait for a silent page. The
      // promise stays open until the test calls `answer`, which is put on `window` for that.
      desktopHostAPI!.onBeforeClose(async () => {
        await desktopHostAPI!.notifyCloseGuardReady();
        document.body.textContent = 'Quit?';
        return new Promise((answer) => Object.assign(window, { answer }));
      });
    });
    return desktop;
  }

  async function askToClose({ page, machine }: Desktop): Promise<void> {
    // Wipes the text of an earlier question, which would otherwise satisfy the wait below before
    // the new one is asked.
    await page.evaluate(() => document.body.replaceChildren());
    await machine.closeWindow();
    await page.getByText('Quit?').waitFor();
  }

  test('asks each time, stays on a no and closes on a yes', async () => {
    const desktop = await startWithDialog();
    // Browsers may ignore a page's objection to unloading until the user has interacted with it,
    // so the page gets a click first.
    await desktop.page.getByRole('heading').click();
    await desktop.page.close({ runBeforeUnload: true });
    await desktop.page.getByText('Quit?').waitFor();
    await desktop.page.evaluate('answer(0)');

    await askToClose(desktop);
    // The timer lets `evaluate` return before the answer closes the window; answering directly
    // could break the call halfway.
    await desktop.page.evaluate('setTimeout(answer, 0, true)');
    await expect.poll(desktop.hasExited).toBe(true);
  });

  test('gives a silent page 15 seconds', async () => {
    const desktop = await start();
    // The clock has to be held before the window is closed, or the limit would run in real time.
    await desktop.machine.holdClock();
    await desktop.machine.closeWindow();
    // One millisecond short of the limit nothing may happen; the single one below completes
    // 15,000.
    await desktop.machine.advanceClock(14_999);
    expect(desktop.readLog()).not.toContain('close-guard');
    expect(await windowCount(desktop)).toBe(1);

    await desktop.machine.advanceClock(1);
    await expect.poll(desktop.hasExited).toBe(true);
    expect(desktop.readLog()).toContain('[warn] [close-guard] Renderer did not show quit dialog, closing anyway');
  });

  test('gives the cashier 10 minutes', async () => {
    const desktop = await startWithDialog();
    await desktop.machine.holdClock();
    await askToClose(desktop);
    // Far beyond the 15 seconds, which no longer apply once the dialog is up. The limit is now
    // 600,000 ms, reached with the next step.
    await desktop.machine.advanceClock(599_999);
    expect(desktop.readLog()).not.toContain('close-guard');

    await desktop.machine.advanceClock(1);
    await expect.poll(desktop.hasExited).toBe(true);
    expect(desktop.readLog()).toContain('Quit dialog timed out, closing anyway');
  });

  test('forgets a question whose page was reloaded', async () => {
    const desktop = await startWithDialog();
    await desktop.machine.holdClock();
    await askToClose(desktop);
    // The reload takes away both the dialog and the listener. The old limit must pass without
    // closing the window, and the next close meets a silent page, so the 15 seconds apply again.
    await desktop.page.reload();
    await desktop.machine.advanceClock(600_000);
    expect(desktop.readLog()).not.toContain('close-guard');

    await desktop.machine.closeWindow();
    await desktop.machine.advanceClock(15_000);
    await expect.poll(desktop.hasExited).toBe(true);
    expect(desktop.readLog()).toContain('Renderer did not show quit dialog');
  });

  test('lets a second close through at once', async () => {
    const desktop = await startWithDialog();
    await desktop.machine.holdClock();
    await askToClose(desktop);
    // The first question is still open and the clock stands still, so only this second close can
    // end the app.
    await desktop.machine.closeWindow();
    await expect.poll(desktop.hasExited).toBe(true);
  });

  test('is not held up by a page whose check fails', async () => {
    const desktop = await start();
    await desktop.machine.holdClock();
    // The clock is held and never advanced, so the exit comes from the failed check and not from a
    // time limit.
    await desktop.page.evaluate(() => void desktopHostAPI!.onBeforeClose(() => Promise.reject(new Error('broken'))));
    await desktop.machine.closeWindow();
    await expect.poll(desktop.hasExited).toBe(true);
  });
});

describe('page recovery', () => {
  const reloads = (desktop: Desktop) => desktop.readLog().match(/Reloading renderer/g)?.length ?? 0;

  test('a crashed page comes back with its bridge, at most three times a minute', async () => {
    const desktop = await start();
    const { machine } = desktop;
    await machine.holdClock();
    // Three rounds with 10 seconds after each put the fourth crash 30 seconds after the first,
    // well within the minute.
    for (const crash of [1, 2, 3]) {
      await machine.crashPage();
      await expect.poll(() => reloads(desktop)).toBe(crash);
      // The old page handle died with the crash, so the test needs a new one for the reloaded
      // page.
      const page = await desktop.reconnect();
      await page.getByRole('heading').waitFor();
      expect(await page.evaluate(() => desktopHostAPI!.ping())).toMatchObject({ ok: true });
      await machine.advanceClock(10_000);
    }

    await machine.crashPage();
    await expect.poll(machine.messageBoxes).toMatchObject([{ title: 'POS needs restart' }]);
    // The fourth crash brought up the box instead of another reload.
    expect(reloads(desktop)).toBe(3);

    // The box says to close the till, and a dead page can't be asked.
    await machine.closeWindow();
    await expect.poll(desktop.hasExited).toBe(true);
  });

  test('a page that hangs for a minute brings up one box, and is reloaded only on request', async () => {
    const desktop = await start();
    const { machine } = desktop;
    await machine.holdClock();
    // The endless loop starts from a timer, so that `evaluate` can return before the page stops
    // answering.
    await desktop.page.evaluate('setTimeout(() => { for (;;); })');
    await machine.reportPage('unresponsive');
    // A second short of the minute the page answers again. That must cancel the wait: 59 + 5
    // seconds pass the mark and still no box appears.
    await machine.advanceClock(59_000);
    await machine.reportPage('responsive');
    await machine.advanceClock(5000);
    expect(await machine.messageBoxes()).toEqual([]);

    // The second report comes with the first box still open and must not add another.
    for (const _minute of [1, 2]) {
      await machine.reportPage('unresponsive');
      await machine.advanceClock(60_000);
    }
    expect(await machine.messageBoxes()).toMatchObject([{ title: 'POS is not responding' }]);
    expect(reloads(desktop)).toBe(0);

    // Up to here the page was left alone, as a reload could cost the cashier unsaved work.
    await machine.pressButton('Reload');
    await expect.poll(desktop.readLog).toContain('Reloading renderer (unresponsive-cashier-reload)');
    await (await desktop.reconnect()).getByRole('heading').waitFor();
    expect(await machine.messageBoxes()).toEqual([]);

    // That reload counts: a crash right after it is a loop.
    await machine.advanceClock(3000);
    // A single crash is enough for the restart box here, where the test above needed four.
    await machine.crashPage();
    await expect.poll(machine.messageBoxes).toMatchObject([{ title: 'POS needs restart' }]);
  });
});
