import type { SqlParams } from '../types.ts';

export type Question = { op: 'first' | 'all'; sql: string; params: SqlParams };

type Write<Rows = readonly SqlParams[]> =
  | { op: 'exec'; sql: string }
  | { op: 'run'; sql: string; params: SqlParams }
  | { op: 'runMany'; sql: string; rows: Rows };

/** Of a transaction that comes as a whole: a question is asked again, and must be answered as before. */
export type TransactionStep = Write | (Question & { expected: string });

export type Statement<Rows = readonly SqlParams[]> =
  | { op: 'begin' }
  /** Answered with the tables that were written, as is a transaction that comes as a whole. */
  | { op: 'commit' }
  | { op: 'rollback' }
  | Question
  /** Which tables a question reads. */
  | { op: 'reads'; sql: string }
  /** One that stands alone is answered with what it has `written`, too. */
  | Write<Rows>
  | ({ op: 'inspect'; sql: string } & InspectionLimits)
  | { op: 'transaction'; steps: TransactionStep[] }
  | Lending;

/** Until `done` settles, the transaction's statements come through `port`, from another worker and past the page. */
export interface Lending {
  op: 'lend';
  port: MessagePort;
  done: Promise<unknown>;
}

/** What a statement that somebody typed may see. */
export interface InspectionLimits {
  tables: readonly string[];
  /** As "table.column". They read as null. */
  hiddenColumns: readonly string[];
  maxRows: number;
  timeoutMs: number;
}

export interface Inspection {
  rows: object[];
  /** With any of these there are no rows. */
  refusedTables: string[];
}

/** A statement says whether it belongs to a transaction, so that it never runs on the wrong side of one. */
export type Request<Rows = readonly SqlParams[]> = Statement<Rows> & { inTransaction?: boolean };

/** The log's alone is there at once; for the rest the database is written to. */
export type RoomForSales = 'log' | 'all';

/** Runs requests in the order in which they are sent. */
export interface Connection {
  send(request: Request): Promise<unknown>;
  /** Rolls back what is still open. Later requests fail. */
  close(): Promise<void>;
  /** Has the files grow ahead of the next sales, which then go on when the disk is full. False when it is already. */
  growForSales(room: RoomForSales): Promise<boolean>;
}

export interface DatabaseDriver {
  /** `onLost` is called when the connection dies by itself. */
  open(onLost: () => void): Promise<Connection>;
  deleteFile(): Promise<void>;
  /** The next connection finds no file. The earlier one stays on the disk until another is set aside. */
  setFileAside(): Promise<void>;
  /**
   * The next connection finds no file. The earlier one comes back with the connection after `undoReplacement`, and when
   * this page dies, unless `confirmReplacement` has ended well.
   */
  replaceFile(): Promise<void>;
  confirmReplacement(): Promise<void>;
  undoReplacement(): void;
}

export const BUSY_TIMEOUT_MS = 10_000;

/** The longest that anybody waits for a connection to close. */
export const CLOSE_CAP_MS = 2000;
