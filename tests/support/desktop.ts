import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { onTestFinished } from 'vitest';
import type { Controls } from '../../desktop/testing/controls.ts';
import { launchStandIn } from '../../desktop/testing/launch.ts';
import { buildDemoApp } from '../../scripts/desktop/build-host.ts';
import { configScript } from '../../scripts/pages/config-script.ts';
import { localAddress } from '../../scripts/pages/local-site.ts';
import { launchOptions } from './browser.ts';
import { TEST_PAGES } from './build-pages.ts';
import { PATIENCE_MS } from './patience.ts';

/** Where `app://bundle` is for a page on the stand-in. */
export { CHROMIUM_ORIGIN as DESKTOP_ORIGIN } from '../../desktop/testing/addresses.ts';

/** A bare page with the bridge and nothing of the app. */
export const BARE_PAGES = resolve('tests/pages/desktop');

/** Without a graphics card the sign-in banner alone would keep a core busy. */
const CHROMIUM_ARGS = ['--remote-debugging-port=0', '--disable-quic', '--force-prefers-reduced-motion'];

interface DesktopOptions {
  /** The folder of the pages; the built app by default. */
  pages?: string;
  /** The cloud that the pages talk to. */
  cloud?: { port: number };
  env?: Record<string, string>;
  isPackaged?: boolean;
  chromiumArgs?: string[];
  /** A folder that plays the release feed: see `update-client.cjs`. */
  updateFeed?: string;
}

type Remote<T> = {
  [K in keyof T]: T[K] extends (...args: infer A) => infer R ? (...args: A) => Promise<Awaited<R>> : never;
};

export interface Desktop {
  /** The page of the main window. */
  page: Page;
  /** The user and the machine: close the window, pull a monitor, answer a box, move the host's clock. */
  machine: Remote<Controls>;
  /** The main window's page anew. After a crash the old one stays dead for Playwright. */
  reconnect(): Promise<Page>;
  hasExited(): boolean;
  /** Starts the program on the same machine again. */
  startAgain(): Promise<Desktop>;
  /** A start while this one runs; answers its exit code. */
  startSecond(): Promise<number>;
  /** Holds logs/, userData/, documents/ and printed/. */
  dataFolder: string;
  readLog(): string;
}

function remoteControl(host: ChildProcess, output: () => string): Remote<Controls> {
  const waiting = new Map<number, PromiseWithResolvers<unknown>>();
  host.on('message', ({ id, result, error }: any) =>
    error ? waiting.get(id)?.reject(new Error(error)) : waiting.get(id)?.resolve(result),
  );
  host.on('exit', () => {
    for (const { reject } of waiting.values()) reject(new Error(`The host has exited.\n${output()}`));
  });
  const call = (name: string | symbol, args: unknown[]) => {
    const answer = Promise.withResolvers();
    waiting.set(waiting.size, answer);
    host.send({ id: waiting.size - 1, name, args }, (error) => error && answer.reject(error));
    return answer.promise;
  };
  return new Proxy({} as Remote<Controls>, {
    get:
      (_, name) =>
      (...args: unknown[]) =>
        call(name, args),
  });
}

async function startIn(appFolder: string, options: DesktopOptions): Promise<Desktop> {
  const dataFolder = join(appFolder, 'home');
  const launch = () =>
    launchStandIn(
      {
        appFolder,
        dataFolder,
        chromium: launchOptions().executablePath!,
        chromiumArgs: [...CHROMIUM_ARGS, ...(options.chromiumArgs ?? [])],
        isPackaged: options.isPackaged ?? true,
        isHeadless: true,
        isControlled: true,
      },
      { silent: true, env: { ...process.env, SENTRY_DSN: '', UPDATE_FEED: options.updateFeed, ...options.env } },
    );

  const host = launch();
  const exit = once(host, 'exit');
  let output = '';
  for (const stream of [host.stdout, host.stderr]) stream?.on('data', (text) => (output += text));
  onTestFinished(async () => {
    host.kill();
    await exit;
    console.info(output);
  });

  const machine = remoteControl(host, () => output);
  const address = await machine.devToolsAddress();
  async function connect(): Promise<Page> {
    const context = (await chromium.connectOverCDP(address)).contexts()[0]!;
    context.setDefaultTimeout(PATIENCE_MS);
    // The stand-in answers these itself.
    context.on('dialog', (dialog) => dialog.type() === 'beforeunload' || void dialog.dismiss());
    return context.pages().find((page) => !page.url().startsWith('file:'))!;
  }

  const logFile = join(dataFolder, 'logs', 'main.log');
  return {
    page: await connect(),
    machine,
    reconnect: connect,
    hasExited: () => host.exitCode !== null,
    startAgain: () => exit.then(() => startIn(appFolder, options)),
    startSecond: async () => (await once(launch(), 'exit'))[0],
    dataFolder,
    readLog: () => (existsSync(logFile) ? readFileSync(logFile, 'utf8') : ''),
  };
}

/** The real host, freshly installed and started on the stand-in. Call it inside a test: it ends with the test. */
export async function startDesktop(options: DesktopOptions = {}): Promise<Desktop> {
  // Inside the project, so that the host finds its packages.
  mkdirSync('.cache', { recursive: true });
  const appFolder = mkdtempSync(resolve('.cache/desktop-test-'));
  onTestFinished(() => rmSync(appFolder, { recursive: true, force: true, maxRetries: 5 }));

  await buildDemoApp(appFolder);
  cpSync(options.pages ?? TEST_PAGES, join(appFolder, 'dist'), { recursive: true });
  if (options.updateFeed) {
    cpSync('tests/support/update-client.cjs', join(appFolder, 'node_modules/electron-updater/index.js'));
  }
  const API_URL = options.cloud && `${localAddress(options.cloud.port)}/api`;
  writeFileSync(join(appFolder, 'dist', 'config.js'), configScript({ API_URL }));
  return startIn(appFolder, options);
}
