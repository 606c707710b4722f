// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { setAppState } from '#db/app-state.ts';
import { localDataEvents } from '#db/events.ts';
import { insertRow, updateRow, upsertRow } from '#db/rows.ts';
import { StorageError } from '#db/storage-trouble.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { sleep } from '#lib/async.ts';
import { nowIso } from '#lib/time.ts';
import { useQuickFixStore } from '#state/quick-fix-store.ts';
import { useTestDatabase } from '#tests/database.ts';
import { type LocalQuery, useKeptQuery, useLocalQuery } from './use-local-query.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

/**
 * Shared by the tests that draw `Screen` and not emptied between them, so later ones take the last
 * entry instead of counting from 0.
 */
const reads: PromiseWithResolvers<string>[] = [];
let query: LocalQuery<string> | undefined;

function Screen({ search }: { search: string }) {
  // The reader touches no table, so `sync_queue` under `also` is the only one whose changes
  // concern it.
  query = useLocalQuery(
    () => {
      reads.push(Promise.withResolvers());
      return reads.at(-1)!.promise;
    },
    [search],
    { also: ['sync_queue'] },
  );
  return null;
}

test('a query keeps its data while it reads, drops stale answers and reads once for a burst', async () => {
  const root = createRoot(document.createElement('div'));
  // The pause of 40 ms after the action leaves time for a read that a change sets off to begin,
  // and for its answer to be drawn.
  const step = (action: () => void) =>
    act(async () =>
      sleep(0)
        .then(action)
        .then(() => sleep(40)),
    );
  const change = (table: string) => localDataEvents.emit({ tables: [table], source: 'local-write', reason: 'test' });

  await step(() => root.render(<Screen search="a" />));
  await step(() => reads[0]!.resolve('Ama'));
  await step(() => root.render(<Screen search="k" />));
  expect(query).toMatchObject({ data: 'Ama', loading: true });
  await step(() => root.render(<Screen search="ko" />));
  await step(() => reads[2]!.resolve('Kofi'));
  // The answer for `k` comes after the one for `ko`. It belongs to a search that is gone, so
  // `Kofi` must stay.
  await step(() => reads[1]!.resolve('Kwame'));
  // A table that the query neither reads nor names: the count stays at 3.
  await step(() => change('sales'));
  expect(query).toMatchObject({ data: 'Kofi', loading: false });
  expect(reads).toHaveLength(3);

  // Two changes in one burst start one read, number 3. The change in the next step comes while
  // that read is under way, so it starts none yet and the count is 4.
  await step(() => ['sync_queue', 'sync_queue'].forEach(change));
  await step(() => change('sync_queue'));
  expect(reads).toHaveLength(4);
  // The failure leaves `Kofi` standing beside the error. The change that came during this read is
  // made up for by read 4, which the next step resolves.
  await step(() => reads[3]!.reject(new Error('busy')));
  expect(query).toMatchObject({ data: 'Kofi', error: { message: 'busy' } });
  await step(() => reads[4]!.resolve('Kojo'));
  expect(query).toMatchObject({ data: 'Kojo', error: null });
  await step(() => root.unmount());
});

test('who tries again on a damaged device is offered its repair, also after sending it away', async () => {
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Screen search="damaged" />));
  await act(async () => reads.at(-1)!.reject(new StorageError('damaged', 'malformed')));
  // Sent away first, so that `visible` can be true below only because of `tryAgain`.
  useQuickFixStore.getState().dismiss();
  await act(async () => query!.tryAgain());
  expect(useQuickFixStore.getState()).toMatchObject({ visible: true, kind: 'storage_failed' });
  await act(async () => root.unmount());
});

/**
 * Lives outside the components, so an answer outlasts the screen that fetched it.
 */
const kept = new Map<string, string>();
const seen: string[] = [];
let taxRead = Promise.withResolvers<string>();

function TaxScreen({ outlet }: { outlet: string }) {
  // The promise is looked up at the time of reading, so replacing `taxRead` decides what the next
  // screen waits for.
  const { data, loading } = useKeptQuery(kept, () => taxRead.promise, outlet);
  seen.push(loading ? 'loading' : `${data}`);
  return null;
}

test('the next screen starts with the answer that the last one got, for the same key only', async () => {
  async function open(outlet: string) {
    // Emptied before opening, so that the first entry is what the new screen draws first, before
    // any answer can arrive.
    seen.length = 0;
    await act(async () => createRoot(document.createElement('div')).render(<TaxScreen outlet={outlet} />));
    return seen[0];
  }
  expect(await open('osu')).toBe('loading');
  await act(async () => taxRead.resolve('20 %'));
  // This one is still pending, so the `20 %` on the next screen can come only from `kept`.
  taxRead = Promise.withResolvers();
  expect(await open('osu')).toBe('20 %');
  expect(await open('tema')).toBe('loading');
  await act(async () => taxRead.resolve('15 %'));
  expect(seen.at(-1)).toBe('15 %');
});

let rows = [{ id: 'ama', owes: { cents: 500 } }];
/**
 * A set tells objects apart by identity, so an equal copy that was handed out as new would add an
 * entry.
 */
const drawn = new Set<typeof rows | undefined>();

function Debtors() {
  // The clone makes each answer a new object, as a real read would. Keeping the old one is thus up
  // to the hook.
  drawn.add(useLocalQuery(async () => structuredClone(rows), [], { also: ['sync_queue'] }).data);
  return null;
}

test('an answer that says the same again stays the same object, and one that differs deep inside does not', async () => {
  const read = () =>
    act(async () => {
      localDataEvents.emit({ tables: ['sync_queue'], source: 'local-write', reason: 'test' });
      await sleep(40);
    });
  await act(async () => createRoot(document.createElement('div')).render(<Debtors />));
  await read();
  // Two reads have been answered but only one object was drawn after the initial `undefined`.
  expect([...drawn]).toEqual([undefined, rows]);
  // Only `cents`, two levels down, differs. A comparison of the outer fields alone would miss it
  // or take equal rows for new ones.
  rows = [{ id: 'ama', owes: { cents: 700 } }];
  await read();
  expect([...drawn].at(-1)).toEqual(rows);
});

const shared = useTestDatabase();
/**
 * Gets one entry per finished read, so its length also counts how often the screens have read.
 */
const owed: (string | undefined)[] = [];

/** Stores something as it reads, as those do that ask the cloud. */
async function readDebt(db: LocalDb) {
  // Writes to a table that the query below reads. If a read answered its own write, it would go
  // round without end.
  await db.run("UPDATE customers SET notes = 'seen'");
  const sql = `SELECT c.name || ' ' || sum(t.amount_cents) AS debt FROM credit_transactions t
    JOIN customers c ON c.id = t.customer_id`;
  owed.push((await db.first<{ debt: string }>(sql))?.debt);
  return owed.at(-1);
}

function Debt() {
  useLocalQuery(readDebt, []);
  return null;
}

test('whatever is written shows on an open screen that reads it by a join, and two that store as they read come to rest', async () => {
  const at = nowIso();
  await insertRow('customers', { id: 'ama', store_id: 'osu', name: 'Ama', created_at: at, updated_at: at }, shared);
  // Takes the database as an argument, so that the same write can go straight in or through a
  // transaction.
  const owe = (id: string, db: LocalDb) =>
    upsertRow(
      'credit_transactions',
      { id, store_id: 'osu', customer_id: 'ama', amount_cents: 500, created_at: at },
      db,
    );
  await owe('rice', shared);
  const root = createRoot(document.createElement('div'));
  const after = (step: () => unknown) =>
    act(async () => {
      await step();
      await sleep(60);
    });

  await after(() => root.render(<Debt />));
  await after(() => withDbTransaction((db) => owe('oil', db)));
  await after(() => updateRow('customers', 'ama', { name: 'Ama Mensah' }));
  await after(() => setAppState('theme', 'dark'));
  // One entry for the opening, one for the debt of 500 added in a transaction, one for the new
  // name on the joined table. The theme adds none, as the query does not read it.
  expect(owed).toEqual(['Ama 500', 'Ama 1000', 'Ama Mensah 1000']);

  // Opened beside the first screen, so that each one's write touches a table the other reads.
  await after(() => createRoot(document.createElement('div')).render(<Debt />));
  const atRest = owed.length;
  await after(() => sleep(100));
  // A further 100 ms bring no read, so the two screens do not keep setting each other off.
  expect(owed).toHaveLength(atRest);
  await act(async () => root.unmount());
});
