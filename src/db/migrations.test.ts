/*
 * Puts a test database into the state of an older or damaged file, has it repaired and compares
 * what comes out. The repair is started in two ways: `resetDatabaseConnection` makes the next
 * query open the file anew, and `runLocalMigrations` repairs the file that is already open.
 * Repairs that are done once are noted in `schema_repairs`, so a test that brings in old data
 * afterwards has to remove those notes before the repair will look at it.
 */
import { expect, test } from 'vitest';
import { codCollectCreditIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { useTestDatabase } from '#tests/database.ts';
import { WITHOUT_TRIGGERS } from '#tests/earlier-file.ts';
import { getAppState } from './app-state.ts';
import { checkLocalCapability, findMissingLocalRequiredColumns } from './capability.ts';
import { resetDatabaseConnection } from './connection.ts';
import { introspectLocalSchema } from './introspection.ts';
import { runLocalMigrations } from './migrations.ts';
import { computeLocalShapeFingerprint } from './offered.ts';
import { getRow, insertRow } from './rows.ts';
import { SCHEMA_LAST_HEAL_AT_KEY, sqlHealAppliedSinceRowFailed } from './schema-faults.ts';

const db = useTestDatabase();

const fingerprint = async () => (await computeLocalShapeFingerprint(db)).fingerprint;
/**
 * Queues an unsent change of product `p`. The fixed id `q` is what the tests look for afterwards,
 * and `more` comes last so that it can override any field.
 */
const queueProduct = (more: object) =>
  insertRow('sync_queue', { id: 'q', entity_type: 'products', entity_id: 'p', operation: 'update', ...more });

test('an older file gets every column and keeps its rows; a second pass changes nothing', async () => {
  const whole = await fingerprint();
  // Three kinds of damage: a table with few of its columns, a column under another name, and a
  // table that is gone. The store row is the only place that links `s` to `b`, so the
  // `business_id` expected of the product below has to be looked up through its store.
  await db.exec(`
    DROP TABLE products; CREATE TABLE products (id TEXT PRIMARY KEY, store_id TEXT, extra TEXT);
    INSERT INTO products (id, store_id) VALUES ('p', 's');
    INSERT INTO stores (id, business_id) VALUES ('s', 'b');
    ALTER TABLE departments RENAME COLUMN institution_id TO organization_id;
    INSERT INTO departments (id, organization_id, name) VALUES ('d', 'i', 'Kitchen');
    DROP TABLE sales;`);
  // Without this the equality after reopening would prove nothing, as the damage might not show in
  // the fingerprint at all.
  expect(await fingerprint()).not.toBe(whole);

  await resetDatabaseConnection();
  expect(await fingerprint()).toBe(whole);
  expect(findMissingLocalRequiredColumns(await introspectLocalSchema(db))).toEqual([]);
  expect(await getRow('products', 'p')).toMatchObject({
    business_id: 'b',
    price_cents: 0,
    created_at: expect.any(String),
  });
  expect(await getRow('departments', 'd')).toMatchObject({ institution_id: 'i' });
  expect(await getRow('schema_repairs', 'repair.products.sku')).toMatchObject({ description: 'Added products.sku' });

  // The repair above has set this time. Once it is deleted, it stays null only if the second pass
  // finds nothing to mend.
  await db.run('DELETE FROM app_state WHERE key = ?', [SCHEMA_LAST_HEAL_AT_KEY]);
  await runLocalMigrations();
  expect(await getAppState(SCHEMA_LAST_HEAL_AT_KEY)).toBeNull();
});

test('a row that failed on a missing table is due again only after a repair', async () => {
  // The failure lies years back, so a repair made now is later than it. That nothing is due yet
  // shows that age alone is not enough.
  await queueProduct({ last_conflict_at: '2020-01-01T00:00:00.000Z' });
  const due = () => db.all(`SELECT id FROM sync_queue WHERE ${sqlHealAppliedSinceRowFailed()}`);
  expect(await due()).toEqual([]);
  // The queued change is about a product, not a receipt: the repair of some other table makes it
  // due as well.
  await db.exec('DROP TABLE receipts');
  await runLocalMigrations();
  expect(await due()).toEqual([{ id: 'q' }]);
});

test('duplicates keep a unique index away, not the file from opening', async () => {
  const hasIndex = () => db.first("SELECT 1 FROM sqlite_master WHERE name = 'idx_agent_routes_agent_weekday'");
  // The index has to go first, as it would refuse the second row for the same agent and weekday.
  await db.exec(`DROP INDEX idx_agent_routes_agent_weekday;
    INSERT INTO agent_routes (id, store_id, agent_user_id, weekday) VALUES ('1', 's', 'u', 1), ('2', 's', 'u', 1)`);
  // The next query opens the file with the duplicates still in it. That it answers shows that the
  // index was given up and not the opening; the index comes back at the first opening after one of
  // the two rows is gone.
  await resetDatabaseConnection();
  expect(await hasIndex()).toBeNull();
  await db.run("DELETE FROM agent_routes WHERE id = '2'");
  await resetDatabaseConnection();
  expect(await hasIndex()).not.toBeNull();
});

test('shifted discount values are moved back once, in the product and in its unsent change', async () => {
  const unit = '11111111-1111-4111-8111-111111111111';
  // The six values stand two columns off: the unit's id is in `discount_price_cents`, 'batch' in
  // `discount_percentage`, '1500' in `discount_start_date`, '10' in `discount_end_date`, and the
  // two dates are in `base_uom_id` and `tracking_type`.
  await db.run(
    `INSERT INTO products (id, name, store_id, discount_price_cents, discount_percentage, discount_start_date,
       discount_end_date, base_uom_id, tracking_type) VALUES ('p', 'Milo', 's', ?, 'batch', '1500', '10', '2026-01-01', '2026-02-01')`,
    [unit],
  );
  await queueProduct({ sync_status: 'failed', retry_count: 3, push_attempts: 6 });
  await runLocalMigrations();
  // The shifted values survive this pass, because the repair is already noted as done. Deleting
  // the notes below makes it due again.
  expect(await getRow('products', 'p')).toMatchObject({ discount_price_cents: unit });

  await db.run('DELETE FROM schema_repairs');
  await runLocalMigrations();
  const mended = {
    base_uom_id: unit,
    tracking_type: 'batch',
    discount_price_cents: 1500,
    discount_percentage: 10,
    discount_start_date: '2026-01-01',
    discount_end_date: '2026-02-01',
  };
  const queued = (await getRow('sync_queue', 'q'))!;
  expect(await getRow('products', 'p')).toMatchObject(mended);
  // The change had failed with its tries counted up. Now that its content is mended it starts
  // afresh, with both counters at zero.
  expect(queued).toMatchObject({ sync_status: 'pending', retry_count: 0, push_attempts: 0 });
  // The change was queued without a payload of its own, so these values come from the mended
  // product, and its store `s` goes out as `tenant_id`.
  expect(JSON.parse(queued.payload)).toMatchObject({ ...mended, tenant_id: 's' });
});

test('payment methods that were stored in other spellings are found by the one word', async () => {
  await db.run('DELETE FROM schema_repairs');
  await db.exec(`INSERT INTO sales (id, store_id, placed_at, payment_method) VALUES
      ('a', 's', '', 'cash-on-delivery'), ('b', 's', '', 'cod'), ('c', 's', '', 'gift card');
    INSERT INTO transactions (id, store_id, payment_method) VALUES ('a', 's', 'Account'), ('b', 's', NULL)`);
  await resetDatabaseConnection();
  // Two spellings meet in `cod`, while `gift card`, which the repair does not know, stays as it
  // was written.
  expect(await db.all('SELECT payment_method AS a FROM sales ORDER BY id')).toEqual(
    ['cod', 'cod', 'gift card'].map((a) => ({ a })),
  );
  expect(await getRow('transactions', 'a')).toMatchObject({ payment_method: 'on_account' });
});

test("the cloud's required shape is met by compatible types; what only the cloud has is not asked for", async () => {
  const requires = (columns: Record<string, string[]>) => ({
    required_columns: Object.fromEntries(Object.entries(columns).map(([name, types]) => [name, { types }])),
  });
  const { missing } = checkLocalCapability(await introspectLocalSchema(db), {
    sync_health: requires({ id: [] }),
    product_categories: requires({ tenant_id: ['uuid'], id: ['uuid'], is_active: ['boolean'], name: [] }),
    sales: requires({ total_cents: ['VARCHAR(64)'], source: ['jsonb'], tip_cents: ['int8'] }),
    vouchers: requires({ id: [] }),
  });
  // Types are compared after normalizing, so 'VARCHAR(64)' is reported as `varchar` against the
  // integer column. A missing table gives one entry without a column, however many columns were
  // required of it.
  expect(missing).toEqual([
    {
      table: 'sales',
      column: 'total_cents',
      reason: 'type_mismatch',
      expected_types: ['varchar'],
      actual_type: 'int4',
    },
    { table: 'sales', column: 'tip_cents', reason: 'column_missing' },
    { table: 'vouchers', reason: 'table_missing' },
  ]);
});

/**
 * Has the form of a UUID, unlike the `soon` in the entry `typed-key`, which must not be taken for
 * a key.
 */
const KEY = '0f8fad5b-d9cb-469f-a165-70867728950e';

test('a file from before the columns gets its facts from the usual notes, and none from what people typed', async () => {
  // The usual notes stand beside the same or similar words in an entry whose type, sale or id does
  // not fit them. 'Order changed' counts in an adjustment but not in a payment, and kept change
  // needs its sale but not the id of a collection on delivery.
  const entries: [id: string, type: string, notes: string, sale?: string][] = [
    ['cash', 'payment', 'Paid by card', 'typed'],
    ['card', 'payment', 'Paid by card'],
    ['kept', 'payment', 'Change deposited to store credit from transaction a', 'a'],
    ['typed-kept', 'payment', 'Change deposited to store credit from transaction a'],
    [codCollectCreditIdForSale('a', 1), 'payment', 'Change deposited to store credit from transaction a', 'a'],
    ['keyed', 'mobile_money', `added_to_credit · pay_key:${KEY} · by her son`],
    ['typed-key', 'payment', 'pay_key:soon'],
    ['spent', 'debit', 'Store credit applied to sale a', 'a'],
    ['typed-cut', 'payment', 'Order changed', 'a'],
    ['cut', 'adjustment', 'Order changed', 'a'],
  ];
  for (const [id, type, notes, transaction_id = null] of entries)
    await insertRow('credit_transactions', {
      id,
      type,
      notes,
      transaction_id,
      customer_id: 'c',
      store_id: 's',
      amount_cents: type === 'payment' ? -1 : 1,
    });
  // This share ties the entry `card` to a sale with `card_paid_cents`, which bears out its note.
  // The entry `cash` says the same but belongs to the sale `typed`, which has no such amount, so
  // its tender stays null.
  const share = { store_id: 's', customer_id: 'c', credit_transaction_id: 'card', amount_cents: 1 };
  await insertRow('payment_allocations', { ...share, id: 'share', sale_id: 'by-card' });

  const sales: [id: string, notes: string, metadata: object, status?: string][] = [
    ['by-card', '', { card_paid_cents: 1 }, 'completed'],
    ['typed', 'Voided: wrong price', {}, 'completed'],
    ['void', 'Gift | Voided: Customer cancelled', { void: { at: '2026-12-01' } }],
    ['old-void', 'Voided: Customer cancelled', {}],
    ['typed-void', 'Voided: wrong price', { fulfillmentStatus: 'cancelled' }],
    ['refused', 'Return: x [rejected: OVER_RETURN]', { type: 'return' }],
    ['typed-refusal', 'Return: [rejected: by her husband]', { type: 'return' }, 'completed'],
  ];
  for (const [id, notes, metadata, payment_status = 'cancelled'] of sales)
    await insertRow('transactions', { id, store_id: 's', notes, payment_status, metadata: JSON.stringify(metadata) });

  // SQLite refuses to drop a column that a trigger mentions, so the triggers go first. Dropping
  // the columns also discards whatever the inserts put there, which leaves the repair only the
  // notes and the rows around them to work from.
  await db.exec(`${WITHOUT_TRIGGERS} DELETE FROM schema_repairs; ALTER TABLE transactions DROP COLUMN outcome;
    ${['tender', 'cause', 'request_key'].map((name) => `ALTER TABLE credit_transactions DROP COLUMN ${name};`).join('')}`);
  await resetDatabaseConnection();

  const facts = await db.all<object>('SELECT tender, cause, request_key FROM credit_transactions ORDER BY rowid');
  expect(facts.map((row) => Object.values(row))).toEqual([
    [null, null, null],
    ['card', null, null],
    ['cash', 'change_kept', null],
    ['cash', null, null],
    ['cash', null, null],
    ['mobile_money', 'added_to_credit', KEY],
    ['cash', null, null],
    [null, 'credit_spent', null],
    ['cash', null, null],
    [null, 'order_changed', null],
  ]);
  // `typed`, `typed-void` and `typed-refusal` have similar notes but get no outcome, as wording
  // alone does not settle it.
  expect(await db.all('SELECT id, outcome FROM transactions WHERE outcome IS NOT NULL ORDER BY rowid')).toEqual([
    { id: 'void', outcome: 'voided' },
    { id: 'old-void', outcome: 'voided' },
    { id: 'refused', outcome: 'refused' },
  ]);
});
