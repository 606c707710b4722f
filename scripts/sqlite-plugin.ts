import type { Plugin } from 'vite';

const SCRIPT = /@sqlite\.org\/sqlite-wasm\/dist\/index\.mjs$/;
/** Each part of SQLite's script adds itself in one such call. */
const PARTS = /^\t\tglobalThis\.sqlite3ApiBootstrap\.initializers\.push\(function\(sqlite3\) \{\n[\s\S]*?^\t\t\}\);$/gm;
/** Other file layers than the pool, virtual tables written in JavaScript, and a worker of the library's own. */
const UNUSED = [
  'sqlite3.initWorker1API = function',
  'sqlite3.vtab = vtab;',
  'if (sqlite3.config.disable?.vfs?.kvvfs) return;',
  'Generic utilities for working with OPFS.',
  'const installOpfsVfs = ',
  'const installOpfsWlVfs = ',
];
const OWN_WORKER = 'new Worker(new URL("sqlite3-worker1.mjs", import.meta.url), { type: "module" })';

/** Leaves out what the till never calls: a new one waits for this script before it can fetch anything else. */
export function sqlitePlugin(): Plugin {
  return {
    name: 'sqlite',
    apply: 'build',
    // Before the bundler looks for workers.
    enforce: 'pre',
    transform: {
      filter: { id: SCRIPT },
      handler(code) {
        const left = new Set([...UNUSED, OWN_WORKER]);
        const isUnused = (part: string) => UNUSED.some((mark) => part.includes(mark) && left.delete(mark));
        const short = code
          .replace(PARTS, (part) => (isUnused(part) ? '' : part))
          .replace(OWN_WORKER, () => (left.delete(OWN_WORKER) ? 'null' : ''));
        if (left.size > 0) throw new Error(`SQLite's script has changed: ${[...left].join(' ')}`);
        return { code: short, map: null };
      },
    },
  };
}
