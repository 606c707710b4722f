import type { Request } from './protocol.ts';

export type WorkerCommand = Request | { op: 'open' } | { op: 'close' } | { op: 'delete' };

export interface WorkerCall {
  id: number;
  command: WorkerCommand;
}

export interface WorkerAnswer {
  id: number;
  result?: unknown;
  error?: string;
}
