import type { SqlParams, SqlValue } from '../types.ts';
import { type Authorizer, inspect } from './inspect.ts';
import type { InspectionLimits, Request } from './protocol.ts';

export type BoundValue = string | number | null;

export interface PreparedStatement {
  /** Returns the number of changed rows. */
  run(values: BoundValue[]): number;
  first(values: BoundValue[]): object | null;
  all(values: BoundValue[]): object[];
}

/** An open SQLite file, in the worker or in Node. */
export interface Engine {
  exec(sql: string): void;
  prepare(sql: string): PreparedStatement;
  /** Compiles and runs one statement under `authorize`, and keeps neither. */
  readGuarded(sql: string, authorize: Authorizer, limits: InspectionLimits): object[];
  inTransaction(): boolean;
}

function toBound(value: SqlValue): BoundValue {
  if (typeof value === 'string' || typeof value === 'number') return value;
  if (typeof value === 'boolean') return Number(value);
  if (value === null || value === undefined) return null;
  throw new TypeError(`Only texts, numbers and flags can be stored, not ${Object.prototype.toString.call(value)}`);
}

function rollBack(engine: Engine): void {
  if (engine.inTransaction()) engine.exec('ROLLBACK');
}

function runMany(engine: Engine, sql: string, paramSets: readonly SqlParams[]): number {
  const statement = engine.prepare(sql);
  const nested = engine.inTransaction();
  engine.exec('SAVEPOINT many');
  try {
    let changes = 0;
    for (const params of paramSets) changes += statement.run(params.map(toBound));
    engine.exec('RELEASE many');
    return changes;
  } catch (error) {
    if (nested && engine.inTransaction()) engine.exec('ROLLBACK TO many; RELEASE many');
    else rollBack(engine);
    throw error;
  }
}

function perform(engine: Engine, request: Request): unknown {
  switch (request.op) {
    case 'begin':
      return engine.exec('BEGIN IMMEDIATE TRANSACTION');
    case 'commit':
      return engine.exec('COMMIT');
    case 'rollback':
      return rollBack(engine);
    case 'exec':
      return engine.exec(request.sql);
    case 'inspect':
      return inspect((authorize) => engine.readGuarded(request.sql, authorize, request), request);
    case 'runMany':
      return { changes: runMany(engine, request.sql, request.paramSets) };
    case 'run':
      return { changes: engine.prepare(request.sql).run(request.params.map(toBound)) };
    default:
      return engine.prepare(request.sql)[request.op](request.params.map(toBound));
  }
}

export function execute(engine: Engine, request: Request): unknown {
  if (request.inTransaction) {
    // On a full disk SQLite rolls back by itself. What follows must not be saved as half a sale.
    if (!engine.inTransaction()) throw new Error('The transaction was rolled back after an earlier failure');
    return perform(engine, request);
  }
  rollBack(engine);
  const result = perform(engine, request);
  if (request.op !== 'begin' && engine.inTransaction()) {
    rollBack(engine);
    throw new Error('Transactions are opened with withDbTransaction');
  }
  return result;
}
