// The database worker: runs the page's requests one after the other, and takes and hands over the file between them.
import '../../../public/stand-ins.js';
import type { SAHPoolUtil } from '@sqlite.org/sqlite-wasm';
import { attemptSync, reportOf } from '#lib/attempt.ts';
import { resultCodeOf } from '../errors.ts';
import { cacheSizeSql } from './cache-size.ts';
import { type Engine, execute } from './execute.ts';
import { lockFile, onFileWanted, sayStillWorking } from './file-lock.ts';
import { createLogKeeper, LONGEST_LOG_BYTES, type LogKeeper } from './log-file.ts';
import { packRecords } from './packed-records.ts';
import type { PackedRows } from './packed-rows.ts';
import { hasLostWrites, loadSqlite, openFile, resumePool } from './pool.ts';
import { bringBackReplacedFile, replaceFiles, replacementIsOver, setFilesAside, storageRoot } from './pool-files.ts';
import { BUSY_TIMEOUT_MS, type RoomForSales } from './protocol.ts';
import { createWasmEngine, type WasmEngine } from './wasm-engine.ts';
import type {
  WorkerAnswer,
  WorkerCall,
  WorkerCommand,
  WorkerGuest,
  WorkerTask,
  WorkerVisibility,
} from './worker-messages.ts';

const FILE = '/vuno_pos.db';

// The write-ahead log works without shared memory only when the lock is exclusive from the first statement on.
// Every call to the browser's file layer is dear, so pages are large; a file keeps the size that it was made with.
const PRAGMAS = `
  PRAGMA locking_mode = EXCLUSIVE;
  PRAGMA page_size = 16384;
  PRAGMA journal_mode = WAL;
  PRAGMA wal_autocheckpoint = 0;
  PRAGMA journal_size_limit = ${LONGEST_LOG_BYTES};
  PRAGMA synchronous = FULL;
  ${cacheSizeSql('usual')}
  PRAGMA temp_store = MEMORY;
  PRAGMA busy_timeout = ${BUSY_TIMEOUT_MS};
  PRAGMA foreign_keys = ON;`;

/**
 * The log's pages go into the database between two requests, and not with every tenth sale: in a quiet moment, or at
 * the latest when a large transaction more would outgrow the place that the log keeps on a full disk.
 */
const REST_MS = 1000;
const PAGES_AT_REST = 250;
const MOST_PAGES = 500;

/** Two busy tabs would otherwise spend their time handing the file back and forth. */
const MIN_HOLD_MS = 100;

/** A browser may freeze a hidden tab, worker and all, and then nobody could ask it for the file. */
const HIDDEN_HOLD_MS = 500;

interface Ownership {
  pool: SAHPoolUtil;
  letGo(): void;
  since: number;
  engine?: WasmEngine;
  log?: LogKeeper;
}

let owned: Ownership | null = null;
let isWanted = false;
let hasWorked = false;
let guest: MessagePort | null = null;
let isHidden = false;
/** This page fills a new file, and the one before lies beside it. */
let isReplacing = false;
let hiddenHold: ReturnType<typeof setTimeout> | undefined;
let rest: ReturnType<typeof setTimeout> | undefined;
let work: Promise<unknown> = Promise.resolve();

async function takeFile(): Promise<Ownership> {
  await Promise.all([storageRoot(), loadSqlite()]);
  if (!isReplacing) await replacementIsOver();
  const letGo = await lockFile();
  try {
    if (!isReplacing) await bringBackReplacedFile();
    return { pool: await resumePool(), letGo, since: performance.now() };
  } catch (error) {
    letGo();
    throw error;
  }
}

function handOver(): void {
  const given = owned;
  owned = null;
  isWanted = false;
  try {
    attemptSync('[DB] The log is not kept', () => given?.log?.keep());
    given?.engine?.close();
    given?.pool.pauseVfs();
  } finally {
    given?.letGo();
  }
}

async function openEngine(): Promise<Engine<PackedRows>> {
  owned ??= await takeFile();
  if (owned.engine) return owned.engine;
  try {
    const [file, sqlite] = [await openFile(owned.pool, FILE), await loadSqlite()];
    owned.engine = createWasmEngine(sqlite, file);
    owned.engine.exec(PRAGMAS);
    owned.log = createLogKeeper(sqlite, file, owned.engine);
    return owned.engine;
  } catch (error) {
    handOver();
    throw error;
  }
}

/** The pool may refuse to start with these files, so it is left out. */
async function setAside(): Promise<void> {
  handOver();
  const letGo = await lockFile();
  await setFilesAside().finally(letGo);
}

/** What the log holds must stand in the file, which alone comes back. */
async function replace(): Promise<void> {
  const log = (await openEngine()).prepare('PRAGMA wal_checkpoint').first([]) as { log: number; checkpointed: number };
  if (log.log !== log.checkpointed) throw new Error('The log could not be emptied');
  handOver();
  const letGo = await lockFile();
  await replaceFiles().finally(letGo);
}

/** A browser counts room that a file has given up, as after a download that failed, until that file is closed. */
async function growForSales(room: RoomForSales): Promise<boolean> {
  await openEngine();
  if (owned?.log?.growForSales(room)) return true;
  handOver();
  await openEngine();
  return owned?.log?.growForSales(room) === true;
}

async function perform(command: WorkerCommand): Promise<unknown> {
  switch (command.op) {
    case 'open':
      return void (await openEngine());
    case 'close':
      return handOver();
    case 'delete':
      owned ??= await takeFile();
      return owned.pool.wipeFiles();
    case 'setAside':
      return setAside();
    case 'replace':
      return replace();
    case 'grow':
      return growForSales(command.room);
    case 'all':
      return packRecords(execute(await openEngine(), command) as object[]);
    default:
      return execute(await openEngine(), command);
  }
}

function handOverIfWanted(): void {
  // Opened anew, the file is as its last whole transaction left it.
  if (hasLostWrites()) handOver();
  if (!owned || !isWanted) return;
  if (owned.engine?.inTransaction()) {
    if (hasWorked) sayStillWorking();
    hasWorked = false;
  } else if (performance.now() - owned.since >= MIN_HOLD_MS) handOver();
}

async function attempt(command: WorkerCommand): Promise<Pick<WorkerAnswer, 'result' | 'error' | 'resultCode'>> {
  try {
    return { result: await perform(command) };
  } catch (error) {
    return { error: reportOf(error), resultCode: resultCodeOf(error) };
  }
}

/** One that fails loses nothing: the pages stay in the log. */
const emptyLog = (fewest: number) => attemptSync('[DB] The log is not emptied', () => owned?.log?.empty(fewest));

async function answer({ id, command }: WorkerCall, to: MessagePort | null): Promise<void> {
  if (command.op === 'begin') guest = null;
  const outcome = await attempt(command);
  const room = 'rows' in command ? command.rows.bytes.buffer : undefined;
  (to ?? globalThis).postMessage({ id, ...outcome, room } satisfies WorkerAnswer, { transfer: room ? [room] : [] });
  hasWorked = true;
  emptyLog(MOST_PAGES);
  clearTimeout(rest);
  rest = setTimeout(() => inOrder(() => emptyLog(PAGES_AT_REST)), REST_MS);
}

/** A hand-over that fails is reported as a crash: the page then ends this worker, which frees the file. */
function inOrder(step: () => unknown): void {
  work = work.then(step).then(handOverIfWanted).catch(reportError);
}

/** Its statements belong to the transaction that is open, and may not get into the next. */
function serve(port: MessagePort): void {
  guest = port;
  port.onmessage = ({ data }: MessageEvent<WorkerCall>) =>
    inOrder(() => {
      if (port === guest) return answer(data, port);
      port.postMessage({ id: data.id, error: 'The transaction had ended' } satisfies WorkerAnswer);
    });
}

function giveUpFile(): void {
  if (!owned) return;
  inOrder(() => {
    isWanted = owned !== null;
  });
}

function restartHiddenHold(): void {
  clearTimeout(hiddenHold);
  if (isHidden) hiddenHold = setTimeout(giveUpFile, HIDDEN_HOLD_MS);
}

addEventListener('message', ({ data }: MessageEvent<WorkerCall | WorkerGuest | WorkerVisibility | WorkerTask>) => {
  if ('isHidden' in data) isHidden = data.isHidden;
  else if ('isReplacing' in data) isReplacing = data.isReplacing;
  else if ('guest' in data) inOrder(() => serve(data.guest));
  else inOrder(() => answer(data, null));
  inOrder(restartHiddenHold);
});

onFileWanted(giveUpFile);
