import { cpSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'vite';
import manifest from '../../package.json' with { type: 'json' };
import { licencesPlugin } from '../licences/licences-plugin.ts';

const HOST_FOLDER = 'dist-host';

/** Each is one file: a sandboxed preload script can load nothing but "electron". */
const SCRIPTS = {
  'main.cjs': 'desktop/main.ts',
  'preload.cjs': 'desktop/bridge/preload.ts',
  'customer-display-preload.cjs': 'desktop/customer-display/preload.ts',
  'customer-display.js': 'desktop/customer-display/page.ts',
};

const FILES = {
  'customer-display.html': 'desktop/customer-display/customer-display.html',
  'customer-display.css': 'desktop/customer-display/customer-display.css',
  'assets/icon.png': 'public/icon-512.png',
  'assets/text.woff2':
    'node_modules/@fontsource-variable/plus-jakarta-sans/files/plus-jakarta-sans-latin-wght-normal.woff2',
};

/** Native, so they are found where the installer has put them, if at all. */
const NATIVE_PACKAGES = ['electron', 'koffi', 'serialport'];

const bundle = (input: string, outDir: string, name: string, external: string[]) =>
  build({
    configFile: false,
    publicDir: false,
    plugins: [licencesPlugin()],
    logLevel: 'warn',
    ssr: { external, noExternal: true },
    build: {
      ssr: input,
      outDir,
      emptyOutDir: false,
      rolldownOptions: {
        // Names stay, for the error reports.
        output: {
          minify: { mangle: false },
          format: name.endsWith('.cjs') ? 'cjs' : 'iife',
          entryFileNames: name,
          dynamicImportInCjs: false,
        },
      },
    },
  });

/** Builds the host into `appFolder`, where it expects the built pages in dist/. */
async function buildHost(appFolder: string, external = NATIVE_PACKAGES): Promise<void> {
  const folder = join(appFolder, HOST_FOLDER);
  rmSync(folder, { recursive: true, force: true });
  await Promise.all(Object.entries(SCRIPTS).map(([name, input]) => bundle(input, folder, name, external)));
  for (const [name, source] of Object.entries(FILES)) cpSync(source, join(folder, name));
  const errorReports = { dsn: process.env.SENTRY_DSN ?? '', environment: 'production' };
  writeFileSync(join(folder, 'glitchtip-runtime.json'), JSON.stringify(errorReports));
}

/** An app that starts without being installed. Its own name keeps it out of an installed till's data. */
export async function buildDemoApp(appFolder: string): Promise<void> {
  // Tests put an update client of their own in the place of the real one.
  await buildHost(appFolder, [...NATIVE_PACKAGES, 'electron-updater']);
  const demo = { name: `${manifest.name}-demo`, version: manifest.version, main: `${HOST_FOLDER}/main.cjs` };
  writeFileSync(join(appFolder, 'package.json'), JSON.stringify(demo));
}

if (import.meta.main) await buildHost('.');
