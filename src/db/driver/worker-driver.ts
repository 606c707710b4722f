import { withTimeoutOr } from '#lib/async.ts';
import { isWebBrowser } from '#platform/runtime.ts';
import { storageErrorOf } from '../storage-trouble.ts';
import { type PackedRecords, unpackRecords } from './packed-records.ts';
import { packRows } from './packed-rows.ts';
import { CLOSE_CAP_MS, type DatabaseDriver, type Request } from './protocol.ts';
import type { WorkerAnswer, WorkerCall, WorkerCommand, WorkerVisibility } from './worker-messages.ts';

/** Rooms larger than this are rare, and not kept. */
const KEPT_ROOM_BYTES = 1024 * 1024;

function startWorker(onLost?: () => void) {
  const worker = new Worker(new URL('./worker.ts', import.meta.url), { type: 'module', name: 'database' });
  const pending = new Map<number, { resolve(result: unknown): void; reject(error: Error): void }>();
  /** For the rows of the next calls: fresh memory for each would stay until the browser collects its garbage. */
  const rooms: ArrayBuffer[] = [];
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
      const transfer = 'rows' in command ? [command.rows.bytes.buffer] : [];
      worker.postMessage({ id, command } satisfies WorkerCall, { transfer });
      pending.set(id, { resolve, reject });
    });
  }

  async function sendRequest(request: Request): Promise<unknown> {
    if (request.op === 'runMany') return send({ ...request, rows: packRows(request.rows, rooms.pop()) });
    const result = await send(request);
    return request.op === 'all' ? unpackRecords(result as PackedRecords) : result;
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

  worker.onmessage = ({ data: { id, result, error, room } }: MessageEvent<WorkerAnswer>) => {
    if (room && room.byteLength <= KEPT_ROOM_BYTES) rooms.push(room);
    if (error === undefined) pending.get(id)?.resolve(result);
    else pending.get(id)?.reject(storageErrorOf(error) ?? new Error(error));
    pending.delete(id);
  };
  worker.onerror = (event) => {
    end(new Error(`The database worker stopped: ${event.message ?? 'it could not be loaded'}`));
    onLost?.();
  };
  document.addEventListener('visibilitychange', tellVisibility);
  tellVisibility();
  return { send, sendRequest, close };
}

async function inOwnWorker(op: 'delete' | 'setAside'): Promise<void> {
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
      const growForSales = async () => (await worker.send({ op: 'grow' })) === true;
      return { send: worker.sendRequest, close: worker.close, growForSales };
    } catch (error) {
      await worker.close();
      throw error;
    }
  },

  deleteFile: () => inOwnWorker('delete'),
  setFileAside: () => inOwnWorker('setAside'),
};
