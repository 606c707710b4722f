/*
 * Puts the browser's own database through what a till meets: several tabs, a killed tab, a full
 * disk, a damaged file and blocked storage. The code under test is reached as window.database on a
 * small page, and each call runs inside a tab through evaluate. Each test gets its own browser
 * with a new profile folder, so files left by one test can't reach the next. Within a test, tabs
 * of that browser share one database and have to take turns.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type BrowserContext, chromium, type Page } from 'playwright-core';
import { afterAll, afterEach, beforeEach, expect, test } from 'vitest';
import { launchOptions } from '#tests/browser.ts';
import { PAST_THE_NAME } from '#tests/signed-in.ts';
import { damageDatabase, fillDisk } from '#tests/storage.ts';
import { setVisible } from '#tests/tabs.ts';
import { useUnshippedPage } from '#tests/unshipped-page.ts';

const folder = mkdtempSync(join(tmpdir(), 'database-test-'));
const site = useUnshippedPage('database');
let browser: BrowserContext;

// A profile on disk: a private window keeps its files in memory.
beforeEach(async () => {
  browser = await chromium.launchPersistentContext(mkdtempSync(join(folder, 'profile-')), launchOptions());
});

afterEach(() => browser.close());

// Runs after the last browser has closed, and takes all the profiles with it.
afterAll(() => rmSync(folder, { recursive: true }));

async function openTab(): Promise<Page> {
  const tab = await browser.newPage();
  await tab.goto(site.url);
  return tab;
}

/**
 * The function is sent to the tab as text and can't see variables out here, so the key has to be
 * handed over as an argument.
 */
const read = (tab: Page, key: string) => tab.evaluate((key) => window.database.getAppState(key), key);
const write = (tab: Page, key: string) => tab.evaluate((key) => window.database.setAppState(key, 'saved'), key);

test('values come back as they went in, errors arrive, and only a wipe empties the file', async () => {
  const warnings: string[] = [];
  // Listens before the first tab opens, so that warnings given while the database is being set up
  // count too.
  browser.on('console', (message) => message.type() === 'warning' && warnings.push(message.text()));
  const tab = await openTab();
  // Values that are easily bent on the way: text beyond ASCII, an empty string that must not
  // become null, a fraction, a negative, and a whole number too large for 32 bits.
  const values = ['GH₵ Ɛkɔm 🍌', '', 0.5, -7, 2 ** 40 + 1, null];
  const row = await tab.evaluate(
    (values) => window.database.sharedDb.first<object>('SELECT ? a, ? b, ? c, ? d, ? e, ? f', values),
    values,
  );
  expect(Object.values(row!)).toEqual(values);
  await expect(tab.evaluate(() => window.database.sharedDb.all('SELECT nope FROM sales'))).rejects.toThrow(
    'no such column',
  );

  await write(tab, 'kept');
  await tab.evaluate(async () => {
    // More statements than the worker keeps prepared.
    for (let n = 0; n < 300; n++) await window.database.sharedDb.first(`SELECT ${n}`);
    await window.database.recoverWebSqliteConnection();
  });
  expect(await read(tab, 'kept')).toBe('saved');
  await tab.reload();
  expect(await read(tab, 'kept')).toBe('saved');
  await tab.evaluate(() => window.database.clearLocalDatabaseStorage());
  // The same tab reads on after the wipe, so the wipe has to leave a database that can be used
  // without a reload.
  expect(await read(tab, 'kept')).toBeNull();
  expect(warnings).toEqual([]);
});

test('a page that was closed while it made its first files leaves a database that opens', async () => {
  const tab = await openTab();
  // Rebuilds what such a page leaves behind: the folders exist, but hold a single empty file.
  // Opening must complete the set and not take it for a finished one.
  await tab.evaluate(async () => {
    const pool = await (await navigator.storage.getDirectory()).getDirectoryHandle('vuno-pos', { create: true });
    const files = await pool.getDirectoryHandle('.opaque', { create: true });
    await files.getFileHandle('the only one', { create: true });
  });
  await write(tab, 'kept');
  expect(await read(tab, 'kept')).toBe('saved');
});

test('tabs that open and write at the same time lose nothing', async () => {
  const tabs = await Promise.all([openTab(), openTab(), openTab()]);
  const count = (tab: Page) =>
    tab.evaluate(async () => {
      const { withDbTransaction, getAppState, setAppState } = window.database;
      for (let n = 0; n < 60; n++) {
        // The read and the write share one transaction. Read outside it, two tabs could both see 7
        // and both write 8, and a count would be lost. Three tabs adding 60 each must end at 180;
        // a missing value counts as 0.
        await withDbTransaction(async (db) =>
          setAppState('count', String(Number(await getAppState('count', db)) + 1), db),
        );
      }
    });
  await Promise.all(tabs.map(count));
  for (const tab of tabs) expect(await read(tab, 'count')).toBe('180');
});

test.each(['sale', 'download'])('a tab killed in the middle of a %s leaves a whole file and frees it', async (work) => {
  const [victim, survivor] = [await openTab(), await openTab()];
  await write(survivor, 'earlier');
  await write(victim, 'committed');
  await victim.evaluate(
    (work) =>
      new Promise<void>((begun) => {
        const { setAppState, withBulkWriting, withDbTransaction } = window.database;
        async function fill(db: Parameters<Parameters<typeof withDbTransaction>[0]>[0], letter: string) {
          // About 2.5 million characters in 50 rows, far more than the small cache set below can
          // hold.
          for (let n = 0; n < 50; n++) await setAppState(`large ${n}`, letter.repeat(50_000), db);
        }
        const overwrite = () =>
          withDbTransaction(async (db) => {
            // A small cache forces the unfinished pages onto the disk.
            await db.exec('PRAGMA cache_size = 10');
            await fill(db, 'b');
            begun();
            // Never settles, so the transaction neither commits nor rolls back before the tab is
            // killed.
            await new Promise(() => {});
          });
        // The rows are first committed full of a, then overwritten with b, so that after the crash
        // any b is a trace of the unfinished work.
        void withDbTransaction((db) => fill(db, 'a')).then(() =>
          work === 'download' ? withBulkWriting(overwrite) : overwrite(),
        );
      }),
    work,
  );
  // Not awaited: this write has to queue behind the victim's open transaction, and can finish only
  // once the crash frees the file.
  const waiting = write(survivor, 'later');
  const session = await browser.newCDPSession(victim);
  // Waits are set up before the crash is sent, or the event could pass unseen.
  const crashed = victim.waitForEvent('crash');
  session.send('Page.crash').catch(() => 'a crashed tab does not answer');
  await crashed;
  const killedAt = performance.now();
  await waiting;
  // The bound shows that the file is freed by the tab's death itself and not by a long timeout.
  expect(performance.now() - killedAt).toBeLessThan(1000);

  const found = await Promise.all(['earlier', 'committed', 'later'].map((key) => read(survivor, key)));
  expect(found).toEqual(['saved', 'saved', 'saved']);
  const overwritten = "SELECT count(*) AS n FROM app_state WHERE key LIKE 'large%' AND value LIKE '%b%'";
  expect(await survivor.evaluate((sql) => window.database.sharedDb.first(sql), overwritten)).toEqual({ n: 0 });
  expect(await survivor.evaluate(() => window.database.sharedDb.first('PRAGMA integrity_check'))).toEqual({
    integrity_check: 'ok',
  });
});

test('a hidden tab lets go of the file unasked, as it cannot be asked once it is frozen', async () => {
  const [hidden, shown] = [await openTab(), await openTab()];
  await setVisible(hidden, false);
  await write(hidden, 'in the background');
  // Locks are shared by the whole origin, so the visible tab can see whether the hidden one still
  // holds any. The hidden one is not asked for anything here.
  await expect.poll(() => shown.evaluate(async () => (await navigator.locks.query()).held)).toEqual([]);
  expect(await read(shown, 'in the background')).toBe('saved');
  // Letting go must not be final: the hidden tab has to be able to open the file again.
  expect(await read(hidden, 'in the background')).toBe('saved');
});

const keepRoom = (tab: Page) => tab.evaluate(() => window.database.keepRoomForSales());

const sellHundreds = (tab: Page) =>
  tab.evaluate(async () => {
    for (let n = 0; n < 400; n++) await window.database.setAppState(`sale ${n}`, 'x'.repeat(2000));
    return (await window.database.listAppState('sale ')).length;
  });

test('on a full disk the file opens, and hundreds of sales go through on the room that was kept', async () => {
  const tab = await openTab();
  await write(tab, 'earlier');
  // The room must be set aside before the disk is filled, as afterwards there is none to take.
  expect(await keepRoom(tab)).toBe(true);
  await fillDisk(tab);
  // Reloading forces the file to be opened anew with no free space, which must work before any
  // sale can.
  await tab.reload();
  expect(await read(tab, 'earlier')).toBe('saved');
  expect(await sellHundreds(tab)).toBe(400);
  expect(await keepRoom(tab)).toBe(true);
});

test('a download that fills the disk gives the room back that was kept for sales', async () => {
  const tab = await openTab();
  await write(tab, 'earlier');
  expect(await keepRoom(tab)).toBe(true);
  await fillDisk(tab);
  // Left running without await, so that the room is asked for while the download is still writing.
  const download = tab.evaluate(async () => {
    const { setAppState, withBulkWriting, withDbTransaction } = window.database;
    await withBulkWriting(() =>
      withDbTransaction(async (db) => {
        for (let n = 0; n < 100; n++) await setAppState(`arriving ${n}`, 'x'.repeat(1_000_000), db);
      }),
    );
  });
  // As the app does at the first sign of a full disk.
  const room = keepRoom(tab);
  await expect(download).rejects.toThrow('storage is full');
  // The elements are evaluated in order, so the sales start only after the room has been
  // confirmed.
  expect([await room, await sellHundreds(tab)]).toEqual([true, 400]);
});

test('a full disk refuses the whole transaction, and the file works on once there is room', async () => {
  const tab = await openTab();
  await write(tab, 'earlier');
  const makeRoom = await fillDisk(tab);
  const tooLarge = tab.evaluate(() =>
    window.database.withDbTransaction(async (db) => {
      // This row fits by itself. It has to vanish along with the large one that fails, as both
      // belong to one transaction.
      await window.database.setAppState('small', 'saved', db);
      await window.database.setAppState('large', 'x'.repeat(40_000_000), db);
    }),
  );
  await expect(tooLarge).rejects.toThrow('storage is full');
  expect([await read(tab, 'earlier'), await read(tab, 'small')]).toEqual(['saved', null]);

  await makeRoom();
  // No reload comes before this write: the connection that met the full disk must go on working.
  await write(tab, 'later');
  await tab.reload();
  expect(await Promise.all(['earlier', 'small', 'later'].map((key) => read(tab, key)))).toEqual([
    'saved',
    null,
    'saved',
  ]);
});

test.each([
  ['its name', 0],
  ['its first page', PAST_THE_NAME],
])('a file that has lost %s is set aside, and a new one opens', async (_, place) => {
  const tab = await openTab();
  await write(tab, 'earlier');
  await damageDatabase(tab, place);
  // The page is loaded again so that the damaged file is met while opening, not by a connection
  // made before the damage.
  await tab.goto(site.url);
  await expect(read(tab, 'earlier')).rejects.toThrow('is damaged');
  await tab.evaluate(() => window.database.setLocalDatabaseAside());
  expect(await read(tab, 'earlier')).toBeNull();
  await write(tab, 'later');
  await tab.reload();
  expect(await read(tab, 'later')).toBe('saved');
  const aside = await tab.evaluate(async () => {
    const folder = await (await navigator.storage.getDirectory()).getDirectoryHandle('vuno-pos-damaged');
    const files = (await Array.fromAsync(folder.values())) as FileSystemFileHandle[];
    // Takes the largest file in the folder, as their names are not known here. A size above
    // 100,000 bytes shows that the data was moved there and not just an empty file.
    return Math.max(...(await Promise.all(files.map(async (file) => (await file.getFile()).size))));
  });
  expect(aside).toBeGreaterThan(100_000);
});

test('a browser that blocks site data says so', async () => {
  // The browser opened before the test is closed because this setting has to be in the profile
  // before a browser starts on it. The new one takes over the shared variable, so the usual
  // clean-up closes it.
  await browser.close();
  const profile = mkdtempSync(join(folder, 'profile-'));
  mkdirSync(join(profile, 'Default'));
  const blockSiteData = { profile: { default_content_setting_values: { cookies: 2 } } };
  writeFileSync(join(profile, 'Default/Preferences'), JSON.stringify(blockSiteData));
  browser = await chromium.launchPersistentContext(profile, launchOptions());
  await expect(read(await openTab(), 'anything')).rejects.toThrow(
    'Offline storage is blocked in this browser session.',
  );
});
