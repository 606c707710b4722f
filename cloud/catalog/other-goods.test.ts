/*
 * Changes one product in stock through the manager's calls, in a different way for each row of a
 * table, and checks which messages of type other_record abena then reads. A row holds its changes
 * as functions, so that they run in order inside the test and not while the table is built. It
 * ends in a pattern for the one message expected, or in null for none. The patterns lean on the
 * goods as first set up: Perfumed rice 1 kg at ₵32.00, with a bale of 20.
 */
import { expect, test } from 'vitest';
import type { JsonRecord } from '#lib/values.ts';
import { cloud, manager, pass, readBy } from '#tests/adum.ts';
import { RICE } from '../testing/operations.ts';

const edit = (change: JsonRecord) => manager.succeed('PUT', `/products/${RICE}`, change);

/** Of bags, of which there are bales as well. `make`: the new stack, from these and a unit that the product does not have yet. */
async function repack(make: (bag: JsonRecord, bale: JsonRecord, uom_id: string) => JsonRecord[]): Promise<void> {
  const path = `/products/${RICE}/uom-stack`;
  // Relies on the order of the answer: the bag comes first, then the bale.
  const [bag, bale]: JsonRecord[] = await manager.succeed('GET', path);
  const units: { id: string }[] = await manager.succeed('GET', '/global-units');
  const other = units.find(({ id }) => ![bag?.uom_id, bale?.uom_id].includes(id));
  const stack = make({ ...bag }, { ...bale }, other?.id ?? '');
  // Whatever a case puts first in its stack becomes the base unit.
  await manager.succeed('POST', path, { stack, base_uom_id: stack[0]?.uom_id });
}

const rename = (name: string) => () => edit({ name });

// Names are compared by the first three letters of their words, so PERFUMD and Perf. still count
// as perfumed, while rice that turns into salt loses a word and gains one. The kilos cost 64
// because 50 of them make the 3200 of a bag. At 1600 the price is halved, yet nothing is told, as
// neither name nor unit has changed.
test.each<[string, (() => Promise<unknown>)[], RegExp | null]>([
  ['salt, at the price of rice', [rename('Salt 10 g')], /Salt 10 g on record were Perfumed rice 1 kg$/],
  ['salt that is perfumed as well', [rename('Perfumed salt 1 kg')], / were Perfumed rice 1 kg$/],
  ['salt, in two steps', [rename('Perfumed rice salt'), rename('Perfumed salt')], / were Perfumed rice 1 kg$/],
  [
    'a part of what was dear',
    [() => edit({ price_cents: 320_000 }), rename('Perfumed rice paper')],
    /rice paper on record were Perfumed rice 1 kg$/,
  ],
  [
    'kilos',
    [
      () =>
        repack((bag, _, uom_id) => [
          { uom_id, conversion_factor: 1, sell_price_cents: 64, allow_selling: true },
          { ...bag, conversion_factor: 50 },
        ]),
    ],
    /a Bag holds 50 of them, and held 1$/,
  ],
  [
    'kilos, in other bags',
    [() => repack((bag, _, uom_id) => [{ ...bag, uom_id, sell_price_cents: 64 }])],
    /costs ₵0.64, and cost ₵32.00 by another unit$/,
  ],
  ['fewer bales', [() => repack((bag, bale) => [bag, { ...bale, conversion_factor: 25 }])], /holds 25 .* held 20$/],
  [
    'no more than better described',
    [rename('PERFUMD RICE, 1kg (long grain)'), rename('Perf. rice'), () => edit({ price_cents: 1600 })],
    null,
  ],
  ['cheaper', [() => edit({ price_cents: 1600 })], null],
  [
    'no more than counted in a unit of another name',
    [() => repack((bag, bale, uom_id) => [{ ...bag, uom_id }, bale])],
    null,
  ],
])('whoever runs the outlet reads of goods in stock that have become %s', async (_, changes, told) => {
  for (const change of changes) {
    await change();
    // Steps that should be told follow closely, so the second joins the news of the first, which
    // keeps the oldest name. The quiet ones get a long wait each, with time for a message of their
    // own.
    await pass(told ? 1 : 48);
  }
  await pass(48);
  await manager.push();
  const read = await readBy(await cloud.signIn('abena'), 'other_record');
  // The whole list is compared, so two steps that led to two messages would fail as well.
  expect(read).toEqual(told ? [expect.stringMatching(told)] : []);
});
