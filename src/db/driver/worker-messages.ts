import type { PackedRows } from './packed-rows.ts';
import type { Request, RoomForSales } from './protocol.ts';

export type WorkerCommand =
  | Request<PackedRows>
  | { op: 'open' | 'close' | 'delete' | 'setAside' | 'replace' }
  | { op: 'grow'; room: RoomForSales };

export interface WorkerCall {
  id: number;
  command: WorkerCommand;
}

/** From another worker, for the transaction that is open. */
export interface WorkerGuest {
  guest: MessagePort;
}

/** The page says whether it is hidden, at its start and at every change. */
export interface WorkerVisibility {
  isHidden: boolean;
}

/** Comes before the first call. */
export interface WorkerTask {
  isReplacing: boolean;
}

export interface WorkerAnswer {
  id: number;
  result?: unknown;
  error?: string;
  /** SQLite's, of an error. */
  resultCode?: number;
  /** What the rows of the call lay in, for the next ones. */
  room?: ArrayBuffer;
}
