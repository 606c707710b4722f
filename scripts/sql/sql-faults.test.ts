// biome-ignore-all lint/suspicious/noTemplateCurlyInString: each case is source code.
import { DatabaseSync } from 'node:sqlite';
import { expect, test, vi } from 'vitest';
import { noteTexts } from './find-texts.ts';
import { findSqlFaults, type NotedTexts } from './sql-faults.ts';

/**
 * Running what `noteTexts` returns fills `notedTexts`, which `findSqlFaults` then tries on a
 * database of two tables. They need no rows, as statements are only prepared.
 */
function faultsOf(source: string): string[] {
  const db = new DatabaseSync(':memory:');
  db.exec('CREATE TABLE products (id, name); CREATE TABLE prices (id, product_id, cents)');
  const notedTexts: NotedTexts[] = [];
  // Code made by `new Function` sees globals but no locals of this function, so the array must be
  // a global before that code runs.
  vi.stubGlobal('notedTexts', notedTexts);
  new Function(noteTexts('a.js', source))();
  return findSqlFaults(notedTexts, db);
}

// An open condition is tried both ways: the first gives `SELECT id FROM products`, which is taken,
// the second brings `nmae` and is refused. For `‹from›` each table is filled in, but neither is
// called `t`.
test.each([
  ['a text', "\nconst read = (db) => db.all('SELECT nmae FROM products');", /^a\.js:2 no such column: nmae/],
  ['a constant', 'const COLUMNS = "id, nmae"; const read = (db) => db.all(`SELECT ${COLUMNS} FROM products`);', /nmae/],
  [
    'a table that only callers know',
    'const drop = (db, table) => db.run(`DELETE FROM ${table} WHERE nmae = ?`);',
    /nmae/,
  ],
  [
    'one side of a condition',
    'const read = (db, all) => db.all(`SELECT id FROM products ${all ? "" : "WHERE nmae = 1"}`);',
    /nmae/,
  ],
  [
    'one entry of a list',
    'const clear = (db) => { for (const column of ["id", "nmae"]) db.run(`UPDATE products SET ${column} = 1`); };',
    /nmae/,
  ],
  ['one of the calls', 'const read = (column) => `SELECT ${column} FROM products`; read("id"); read("nmae");', /nmae/],
  ['a column of another table', 'const read = (id) => `SELECT p.cents FROM products p WHERE id = ${id}`;', /p\.cents/],
  ['a bound limit', 'const read = (db, most) => db.all("SELECT id FROM products LIMIT ?", [most]);', /as in LIMIT 50/],
  ['what nothing fits', 'const read = (from) => `SELECT t.id FROM ${from} WHERE t.cents = 1`;', /‹from›/],
])('a fault is found in %s', (_, source, fault) => {
  // Exactly one entry, since a text is left at its first refused version.
  expect(faultsOf(source)).toEqual([expect.stringMatching(fault)]);
});

// Alone, `PRICE` fails on `p.id`, but its words stand in the outer statement that was taken, so no
// refusal remains.
test.each([
  ['an example', '// e.g. from = "prices t"\nconst read = (from) => `SELECT t.id FROM ${from} WHERE t.cents = 1`;'],
  [
    'a condition that only callers know',
    'const read = (where) => `SELECT id FROM products WHERE ${where} ORDER BY name`;',
  ],
  [
    'a subquery that names what is around it',
    'const PRICE = "SELECT cents FROM prices WHERE product_id = p.id"; const read = () => `SELECT (${PRICE}) FROM products p`;',
  ],
  ['a route', 'const routes = { "DELETE /products/:id": () => {} };'],
])('%s is no fault', (_, source) => {
  expect(faultsOf(source)).toEqual([]);
});
