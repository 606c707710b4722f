import { withTimeoutOr } from '#lib/async.ts';
import { isWebBrowser } from '#platform/runtime.ts';
import { type PackedRecords, packRows, unpackRecords } from './packed-rows.ts';
import { CLOSE_CAP_MS, type DatabaseDriver, type Request } from './protocol.ts';
import type { WorkerAnswer, WorkerCall, WorkerCommand, WorkerVisibility } from './worker-messages.ts';

function packed(request: Request): WorkerCommand {
  if (request.op !== 'runMany') return request;
  const { paramSets, ...command } = request;
  return { ...command, rows: packRows(paramSets) };
}

const unpacked = (request: Request, result: unknown) =>
  request.op === 'all' ? unpackRecords(result as PackedRecords) : result;

function startWorker(onLost?: () => void) {
  const worker = new Worker(new URL('./worker.ts', import.meta.url), { type: 'module', name: 'database' });
  const pending = new Map<number, { resolve(result: unknown): void; reject(error: Error): void }>();
  let lastId = 0;
  let ended: Error | null = null;

  const tellVisibility = () =>
    worker.postMessage({
      isHidden: isWebBrowser() && document.visibilityState === 'hidden',
    } satisfies WorkerVisibility);

  function end(reason: Error): void {
    ended = reason;
    document.removeEventListener('visibilitychange', tellVisibility);
    worker.terminate();
    for (const call of pending.values()) call.reject(reason);
    pending.clear();
  }

  function send(command: WorkerCommand): Promise<unknown> {
    return new Promise((resolve, reject) => {
      if (ended) throw ended;
      const id = ++lastId;
      worker.postMessage({ id, command } satisfies WorkerCall);
      pending.set(id, { resolve, reject });
    });
  }

  async function close(): Promise<void> {
    if (ended) return;
    const closing = send({ op: 'close' });
    ended = new Error('database is locked: the connection was closed');
    try {
      await withTimeoutOr(closing, CLOSE_CAP_MS, null);
    } finally {
      end(ended);
    }
  }

  worker.onmessage = ({ data: { id, result, error } }: MessageEvent<WorkerAnswer>) => {
    if (error === undefined) pending.get(id)?.resolve(result);
    else pending.get(id)?.reject(new Error(error));
    pending.delete(id);
  };
  worker.onerror = (event) => {
    end(new Error(`The database worker stopped: ${event.message ?? 'it could not be loaded'}`));
    onLost?.();
  };
  document.addEventListener('visibilitychange', tellVisibility);
  tellVisibility();
  return { send, close };
}

export const workerDriver: DatabaseDriver = {
  async open(onLost) {
    const worker = startWorker(onLost);
    try {
      await worker.send({ op: 'open' });
      return { send: async (request) => unpacked(request, await worker.send(packed(request))), close: worker.close };
    } catch (error) {
      await worker.close();
      throw error;
    }
  },

  async deleteFile() {
    const worker = startWorker();
    try {
      await worker.send({ op: 'delete' });
    } finally {
      await worker.close();
    }
  },
};
