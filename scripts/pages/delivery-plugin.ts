import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { promisify } from 'node:util';
import { brotliCompress } from 'node:zlib';
import { minifySync, type Plugin } from 'vite';
import { sumBy } from '../../src/lib/values.ts';
import { LICENCES_FILE } from '../licences/licences-plugin.ts';
import { configScript } from './config-script.ts';

const WORKER = 'service-worker.js';
/** The other scripts of the start page are smaller, and must run in browsers that can't read a shortened one. */
const PAGE_SCRIPTS = ['stand-ins.js', 'splash.js'];
/** The worker itself, and what it fetches before all others. */
const KEPT_FIRST = [WORKER, 'index.html', 'config.js'];
const EXTRAS = /\.(woff2|png)$|zxing/;
const OTHER_ROOMS = /^\/assets\/rooms?-/;
/** A proxy may well make pictures smaller, but must pass on unchanged what runs. */
const RUNS = /\.(js|css|json|wasm)$/;
/** Pages that the service worker leaves to the network, and compressed copies. */
const BESIDE_THE_APP = /^side\/|^(?!index\.)[\w-]+\.html$|\.br$/;
const SHRINKS = /\.(js|css|html|svg|json|wasm)$/;

/** The worker fetches first what the register may ask for, such as printing, and last what a till can do without. */
const placeOf = (path: string): number => (EXTRAS.test(path) ? 2 : Number(OTHER_ROOMS.test(path)));

const shorten = (name: string, script: string): string => minifySync(name, script, { module: false }).code;

/** Beside each file, for the server to send in its place. Whoever deploys may still edit the configuration. */
async function writeCompressed(dir: string, files: string[]): Promise<void> {
  const shrinking = files.filter((file) => SHRINKS.test(file) && file !== 'config.js');
  await Promise.all(
    shrinking.map(async (file) =>
      writeFileSync(join(dir, `${file}.br`), await promisify(brotliCompress)(readFileSync(join(dir, file)))),
    ),
  );
}

/** As the service worker computes it. */
const digestOf = (file: string): string =>
  createHash('sha256').update(readFileSync(file, 'utf8').replaceAll('\r', '')).digest('hex').slice(0, 16);

/**
 * Tells the service worker its version, and the files of the build with what it needs to know each again. The start page
 * gets the version too. Returns the files.
 */
export function sealBuild(dir: string): string[] {
  const files = readdirSync(dir, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => relative(dir, join(entry.parentPath, entry.name)).replaceAll(sep, '/'))
    .filter((file) => !BESIDE_THE_APP.test(file) && file !== LICENCES_FILE)
    .sort();
  const hash = createHash('sha256');
  for (const file of files) hash.update(readFileSync(join(dir, file)));
  const version = hash.digest('hex').slice(0, 12);

  const startPage = join(dir, 'index.html');
  writeFileSync(startPage, readFileSync(startPage, 'utf8').replace(/(?<=data-build=")\w+/, version));

  const paths = files.filter((file) => !KEPT_FIRST.includes(file)).map((file) => `/${file}`);
  paths.sort((a, b) => placeOf(a) - placeOf(b));
  const digests = paths.map((path) => [path, RUNS.test(path) ? digestOf(join(dir, path)) : '']);
  const worker = readFileSync(`public/${WORKER}`, 'utf8')
    .replace('__BUILD_VERSION__', version)
    .replace('BUILD_FILES = {}', () => `BUILD_FILES = ${JSON.stringify(Object.fromEntries(digests))}`)
    .replace('BUILD_BYTES = 0', `BUILD_BYTES = ${sumBy(files, (file) => statSync(join(dir, file)).size)}`);
  writeFileSync(join(dir, WORKER), shorten(WORKER, worker));
  return files;
}

/** Writes `config.js` from the environment, and makes the service worker for what was built. */
export function deliveryPlugin(): Plugin {
  return {
    name: 'delivery',
    apply: 'build',
    async writeBundle({ dir = 'dist' }) {
      writeFileSync(join(dir, 'config.js'), configScript(process.env));
      for (const name of PAGE_SCRIPTS) {
        const file = join(dir, name);
        writeFileSync(file, shorten(name, readFileSync(file, 'utf8')));
      }
      await writeCompressed(dir, sealBuild(dir));
    },
  };
}
