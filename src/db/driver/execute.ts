import { attemptSync } from '#lib/attempt.ts';
import { bookMoney, hasUnbookedMoney } from '#lib/trade/money/money-book.ts';
import type { SqlParams } from '../types.ts';
import type { Authorizer, TouchedTables } from './authorizer.ts';
import { type BoundValue, toBound } from './bound-value.ts';
import { inspect } from './inspect.ts';
import type { InspectionLimits, Question, Request, TransactionStep } from './protocol.ts';

export interface PreparedStatement<Rows> {
  tables: TouchedTables;
  /** Returns the number of changed rows, as does `runEach`. */
  run(values: BoundValue[]): number;
  runEach(rows: Rows): number;
  first(values: BoundValue[]): object | null;
  all(values: BoundValue[]): object[];
}

/** An open SQLite file, in the worker or in Node. `Rows` is how the values of many rows reach it. */
export interface Engine<Rows = readonly SqlParams[]> {
  exec(sql: string): TouchedTables;
  prepare(sql: string): PreparedStatement<Rows>;
  /** Compiles and runs one statement under `authorize`, and keeps neither. */
  readGuarded(sql: string, authorize: Authorizer, limits: InspectionLimits): object[];
  inTransaction(): boolean;
}

/** What the transaction that is open, or the last one, has written. */
const written = new WeakMap<object, Set<string>>();

function noteWrites<Rows>(engine: Engine<Rows>, { writes }: TouchedTables): void {
  for (const table of writes) written.get(engine)?.add(table);
}

const tablesWritten = (engine: object): string[] => [...(written.get(engine) ?? [])];

function run<Rows>(engine: Engine<Rows>, sql: string, values: BoundValue[]): number {
  const statement = engine.prepare(sql);
  const changes = statement.run(values);
  if (changes > 0) noteWrites(engine, statement.tables);
  return changes;
}

function ask<Rows>(engine: Engine<Rows>, { op, sql, params }: Question): unknown {
  const statement = engine.prepare(sql);
  const answer = statement[op](params.map(toBound));
  noteWrites(engine, statement.tables);
  return answer;
}

/** A file that is only being made has no money to book. */
const withMoney = new WeakSet<object>();

const HAS_MONEY = "SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'money_to_book'";

function bookOf<Rows>(engine: Engine<Rows>) {
  if (!withMoney.has(engine)) {
    if (!engine.prepare(HAS_MONEY).first([])) return null;
    withMoney.add(engine);
  }
  return {
    all: <T>(sql: string, ...params: BoundValue[]) => engine.prepare(sql).all(params) as T[],
    run: (sql: string, ...params: BoundValue[]) => void run(engine, sql, params),
  };
}

/** What the transaction has written of sales and payments moved money, which is written down with it. */
function commit<Rows>(engine: Engine<Rows>): void {
  const book = bookOf(engine);
  if (book) bookMoney(book);
  engine.exec('COMMIT');
}

function rollBack<Rows>(engine: Engine<Rows>): void {
  if (engine.inTransaction()) engine.exec('ROLLBACK');
}

function runMany<Rows>(engine: Engine<Rows>, sql: string, rows: Rows): number {
  const statement = engine.prepare(sql);
  const nested = engine.inTransaction();
  engine.exec('SAVEPOINT many');
  try {
    const changes = statement.runEach(rows);
    if (changes > 0) noteWrites(engine, statement.tables);
    engine.exec('RELEASE many');
    return changes;
  } catch (error) {
    if (nested && engine.inTransaction()) engine.exec('ROLLBACK TO many; RELEASE many');
    else rollBack(engine);
    throw error;
  }
}

/** False for a question that is answered otherwise than before. */
function take<Rows>(engine: Engine<Rows>, step: TransactionStep): boolean {
  if ('expected' in step) return JSON.stringify(ask(engine, step)) === step.expected;
  if (step.op === 'exec') noteWrites(engine, engine.exec(step.sql));
  else for (const row of step.op === 'run' ? [step.params] : step.rows) run(engine, step.sql, row.map(toBound));
  return true;
}

/** Saves all steps or none, and answers which tables they wrote. False when one went otherwise than expected: taken one by one, a failed write names itself. */
function transact<Rows>(engine: Engine<Rows>, steps: readonly TransactionStep[]): string[] | false {
  engine.exec('BEGIN IMMEDIATE TRANSACTION');
  try {
    const isAsExpected = attemptSync('[DB] A step failed', () => steps.every((step) => take(engine, step))) === true;
    if (!isAsExpected) return false;
    commit(engine);
    return tablesWritten(engine);
  } finally {
    rollBack(engine);
  }
}

function perform<Rows>(engine: Engine<Rows>, request: Request<Rows>): unknown {
  switch (request.op) {
    case 'begin':
      return void engine.exec('BEGIN IMMEDIATE TRANSACTION');
    case 'commit':
      commit(engine);
      return tablesWritten(engine);
    case 'rollback':
      return rollBack(engine);
    case 'exec':
      return noteWrites(engine, engine.exec(request.sql));
    case 'inspect':
      return inspect((authorize) => engine.readGuarded(request.sql, authorize, request), request);
    case 'transaction':
      return transact(engine, request.steps);
    case 'lend':
      throw new Error('Only a worker takes the statements of another');
    case 'runMany':
      return { changes: runMany(engine, request.sql, request.rows) };
    case 'run':
      return { changes: run(engine, request.sql, request.params.map(toBound)) };
    case 'reads':
      return [...engine.prepare(request.sql).tables.reads];
    default:
      return ask(engine, request);
  }
}

/** For a write that was a transaction by itself. */
function bookAlone<Rows>(engine: Engine<Rows>): void {
  const book = bookOf(engine);
  if (!book || !hasUnbookedMoney(book)) return;
  engine.exec('BEGIN IMMEDIATE TRANSACTION');
  try {
    commit(engine);
  } finally {
    rollBack(engine);
  }
}

export function execute<Rows>(engine: Engine<Rows>, request: Request<Rows>): unknown {
  if (request.inTransaction) {
    // On a full disk SQLite rolls back by itself. What follows must not be saved as half a sale.
    if (!engine.inTransaction()) throw new Error('The transaction was rolled back after an earlier failure');
    return perform(engine, request);
  }
  rollBack(engine);
  written.set(engine, new Set());
  const result = perform(engine, request);
  if (request.op !== 'begin' && engine.inTransaction()) {
    rollBack(engine);
    throw new Error('Transactions are opened with withDbTransaction');
  }
  if (request.op !== 'run' && request.op !== 'runMany' && request.op !== 'exec') return result;
  if (request.op !== 'exec') bookAlone(engine);
  return { ...(result as object), written: tablesWritten(engine) };
}
