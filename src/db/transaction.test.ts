/*
 * Tests how work on one database is kept apart: plain and joined transactions, savepoints,
 * exclusive access, and transactions whose answers were asked for ahead. Most tests write small
 * entries under `t:` and read back which were saved, so a lost or leaked write shows as a missing
 * or extra name. Short sleeps decide where overlapping work meets. Some tests wrap the Node driver
 * to refuse or record requests to the connection.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { sleep } from '#lib/async.ts';
import { switchDatabase, useTestDatabase } from '#tests/database.ts';
import { nodeDriver } from '#tests/node-driver.ts';
import { getAppState, listAppState, setAppState } from './app-state.ts';
import type { Connection } from './driver/protocol.ts';
import { localDataEvents } from './events.ts';
import { forceReleaseExclusiveWriter, isExclusiveDbAccessActive, withExclusiveDbAccess } from './exclusive.ts';
import { askAhead } from './foreseen.ts';
import { deleteRow } from './rows.ts';
import { afterCommit, inOneGo, withDbTransaction, withSavepoint } from './transaction.ts';
import type { LocalDb } from './types.ts';
import { unbrickLocalSqlite } from './unbrick.ts';

const shared = useTestDatabase();
// The stall test switches to fake timers, under which the sleeps of later tests would never end.
afterEach(() => vi.useRealTimers());

/**
 * Without `db` the write goes through the shared handle and is not part of the caller's
 * transaction.
 */
const put = (name: string, db?: LocalDb) => setAppState(`t:${name}`, 'x', db);
const saved = async () => (await listAppState('t:')).map(({ key }) => key.slice(2));

/**
 * The 5 ms between write and failure are the time in which other work can meet the open
 * transaction.
 */
async function putAndFail(name: string, db: LocalDb): Promise<never> {
  await put(name, db);
  await sleep(5);
  throw new Error('refused');
}

test('a stranger neither sees an open transaction nor loses a write with its rollback', async () => {
  const failing = withDbTransaction((db) => putAndFail('own', db));
  // By now `own` is written but not yet rolled back, so the read and the two writes below start
  // while that transaction is open.
  await sleep(1);
  const [seen] = await Promise.all([
    saved(),
    put('plain'),
    withDbTransaction((db) => put('queued', db)),
    expect(failing).rejects.toThrow('refused'),
  ]);
  expect(seen).toEqual([]);
  expect(await saved()).toEqual(['plain', 'queued']);
});

test('joined work is saved and announced with the outermost commit, or not at all', async () => {
  const heard: string[][] = [];
  const unsubscribe = localDataEvents.subscribe(({ tables }) => heard.push(tables));
  // Passing `db` on makes this join the caller's transaction. `sales` is named twice to show that
  // it is announced once.
  const inner = (db: LocalDb) =>
    withDbTransaction((db) => put('inner', db), { db, changed: ['sales', 'sales'], reason: 'order-cancel' });

  await expect(withDbTransaction((db) => inner(db).then(() => putAndFail('outer', db)))).rejects.toThrow('refused');
  expect(await saved()).toEqual([]);
  await withDbTransaction(async (db) => {
    await inner(db);
    expect(heard).toEqual([]);
  });
  expect(heard).toEqual([['sales']]);
  unsubscribe();
});

test('a failed savepoint takes back only its own writes and callbacks, and a throwing callback fails nothing', async () => {
  const undone = vi.fn();
  await withDbTransaction(async (db) => {
    await put('before', db);
    afterCommit(db, () => expect.fail('a broken listener'));
    const part = withSavepoint(db, (db) => {
      afterCommit(db, undone);
      return putAndFail('part', db);
    });
    // The failure is caught inside the outer transaction, which therefore goes on and commits
    // `before` and `later`.
    await expect(part).rejects.toThrow('refused');
    await put('later', db);
  });
  expect(await saved()).toEqual(['before', 'later']);
  expect(undone).not.toHaveBeenCalled();
});

test('a write that is slower than a failed one beside it falls with the same savepoint', async () => {
  const slow = (db: LocalDb) => sleep(10).then(() => put('slow', db));
  await withDbTransaction(async (db) => {
    // `quick` fails after 5 ms and `slow` writes after 10. If the savepoint were rolled back at
    // the first failure, `slow` would land in the outer transaction and be saved with it.
    const part = withSavepoint(db, (db) => inOneGo(putAndFail('quick', db), slow(db)));
    await expect(part).rejects.toThrow('refused');
    // Keeps the outer transaction open long enough for a stray write to show.
    await sleep(10);
  });
  expect(await saved()).toEqual([]);
});

test('a handle fails after its transaction, and the shared one opens none', async () => {
  const leaked = await withDbTransaction(async (db) => db);
  await expect(put('late', leaked)).rejects.toThrow('after its transaction had ended');
  await expect(withDbTransaction((db) => put('late', db), { db: leaked })).rejects.toThrow('had ended');
  await expect(shared.exec('BEGIN')).rejects.toThrow('withDbTransaction');
});

test('a transaction that waits for itself fails whole, and the database is free again', async () => {
  vi.useFakeTimers();
  // The second put has no handle, so it waits for the transaction to end, while the transaction
  // waits for the put.
  const stalled = withDbTransaction((db) => put('own', db).then(() => put('without db')), { label: 'sale' });
  await Promise.all([expect(stalled).rejects.toThrow('"sale" stalled'), vi.advanceTimersByTimeAsync(12_000)]);
  expect(await saved()).toEqual([]);
});

test('a transaction that can’t begin says why, and its statements save nothing', async () => {
  const sound = nodeDriver();
  let isLocked = false;
  await switchDatabase({
    ...sound,
    async open(onLost) {
      const connection = await sound.open(onLost);
      const send: Connection['send'] = async (request) => {
        // Only `begin` is refused. A statement sent in spite of that would reach the database
        // outside a transaction and be saved at once.
        if (isLocked && request.op === 'begin') throw new Error('database is locked');
        return connection.send(request);
      };
      return { ...connection, send };
    },
  });
  await put('earlier');
  isLocked = true;
  await expect(withDbTransaction((db) => put('own', db))).rejects.toThrow('database is locked');
  // Here the work swallows its own error, yet the transaction must still reject.
  await expect(withDbTransaction((db) => put('own', db).catch(() => {}))).rejects.toThrow('database is locked');
  isLocked = false;
  expect(await saved()).toEqual(['earlier']);
});

test('on a full disk nothing of the transaction is saved, even if the error is swallowed', async () => {
  const { page_count } = (await shared.first<{ page_count: number }>('PRAGMA page_count'))!;
  await put('earlier');
  // Leaves room for two more pages than at the start: enough for the small entries, while the long
  // value must fail.
  await shared.exec(`PRAGMA max_page_count = ${page_count + 2}`);
  const sale = withDbTransaction(async (db) => {
    await put('first', db);
    await expect(setAppState('t:big', 'x'.repeat(100_000), db)).rejects.toThrow('full');
    // SQLite may roll back a whole transaction by itself when the disk is full. This write would
    // then stand alone and be saved, so the transaction has to fail as a whole.
    await put('second', db);
  });
  await expect(sale).rejects.toThrow('rolled back');
  expect(await saved()).toEqual(['earlier']);
});

/** What the page sends from now on. */
async function watchMessages(): Promise<string[]> {
  // The caller gets this same array and can empty it, to see only the requests that follow.
  const sent: string[] = [];
  const sound = nodeDriver();
  await switchDatabase({
    ...sound,
    async open(onLost) {
      const connection = await sound.open(onLost);
      const send: Connection['send'] = (request) => {
        sent.push(request.op);
        return connection.send(request);
      };
      return { ...connection, send };
    },
  });
  return sent;
}

const AS_A_WHOLE = ['transaction'];

// Stock is foreseen as 7 and the work takes one off, so 6 is saved in a single request. If it
// became 5 meanwhile, that request is refused and the work is done again step by step, which gives
// 4. A question that was not foreseen, or a delete whose count is needed, leads to the steps
// directly. A failing insert is tried both ways and leaves 7.
test.each<[string, (db: LocalDb) => Promise<unknown>, { stock: string; sent: string[]; error?: string }]>([
  ['goes as foreseen', async () => {}, { stock: '6', sent: AS_A_WHOLE }],
  [
    'meets what has changed since',
    async () => {},
    { stock: '4', sent: [...AS_A_WHOLE, 'begin', 'first', 'run', 'commit'] },
  ],
  ['asks more', (db) => listAppState('t:', db), { stock: '6', sent: ['begin', 'first', 'run', 'all', 'commit'] }],
  [
    'counts what it wrote, and takes no answer for none',
    (db) => deleteRow('app_state', 't:stock', db).catch(() => {}),
    { stock: 'none', sent: ['begin', 'first', 'run', 'run', 'commit'] },
  ],
  [
    'fails',
    (db) => db.run('INSERT INTO app_state (key) VALUES (NULL)'),
    { stock: '7', sent: [...AS_A_WHOLE, 'begin', 'first', 'run', 'run', 'rollback'], error: 'NOT NULL constraint' },
  ],
])(
  'a transaction asked for ahead that %s is saved once or not at all',
  async (what, andThen, { error, ...expected }) => {
    const messages = await watchMessages();
    const heard = vi.fn();
    await setAppState('t:stock', '7');
    const foreseen = await askAhead((db) => getAppState('t:stock', db));
    if (what.includes('changed')) await setAppState('t:stock', '5');

    messages.length = 0;
    let handle: LocalDb | undefined;
    const selling = withDbTransaction(
      async (db) => {
        // The work may run twice; this keeps the handle of the last run.
        handle = db;
        afterCommit(db, heard);
        await setAppState('t:stock', `${Number(await getAppState('t:stock', db)) - 1}`, db);
        await andThen(db);
      },
      { foreseen },
    );
    if (error) await expect(selling).rejects.toThrow(error);
    else await selling;

    // Copied first, since the checks below send requests of their own.
    const sent = [...messages];
    await expect(put('late', handle)).rejects.toThrow('had ended');
    // Once even where the work ran twice: the callback of the run that was given up must not be
    // called.
    expect(heard).toHaveBeenCalledTimes(error ? 0 : 1);
    expect({ stock: (await getAppState('t:stock')) ?? 'none', sent }).toEqual(expected);
  },
);

test('a hung exclusive writer that is forced out keeps what it committed and can write no more', async () => {
  const { promise: hang, resolve: wake } = Promise.withResolvers<void>();
  const writer = withExclusiveDbAccess(async (db) => {
    await withDbTransaction((db) => put('committed', db), { db });
    // Stays open until `wake` is called, and with it the exclusive access.
    await withDbTransaction((db) => put('open', db).then(() => hang), { db });
  });
  await sleep(1);
  const waiter = put('waiter');
  // The race shows that a plain write is held back while the exclusive writer is at work.
  expect(await Promise.race([waiter, sleep(10).then(() => 'waits')])).toBe('waits');
  forceReleaseExclusiveWriter('test');
  await waiter;

  // The old writer wakes while a new one has access. Its end must neither save `open` nor take the
  // access from its successor.
  await withExclusiveDbAccess(async () => {
    wake();
    await expect(writer).rejects.toThrow('had ended');
    expect(isExclusiveDbAccessActive()).toBe(true);
  });
  expect(await saved()).toEqual(['committed', 'waiter']);
});

test('an unbrick never closes the connection under a sale', async () => {
  await withDbTransaction(async (db) => {
    await put('a', db);
    // Asked for in the middle of a transaction; `b` can be saved through the same handle only if
    // the connection was left open.
    await unbrickLocalSqlite('test');
    await put('b', db);
  });
  expect(await saved()).toEqual(['a', 'b']);
});
