/*
 * Exercises the database in memory against what a transaction remembers: rows and lists already
 * read, absent keys, and the newest row that is held back before its insert. Each test reads
 * first, then writes through `put`, plain SQL or a failing inner transaction, and reads again, so
 * a stale answer would show. The tests share one connection, and only `merged_ids` is emptied
 * between them.
 */
import { afterEach, expect, test } from 'vitest';
import { Database } from './database.ts';

const db = new Database(':memory:');
afterEach(() => db.run('DELETE FROM merged_ids'));

const idsOf = (winner_id: string) => db.where('merged_ids', { winner_id }).map(({ id }) => id);
const add = (id: string, winner_id: string) => db.put('merged_ids', { id, winner_id });

test('a list that a transaction has read before follows each of its writes', () => {
  // Remembered lists exist only inside a transaction; outside one, `where` asks SQLite each time.
  db.transaction(() => {
    expect(idsOf('a')).toEqual([]);
    add('2', 'a');
    add('1', 'a');
    expect(idsOf('a')).toEqual(['2', '1']);
    // Opening the inner transaction first writes out any row still held back, so the rollback
    // loses `3` but keeps `1` and `2`.
    expect(() =>
      db.transaction(() => {
        add('3', 'a');
        throw new Error('refused');
      }),
    ).toThrow('refused');
    expect(idsOf('a')).toEqual(['2', '1']);
    db.put('merged_ids', { id: '2', winner_id: 'b' }, { id: '2', winner_id: 'a' });
    expect([idsOf('a'), idsOf('b')]).toEqual([['1'], ['2']]);
    // Plain SQL names no changed rows, so `run` forgets all that is remembered of the table and
    // the next list is read afresh.
    db.run('DELETE FROM merged_ids WHERE id = ?', '1');
    expect(idsOf('a')).toEqual([]);
  });
});

test('what was looked for ahead follows each write as well', () => {
  db.transaction(() => {
    add('1', 'a');
    // A row must be there already, as `lookAhead` returns at once for an empty table. Key `2` is
    // noted as absent, and `b` and `c` as empty lists.
    db.lookAhead('merged_ids', 'id', ['1', '2']);
    db.lookAhead('merged_ids', 'winner_id', ['a', 'b', 'c']);
    const both = () => db.where('merged_ids', { id: '2', winner_id: 'b' });
    expect([db.get('merged_ids', '2'), both(), idsOf('a')]).toEqual([undefined, [], ['1']]);
    add('2', 'b');
    expect([db.get('merged_ids', '2')?.winner_id, both().length, idsOf('b')]).toEqual(['b', 1, ['2']]);
    db.put('merged_ids', { id: '1', winner_id: 'c' }, db.get('merged_ids', '1'));
    expect([idsOf('a'), idsOf('c')]).toEqual([[], ['1']]);
    db.run("UPDATE merged_ids SET winner_id = 'a'");
    expect([idsOf('a'), idsOf('b')]).toEqual([['1', '2'], []]);
  });
});

test('what an outlet has was looked for ahead, however much is known already', () => {
  const ids = (count: number, of: string) => Array.from({ length: count }, (_, at) => `${of}${at}`);
  const stored = (product_id: string) => db.find('inventory', { product_id, store_id: 'store' })?.quantity;
  const put = (product_id: string) =>
    db.put('inventory', { product_id, store_id: 'store', quantity: 5, version: 1, updated_at: '2026-03-02' });
  const here = ids(50, 'here');
  // Committed on its own, so the next transaction starts with nothing remembered of these 50 rows.
  db.transaction(() => here.forEach(put));
  db.transaction(() => {
    for (const id of ids(980, 'other')) stored(id);
    db.lookAhead('inventory', 'product_id', [...here, 'new'], 'store');
    expect(here.filter((id) => stored(id) !== 5)).toEqual([]);
    expect(stored('new')).toBeUndefined();
    put('new');
    expect(stored('new')).toBe(5);
  });
});

test('every statement sees the last state of a new row, and none sees one that was taken back', () => {
  const stored = () => db.all('SELECT id, winner_id FROM merged_ids ORDER BY rowid').map((row) => ({ ...Object(row) }));
  const become = (id: string, winner_id: string) => db.put('merged_ids', { id, winner_id }, db.get('merged_ids', id));
  db.transaction(() => {
    become('1', 'a');
    become('1', 'b');
    become('2', 'a');
    become('1', 'c');
    const soFar = [
      { id: '1', winner_id: 'c' },
      { id: '2', winner_id: 'a' },
    ];
    const refused = () =>
      db.transaction(() => {
        become('2', 'b');
        become('3', 'a');
        throw new Error('refused');
      });
    expect(refused).toThrow('refused');
    expect(stored()).toEqual(soFar);
    // Nothing is read yet. The `put` of `4` first drains this reading into a list, which therefore
    // ends after `1` and `2`.
    const reading = db.asOfNow((now) => now.iterate('SELECT id FROM merged_ids') as Generator<{ id: string }>);
    become('4', 'a');
    expect([reading.next().value, reading.next().value, reading.next().done]).toEqual([{ id: '1' }, { id: '2' }, true]);
    become('4', 'b');
  });
  expect(stored()).toHaveLength(3);
  expect(stored().at(-1)).toEqual({ id: '4', winner_id: 'b' });
});

test('the state of a table is another one after a write, and after one that was taken back', () => {
  const states = [db.stateOf('merged_ids')];
  add('1', 'a');
  states.push(db.stateOf('merged_ids'));
  const refused = () =>
    db.transaction(() => {
      add('2', 'a');
      states.push(db.stateOf('merged_ids'));
      throw new Error('refused');
    });
  expect(refused).toThrow('refused');
  // Four differ because a rollback raises its own count and leaves the write count raised: from
  // `0,0`, say, to `0,1`, `0,2` and `1,2`.
  expect(new Set([...states, db.stateOf('merged_ids')])).toHaveLength(4);
  expect(db.stateOf('products')).toBe(db.stateOf('products'));
});
