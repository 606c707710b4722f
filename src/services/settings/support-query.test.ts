/*
 * Runs support queries against a test database and checks which statements are refused, with which
 * message, how many rows come back and what is kept out of them. The cases go through
 * runSupportQuery, except one that calls inspectLocalDb directly to test SQLite's part alone.
 */
import { beforeEach, expect, test } from 'vitest';
import { inspectLocalDb } from '#db/connection.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import { useTestDatabase } from '#tests/database.ts';
import { runSupportQuery } from './support-query.ts';

const db = useTestDatabase();
const run = (sql: string) => runSupportQuery(`vuno-support: ${sql}`, () => true);
const resultOf = async (sql: string) => JSON.parse((await run(sql)).output);

// 150 is above the cap of 100, so exactly 100 rows back means that the cap cut them, not that the
// table ran out.
beforeEach(() =>
  db.runMany(
    'INSERT INTO app_state (key, value) VALUES (?, ?)',
    Array.from({ length: 150 }, (_, n) => [`k${n}`, 'v']),
  ),
);

// Several spellings hide the name from the pattern that reads the text, such as quotes, brackets,
// or a comment instead of a space. The tables that SQLite refused then yield the same message, in
// lower case.
test.each([
  'select * from user_passcodes',
  'select * from customers c, USER_PASSCODES',
  'select * from (user_passcodes)',
  'select * from "user_passcodes"',
  'select * from [user_passcodes]',
  'select * from `user_passcodes`',
  "select * from 'user_passcodes'",
  'select * from/**/user_passcodes',
  'select count(*) from "main"."User_Passcodes"',
  'select 1 from customers a join products b on a.id = b.id, user_passcodes',
  'select (select max(user_id) from(user_passcodes))',
  'select * from (with customers as (select * from[user_passcodes]) select * from customers)',
])('%s reads no passcodes', async (sql) => {
  expect(await run(sql)).toEqual({ output: '', error: 'Query blocked: table not allowed (user_passcodes).' });
});

test.each([
  ['select (1, 2, 3) in schema_repairs', /not allowed \(schema_repairs\)/],
  ['select sql from "sqlite_master"', /not allowed \(sqlite_master\)/],
  ['select * from "pragma_table_info"(\'users\')', /not allowed|not authorized/],
  ['select 1 from (select 1 as user_id) natural join "user_passcodes"', /write joins with ON/],
  ['select * from sync_queue a full join sync_queue b using (outbox_author_token)', /write joins with ON/],
  [
    'select * from (with recursive n(x) as (select 1 union all select x + 1 from[n]) select max(x) from[n])',
    /not auth/,
  ],
  ['select * from users, customers join stores', /not allowed \(users, stores\)/],
  ["select * from customers where name = 'drop'", /only read-only SELECT statements/],
  ['with x as (select 1) select 1', /^Only read-only SELECT support queries/],
  ['select 1; select 2', /^Multiple statements/],
  ['select * from products limit 500', /capped at LIMIT 100/],
  ['select nothing_here from products', /no such column/],
])('%s is refused', async (sql, error) => {
  expect(await run(sql)).toEqual({ output: '', error: expect.stringMatching(error) });
});

test.each([
  ['VUNO-SUPPORT: select 1', false, 'You do not have permission to run support queries.'],
  ['  ', true, 'Paste a support query first.'],
  ['select 1', true, 'Support queries must start with VUNO-SUPPORT:.'],
])('"%s" with the right %s', async (text, may, error) => {
  expect(await runSupportQuery(text, () => may)).toEqual({ output: '', error });
});

// The text check accepts these, so the cap comes from maxRows: the comment swallows the added
// LIMIT, 10 is an offset, 1 - 2 makes -1, which SQLite takes as no limit, and the 5 belongs to the
// subquery.
test.each([
  'select * from app_state --',
  'select * from app_state limit 10, 100000',
  'select * from app_state limit 1 - 2',
  'select *, (select 1 limit 5) from app_state',
])('%s gives no more than 100 rows', async (sql) => {
  expect((await resultOf(sql)).rowCount).toBe(100);
});

test('the statement that ran is shown, the author token is not, and the app writes on afterwards', async () => {
  const entry = { entityType: 'customers', entityId: 'c', operation: 'create', payload: {} } as const;
  await enqueue({ ...entry, assertPolicy: false, outboxAuthorToken: 'secret' });
  // Trailing semicolons and spaces go before LIMIT is added. The hidden column reads as NULL even
  // inside an expression, and hex of NULL is an empty text.
  expect(await resultOf('select created_at, hex(outbox_author_token) as t, * from sync_queue;; ')).toMatchObject({
    query: 'select created_at, hex(outbox_author_token) as t, * from sync_queue LIMIT 100',
    rows: [{ entity_id: 'c', t: '', outbox_author_token: null }],
  });
  // The stored token does start with s, but NULL matches no LIKE pattern.
  expect((await resultOf("select id from sync_queue where outbox_author_token like 's%'")).rowCount).toBe(0);

  const limits = { tables: ['app_state'], hiddenColumns: [], maxRows: 1, timeoutMs: 1000 };
  // Called directly, without the word check, so the refusal comes from the authorizer. The delete
  // below shows that this restriction ended with the inspection.
  await expect(inspectLocalDb('DELETE FROM app_state', limits)).rejects.toThrow('not authorized');
  expect((await db.run("DELETE FROM app_state WHERE value = 'v'")).changes).toBe(150);
});
