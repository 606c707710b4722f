/** A boolean is stored as 0 or 1, undefined as null. */
export type SqlValue = string | number | boolean | null | undefined;

export type SqlParams = readonly SqlValue[];

export interface RunResult {
  changes: number;
}

/** A way to the database: the shared one, whose statements wait their turn, or that of one transaction. */
export interface LocalDb {
  /** A script of one or more statements, without values. */
  exec(sql: string): Promise<void>;
  run(sql: string, params?: SqlParams): Promise<RunResult>;
  /** One statement for each set of values, in one round trip; all of them take effect or none. */
  runMany(sql: string, paramSets: readonly SqlParams[]): Promise<RunResult>;
  first<T>(sql: string, params?: SqlParams): Promise<T | null>;
  all<T>(sql: string, params?: SqlParams): Promise<T[]>;
}
