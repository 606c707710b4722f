/*
 * Drives the desktop app's bridge, `desktopHostAPI`, from inside its page and compares the replies
 * with what the host did: addresses handed to the system, print jobs and log lines. Each test
 * starts its own desktop on bare pages, so none depends on another. `startStranger` supplies a
 * foreign HTTPS origin, used once as a page that must be refused by the bridge and once as an API
 * that the till must be able to read.
 */
import { once } from 'node:events';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { selfSignedCertificate } from '#tests/certificate.ts';
import { BARE_PAGES, startDesktop } from '#tests/desktop.ts';

/**
 * The stranger's certificate is self-signed, so without this flag neither the navigation nor the
 * fetch to it would get through.
 */
const start = () => startDesktop({ pages: BARE_PAGES, chromiumArgs: ['--ignore-certificate-errors'] });

/** An HTTPS server that knows nothing of the till's origin or headers. */
async function startStranger(): Promise<string> {
  const server = createServer(selfSignedCertificate(), ({ method, headers }, response) => {
    // A preflight gets 404, a POST gets 429 and other methods get 200. A browser would normally
    // give up at the failed preflight.
    const status = { OPTIONS: 404, POST: 429 }[method!] ?? 200;
    response.writeHead(status, { 'access-control-allow-origin': '*', 'Retry-After': '7', 'Content-Type': 'text/html' });
    response.end(`key ${headers['idempotency-key']}`);
  });
  // Port 0 lets the system pick a free port, which is known only once the server is listening.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  return `https://127.0.0.1:${(server.address() as AddressInfo).port}/`;
}

test('the page has the bridge and nothing else of the host; a stranger in its window gets no answer', async () => {
  const { page, machine } = await start();
  expect(await page.evaluate('[typeof require, typeof process, typeof ipcRenderer, __DESKTOP_HOST__]')).toEqual([
    'undefined',
    'undefined',
    'undefined',
    true,
  ]);
  expect(await page.evaluate(() => desktopHostAPI!.getEnv())).toMatchObject({ isPackaged: true });
  expect(await page.evaluate(() => desktopHostAPI!.getHttpCacheStats())).toMatchObject({ maxBytes: 268_435_456 });

  // The same window now shows another origin. The bridge object is still there to call, but the
  // host rejects the calls by where they come from.
  await page.goto(await startStranger());
  for (const call of ['readPendingUploadsBackup()', 'openExternal("https://a.example")']) {
    await expect(page.evaluate(`desktopHostAPI.${call}`)).rejects.toThrow('Only the till may use the bridge');
  }
  // The refused `openExternal` must not have reached the system either.
  expect(await machine.handedOver()).toEqual([]);
});

test('what crosses the bridge is checked', async () => {
  const { page, machine, readLog } = await start();
  // Some calls report bad input in their reply and others reject. The loop turns a rejection into
  // its message, so a plain string here stands for a rejected call.
  const outcomes: [call: string, outcome: unknown][] = [
    ['openExternal("file:///etc/passwd")', { ok: false, error: 'Invalid URL' }],
    ['openExternal(["https://a.example"])', { ok: false, error: 'Invalid URL' }],
    ['printHtml("   ")', false],
    ['writePendingUploadsBackup({})', { ok: false, error: 'Invalid backup contents' }],
    ['pushCustomerDisplayState("cart")', { ok: false }],
    ['rawPrintWrite()', { ok: false, error: 'invalid_printer_name', code: 'invalid_printer_name' }],
    ['tcpConnect({ host: "localhost", port: "/run/docker.sock" })', 'Invalid port'],
    ['tcpConnect({ port: 80 })', 'Invalid host'],
    ['tcpWrite({ id: "x", data: "text" })', 'Invalid data'],
    ['serialOpen({ path: 3 })', 'Invalid path'],
    ['serialClose("COM9")', true],
  ];
  for (const [call, outcome] of outcomes) {
    expect(await page.evaluate(`desktopHostAPI.${call}.catch((error) => error.message)`), call).toEqual(outcome);
  }
  // Besides the right reply, bad input must have no effect: nothing opened and nothing printed.
  expect([await machine.handedOver(), await machine.printJobs()]).toEqual([[], []]);

  // A level and a scope of the wrong type do not lose the entry, which is written as `info` from
  // `renderer`.
  await page.evaluate('desktopHostAPI.log(3, null, { a: 1 })');
  await expect.poll(readLog).toContain('[info] [renderer] {"a":1}\n');
});

test('the backup of pending uploads is kept in Documents until it is cleared', async () => {
  const { page, dataFolder } = await start();
  const path = join(dataFolder, 'documents', 'vUnoPOS', 'vuno-pos-pending-uploads-backup.json');
  // The order matters: the refused empty write comes before the read, which shows that it left the
  // first contents alone. Clearing twice shows that a missing file is no error.
  const replies = await page.evaluate(async () => {
    const host = desktopHostAPI!;
    return [
      await host.writePendingUploadsBackup('{"total":"GH₵ 5"}'),
      await host.writePendingUploadsBackup(''),
      await host.readPendingUploadsBackup(),
      await host.clearPendingUploadsBackup(),
      await host.clearPendingUploadsBackup(),
      await host.readPendingUploadsBackup(),
    ];
  });
  expect(replies).toEqual([
    { ok: true, path },
    { ok: false, error: 'Invalid backup contents' },
    { ok: true, path, contents: '{"total":"GH₵ 5"}' },
    { ok: true },
    { ok: true },
    { ok: true, contents: null },
  ]);
});

test('menu choices and power events reach the listeners that are still there', async () => {
  const { page, machine, dataFolder } = await start();
  // `stop` removes just the first listener. Had it stayed, 'removed' would show up in `heard`.
  await page.evaluate(`
    heard = [];
    const stop = desktopHostAPI.onPowerMonitorEvent(() => heard.push('removed'));
    desktopHostAPI.onPowerMonitorEvent((...all) => heard.push(all));
    desktopHostAPI.onMenuAction((...all) => heard.push(all));
    stop();
  `);
  await machine.power('resume');
  await machine.chooseMenuItem('Force Sync Now');
  await machine.chooseMenuItem('View Log File');

  // Opening the log is done by the host itself, so the page hears of the sync but not of the log
  // file.
  await expect.poll(() => page.evaluate('heard')).toEqual([['resume'], [{ action: 'force-sync' }]]);
  expect(await machine.handedOver()).toEqual([join(dataFolder, 'logs', 'main.log')]);
});

test('an HTTPS API is readable whatever it says about origins, with its Retry-After', async () => {
  const { page } = await start();
  const answer = await page.evaluate(
    async (url) => {
      // Headers like these make the browser send a preflight. With credentials a `*` origin is not
      // accepted either, and Retry-After is normally hidden from scripts unless the server exposes
      // it, so the host has to lift all three limits.
      const headers = { 'Idempotency-Key': 'k1', 'X-Store-Id': 's1' };
      const response = await fetch(url, { method: 'POST', headers, credentials: 'include' });
      return [response.status, response.headers.get('Retry-After'), await response.text()];
    },
    await startStranger(),
  );
  expect(answer).toEqual([429, '7', 'key k1']);
});

test('the app runs no inline script, frames its static pages, and has only its own permissions', async () => {
  const { page } = await start();
  await expect(page.addScriptTag({ content: 'window.injected = true' })).rejects.toThrow('Content Security Policy');
  // `%2f` is an encoded slash, so the path would climb out of the page folder if it were decoded
  // and followed.
  expect(await page.evaluate(async () => (await fetch('/..%2fpackage.json')).status)).toBe(404);

  // The framed page does run its inline script, unlike the app's own page above.
  await page.evaluate(() => document.body.insertAdjacentHTML('beforeend', '<iframe src="/framed.html"></iframe>'));
  await page.frameLocator('iframe').getByText('Inline script ran').waitFor();

  const states = await page.evaluate(() =>
    Promise.all(
      (['geolocation', 'camera', 'persistent-storage', 'clipboard-write', 'clipboard-read'] as PermissionName[]).map(
        async (name) => (await navigator.permissions.query({ name })).state,
      ),
    ),
  );
  expect(states).toEqual(['denied', 'granted', 'granted', 'granted', 'denied']);
});
