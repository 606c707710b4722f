// The desktop till with its local cloud: on Electron, or on the stand-in where Electron can't be had.
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { join, resolve } from 'node:path';
import { build } from 'vite';
import { startCloud } from '../../cloud/server.ts';
import { launchStandIn } from '../../desktop/testing/launch.ts';
import { printDemoSignIns } from '../demo-sign-ins.ts';
import { findChromium } from '../find-browsers.ts';
import { localAddress } from '../pages/local-site.ts';
import { buildDemoApp } from './build-host.ts';
import { ELECTRON_SWITCHES, findElectron } from './find-electron.ts';

const APP_FOLDER = resolve('.cache/desktop');
const DATA_FOLDER = resolve('.data/desktop');

const { env } = process;
/**
 * On Linux a window needs an X or Wayland display; elsewhere a screen is taken for granted.
 */
const hasScreen = process.platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY);
/** With a start address the host makes a development run, on the pages and the cloud of `npm run dev`. */
const isPackaged = !env.DESKTOP_HOST_START_URL;

/**
 * As it returns never, it can stand where a value is expected, as after ?? in startHost.
 */
function fail(message: string): never {
  console.error(message);
  process.exit(1);
}

async function startLocalCloud(): Promise<string> {
  const port = Number(env.PORT ?? 8090);
  const cloud = await startCloud({ port, seed: 'trading', dataFile: join(DATA_FOLDER, 'cloud.db') }).catch((error) => {
    // A taken port is something the user can mend, so it gets a plain message; other errors keep
    // their stack.
    if (error.code !== 'EADDRINUSE') throw error;
    return fail(`Port ${port} is taken. Stop what runs there, or name another one in PORT.`);
  });
  return `${localAddress(cloud.port)}/api`;
}

/**
 * findElectron may download, so it is asked last, when neither the switch nor a missing screen has
 * settled the matter.
 */
function chooseRuntime(): ReturnType<typeof findElectron> {
  if (process.argv.includes('--stand-in')) return { whyNot: 'it was asked for' };
  return hasScreen ? findElectron() : { whyNot: 'this machine has no screen, so no window will show' };
}

function startHost(): ChildProcess {
  const runtime = chooseRuntime();
  if ('program' in runtime) {
    console.log('\nTavo POS is starting on Electron.');
    return spawn(runtime.program, [...ELECTRON_SWITCHES, APP_FOLDER], {
      stdio: 'inherit',
      env: isPackaged ? { ...env, ELECTRON_FORCE_IS_PACKAGED: '1' } : env,
    });
  }
  const chromium =
    findChromium() ?? fail('No Electron and no Chromium. Install Chromium, or name it in CHROMIUM_PATH.');
  console.log(`\nTavo POS is starting on the stand-in for Electron (${chromium}): ${runtime.whyNot}.`);
  return launchStandIn({
    appFolder: APP_FOLDER,
    dataFolder: DATA_FOLDER,
    chromium,
    isPackaged,
    isHeadless: !hasScreen,
  });
}

const isOwnCloud = isPackaged && !env.API_URL;
// env is process.env itself, so the address set here also reaches the build and the host started
// below. It must be set before both.
if (isOwnCloud) env.API_URL = await startLocalCloud();
// The pages go to dist, which buildDemoApp leaves alone, as it clears just its own folder. Both
// must be there before the host starts.
if (isPackaged) await build({ logLevel: 'error', build: { outDir: join(APP_FOLDER, 'dist'), emptyOutDir: true } });
await buildDemoApp(APP_FOLDER);

const host = startHost();
if (isPackaged) console.log(`Its cloud is at ${env.API_URL}\n`);
if (isOwnCloud) printDemoSignIns();

// Passes the signal on instead of ending here, so the host can close first and its exit ends this
// process too.
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => host.kill(signal));
const [exitCode] = await once(host, 'exit');
// The code is null when a signal ended the host, and that counts as 0.
process.exit(exitCode ?? 0);
