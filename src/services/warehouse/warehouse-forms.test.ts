/*
 * Tries the delivery, transfer and unit forms against a test device and a test cloud whose answers
 * can be dropped or replaced. The usual path is a first save that fails, a change to the rules or
 * the form, and a second save under the same key; what the cloud and the device then hold is
 * compared. The stock figures start from 600 bags of rice at the warehouse, with 20 bags to a
 * bale. The checks of costs, unit flags and the week mostly pass plain values and need no cloud.
 */
import { expect, test } from 'vitest';
import { DEMO_BUSINESS, DEMO_OUTLETS, demoId, demoProductId, demoUnitId } from '#tests/cloud.ts';
import { readBalance } from '#tests/stocked-outlet.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { getConsignments } from './consignments.ts';
import { saveNewTransfer, transferLineOf } from './new-transfer.ts';
import {
  buyUnitCostCents,
  doubtfulCostOf,
  type ReceiveProgress,
  receiveLineOf,
  saveReceiveEntry,
} from './receive-entry.ts';
import { cancelTransfer, getTransfers, shipTransfer } from './transfers.ts';
import { toggleUnitFlag, unitSettingsProblem } from './unit-settings.ts';
import { weeklyFlow } from './weekly-flow.ts';

const { db, cloud, storeId } = useSyncedDevice();
const { warehouseId } = DEMO_BUSINESS;
const rice = {
  id: demoProductId('NP-101'),
  name: 'Rice',
  sku: null,
  barcode: null,
  cost_cents: null,
  price_cents: 1000,
  base_uom_id: demoUnitId('Bag'),
};
/**
 * Dropping `after` lets the cloud do the work and loses only its answer, so the caller sees a
 * failure although the entry exists. The tests call `clearRules` before they try again.
 */
const loseAnswers = (path: string) =>
  cloud.addRule({ when: { method: 'POST', path }, times: 0, do: { drop: 'after' } });

async function delivery(...typed: [qty: number | null, cost: number | null][]) {
  // The unit is forced to the bag, the base unit, so `qty` counts bags and `cost` is the price of
  // one bag, whatever pack `receiveLineOf` proposes.
  const line = { ...(await receiveLineOf(storeId, rice)), id: '1', uomId: rice.base_uom_id };
  const lines = typed.map(([qty, cost]) => ({ ...line, qty, cost }));
  return {
    storeId,
    supplierId: demoId('suppliers', 'tema'),
    destinationId: warehouseId,
    reference: '',
    expectedDate: '',
    lines,
  };
}

async function transfer(...quantities: number[]) {
  // The proposed unit is kept here, unlike in `delivery`: it is the bale, so a quantity of 2 is 40
  // base units.
  const line = { ...(await transferLineOf(rice)), id: '1' };
  const lines = quantities.map((qty) => ({ ...line, qty }));
  return { storeId, sourceId: warehouseId, destinationStoreId: DEMO_OUTLETS.tafo.id, notes: '', lines };
}

// The answer is lost once at creating the entry and once at receiving it, because a retry has to
// pick up from either point.
test.each(['*/consignments', '*/consignments/*/receive'])(
  'a delivery arrives once when the answer to %s is lost',
  async (path) => {
    const [form, before] = [await delivery([2, 1999]), (await getConsignments(storeId)).length];
    const progress: ReceiveProgress = { key: 'paper' };
    await loseAnswers(path);
    await expect(saveReceiveEntry(form, progress)).rejects.toThrow();
    await cloud.clearRules();
    // The same form and the same `progress` go in again. One new entry at 2 × 1999 = 3998 and a
    // balance of 600 + 2 = 602 show that the goods were booked once; a second booking would give
    // 604.
    await saveReceiveEntry(form, progress);

    const entries = await getConsignments(storeId);
    expect(entries).toHaveLength(before + 1);
    expect(entries[0]).toMatchObject({ total_cost: 3998, reference_number: expect.stringMatching(/^PO - \d+$/) });
    expect(await readBalance(db, rice.id, warehouseId)).toBe(602);
  },
);

test.each([
  [null, 500, 'Give each line a quantity above 0 and a cost'],
  [0, 500, 'Give each line a quantity above 0 and a cost'],
  [Number.NaN, 500, 'Give each line a quantity above 0 and a cost'],
  [1e9, 500, 'Perfumed rice 1 kg: This quantity is too large'],
  [1.5, 500, 'Perfumed rice 1 kg: Enter a whole number'],
  [3, null, 'Give each line a quantity above 0 and a cost'],
  [3, Number.NaN, 'Give each line a quantity above 0 and a cost'],
])('a line of %s at %s stops the whole delivery', async (qty, cost, reason) => {
  // The first line is valid in each case, so the refusal can only come from the second, and one
  // bad line has to reject the save as a whole.
  const form = await delivery([1, 500], [qty, cost]);
  await expect(saveReceiveEntry(form, { key: 'paper' })).rejects.toThrow(reason);
});

test("a unit's cost comes from itself, a sibling, the product's cost or its price", async () => {
  const [six, dozen] = [
    { uom_id: 'six', conversion_factor: 6 },
    { uom_id: 'dozen', conversion_factor: 12, buy_cost_cents: 2400 },
  ];
  // In order: the dozen's own 2400; 2400 / 12 × 6 = 1200 from the sibling; 50 × 6 = 300 from the
  // product's cost; 70% of the price, 0.7 × 1000 × 6 = 4200; and with no unit given, the same
  // share for a single base unit, 700, without a look at the dozen.
  expect([
    buyUnitCostCents(dozen, [six, dozen], rice),
    buyUnitCostCents(six, [six, dozen], rice),
    buyUnitCostCents(six, [six], { ...rice, cost_cents: 50 }),
    buyUnitCostCents(six, [six], rice),
    buyUnitCostCents(undefined, [dozen], rice),
  ]).toEqual([2400, 1200, 300, 4200, 700]);

  // With the price taken off the product and the buying costs cleared, only the selling price in
  // the unit rows is left to estimate from: 0.7 × 500 for a bag, times 20 for the proposed bale.
  const { price_cents, ...unpriced } = rice;
  await db.run('UPDATE product_uom_stacks SET buy_cost_cents = NULL, sell_price_cents = 500 WHERE product_id = ?', [
    rice.id,
  ]);
  expect(await receiveLineOf(storeId, unpriced)).toMatchObject({ cost: 0.7 * 500 * 20 });
});

// The last cost is 2000 for one base unit. Exactly ten times or a tenth of it is already asked
// about, and so is a new cost above the price. 2500 passes because it stays under 3000, and an
// unchanged 2000 passes even over a price of 1500.
test.each([
  ['ten times the last one', 20_000, 30_000, true],
  ['a tenth of it', 200, 3000, true],
  ['above the price', 3100, 3000, true],
  ['dearer than last time', 2500, 3000, false],
  ['as it was, though above the price', 2000, 1500, false],
])('a cost that is %s is asked about, or not', (_case, costOfOne, price_cents, isAsked) => {
  const bale = { uom_id: 'bale', conversion_factor: 20 };
  const line = { id: '1', product: { ...rice, cost_cents: 2000, price_cents }, uomId: 'bale' };
  // The form holds the cost of a whole bale, so the cost of one is multiplied by 20; the check has
  // to divide it again before it compares with the product's cost.
  expect(doubtfulCostOf({ ...line, uomList: [bale], qty: 3, cost: costOfOne * 20 }) !== null).toBe(isAsked);
});

test('loose goods are received by weight, also where only sacks of them are bought, and sent in a pack that is there', async () => {
  const gari = { ...rice, id: demoProductId('NP-105'), name: 'Gari, loose', base_uom_id: demoUnitId('Kilogram') };
  // In SQLite the comparison gives 1 or 0, so this one statement leaves buying on for the 50 kg
  // sack and turns it off for the other units.
  await db.run('UPDATE product_uom_stacks SET allow_buying = conversion_factor = 50 WHERE product_id = ?', [gari.id]);
  const before = (await readBalance(db, gari.id, warehouseId)) ?? 0;
  const line = { ...(await receiveLineOf(storeId, gari)), id: '1', qty: 47.5, cost: 1235, uomId: gari.base_uom_id };
  await saveReceiveEntry({ ...(await delivery()), lines: [line] }, { key: 'paper' });
  expect(await readBalance(db, gari.id, warehouseId)).toBe(before + 47.5);

  const sack = { ...line, qty: 0.95, uomId: demoUnitId('Sack') };
  // The sack line comes to 0.95 × 50 = 47.5 kg, as much as the loose one, which makes 95 in all.
  // It needs a key of its own, since under `paper` it would count as another try of the first
  // delivery.
  await saveReceiveEntry({ ...(await delivery()), lines: [sack] }, { key: 'second' });
  expect(await readBalance(db, gari.id, warehouseId)).toBe(before + 95);

  const unitFor = async (have: number) => (await transferLineOf(gari, have)).uomId;
  // 50 kg fills a sack. 41 kg does not, so the line falls back to the Olonka. With nothing in
  // stock no pack fits, and the sack is proposed again.
  expect([await unitFor(50), await unitFor(41), await unitFor(0)]).toEqual(['Sack', 'Olonka', 'Sack'].map(demoUnitId));
});

// Each line alone asks for 20 × 20 = 400 of the 600 bags and would pass; only the sum of 800 is
// too much.
test('the lines of one product are added up before they meet the stock', async () => {
  await expect(saveNewTransfer(await transfer(20, 20), 'paper')).rejects.toThrow(
    'Not enough stock at warehouse for Rice. 20 Bales + 20 Bales = 800 base units; have 600.',
  );
});

test('a transfer to another outlet is made once after a lost answer', async () => {
  const form = await transfer(2);
  await loseAnswers('*/transfers');
  await expect(saveNewTransfer(form, 'paper')).rejects.toThrow();
  await cloud.clearRules();
  expect((await saveNewTransfer(form, 'paper')).items).toMatchObject([{ quantity: 2, base_quantity: 40 }]);
  expect(await getTransfers(storeId, { status: 'pending' })).toHaveLength(1);
});

test('a form that is changed after a lost answer leaves no second entry for somebody to book', async () => {
  const progress: ReceiveProgress = { key: 'paper' };
  await loseAnswers('*/consignments');
  await loseAnswers('*/transfers');
  await expect(saveReceiveEntry(await delivery([2, 1999]), progress)).rejects.toThrow();
  await expect(saveNewTransfer(await transfer(2), 'other paper')).rejects.toThrow();
  await cloud.clearRules();
  // Counted while the first delivery still stands as `ordered`: its creation reached the cloud,
  // but the save failed before receiving it.
  const pending = (await getConsignments(storeId)).filter(({ status }) => status === 'ordered').length;
  await saveReceiveEntry(await delivery([3, 1999]), progress);
  await saveNewTransfer(await transfer(3), 'other paper');
  // The corrected delivery is received at once and adds nothing to `ordered`, so one fewer means
  // that the entry left by the first try is gone. Of the two transfers, likewise, just one is
  // still pending.
  expect((await getConsignments(storeId)).filter(({ status }) => status === 'ordered')).toHaveLength(pending - 1);
  expect(await getTransfers(storeId, { status: 'pending' })).toMatchObject([{ item_count: 1 }]);
});

test('a transfer that somebody has shipped or cancelled after a lost answer is not taken for a new one', async () => {
  // Leaves a transfer on the cloud that the form knows nothing of, and returns its id. It takes
  // the first pending one, so the transfer of an earlier call must have left that status by then.
  async function leaveBehind(paper: string): Promise<string> {
    await loseAnswers('*/transfers');
    await expect(saveNewTransfer(await transfer(2), paper)).rejects.toThrow();
    await cloud.clearRules();
    return (await getTransfers(storeId, { status: 'pending' }))[0]!.id;
  }
  await shipTransfer(await leaveBehind('shipped'));
  // Shipped goods are on their way, so the changed form is refused instead of sending 3 more
  // bales. A cancelled transfer holds nothing back, and the same key then makes a new one.
  await expect(saveNewTransfer(await transfer(3), 'shipped')).rejects.toThrow(/somebody has shipped it/);
  await cancelTransfer(await leaveBehind('cancelled'));
  const { id } = await saveNewTransfer(await transfer(2), 'cancelled');
  expect(await getTransfers(storeId, { status: 'pending' })).toMatchObject([{ id }]);
});

test('a form whose first try would be refused by now can be put right and saved', async () => {
  const path = '*/transfers';
  // Dropped `before`, the request does not reach the cloud, so the first try leaves no transfer
  // there. The 422 that follows must not end the second save, which still has to create the
  // transfer of 3.
  await cloud.addRule({ when: { method: 'POST', path }, do: { drop: 'before' } });
  await expect(saveNewTransfer(await transfer(2), 'refused')).rejects.toThrow();
  await cloud.addRule({ when: { method: 'POST', path }, do: { status: 422, body: { error: 'Not these lines.' } } });
  expect((await saveNewTransfer(await transfer(3), 'refused')).items).toMatchObject([{ quantity: 3 }]);
});

const units = [
  { uom_id: 'piece', conversion_factor: 1, pos_enabled: true, is_default_pos: true, is_default_buy: true },
  { uom_id: 'carton', conversion_factor: 12 },
];

// The default for selling moves from one unit to the other, while several units may be the default
// for buying. Switching off selling also takes the default away. A missing `marketplace_enabled`
// counts as on, so its first switch gives `false`; a missing default flag counts as off.
test.each([
  ['carton', 'is_default_pos', [{ is_default_pos: false }, { is_default_pos: true }]],
  ['carton', 'is_default_buy', [{ is_default_buy: true }, { is_default_buy: true }]],
  ['piece', 'pos_enabled', [{ pos_enabled: false, is_default_pos: false }, {}]],
  ['carton', 'marketplace_enabled', [{}, { marketplace_enabled: false }]],
] as const)("switching the %s's %s", (unit, flag, expected) => {
  expect(toggleUnitFlag(units, unit, flag)).toMatchObject(expected);
});

test('a carton cannot become the base unit while a piece holds 1', () => {
  expect(unitSettingsProblem(units, String, 'piece')).toBeNull();
  expect(unitSettingsProblem(units, String, 'carton')).toBe('The base unit must have a conversion factor of 1.');
});

test('the week counts only readable times within it', () => {
  const today = new Date().toISOString();
  const days = weeklyFlow([today, today, 'soon', null, '2001-01-01T00:00:00Z'], [today]);
  // Each day is written as its two counts side by side, with today last: `21` is two deliveries
  // and one transfer. The unreadable, empty and old times add to no day, and none of them throws.
  expect(days.map(({ inbound, transfers }) => `${inbound}${transfers}`).join()).toBe('00,00,00,00,00,00,21');
});
