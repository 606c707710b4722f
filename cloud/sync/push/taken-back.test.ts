/*
 * Pushes one batch of operations to a fresh test cloud, then the same batch plus a sale expected
 * to be refused to another, and compares what each leaves behind. Each run gathers the push
 * results, the commits announced, the rows that are new or changed and what a later pull brings.
 * Values that differ by chance are numbered before the comparison, so the two runs must match in
 * all else.
 */
import { expect, onTestFinished, test } from 'vitest';
import { HOUR_MS, nowMs, setClock, toIso } from '#lib/time.ts';
import { demoCustomerId, demoProductId, demoUnitId, startTestCloud } from '#tests/cloud.ts';
import type { PushedOperation } from '#tests/cloud-calls.ts';
import type { Commit } from '../../core/cloud.ts';
import { omit } from '../../core/input.ts';
import { TABLE_NAMES } from '../../core/tables.ts';
import {
  allocation,
  ledgerRow,
  movement,
  operation,
  RICE,
  returnOf,
  sale,
  saleOnAccount,
} from '../../testing/operations.ts';

/**
 * Ids written by hand, such as 'cash', don't match and are still compared as they are.
 */
const MADE_ANEW = /localhost:\d+|eyJ[\w.-]+|[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}|[0-9a-f]{16,}/g;

/** Ports, proofs, ids and marks are others each time: each becomes the number of its first appearance. */
function withoutChance(value: object): object {
  const seen = new Map<string, number>();
  // The size is read before the entry is added, so the first two finds become #0 and #1. When the
  // first comes again, ?? keeps its 0, where || would take it for missing.
  const numberOf = (found: string) => `#${seen.get(found) ?? seen.set(found, seen.size).size - 1}`;
  return JSON.parse(JSON.stringify(value).replace(MADE_ANEW, numberOf));
}

test('an upload of which one is refused leaves and tells just what it does without that one', async () => {
  const now = nowMs();
  // Both runs share one frozen time, or their timestamps would differ.
  setClock(() => now);
  onTestFinished(() => setClock());
  const akua = demoCustomerId('akua');
  const payment = ledgerRow('payment', -3000);
  const label = operation('product_categories', { name: 'Grains & flour' });
  const honest = [
    sale('cash'),
    movement(-1, { reference_id: 'cash' }),
    saleOnAccount('owed', 2),
    ledgerRow('debit', 6400, { transaction_id: 'owed' }),
    payment,
    allocation(payment.payload.id, 'owed', 3000),
    returnOf('cash', 1),
    operation('customers', { name: 'Efua', phone: '0209990001' }),
    operation('customers', { id: akua, town: 'Ho', base_version: 1 }, 'update'),
    label,
    operation('products', { name: 'Kenkey', shelf_label_id: label.payload.id }),
    operation('products', { id: demoProductId('NP-137'), name: 'Paste', base_version: 1 }, 'update'),
    operation('product_price_tiers', { product_id: RICE, uom_id: demoUnitId('Piece'), unit_price_cents: 3000 }),
  ].map((each) => ({ queued_at: toIso(now - HOUR_MS), ...each }));
  const refused = sale('stolen');
  refused.payload.items[0]!.id = 'cash-line';

  async function send(...operations: PushedOperation[]) {
    const running = await startTestCloud();
    onTestFinished(() => running.close());
    const { db, committed } = running.cloud;
    const till = await running.signIn('abena', 'adum', 'till');
    const colleague = await running.signIn('kwabena');
    // This raises the customer's version before the till sends its own change, still based on
    // version 1.
    await colleague.push(operation('customers', { id: akua, town: 'Tema', base_version: 1 }, 'update'));
    // Taken after the colleague's change, so that the later pull starts behind it.
    const { cursor } = await till.pull();
    const rows = () => TABLE_NAMES.flatMap((table) => db.all(`SELECT '${table}' AS "table", * FROM ${table}`));
    const before = new Set(rows().map((row) => JSON.stringify(row)));
    const told: Commit[] = [];
    committed.subscribe((commit) => void told.push(commit));

    const results = await till.push(...operations);
    // Rows are compared whole, so a changed row counts as left too, but a deleted one goes
    // unnoticed.
    const left = rows().filter((row) => !before.has(JSON.stringify(row)));
    const { changes, server_counts } = await till.pull(cursor);
    // The log's times only grow, also past entries that are gone.
    const heard = changes.map((change) => omit(change, ['server_timestamp']));
    // Sending all of it again must give the same answers. The subscription still runs, so commits
    // of this repeat land in told as well.
    expect(await till.push(...operations)).toEqual(results);
    return {
      results,
      rest: withoutChance({ results: results.slice(0, honest.length), told, left, heard, server_counts }),
    };
  }

  const [together, oneByOne] = [await send(...honest), await send(...honest, refused)];
  expect(together.results.map(({ success }) => success)).toEqual(honest.map(() => true));
  expect(oneByOne.results.at(-1)).toMatchObject({ success: false });
  expect(oneByOne.rest).toEqual(together.rest);
});
