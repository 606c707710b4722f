/*
 * Runs the database in a worker and gives the page a driver that forwards requests to it. An
 * opened connection keeps its worker until it is closed or crashes, and either end rejects the
 * calls still pending. Deleting, setting aside and replacing the file each use a worker of their
 * own for one command. From replaceFile until the replacement is confirmed or undone, a lock stays
 * held, and its release function also tells new workers that a replacement is under way.
 */
import { withTimeoutOr } from '#lib/async.ts';
import { workerFailure } from '#lib/worker-failure.ts';
import { isWebBrowser } from '#platform/runtime.ts';
import { holdLock } from '#platform/tabs/hold-lock.ts';
import { createDbBusyError } from '../errors.ts';
import { databaseErrorOf } from '../storage-trouble.ts';
import { deleteReplacedFiles, REPLACING_LOCK } from './pool-files.ts';
import { CLOSE_CAP_MS, type DatabaseDriver, type Lending, type Request, type RoomForSales } from './protocol.ts';
import { callWorker } from './worker-calls.ts';
import type { WorkerCommand, WorkerGuest, WorkerTask, WorkerVisibility } from './worker-messages.ts';

/** Ends the time in which the file before the present one may come back. */
let endReplacing: (() => void) | null = null;

function startWorker(onLost?: () => void) {
  const worker = new Worker(new URL('./worker.ts', import.meta.url), { type: 'module', name: 'database' });
  // Sent first, because the worker consults it when it takes the file and would otherwise bring
  // the replaced file back.
  worker.postMessage({ isReplacing: endReplacing !== null } satisfies WorkerTask);
  const calls = callWorker(worker, databaseErrorOf);
  const lost = Promise.withResolvers<never>();
  // Keeps the rejection from being reported as unhandled when no transaction is lent.
  lost.promise.catch(() => {});
  let ended: Error | null = null;

  const tellVisibility = () =>
    worker.postMessage({
      isHidden: isWebBrowser() && document.visibilityState === 'hidden',
    } satisfies WorkerVisibility);

  function end(reason: Error): void {
    ended = reason;
    document.removeEventListener('visibilitychange', tellVisibility);
    worker.terminate();
    calls.failAll(reason);
    lost.reject(reason);
  }

  async function send(command: WorkerCommand): Promise<unknown> {
    if (ended) throw ended;
    return calls.send(command);
  }

  function lend({ port, done }: Lending): Promise<unknown> {
    worker.postMessage({ guest: port } satisfies WorkerGuest, [port]);
    // If the worker ends first, the borrower may never finish, so its loss settles the wait too.
    return Promise.race([done, lost.promise]);
  }

  async function sendRequest(request: Request): Promise<unknown> {
    if (ended) throw ended;
    return request.op === 'lend' ? lend(request) : calls.sendRequest(request);
  }

  async function close(): Promise<void> {
    if (ended) return;
    // Sent before ended is set, since send refuses from then on. New requests fail while the
    // worker closes, and after CLOSE_CAP_MS it is terminated even without an answer.
    const closing = send({ op: 'close' });
    ended = createDbBusyError('database is locked: the connection was closed');
    try {
      await withTimeoutOr(closing, CLOSE_CAP_MS, null);
    } finally {
      end(ended);
    }
  }

  worker.onerror = (event) => {
    end(workerFailure('database', event));
    onLost?.();
  };
  document.addEventListener('visibilitychange', tellVisibility);
  tellVisibility();
  return { send, sendRequest, close };
}

async function inOwnWorker(op: 'delete' | 'setAside' | 'replace'): Promise<void> {
  const worker = startWorker();
  try {
    await worker.send({ op });
  } finally {
    await worker.close();
  }
}

export const workerDriver: DatabaseDriver = {
  async open(onLost) {
    const worker = startWorker(onLost);
    try {
      await worker.send({ op: 'open' });
      const growForSales = async (room: RoomForSales) => (await worker.send({ op: 'grow', room })) === true;
      return { send: worker.sendRequest, close: worker.close, growForSales };
    } catch (error) {
      await worker.close();
      throw error;
    }
  },

  deleteFile: () => inOwnWorker('delete'),
  setFileAside: () => inOwnWorker('setAside'),

  async replaceFile() {
    // The lock comes before the worker starts, so that the worker is told of the replacement. If
    // replacing fails, the lock stays held until undoReplacement.
    endReplacing = await holdLock(REPLACING_LOCK);
    await inOwnWorker('replace');
  },
  async confirmReplacement() {
    // The old files go while the lock is still held; once it is free, a worker that takes the file
    // may bring them back.
    await deleteReplacedFiles();
    workerDriver.undoReplacement();
  },
  undoReplacement() {
    endReplacing?.();
    endReplacing = null;
  },
};
