import { PrinterError, type PrinterTrouble } from '../advice.ts';
import type { Printer } from '../types.ts';

/** An open connection to one printer. */
export interface Link {
  /** Throws unless the whole job went out. */
  send(job: string, printer: Printer): Promise<void>;
  isAlive(): boolean | Promise<boolean>;
  /** It takes the job as a page, so QR codes need not become bitmaps. */
  drawsQrItself?: boolean;
  close?(): Promise<unknown>;
  /** Lets others print. The next job needs no new link. */
  rest?(): Promise<unknown>;
}

export function ensure(holds: unknown, problem: string, code?: PrinterTrouble): asserts holds {
  if (!holds) throw new PrinterError(problem, code);
}
