// A till with its data on a real disk, and a cloud with a large shop.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { build } from 'vite';
import { launchOptions } from '#tests/browser.ts';
import { buildPagesInto } from '#tests/build-pages.ts';
import type { TestCloud } from '#tests/cloud.ts';
import { startShop } from '#tests/till.ts';
import { installProbe, LANDMARKS } from './probe.ts';

export interface Size {
  products: number;
  sales: number;
  customers: number;
  /** Sales that wait to be pushed. */
  backlog: number;
  /** Over how many past days the sales are spread. */
  days: number;
}

export interface Rig {
  page: Page;
  cloud: TestCloud;
  size: Size;
  /** The folder of the built pages. */
  site: string;
  /** Has the page's scripts and drawing take `rate` times as long. Its workers go on as fast as ever. */
  brake(rate: number): Promise<void>;
  close(): Promise<void>;
}

export const BACKLOG_SCRIPT = '/bench/backlog.js';

const PATIENCE_MS = 5 * 60_000;

/** The pages as they ship, and beside them the one script of the bench's own. */
export async function buildSite(site: string): Promise<void> {
  buildPagesInto(site);
  await build({
    configFile: false,
    logLevel: 'error',
    base: '/bench/',
    publicDir: false,
    worker: { format: 'es' },
    build: {
      outDir: join(site, 'bench'),
      rolldownOptions: {
        input: join(import.meta.dirname, 'backlog.ts'),
        preserveEntrySignatures: 'strict',
        output: { entryFileNames: '[name].js' },
      },
    },
  });
}

/** Nothing holds its answers to the contract, which would take longer than the answers. */
export const UNWATCHED = { around: undefined };

export async function setUp(site: string, size: Size, { lowEnd = false } = {}): Promise<Rig> {
  const { cloud, url } = await startShop(site, UNWATCHED);
  cloud.grow(size);
  // A context without a profile keeps its files in memory, where saving costs nothing.
  const profile = mkdtempSync(join(tmpdir(), 'bench-profile-'));
  const { args = [], ...launch } = launchOptions();
  const context = await chromium.launchPersistentContext(profile, {
    ...launch,
    args: [...args, ...(lowEnd ? ['--enable-low-end-device-mode'] : [])],
    baseURL: url,
    viewport: { width: 1366, height: 768 },
    reducedMotion: 'reduce',
  });
  context.setDefaultTimeout(PATIENCE_MS);
  context.on('weberror', (failure) => console.log(`The page threw: ${failure.error().message}`));
  await context.addInitScript(installProbe, LANDMARKS);
  const page = context.pages()[0] ?? (await context.newPage());
  const devtools = await context.newCDPSession(page);
  return {
    page,
    cloud,
    size,
    site,
    brake: async (rate) => void (await devtools.send('Emulation.setCPUThrottlingRate', { rate })),
    async close() {
      await context.close();
      await cloud.close();
      rmSync(profile, { recursive: true, force: true });
    },
  };
}
