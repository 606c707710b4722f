import type { PackedRows } from './packed-rows.ts';
import type { Request } from './protocol.ts';

type RunMany = Extract<Request, { op: 'runMany' }>;

export type WorkerCommand =
  | Exclude<Request, RunMany>
  | (Omit<RunMany, 'paramSets'> & { rows: PackedRows })
  | { op: 'open' }
  | { op: 'close' }
  | { op: 'delete' };

export interface WorkerCall {
  id: number;
  command: WorkerCommand;
}

/** The page says whether it is hidden, at its start and at every change. */
export interface WorkerVisibility {
  isHidden: boolean;
}

export interface WorkerAnswer {
  id: number;
  result?: unknown;
  error?: string;
}
