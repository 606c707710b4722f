/*
 * Runs the search for forgotten handles over a small project held in memory. Each case supplies
 * the body of one more file, sell.ts, which is laid over the same base files and imports from
 * them. The first table holds bodies that must give exactly one fault, the second those that must
 * give none.
 */
import { expect, test } from 'vitest';
import { findForgottenHandles } from './forgotten.ts';

/**
 * The paths and names matter: a way to the database ends at acquireLease in src/db/queue.ts or
 * where sharedDb is mentioned. So count without a db is traced as count > withLocalDb.
 */
const PROJECT = {
  'src/db/queue.ts': 'export function acquireLease() {}',
  'src/db/connection.ts': `
    export const sharedDb = createHandle();
    export const withLocalDb = async (work: (db: LocalDb) => Promise<void>, db?: LocalDb) => work(db ?? sharedDb);`,
  'src/db/transaction.ts': `
    import { acquireLease } from './queue.ts';
    interface Options { db?: LocalDb }
    export const afterCommit = (db: LocalDb, callback: () => void) => {};
    export const withDbTransaction = async (work: (db: LocalDb) => Promise<void>, { db }: Options = {}) => acquireLease();`,
  'src/services/stock/rows.ts': `
    import { withLocalDb } from '#db/connection.ts';
    export const count = (id: string, db?: LocalDb) => withLocalDb((db) => db.run('…'), db);
    export const countAll = () => count('all');
    export const rows = { count };`,
};

const faultsOf = (body: string) =>
  findForgottenHandles({
    ...PROJECT,
    'src/services/stock/sell.ts': `import { withLocalDb } from '#db/connection.ts';
import { afterCommit, withDbTransaction } from '#db/transaction.ts';
import { count, countAll, rows } from './rows.ts';
${body}`,
  });

// The last column is the callee as written at the call, not the name it was declared by. In the
// case of "either" the fault is in sell: within either, the side without a db is right.
test.each([
  ['a call', 'withDbTransaction(async (db) => { await count("rice"); });', 'count'],
  ['a call of one that takes none', 'withDbTransaction(async (db) => { await countAll(); });', 'countAll'],
  ['a method', 'withDbTransaction(async (db) => { await rows.count("rice"); });', 'rows.count'],
  ['a call for each entry', 'withDbTransaction((db) => Promise.all(ids.map((id) => count(id))));', 'count'],
  [
    'a file loaded by then',
    'withDbTransaction(async (db) => (await import("./rows.ts")).count("rice"));',
    '(await import("./rows.ts")).count',
  ],
  [
    'a transaction inside',
    'withDbTransaction(async (db) => { await withDbTransaction(save, {}); });',
    'withDbTransaction',
  ],
  ['a function that is given one', 'const sell = async (id: string, db?: LocalDb) => { await count(id); };', 'count'],
  ["a page's query", 'const Page = () => useLocalQuery(async () => count("rice"), []);', 'count'],
  ["a page's report", 'const Page = () => useTillReport({ load: (scope) => count("rice") });', 'count'],
  [
    'a call that has another way without one',
    'const either = (db?: LocalDb) => (db ? count("rice", db) : countAll()); const sell = (db: LocalDb) => either();',
    'either',
  ],
  ['one by a field', 'const sell = async ({ db }: Sale) => { await count("rice", undefined); };', 'count'],
])('a forgotten db is found in %s', (_, body, name) => {
  expect(faultsOf(body)).toEqual([
    expect.stringContaining(`src/services/stock/sell.ts:4 ${name}() is not given the db`),
  ]);
});

// A callback of afterCommit runs later and a call under void isn't waited for, so neither can hold
// up the transaction.
test.each([
  [
    'passed on',
    'withDbTransaction(async (db) => { await count("rice", db); await withDbTransaction(save, { db }); });',
  ],
  ['without one at hand', 'export const sell = async () => { await count("rice"); };'],
  [
    'after the transaction',
    'withDbTransaction(async (db) => { afterCommit(db, () => count("rice")); void countAll(); });',
  ],
  ['where there is none', 'const sell = (db?: LocalDb) => (db ? count("rice", db) : countAll());'],
])('a call is right %s', (_, body) => {
  expect(faultsOf(body)).toEqual([]);
});
