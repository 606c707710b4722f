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
/** A file system in memory, beside the pool that holds all files. */
const MEMORY_FILES = /^\tvar (?:FS|MEMFS|TTY|SYSCALLS|PATH|PATH_FS) = \{\n[\s\S]*?^\t\};\n/gm;
const MEMORY_FILES_START = /^\t+(?:.*FS\.init|TTY\.init|FS\.staticInit)\(\);\n|^\t+FS\.\w+ = \w+;\n/gm;
/** SQLite's calls to it are answered with "no such call": the system's below zero, the others above. */
const SYSTEM_CALLS = /\b(__syscall_\w+|_m(?:un)?map_js): \w+/g;
const STREAM_CALLS = /\b(fd_\w+): \w+/g;
/** Changes recorded to be replayed elsewhere. */
const RECORDING = /if \([^()]*\b(?:sqlite3_preupdate_hook|capi\.sqlite3session_create)\)/g;
/** Whoever closes a file would end that too. */
const RECORDING_END = /^\t+\["sqlite3_preupdate_hook", 3\],\n/m;
/** Names under which nobody asks for what the library exports. */
const SECOND_NAMES = /^\t+Module\["_\w+"\] = wasmExports\["\w+"\];\n/gm;
const PAGE_SIDE = /^globalThis\.sqlite3Worker1Promiser = [\s\S]*^(var sqlite3_worker1_promiser_default) = .*$/m;

const CUTS: [part: RegExp, left: string][] = [
  [MEMORY_FILES, ''],
  [MEMORY_FILES_START, ''],
  [SYSTEM_CALLS, '$1: () => -52'],
  [STREAM_CALLS, '$1: () => 52'],
  [RECORDING, 'if (false)'],
  [RECORDING_END, ''],
  [SECOND_NAMES, ''],
  [PAGE_SIDE, '$1'],
];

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
        let short = code
          .replace(PARTS, (part) => (isUnused(part) ? '' : part))
          .replace(OWN_WORKER, () => (left.delete(OWN_WORKER) ? 'null' : ''));
        for (const [part, rest] of CUTS) {
          if (short.search(part) < 0) left.add(`${part}`);
          short = short.replace(part, rest);
        }
        if (left.size > 0) throw new Error(`SQLite's script has changed: ${[...left].join(' ')}`);
        return { code: short, map: null };
      },
    },
  };
}
