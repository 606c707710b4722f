import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { promisify } from 'node:util';
import { brotliCompress } from 'node:zlib';
import { minifySync, type Plugin } from 'vite';
import { sumBy } from '../../src/lib/values.ts';
import { configScript } from './config-script.ts';

const WORKER = 'service-worker.js';
/** The other scripts of the start page are smaller, and must run in browsers that can't read a shortened one. */
const PAGE_SCRIPTS = ['stand-ins.js', 'splash.js'];
/** The worker itself, and what it fetches before all others. */
const KEPT_FIRST = [WORKER, 'index.html', 'config.js'];
const EXTRAS = /\.(woff2|png)$|zxing/;
const OTHER_ROOMS = /^\/assets\/rooms?-/;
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

/** Writes `config.js` from the environment, and tells the service worker its version and the files of the build. */
export function deliveryPlugin(): Plugin {
  return {
    name: 'delivery',
    apply: 'build',
    async writeBundle({ dir = 'dist' }) {
      writeFileSync(join(dir, 'config.js'), configScript(process.env));

      const files = readdirSync(dir, { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map((entry) => relative(dir, join(entry.parentPath, entry.name)).replaceAll(sep, '/'))
        .sort();
      for (const name of PAGE_SCRIPTS) {
        const file = join(dir, name);
        writeFileSync(file, shorten(name, readFileSync(file, 'utf8')));
      }
      const version = createHash('sha256');
      for (const file of files) version.update(readFileSync(join(dir, file)));
      const paths = files.filter((file) => !KEPT_FIRST.includes(file)).map((file) => `/${file}`);
      paths.sort((a, b) => placeOf(a) - placeOf(b));

      const worker = readFileSync(join(dir, WORKER), 'utf8')
        .replace('__BUILD_VERSION__', version.digest('hex').slice(0, 12))
        .replace('BUILD_FILES = []', () => `BUILD_FILES = ${JSON.stringify(paths)}`)
        .replace('BUILD_BYTES = 0', `BUILD_BYTES = ${sumBy(files, (file) => statSync(join(dir, file)).size)}`);
      writeFileSync(join(dir, WORKER), shorten(WORKER, worker));
      await writeCompressed(dir, files);
    },
  };
}
