/*
 * Runs the app's database protocol on Node's SQLite. A request goes through send to execute, which
 * works on the engine made for that file, and errors come back through databaseErrorOf. Without a
 * path, memory holds the one open database and each open() shares it, while a path gives each
 * open() a file handle and an engine of its own. Replacing moves the shared database to replaced,
 * until that is confirmed or undone.
 */
import { renameSync, rmSync } from 'node:fs';
import { DatabaseSync, type StatementSync } from 'node:sqlite';
import { createAuthorizer, type TouchedTables } from '#db/driver/authorizer.ts';
import { type BoundValue, toBound } from '#db/driver/bound-value.ts';
import { type Engine, execute } from '#db/driver/execute.ts';
import type { DatabaseDriver } from '#db/driver/protocol.ts';
import { databaseErrorOf } from '#db/storage-trouble.ts';
import { reportOf } from '#lib/attempt.ts';
import { sumBy } from '#lib/values.ts';

/** Node binds every number as a real; the worker binds whole ones as integers, which division and text columns show. */
const bound = (values: BoundValue[]) =>
  values.map((value) => (Number.isSafeInteger(value) ? BigInt(value as number) : value));

/**
 * SQLite asks the authorizer while it compiles, not on each run, so the touched tables are kept
 * beside each cached statement.
 */
function engineOf(file: DatabaseSync): Engine {
  const statements = new Map<string, { compiled: StatementSync; tables: TouchedTables }>();
  const { authorize, compiling, withGuard } = createAuthorizer();
  file.setAuthorizer((action, first, second, database) => authorize(action, first ?? '', second ?? '', database ?? ''));

  return {
    exec: (sql) => compiling(() => file.exec(sql)).tables,
    inTransaction: () => file.isTransaction,
    readGuarded(sql, guard, { maxRows }) {
      return withGuard(guard, () => {
        const rows: object[] = [];
        // Compiled anew, since a cached statement would not be put before this guard. push returns
        // the new length: with maxRows 2 the second row ends the loop and a third is never read.
        for (const row of file.prepare(sql).iterate()) if (rows.push({ ...row }) === maxRows) break;
        return rows;
      });
    },
    prepare(sql) {
      const known = statements.get(sql) ?? compiling(() => file.prepare(sql));
      statements.set(sql, known);
      const { compiled: statement, tables } = known;
      const run = (values: BoundValue[]) => Number(statement.run(...bound(values)).changes);
      return {
        tables,
        run,
        // run expects values that are bound already, so these raw rows pass through toBound first.
        runEach: (rows) => sumBy(rows, (values) => run(values.map(toBound))),
        first(values) {
          const row = statement.get(...bound(values));
          return row ? { ...row } : null;
        },
        all: (values) => statement.all(...bound(values)).map((row) => ({ ...row })),
      };
    },
  };
}

interface NodeDriver extends DatabaseDriver {
  /** Of a database in memory: the file as it is, to be put back later. Null while there is none. */
  copyFile(): Uint8Array | null;
  putBack(copy: Uint8Array): void;
}

/** Node's SQLite in the worker's place. Without a path it is in memory, and outlives a close as a file does. */
export function nodeDriver(path?: string): NodeDriver {
  const openFile = () => {
    const file = new DatabaseSync(path ?? ':memory:');
    return { file, engine: engineOf(file) };
  };
  let memory: ReturnType<typeof openFile> | null = null;
  let replaced: ReturnType<typeof openFile> | null = null;
  return {
    async open() {
      if (!path) memory ??= openFile();
      const { file, engine } = memory ?? openFile();
      let closed = false;
      return {
        async send(request) {
          if (closed) throw new Error('database is locked: the connection was closed');
          try {
            return execute(engine, request);
          } catch (error) {
            throw databaseErrorOf(reportOf(error), (error as { errcode?: number }).errcode);
          }
        },
        async close() {
          closed = true;
          // The database in memory lives on, so an open transaction must not reach the next
          // connection.
          execute(engine, { op: 'rollback' });
          if (path) file.close();
        },
        growForSales: async () => true,
      };
    },
    copyFile: () => memory?.file.serialize() ?? null,
    putBack(copy) {
      const { file, engine } = memory ?? openFile();
      execute(engine, { op: 'rollback' });
      file.deserialize(copy);
      // The new engine starts without statements compiled against the earlier content. Connections
      // opened before keep the old engine, so open again after this.
      memory = { file, engine: engineOf(file) };
    },
    async deleteFile() {
      memory = null;
      if (path) rmSync(path, { force: true });
    },
    async setFileAside() {
      memory = null;
      if (path) renameSync(path, `${path}.damaged`);
    },
    async replaceFile() {
      if (path) throw new Error('Only a database in memory can come back');
      replaced = memory;
      memory = null;
    },
    async confirmReplacement() {
      replaced = null;
    },
    undoReplacement() {
      // With nothing set aside, as after a confirmation, the current database stays.
      memory = replaced ?? memory;
      replaced = null;
    },
  };
}
