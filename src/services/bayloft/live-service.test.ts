/*
 * Runs stock commands from end to end: each goes through dispatchLiveCommand on a device with its
 * own database, which syncs with a test cloud whose answers can be delayed, refused or lost. Most
 * cases repeat a command after a failure or let another person act in between, and then compare
 * the balances of device and cloud. The progress maps and draft ids handed to a command carry what
 * was already done, so a retry has to reuse the same one. A new map means a new paper.
 */
import { expect, test } from 'vitest';
import { upsertRows } from '#db/rows.ts';
import { sleep } from '#lib/async.ts';
import { findByCode } from '#lib/barcode.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { HOUR_MS, MINUTE_MS, nowIso, nowMs, setClock, toIso } from '#lib/time.ts';
import { correctedAs, reasonsFor } from '#lib/trade/goods/stock-reasons.ts';
import type { RightPair } from '#lib/trade/people/rights.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { readChangeSince, readMovedSince } from '#services/inventory/since-count.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, DEMO_PEOPLE, demoProductId, demoUnitId } from '#tests/cloud.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { saveFloorAdjustment } from '../catalog/stock/floor-adjustment.ts';
import { apiClient } from '../cloud/api-client.ts';
import { clockSetMs, momentNow } from '../cloud/clock.ts';
import { recordInventoryAdjustment } from '../inventory/movements.ts';
import { releaseIsolationStock, writeOffIsolationStock } from '../warehouse/isolation.ts';
import { adjustStock } from '../warehouse/server-adjustments.ts';
import { getSuppliers } from '../warehouse/suppliers.ts';
import { applyCountProduct, countTimesFromLines, emptyCountLine, typeCount } from './count-lines.ts';
import { readNextInvoiceRef } from './invoice-ref.ts';
import { dispatchLiveCommand } from './live-service.ts';
import type { BayloftLiveCommand, BayloftLiveContext, CountDraft } from './live-types.ts';
import { lowStockRowsForPlace } from './low-stock.ts';
import { byId, qtyAt, roundMoney } from './model.ts';
import { describeMovementDocument, movementTitle } from './movement-words.ts';
import {
  documentEffects,
  filterDocuments,
  flattenMovementRows,
  isInRange,
  resolveMovementDateRange,
} from './movements.ts';
import { primaryReceiveUom } from './pack-quantities.ts';
import { defaultInvoiceRef, receiveLineUnitCostGhs } from './receive-lines.ts';
import { ALREADY_RECEIVED_REASON } from './save-receive.ts';
import { ALREADY_TRANSFERRED_REASON } from './save-transfer.ts';
import { loadFirstLook, loadSnapshot } from './snapshot.ts';

const { db, cloud, storeId, sync, setOnline, newDevice, layAside } = useSyncedDevice();
const { warehouseId } = DEMO_BUSINESS;
/**
 * The sums below rest on the demo stock: 1200 noodles on the floor and 3200 in the warehouse, 40
 * to a carton. Milk has 160 to a carton, 1600 on the floor and none in the warehouse.
 */
const [noodles, milk, carton] = [demoProductId('NP-137'), demoProductId('NP-125'), demoUnitId('Carton')];
const owner: BayloftLiveContext = {
  storeId,
  merchantId: null,
  actorUserId: DEMO_PEOPLE.abena.id,
  actorName: 'Abena',
  // Grants every right, so that a refusal in these tests comes from the stock or the cloud. The
  // test of rights puts a narrower function here.
  can: () => true,
};

/**
 * The snapshot is loaded anew for each command, so a retry sees what the one before has changed.
 * It is the owner's even if another context is passed, which keeps a test of rights to the rights
 * alone.
 */
const run = async (command: BayloftLiveCommand, context = owner) =>
  (await dispatchLiveCommand(context, await loadSnapshot(owner), command)).result;
const floorId = async () => (await loadSnapshot(owner)).floor?.id ?? '';
/**
 * The cloud carries out the request and only its answer is lost, so the device cannot tell it from
 * a request that failed. With skip, that many matching requests go through first.
 */
const loseAnswer = (path: string, skip = 0) =>
  cloud.addRule({ when: { method: 'POST', path }, skip, do: { drop: 'after' } });
/**
 * The third argument says when each line was typed: a time for a typed line, null for one left at
 * the record. Without it the count has no such times.
 */
const count = (
  placeId: string,
  counted: CountDraft['counted'],
  countedAt?: CountDraft['countedAt'],
): BayloftLiveCommand => ({
  kind: 'count',
  draft: { placeId, countedBy: 'Abena', counted, countedAt },
  postedBy: 'Abena',
});

/** The quantity, on which device and cloud must agree. */
async function stock(productId: string, placeId: string): Promise<number> {
  // Syncing first sends what the device still holds back and brings what others did. Without it
  // the two sides could differ for no other reason than the delay.
  await sync();
  const here = qtyAt((await loadSnapshot(owner)).balances, productId, placeId);
  // No row in the cloud counts as 0, since a product that has not been at a place need not have a
  // balance there.
  const [there] = await cloud.rows('inventory_balances', { product_id: productId, location_id: placeId });
  expect(there?.quantity_base ?? 0).toBe(here);
  return here;
}

/**
 * Gives one line of noodles in cartons for each place. The same lines also serve as the lines of a
 * transfer, whose ends are given separately.
 */
async function delivery(qty: number, ...placeIds: string[]) {
  const supplierId = (await getSuppliers())[0]?.id ?? '';
  return placeIds.map((placeId) => ({ supplierId, placeId, productId: noodles, uomId: carton, qty }));
}

test('the snapshot holds places, packs and documents, and keeps its warehouses offline', async () => {
  // Offline, the warehouse and the van must come from what the device remembered at its last
  // contact.
  setOnline(false);
  const { locations, products, documents } = await loadSnapshot(owner);
  expect(locations.map(({ locationType }) => locationType)).toEqual(['floor', 'warehouse', 'agent_bag']);
  expect(byId(products, milk)?.uoms.map(({ factor }) => factor)).toEqual([1, 10, 160]);
  expect(documents.length).toBeGreaterThan(0);
});

test.each([
  [{ drop: 'before' }, true],
  [{ status: 503 }, true],
  [{ status: 403 }, false],
] as const)('a cloud that answers %o leaves the warehouse among the places: %s', async (answer, stays) => {
  await cloud.addRule({ when: { method: 'GET', path: '*/warehouses' }, times: 0, do: answer });
  // A lost connection or a 503 says nothing about the warehouses, so the remembered ones stay. A
  // 403 is an answer, and the warehouse goes.
  expect(Boolean(byId((await loadSnapshot(owner)).locations, warehouseId))).toBe(stays);
});

test('the last product of a large catalog is scanned and counted, and the first look names it in the history', async () => {
  // The catalog is large enough that reading only a first part would miss the last product. The
  // check on distinct ids also finds a product that was read twice.
  cloud.grow({ products: 5200, sales: 0, customers: 0 });
  await newDevice();
  const { products, floor } = await loadSnapshot(owner);
  const last = products.at(-1)!;
  expect(products.length).toBeGreaterThan(5100);
  expect(new Set(products.map(({ id }) => id)).size).toBe(products.length);
  expect(findByCode(products, last.sku)).toBe(last);
  expect(await run(count(floor!.id, { [last.id]: 7 }))).toMatchObject({ ok: true });

  // The first look has to begin with the same 50 products as the full snapshot. The last one is in
  // it as well, with its balance, because the count just posted put it into the history.
  const look = await loadFirstLook(owner);
  expect(look.products.slice(0, 50)).toEqual(products.slice(0, 50));
  expect([byId(look.products, last.id), qtyAt(look.balances, last.id, floor!.id)]).toEqual([last, 7]);
});

test('goods that were switched off everywhere are counted while some lie here', async () => {
  // Switching a product off does not take its goods away. As long as some are on the shelf it must
  // stay in the list, or nobody could count them down.
  await cloud.change('products', 'update', { id: noodles, is_active: false });
  await sync();
  const [listed, floor] = [(await loadSnapshot(owner)).products, await floorId()];
  expect(byId(listed, noodles)).toBeDefined();
  expect(await run(count(floor, { [noodles]: 3 }))).toMatchObject({ ok: true });
  expect(await stock(noodles, floor)).toBe(3);
});

test('a receive that stopped half-way goes on from there, and changed lines are not received on top', async () => {
  const [floor, progress] = [await floorId(), new Map()];
  const receive = async (qty: number) =>
    run({ kind: 'receive', input: { lines: await delivery(qty, floor, warehouseId), progress } });
  // The two places make two deliveries. The first is received and answered, the second is received
  // but its answer is lost.
  await loseAnswer('*/receive', 1);
  expect(await receive(2)).toMatchObject({ ok: false, stage: 'receive' });
  // With 3 cartons the lines no longer match what is booked, and they are refused. With the 2 of
  // before, the save finishes and each place has gained 80 once: 1200 became 1280 and 3200 became
  // 3280.
  expect(await receive(3)).toMatchObject({ ok: false, reason: ALREADY_RECEIVED_REASON });
  expect(await receive(2)).toMatchObject({ ok: true });
  expect([await stock(noodles, floor), await stock(noodles, warehouseId)]).toEqual([1280, 3280]);
});

test('a paper that was changed after a failed save leaves none behind that could be booked as well', async () => {
  // One map for each kind of paper lives through all three attempts. It is what lets a later
  // attempt find the paper that an earlier one left open.
  const [floor, progress] = [await floorId(), { consignments: new Map(), transfers: new Map() }];
  const commands = {
    consignments: async (qty: number): Promise<BayloftLiveCommand> => {
      const lines = await delivery(qty, warehouseId);
      return { kind: 'receive', input: { key: 'paper', lines, progress: progress.consignments } };
    },
    transfers: async (qty: number): Promise<BayloftLiveCommand> => {
      const way = { fromPlaceId: warehouseId, toPlaceId: floor };
      const lines = await delivery(qty, warehouseId);
      return { kind: 'transfer', input: { key: 'paper', ...way, lines, progress: progress.transfers } };
    },
  };
  for (const table of ['consignments', 'transfers'] as const) {
    const before = (await cloud.rows(table)).length;
    // The rule fails the first two attempts at the booking step, after the paper has been created,
    // and lets the third through.
    await cloud.addRule({
      when: { path: table === 'transfers' ? '*/ship' : '*/receive' },
      times: 2,
      do: { status: 503 },
    });
    for (const [qty, ok] of [
      [2, false],
      [3, false],
      [2, true],
    ] as const)
      expect(await run(await commands[table](qty))).toMatchObject({ ok });
    const statuses = (await cloud.rows(table)).slice(before).map(({ status }) => status);
    // Each change of the lines cancels the open paper and creates another. Going back to 2 cartons
    // does not revive the first one, so just one of the three is booked.
    expect(statuses).toEqual(['cancelled', 'cancelled', 'received']);
  }
});

test('each delivery of a day gets a number of its own', async () => {
  const numbers: string[] = [];
  for (const progress of [new Map(), new Map(), new Map()]) {
    const referenceNumber = await readNextInvoiceRef();
    const lines = await delivery(1, warehouseId);
    expect(await run({ kind: 'receive', input: { lines, referenceNumber, progress } })).toMatchObject({ ok: true });
    // The next number is read from the local ledger. The sync makes sure that the delivery just
    // made is there before the loop asks again.
    await sync();
    numbers.push(referenceNumber);
  }
  const first = defaultInvoiceRef();
  expect(numbers).toEqual([first, `${first}-2`, `${first}-3`]);
});

test('three cartons that were scanned one by one are all in the history, also where the shelf was empty', async () => {
  const [line] = await delivery(1, warehouseId);
  // The shelf goes from 0 to 160, 320 and 480. The first row looks like a placeholder, as it
  // starts at 0 and ends at its own change, but the second starts at 160 where it ended. That is
  // why collapseMirrorLedgerRows keeps all three.
  const lines = [1, 2, 3].map(() => ({ ...line!, productId: milk }));
  expect(await run({ kind: 'receive', input: { lines, progress: new Map() } })).toMatchObject({ ok: true });
  const [received] = (await loadSnapshot(owner)).documents;
  expect(received?.lines.map(({ qty }) => qty)).toEqual([160, 160, 160]);
});

test("a carton's automatic cost is shown on its delivery, and stays automatic", async () => {
  // Without a buying cost on its packs, the carton's cost has to be worked out from the cost of a
  // piece times the 40 in it.
  await db.run('UPDATE product_uom_stacks SET buy_cost_cents = NULL WHERE product_id = ?', [noodles]);
  const product = byId((await loadSnapshot(owner)).products, noodles);
  const unitCostGhs = receiveLineUnitCostGhs(product);
  expect(unitCostGhs).toBe(roundMoney(product!.unitCostGhs * primaryReceiveUom(product!).factor));
  const [line] = await delivery(1, warehouseId);
  await run({ kind: 'receive', input: { lines: [{ ...line!, unitCostGhs }], progress: new Map() } });
  const bought = await cloud.rows('shipment_lines', { product_id: noodles });
  // The delivery was sent with the cost that the screen had worked out. The cloud must still store
  // null, or a later change of the piece's cost would no longer reach the carton.
  expect(bought.at(-1)).toMatchObject({ uom_id: carton, quantity: 1, cost_per_unit: null });
});

test('a receive that is answered without success is a failure', async () => {
  // The status alone says that all went well. The body decides, and the paper exists by then, so
  // the message says created but not posted.
  await cloud.addRule({ when: { path: '*/receive' }, do: { status: 200, body: { success: false } } });
  const input = { lines: await delivery(1, warehouseId), progress: new Map() };
  expect(await run({ kind: 'receive', input })).toMatchObject({ reason: 'Receive was created but not posted.' });
});

test.each(['*/ship', '*/receive'])('a transfer whose %s went unanswered moves its goods once', async (path) => {
  // 80 cartons are 3200 pieces, all that the warehouse holds. Moving them a second time would
  // leave it below zero.
  const lines = [{ productId: noodles, uomId: carton, qty: 80 }];
  const input = { fromPlaceId: warehouseId, toPlaceId: await floorId(), lines, progress: new Map() };
  await loseAnswer(path);
  expect(await run({ kind: 'transfer', input })).toMatchObject({ ok: false });
  // After this sync the device may see the warehouse as already empty. The retry must pass the
  // stock check all the same, since it continues its own transfer.
  await sync();
  expect(await run({ kind: 'transfer', input })).toMatchObject({ ok: true, status: 'received' });
  expect([await stock(noodles, warehouseId), await stock(noodles, input.toPlaceId)]).toEqual([0, 4400]);
  // With a new map the same lines are a new transfer, and that one is refused because nothing is
  // left.
  expect(await run({ kind: 'transfer', input: { ...input, progress: new Map() } })).toMatchObject({
    reason: 'Not enough qty in the source for that line (0 available).',
  });
});

test('goods that were just counted can be transferred at once', async () => {
  const fromPlaceId = await floorId();
  expect(await run(count(fromPlaceId, { [noodles]: 9000 }))).toMatchObject({ ok: true });
  // 200 cartons are 8000 pieces, more than the 1200 from before the count. The transfer can pass
  // only if the cloud already knows of the 9000, and 1000 remain.
  const lines = [{ productId: noodles, uomId: carton, qty: 200 }];
  const input = { fromPlaceId, toPlaceId: warehouseId, lines, progress: new Map() };
  expect(await run({ kind: 'transfer', input })).toMatchObject({ ok: true, status: 'received' });
  expect(await stock(noodles, fromPlaceId)).toBe(1000);
});

test('a creation whose answer was lost leaves nothing behind that could be received as well', async () => {
  const paper = { key: 'paper', lines: await delivery(1, warehouseId) };
  const way = { fromPlaceId: warehouseId, toPlaceId: await floorId() };
  const commands = {
    consignments: { kind: 'receive', input: { ...paper, progress: new Map() } },
    transfers: { kind: 'transfer', input: { ...paper, ...way, progress: new Map() } },
  } as const;
  for (const table of ['consignments', 'transfers'] as const) {
    const before = (await cloud.rows(table)).length;
    // The paper now exists in the cloud, but the device got no id for it. The commands are built
    // once outside the loop, so the second run has the same map and finds its way back to that
    // paper.
    await loseAnswer(`*/${table}`);
    expect(await run(commands[table])).toMatchObject({ ok: false, stage: 'create' });
    expect(await run(commands[table])).toMatchObject({ ok: true });
    expect(await cloud.rows(table)).toHaveLength(before + 1);
  }
});

test('a paper that somebody else cancelled, or that changed after a lost answer, is booked once', async () => {
  const way = { fromPlaceId: warehouseId, toPlaceId: await floorId() };
  for (const table of ['consignments', 'transfers'] as const) {
    const progress = new Map();
    const save = async (qty: number) => {
      const paper = { key: table, lines: await delivery(qty, warehouseId), progress };
      return run(
        table === 'consignments'
          ? { kind: 'receive', input: paper }
          : { kind: 'transfer', input: { ...paper, ...way } },
      );
    };
    const before = (await cloud.rows(table)).length;
    await loseAnswer(`*/${table}`);
    // The first paper is created without the device learning its id. The next save has other
    // lines, so it has to withdraw that one and create a second, which then fails at booking.
    expect(await save(1)).toMatchObject({ ok: false, stage: 'create' });
    await cloud.addRule({ when: { path: table === 'transfers' ? '*/ship' : '*/receive' }, do: { status: 503 } });
    const { id } = (await save(2)) as { id: string };
    // Somebody else cancels the second paper. The next save reports that and books nothing; the
    // one after it starts a third paper, which is received.
    await apiClient.post(`/${table}/${id}/cancel`);
    expect(await save(2)).toMatchObject({ ok: false, reason: expect.stringContaining('was cancelled') });
    expect(await save(2)).toMatchObject({ ok: true });
    const statuses = (await cloud.rows(table)).slice(before).map(({ status }) => status);
    expect(statuses).toEqual(['cancelled', 'cancelled', 'received']);
  }
  // Only one transfer of 2 cartons has reached the floor, so 1200 became 1280, whatever was tried
  // in between.
  expect(await stock(noodles, way.toPlaceId)).toBe(1280);
});

test('changed lines are not booked on top of what a colleague has booked from the list', async () => {
  const way = { fromPlaceId: warehouseId, toPlaceId: await floorId() };
  const cases = [
    { table: 'consignments', call: 'receive', refusal: ALREADY_RECEIVED_REASON },
    { table: 'transfers', call: 'ship', refusal: ALREADY_TRANSFERRED_REASON },
  ] as const;
  for (const { table, call, refusal } of cases) {
    const progress = new Map();
    const save = async (qty: number) => {
      const paper = { key: table, lines: await delivery(qty, warehouseId), progress };
      return run(
        call === 'receive' ? { kind: 'receive', input: paper } : { kind: 'transfer', input: { ...paper, ...way } },
      );
    };
    await loseAnswer(`*/${table}`);
    expect(await save(1)).toMatchObject({ ok: false, stage: 'create' });
    // The newest row is the paper whose answer was lost, and it is booked here past the device, as
    // from another screen.
    await apiClient.post(`/${table}/${(await cloud.rows(table)).at(-1).id}/${call}`, {});
    // Other lines are refused, since the goods of the first are booked already. The same lines as
    // before succeed without booking again: the warehouse gains 40 and gives 40 away, and the
    // floor has 1240.
    expect(await save(2)).toMatchObject({ ok: false, reason: refusal });
    expect(await save(1)).toMatchObject({ ok: true });
  }
  expect([await stock(noodles, warehouseId), await stock(noodles, way.toPlaceId)]).toEqual([3200, 1240]);
});

test.each([3100, 3150])('a warehouse count that went unanswered ends at what is posted next: %i', async (second) => {
  // The cloud has already taken the first count when the device reports a failure. The second post
  // must bring the stock to its own figure, whether it repeats the first or differs from it.
  await loseAnswer('*/inventory/adjust');
  expect(await run(count(warehouseId, { [noodles]: 3100 }))).toMatchObject({ stage: 'warehouse' });
  expect(await run(count(warehouseId, { [noodles]: second }))).toMatchObject({ ok: true });
  expect(await stock(noodles, warehouseId)).toBe(second);
});

const LINE_MS = 1000;

test('the lines of a warehouse count do not wait for each other, and only what was lost is sent again', async () => {
  // Noodles are left out so that they can join the sheet later as a line that was not sent before.
  const products = (await loadSnapshot(owner)).products.filter(({ id }) => id !== noodles).slice(0, 20);
  const counted = Object.fromEntries(products.map(({ id }) => [id, 7]));
  // The id and the set of posted lines are shared by both posts. The set remembers what was
  // confirmed, and the id makes both posts one count in the history.
  const draft = { id: newSyncUuid(), placeId: warehouseId, countedBy: 'Abena', counted, posted: new Set<string>() };
  const post = (changes: Partial<CountDraft> = {}) =>
    run({ kind: 'count', draft: { ...draft, ...changes }, postedBy: 'Abena' });
  const sent = async () => (await cloud.requests('*/inventory/adjust')).length;
  await loseAnswer('*/inventory/adjust', 3);
  await cloud.addRule({ when: { path: '*/inventory/adjust' }, times: 0, do: { delay_ms: LINE_MS } });

  const begun = nowMs();
  expect(await post()).toMatchObject({ ok: false, stage: 'warehouse' });
  // One after the other, 20 lines at a second each would take at least 20 seconds.
  expect(nowMs() - begun).toBeLessThan(products.length * LINE_MS);
  expect(await sent()).toBe(20);
  expect(await post({ counted: { ...counted, [noodles]: 8 } })).toMatchObject({ ok: true });
  // The first post sent 20 lines, of which the fourth got no answer. The second sends that one and
  // the new line of noodles, so 2 more and not 21.
  expect(await sent()).toBe(22);

  expect([await stock(noodles, warehouseId), await stock(products[0]!.id, warehouseId)]).toEqual([8, 7]);
  const counts = (await loadSnapshot(owner)).documents.filter(({ type }) => type === 'count');
  // Both posts show as a single document with 21 lines, one for each product, although one line
  // was sent twice.
  expect(counts.map(({ id, lines }) => [id, lines.length])).toEqual([[draft.id, 21]]);
});

test('a floor count is written whole or not at all', async () => {
  const floor = await floorId();
  // The trigger lets the line of noodles in and stops at the milk. The noodles must then be back
  // at 1200, which shows that the lines are written in one transaction.
  await db.exec(`CREATE TRIGGER full_disk BEFORE INSERT ON inventory_adjustments WHEN NEW.product_id = '${milk}'
    BEGIN SELECT RAISE(ABORT, 'The disk is full'); END`);
  expect(await run(count(floor, { [noodles]: 5, [milk]: 5 }))).toMatchObject({ ok: false, stage: 'floor' });
  expect(await stock(noodles, floor)).toBe(1200);
});

test('the floor is counted offline, a perfect match too; a warehouse is not', async () => {
  const floor = await floorId();
  setOnline(false);
  // A warehouse is shared by outlets and is counted in the cloud, so it is refused here, while the
  // floor's count is kept on the device and sent later.
  expect(await run(count(warehouseId, { [noodles]: 1 }))).toMatchObject({
    reason: 'Connect to update warehouse stock.',
  });
  expect(await run(count(floor, { [noodles]: 1197, [milk]: 1600 }))).toMatchObject({ ok: true });
  const { documents } = await loadSnapshot(owner);
  const lines = documents.find(({ type }) => type === 'count')?.lines ?? [];
  // Milk was counted as the record had it. Its line with a variance of 0 is written too, so the
  // history shows that it was looked at.
  expect(lines.map(({ varianceQty }) => varianceQty).sort()).toEqual([-3, 0]);
  setOnline(true);
  expect(await stock(noodles, floor)).toBe(1197);
});

const MINUTES_AGO = toIso(nowMs() - 5 * MINUTE_MS);

/** Of 1,000 on the shelf, another till has just sold 30, and this device has not heard of it. */
test.each<[string, left: number, count: (floor: string) => Promise<unknown>]>([
  ['Physical Count', 970, (floor) => run(count(floor, { [noodles]: 970 }))],
  [
    'Set count',
    970,
    () => {
      // The product is passed with a stock of 0 while the shelf has 1000 on record. The expected
      // 970 shows that the difference is not taken from this figure.
      const product = { id: noodles, stock_quantity: 0, base_uom_id: null };
      const entry = { intent: 'adjust', mode: 'set', total: 970, reason: 'recount', notes: '' } as const;
      return saveFloorAdjustment({ product, units: [], ...entry });
    },
  ],
  [
    'Set count at what this till has on record',
    1000,
    () => {
      const product = { id: noodles, stock_quantity: 0, base_uom_id: null };
      const entry = { intent: 'adjust', mode: 'set', total: 1000, reason: 'recount', notes: '' } as const;
      // The till already has 1000 on record, so the save answers that nothing changed. The count
      // still has to reach the cloud, which stood at 970 and must end at 1000.
      return expect(saveFloorAdjustment({ product, units: [], ...entry })).rejects.toThrow('no stock change');
    },
  ],
  [
    'Set count, of which this till sells one before it is saved',
    969,
    async () => {
      const product = { id: noodles, stock_quantity: 0, base_uom_id: null };
      const entry = { intent: 'adjust', mode: 'set', total: 970, reason: 'recount', notes: '' } as const;
      // The moment of typing is taken before the sale. The sale therefore comes on top of the 970
      // that were counted, which leaves 969. The short sleep keeps the two times apart.
      const typedAt = momentNow();
      await sleep(5);
      await recordInventoryAdjustment({ storeId, productId: noodles, delta: -1 });
      await saveFloorAdjustment({ product, units: [], ...entry, typedAt });
      expect(await stock(noodles, await floorId())).toBe(969);
    },
  ],
  ['a line that nobody touched', 970, (floor) => run(count(floor, { [noodles]: 1000 }, { [noodles]: null }))],
  [
    'a line that was typed before this till sold one more',
    969,
    async (floor) => {
      // The sheet is made, with its time, before the sale and posted after it, as if it had stayed
      // open in between.
      const sheet = count(floor, { [noodles]: 970 }, { [noodles]: nowIso() });
      await sleep(5);
      await recordInventoryAdjustment({ storeId, productId: noodles, delta: -1 });
      // The till knows of its own sale only. The 30 sold elsewhere have not arrived, so the change
      // since is -1 and not -31.
      expect([
        ...(await readMovedSince(storeId, { id: floor, locationType: 'floor' }, { [noodles]: MINUTES_AGO })),
      ]).toEqual([[noodles, { productId: noodles, change: -1, isSold: 1, recountedAt: null }]]);
      await run(sheet);
    },
  ],
  [
    'a line that was typed before this clock was put right',
    955,
    async (floor) => {
      clockSetMs();
      // The line is typed while the clock is ten minutes behind, and the clock is put right before
      // the post. Taken as it stands, its time would lie before the sale of 30 as well, which
      // would then be taken off the 960 once more.
      setClock(() => Date.now() - 10 * MINUTE_MS);
      const line = typeCount({ ...emptyCountLine('1'), productId: noodles }, {});
      setClock();
      // What a clock was set by is known to some milliseconds.
      await sleep(50);
      // These 5 leave after the typing, in the cloud alone, so 960 becomes 955.
      const sale = { product_id: noodles, location_id: floor, adjustment_type: 'correction', quantity_change: -5 };
      await apiClient.post('/inventory/adjust', sale);
      await run(count(floor, { [noodles]: 960 }, countTimesFromLines([line]).countedAt));
    },
  ],
])('the record ends at what was found, with %s', async (_, left, enter) => {
  const floor = await floorId();
  // The device and the cloud agree on 1000 before anything is sold elsewhere, so each case starts
  // from the same known record.
  await run(count(floor, { [noodles]: 1000 }));
  await sync();
  const sale = { product_id: noodles, location_id: floor, adjustment_type: 'correction', quantity_change: -30 };
  // This goes to the cloud directly, and no sync may follow before the case runs, or the device
  // would have heard of the sale.
  await apiClient.post('/inventory/adjust', sale);
  await enter(floor);
  expect(await stock(noodles, floor)).toBe(left);
});

test.each([
  ['an hour ago', 60, () => ({ countedAt: { [noodles]: null }, heardAt: { [noodles]: toIso(nowMs() - HOUR_MS) } })],
  [
    'just now, by a record that was an hour old',
    60,
    () => {
      // The device last heard from the cloud an hour ago. A line filled just now from that record
      // is as old as the record, so 60 minutes are expected.
      keyValueStorage.setItem('last_cloud_time', toIso(nowMs() - HOUR_MS));
      return countTimesFromLines([{ ...applyCountProduct(emptyCountLine('1'), undefined, 0), productId: noodles }]);
    },
  ],
  [
    'just before this clock was put right',
    0,
    () => {
      clockSetMs();
      // The line is filled while the clock is an hour behind, and then the clock is put right. The
      // stored time has to be corrected by that hour, which leaves 0 minutes.
      setClock(() => Date.now() - HOUR_MS);
      const line = { ...applyCountProduct(emptyCountLine('1'), undefined, 0), productId: noodles };
      setClock();
      return countTimesFromLines([line]);
    },
  ],
])('the cloud knows since when a line has stood there that was left at the record: %s', async (_, minutes, begin) => {
  // The times are fixed here, before the syncs in the loop, which would renew what the device
  // knows of the cloud.
  const [floor, times] = [await floorId(), begin()];
  for (const placeId of [floor, warehouseId]) {
    // The count equals the stock, so there is no difference to book. What the cloud must still
    // learn is since when the untouched figure has stood there.
    const counted = { [noodles]: await stock(noodles, placeId) };
    const draft = { placeId, countedBy: 'Abena', counted, ...times };
    expect(await run({ kind: 'count', draft, postedBy: 'Abena' })).toMatchObject({ ok: true });
  }
  await sync();
  const since = (await cloud.rows('untyped_counts')).map((line) => nowMs() - Date.parse(String(line.since)));
  // Ages are rounded to ten minutes, so the time the test itself takes does not matter. The two
  // values are those of the floor and the warehouse.
  expect(since.map((ms) => Math.round(ms / (10 * MINUTE_MS)) * 10)).toEqual([minutes, minutes]);
});

test('who has typed a count learns that a colleague has counted the same since', async () => {
  const countedBy = (adjustedBy: string) =>
    recordInventoryAdjustment({ storeId, productId: noodles, delta: -5, adjustedBy, referenceType: 'count' });
  const recountedAt = async () => (await readChangeSince({ storeId, productId: noodles }, MINUTES_AGO)).recountedAt;
  // One's own count does not warn oneself. After the same count under another person's id there is
  // a time to show.
  await countedBy(useAuthStore.getState().user!.id);
  expect(await recountedAt()).toBeNull();
  await countedBy('ama');
  expect(await recountedAt()).toEqual(expect.any(String));
});

test.each([
  ['is right', 0],
  ['is four minutes ahead', 4],
  ['is four minutes behind', -4],
])('what has moved since a count was typed is the same on a till whose clock %s', async (_, ahead) => {
  // The cloud's clock is moved the other way instead of the till's own, which gives the same
  // distance. The sync after it is the till's chance to learn that distance.
  await cloud.advanceClock(-ahead * MINUTE_MS);
  await sync();
  // The same moment has two names here, one on each clock. What the colleague does carries the
  // cloud's time, what this till sells carries its own.
  const cloudTime = (minutesAgo: number) => toIso(cloud.cloud.now() - minutesAgo * MINUTE_MS);
  const tillTime = (minutesAgo: number) => toIso(nowMs() - minutesAgo * MINUTE_MS);
  const colleague = await cloud.signIn('kwabena');
  const byColleague = (quantity_change: number, rest: object) =>
    colleague.succeed('POST', '/inventory/adjust', {
      product_id: noodles,
      adjustment_type: 'correction',
      quantity_change,
      ...rest,
    });
  const bySale = (delta: number, minutesAgo: number) =>
    recordInventoryAdjustment({ storeId, productId: noodles, delta, timestamp: tillTime(minutesAgo) });
  const moved = () => readChangeSince({ storeId, productId: noodles }, tillTime(2));

  await byColleague(-100, { changed_at: cloudTime(3) });
  await byColleague(-20, { changed_at: cloudTime(1) });
  await sync();
  await bySale(-10, 3);
  await bySale(-1, 1);
  // The question is what moved in the last two minutes. The 100 and the 10 lie three minutes back
  // and stay out; the 20 and the 1 count, which makes -21.
  expect(await moved()).toMatchObject({ change: -21, recountedAt: null });
  // The till's own sales now come back from the cloud. They must be neither counted twice nor
  // moved to another time.
  await sync();
  expect(await moved()).toMatchObject({ change: -21, recountedAt: null });
  const found = { counted_quantity: 900, counted_at: cloudTime(1), count_id: 'theirs' };
  await byColleague(31, { metadata: found });
  await sync();
  // The colleague's count corrects the record by 31 but moves no goods, so the change stays at -21
  // and only the time of the recount is reported.
  expect(await moved()).toMatchObject({ change: -21, recountedAt: found.counted_at });
});

test('opening stock is recorded once, and never again when its record has grown old', async () => {
  const lines = [{ placeId: warehouseId, uomId: carton, qty: 2 }];
  const opening: BayloftLiveCommand = { kind: 'opening', input: { productId: milk, lines } };
  await loseAnswer('*/inventory/adjust');
  expect(await run(opening)).toMatchObject({ ok: false });
  // Both retries run at the same time, after a first attempt that the cloud carried out without an
  // answer. 2 cartons are 320 pieces, and three requests must add them once.
  await Promise.all([run(opening), run(opening)]);
  expect(await stock(milk, warehouseId)).toBe(320);

  // With the shelf counted to 0, the balance no longer shows that there has been an opening.
  await run(count(warehouseId, { [milk]: 0 }));
  const sale = { product_id: noodles, store_id: storeId, adjustment_type: 'sale', created_at: '2099-01-01T00:00:00Z' };
  // 500 later sales fill the number of ledger rows that the history reads, so the opening is no
  // longer among the documents. The refusal must come from somewhere else than that list.
  await upsertRows(
    'inventory_adjustments',
    Array.from({ length: 500 }, (_, n) => ({ ...sale, id: `sale-${n}` })),
  );
  expect(await run(opening)).toMatchObject({ reason: expect.stringContaining('Oforikrom Store already has stock') });
});

test('two people who open the same shelf on a slow line record its goods once', async () => {
  // Milk loses its movements as well as its balances, so that for a new device it has never been
  // on a shelf.
  for (const table of ['inventory_adjustments', 'inventory_balances', 'inventory'])
    cloud.cloud.db.run(`DELETE FROM ${table} WHERE product_id = ?`, milk);
  await newDevice();
  const placeId = await floorId();
  const open = async () => {
    const lines = [{ placeId, uomId: carton, qty: 2 }];
    expect(await run({ kind: 'opening', input: { productId: milk, lines } })).toMatchObject({ ok: true });
  };
  // The first device can record its opening but not send it. The rule stays in force until it is
  // cleared below.
  await cloud.addRule({ when: { path: '*/sync/push' }, times: 0, do: { status: 503 } });
  await open();
  // The first device is put aside with its unsent opening. A second one, with another person,
  // opens the same shelf and syncs first.
  const backToFirst = layAside();
  await cloud.clearRules();
  await newDevice('kwabena');
  await open();
  await sync();
  await backToFirst();
  // The opening of the first device arrives last and finds the shelf already opened. The stock
  // stays at 2 cartons, 320 pieces, and does not become 640.
  expect(await stock(milk, placeId)).toBe(320);
});

test('three measures of loose goods are booked with their half kilogram', async () => {
  const nuts = demoProductId('NP-108');
  await run({ kind: 'bulkOpening', input: [{ productId: nuts, qtyByPlace: { [warehouseId]: 7.5 } }] });
  expect(await stock(nuts, warehouseId)).toBe(7.5);
});

test("a warehouse's count and both ends of its transfer are in the history of an outlet it is not filed under", async () => {
  // The device now belongs to another outlet than the one under which the cloud may file the
  // warehouse's rows. Both documents can then be found by the location alone, which is the second
  // half of the history's query.
  await newDevice('abena', 'tafo');
  const tafo = { ...owner, storeId: DEMO_OUTLETS.tafo.id };
  const before = await loadSnapshot(tafo);
  const [toPlaceId, lines] = [before.floor?.id ?? '', [{ productId: noodles, uomId: carton, qty: 1 }]];
  const input = { fromPlaceId: warehouseId, toPlaceId, lines, progress: new Map() };
  await dispatchLiveCommand(tafo, before, { kind: 'transfer', input });
  await dispatchLiveCommand(tafo, before, count(warehouseId, { [noodles]: 3100, [milk]: 2 }));
  await sync();

  // The newest comes first: the count was posted after the transfer.
  const [counted, moved] = (await loadSnapshot(tafo)).documents;
  expect(counted).toMatchObject({ type: 'count', placeId: warehouseId, actor: DEMO_PEOPLE.abena.name });
  // A value other than 0 shows that the product's cost was joined to the row, since a missing cost
  // counts as 0.
  expect(counted?.lines.at(-1)?.varianceValueGhs).not.toBe(0);
  expect(moved).toMatchObject({ type: 'transfer', fromPlaceId: warehouseId, toPlaceId });
  expect(moved?.lines.map(({ qty }) => qty).sort()).toEqual([-40, 40]);
});

test('each end of a transfer keeps its own day and person in the history', async () => {
  const { warehouseId: from } = DEMO_BUSINESS;
  const before = await loadSnapshot(owner);
  // Both rows share a reference, so they become one document. It takes its time and person from
  // the newer row, the arrival, and the line of the older row carries its own.
  const move = {
    store_id: storeId,
    product_id: noodles,
    adjustment_type: 'transfer',
    reference_type: 'transfer',
    reference_id: 'tr',
    quantity_before: 500,
  };
  // The dates lie far ahead, so these rows are among the newest that the history reads.
  await upsertRows('inventory_adjustments', [
    {
      ...move,
      id: 'sent',
      location_id: from,
      quantity_change: -40,
      adjusted_by: DEMO_PEOPLE.kwabena.id,
      created_at: '2099-01-01T16:00:00Z',
    },
    {
      ...move,
      id: 'arrived',
      location_id: before.floor?.id,
      quantity_change: 40,
      adjusted_by: DEMO_PEOPLE.abena.id,
      created_at: '2099-01-02T09:00:00Z',
    },
  ]);
  const { documents, locations, products } = await loadSnapshot(owner);
  const shownOn = (day: string) => {
    const range = resolveMovementDateRange('custom', undefined, { from: day, to: day });
    const rows = flattenMovementRows(filterDocuments(documents, { ...range, type: 'all' }), locations, products);
    // The document is dated by its arrival but must be found on the day of its sending too. Its
    // rows are then filtered one by one, or both ends would show on both days.
    return rows.filter(({ at }) => isInRange(at, range)).map(({ qty, actor }) => `${qty} ${actor}`);
  };
  expect(shownOn('2099-01-01')).toEqual(['-40 Kwabena Owusu']);
  expect(shownOn('2099-01-02')).toEqual(['40 Abena Boateng']);
});

test('spoilt goods read as expired and not as a delivery, and their release is one movement', async () => {
  const before = (await loadSnapshot(owner)).documents.length;
  const product = { id: milk, stock_quantity: 0, base_uom_id: null };
  const spoilt = { mode: 'remove', total: 3, reason: 'expiry', notes: '' } as const;
  // One removal writes two rows without a reference, one at the shop floor and one at the depot.
  // They become one document because product, person and moment are the same.
  await saveFloorAdjustment({ product, units: [], intent: 'adjust', ...spoilt });
  await sync();
  await releaseIsolationStock(storeId, { product_id: milk, quantity_base: 3 }, 'release');
  // On a new device the history has to come from the cloud's rows alone.
  await newDevice();
  const { documents, locations } = await loadSnapshot(owner);
  // Four rows make two more documents, one for the removal and one for the release. The release is
  // the newer and stands first.
  expect(documents.length).toBe(before + 2);
  const shown = documents.slice(0, 2).map((document) => [
    movementTitle(document),
    ...documentEffects(document, locations)
      .map(({ placeLabel, qty }) => `${placeLabel} ${qty}`)
      .sort(),
  ]);
  expect(shown).toEqual([
    ['Stock moved', 'Isolation Depot -3', 'Shop floor 3'],
    ['Expired', 'Isolation Depot 3', 'Shop floor -3'],
  ]);
});

test('each reason to correct stock is in the history by its name, whatever was typed beside it', async () => {
  // The note contains the words by which older rows are recognised as voids and openings. They
  // must not decide anything where a reason was chosen.
  const typed = 'to avoid the opening stock';
  const product = { id: noodles, stock_quantity: 0, base_uom_id: null };
  const known = new Set((await loadSnapshot(owner)).documents.map(({ id }) => id));
  const expected: string[] = [];
  for (const mode of ['add', 'remove', 'set'] as const) {
    for (const [index, { id: reason, label }] of reasonsFor(mode).entries()) {
      // Each count needs a total of its own. The same figure twice would be no change to the stock
      // and would be refused.
      const total = mode === 'set' ? 50 + index : 1;
      await saveFloorAdjustment({ product, units: [], intent: 'adjust', mode, total, reason, notes: typed });
      if (mode !== 'set') {
        // The same reason is also booked at the warehouse through the cloud, so for adding and
        // removing its label is expected twice. A set total is booked on the floor alone.
        await adjustStock({
          product_id: noodles,
          store_id: storeId,
          location_id: warehouseId,
          adjustment_type: correctedAs(reason),
          quantity_change: mode === 'add' ? 1 : -1,
          reason: `${reason}: ${typed}`,
        });
        expected.push(label);
      }
      // Whatever led to it, a count is a count.
      expected.push(mode === 'set' ? 'Physical count' : label);
    }
  }
  await sync();
  // A write-off has a reference, which decides its type. It is titled as written off, whatever its
  // reason and note say.
  await writeOffIsolationStock(
    storeId,
    { product_id: noodles, quantity_base: 1, reason_type: 'loss', notes: typed },
    'w',
  );
  await newDevice();
  const documents = (await loadSnapshot(owner)).documents.filter(({ id }) => !known.has(id));
  // Both sides are sorted, as only the titles and their number matter here and not the order.
  expect(documents.map(movementTitle).sort()).toEqual([...expected, 'Written off'].sort());
  // A set holding nothing but true means that no document has lost the typed words at the end of
  // its note.
  expect(new Set(documents.map((document) => describeMovementDocument(document).note?.endsWith(typed)))).toEqual(
    new Set([true]),
  );
});

test('at a legacy outlet a count right after a receive or a transfer does not add the goods again', async () => {
  await newDevice('abena', 'tafo');
  const tafo = { ...owner, storeId: DEMO_OUTLETS.tafo.id };
  const runAtTafo = async (command: BayloftLiveCommand) =>
    expect((await dispatchLiveCommand(tafo, await loadSnapshot(tafo), command)).result).toMatchObject({ ok: true });
  const floor = (await loadSnapshot(tafo)).floor?.id ?? '';
  const onFloor = async () => qtyAt((await loadSnapshot(tafo)).balances, noodles, floor);
  const before = await onFloor();

  const lines = await delivery(2, floor);
  await runAtTafo({ kind: 'receive', input: { lines, progress: new Map() } });
  // The 2 cartons must be in the balance straight away. A count posted against the older figure
  // would book them a second time as found.
  expect(await onFloor()).toBe(before + 80);
  await runAtTafo({
    kind: 'transfer',
    input: { fromPlaceId: warehouseId, toPlaceId: floor, lines, progress: new Map() },
  });
  expect(await onFloor()).toBe(before + 160);
  // Received and transferred goods make 160 more, and 3 of them are not found, so the count is 157
  // above the start.
  await runAtTafo(count(floor, { [noodles]: before + 157 }));
  await sync();
  // This outlet's quantity is also kept in the cloud's inventory table, which has to agree with
  // the device.
  const [there] = await cloud.rows('inventory', { product_id: noodles, store_id: tafo.storeId });
  expect([await onFloor(), there?.quantity]).toEqual([before + 157, before + 157]);
});

test('what another device did meanwhile is neither counted nor opened on top', async () => {
  const change = { location_id: warehouseId, adjustment_type: 'correction', quantity_change: 160 };
  // The cloud books 160 milk without the device hearing of it, so its own record still says that
  // the shelf is empty. The opening is refused and the 160 stay alone.
  await apiClient.post('/inventory/adjust', { ...change, product_id: milk });
  const input = { productId: milk, lines: [{ placeId: warehouseId, uomId: carton, qty: 1 }] };
  expect(await run({ kind: 'opening', input })).toMatchObject({ reason: expect.stringContaining('already has stock') });
  expect(await stock(milk, warehouseId)).toBe(160);

  await apiClient.post('/inventory/adjust', { ...change, product_id: noodles });
  // The cloud holds 3360 and the device still believes 3200. Sending the difference of 150 would
  // end at 3510, so the counted figure itself has to be what the cloud goes by.
  expect(await run(count(warehouseId, { [noodles]: 3350 }))).toMatchObject({ ok: true });
  expect(await stock(noodles, warehouseId)).toBe(3350);
});

test('a product that sold out is not taken for one that was never opened', async () => {
  const floor = await floorId();
  // Floor and van are counted down to 0, and the warehouse had no milk from the start, so no
  // balance is left to tell that there was some.
  for (const placeId of [floor, DEMO_BUSINESS.vanId]) await run(count(placeId, { [milk]: 0 }));
  const { balances, products, locations, stockRecords } = await loadSnapshot(owner);
  const milkRow = (records: typeof stockRecords) =>
    lowStockRowsForPlace(balances, products, locations, floor, records).find(({ product }) => product.id === milk);
  // Only the stock records show that milk has been on the floor. Without them the same empty
  // balance asks for an opening.
  expect([milkRow(stockRecords)?.needsOpening, milkRow([])?.needsOpening]).toEqual([false, true]);
});

test('without the right nothing moves', async () => {
  const [floor, progress] = [await floorId(), new Map()];
  // Several inputs are empty on purpose: the answer names the missing right, so that is checked
  // before the lines. A van is refused in the same words as a warehouse.
  const cases: [BayloftLiveCommand, string][] = [
    [{ kind: 'bulkOpening', input: [] }, 'Cashiers cannot record opening stock.'],
    [{ kind: 'receive', input: { lines: [], progress } }, 'You cannot receive stock.'],
    [
      { kind: 'transfer', input: { fromPlaceId: floor, toPlaceId: warehouseId, lines: [], progress } },
      'You cannot transfer stock.',
    ],
    [count(floor, { [milk]: 1 }), 'Cashiers cannot post a count.'],
    [count(DEMO_BUSINESS.vanId, { [milk]: 1 }), 'You cannot count warehouse stock.'],
  ];
  // This person has the rights of one area only, so each command must look at its own right and
  // not at whether there is any.
  const fieldManager = { ...owner, can: (...[area]: RightPair) => area === 'agents' };
  for (const [command, reason] of cases) expect(await run(command, fieldManager)).toEqual({ ok: false, reason });
});

test.each<[string, isOnline: boolean]>([
  ['floor', true],
  ['warehouse', true],
  ['product by "Set count"', true],
  ['product by "Set count"', false],
])('a count of the %s that is put right at once has missed nothing (online: %s)', async (what, isOnline) => {
  const placeId = what === 'warehouse' ? warehouseId : await floorId();
  const held = await stock(noodles, placeId);
  const product = { id: noodles, stock_quantity: 0, base_uom_id: null };
  const entry = { intent: 'adjust', mode: 'set', reason: 'recount', notes: '' } as const;
  const countAll = async (total: number) => {
    if (what.startsWith('product')) await saveFloorAdjustment({ product, units: [], ...entry, total });
    else expect(await run(count(placeId, { [noodles]: total }))).toMatchObject({ ok: true });
  };
  setOnline(isOnline);
  // The first count is a tenth of what is there, 120 for 1200 on the floor. Online it reaches the
  // cloud before it is put right; offline both counts are sent together at the end.
  await countAll(held / 10);
  if (isOnline) await sync();
  await countAll(held);
  setOnline(true);
  await sync();
  expect(await stock(noodles, placeId)).toBe(held);
  const report = `/merchants/${DEMO_BUSINESS.id}/reports/shrinkage/data`;
  const { rows } = await (await cloud.signIn('abena')).succeed('GET', report);
  const { name } = await cloud.row('products', noodles);
  // Counting the full quantity again has to cancel the loss, not just restore the balance, so the
  // shrinkage report must have no row for the product.
  expect(rows.filter(({ product }: { product: string }) => product === name)).toEqual([]);
});
