// Calls to the database's worker: by the page, or by another worker to which it lends a transaction.
import type { SqlParams } from '../types.ts';
import { type PackedRecords, unpackRecords } from './packed-records.ts';
import { type PackedRows, packRows } from './packed-rows.ts';
import type { Request } from './protocol.ts';
import type { WorkerAnswer, WorkerCall, WorkerCommand } from './worker-messages.ts';

/** Rooms larger than this are rare, and not kept. */
const KEPT_ROOM_BYTES = 1024 * 1024;

/** For the rows of the next calls: fresh memory for each would stay until the browser collects its garbage. */
const rooms: ArrayBuffer[] = [];

export const packToSend = (rows: readonly SqlParams[]): PackedRows => packRows(rows, rooms.pop());

export function callWorker(worker: Worker | MessagePort, errorOf: (report: string, resultCode?: number) => Error) {
  const pending = new Map<number, { resolve(result: unknown): void; reject(error: Error): void }>();
  let lastId = 0;

  function send(command: WorkerCommand): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const id = ++lastId;
      const transfer = 'rows' in command ? [command.rows.bytes.buffer] : [];
      worker.postMessage({ id, command } satisfies WorkerCall, { transfer });
      pending.set(id, { resolve, reject });
    });
  }

  async function sendRequest(request: Request): Promise<unknown> {
    if (request.op === 'lend') throw new Error('Only the page lends a transaction');
    if (request.op === 'runMany') return send({ ...request, rows: packToSend(request.rows) });
    const result = await send(request);
    return request.op === 'all' ? unpackRecords(result as PackedRecords) : result;
  }

  worker.onmessage = ({ data: { id, result, error, resultCode, room } }: MessageEvent<WorkerAnswer>) => {
    if (room && room.byteLength <= KEPT_ROOM_BYTES) rooms.push(room);
    if (error === undefined) pending.get(id)?.resolve(result);
    else pending.get(id)?.reject(errorOf(error, resultCode));
    pending.delete(id);
  };

  function failAll(reason: Error): void {
    for (const call of pending.values()) call.reject(reason);
    pending.clear();
  }

  return { send, sendRequest, failAll };
}
