// A closed tab or context still brings its storage to disk. Only a killed browser shows what a power cut leaves.
import { globSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { type BrowserContext, chromium, type Page } from 'playwright-core';
import { onTestFinished } from 'vitest';
import { launchOptions } from './browser.ts';
import { PATIENCE_MS } from './patience.ts';
import { PAST_THE_NAME } from './signed-in.ts';
import { cacheBuild } from './till.ts';

export interface PoweredDevice {
  /** Starts the browser on the profile as it was left. */
  switchOn(path?: string): Promise<Page>;
  /** Kills every process of the browser at once. */
  cutPower(): Promise<void>;
  /** Closes the browser in good order. */
  shutDown(): Promise<void>;
  /** What the database on the disk answers to each query, as the next start will find it. For a browser that is off. */
  ask(queries: readonly string[]): unknown[][];
}

/** Opens a copy, with the journals that belong to it. */
function askFile(profile: string, queries: readonly string[]): unknown[][] {
  const folder = mkdtempSync(join(tmpdir(), 'till-database-'));
  try {
    for (const file of globSync(join(profile, 'Default/File System/**'))) {
      if (!statSync(file).isFile()) continue;
      const bytes = readFileSync(file);
      const name = bytes.toString('latin1', 0, 32).match(/^\/(vuno_pos\.db[-\w]*)\0/)?.[1];
      if (name && bytes.length > PAST_THE_NAME) writeFileSync(join(folder, name), bytes.subarray(PAST_THE_NAME));
    }
    const database = new DatabaseSync(join(folder, 'vuno_pos.db'));
    const answers = queries.map((sql) => database.prepare(sql).all());
    database.close();
    return answers;
  } finally {
    rmSync(folder, { recursive: true });
  }
}

/** A device with a profile on disk, for the length of the test that calls this. */
export function poweredDevice(baseURL: string, browserArgs: string[] = []): PoweredDevice {
  const profile = mkdtempSync(join(tmpdir(), 'till-profile-'));
  let context: BrowserContext | undefined;
  const device: PoweredDevice = {
    async switchOn(path = '/') {
      const launch = launchOptions();
      const viewport = { width: 1366, height: 768 };
      context = await chromium.launchPersistentContext(profile, {
        ...launch,
        args: [...(launch.args ?? []), ...browserArgs],
        baseURL,
        viewport,
        reducedMotion: 'reduce',
      });
      context.setDefaultTimeout(PATIENCE_MS);
      const page = await context.newPage();
      await page.goto(path);
      // A till that has been in use holds the whole app.
      if (path === '/auth/login') await cacheBuild(page);
      return page;
    },
    async cutPower() {
      const session = await context!.browser()!.newBrowserCDPSession();
      const { processInfo } = await session.send('SystemInfo.getProcessInfo');
      const gone = context!.waitForEvent('close');
      // Playwright starts the browser as the leader of its own process group.
      process.kill(-processInfo.find(({ type }) => type === 'browser')!.id, 'SIGKILL');
      await gone;
    },
    shutDown: async () => context?.close(),
    ask: (queries) => askFile(profile, queries),
  };
  onTestFinished(async () => {
    await device.shutDown();
    rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
  });
  return device;
}
