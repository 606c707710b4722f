/*
 * Reads the same paths as two people and notes which answers mention what goods cost. Before that,
 * the cashier is given a job and a role for reading reports, and a consignment with a cost and a
 * sale are made, so that there is something to tell or to withhold.
 */
import { expect, test } from 'vitest';
import { DEMO_BUSINESS, DEMO_OUTLETS, demoMemberId, demoProductId, type TestTill, useTestCloud } from '#tests/cloud.ts';
import { sale } from '../testing/operations.ts';

const cloud = useTestCloud();
const { adum } = DEMO_OUTLETS;
const business = `/merchants/${DEMO_BUSINESS.id}`;

/** The lists and files that a till does not keep itself. */
const CALLS = [
  `/consignments?store_id=${adum.id}`,
  `${business}/price-grid?store_id=${adum.id}`,
  `${business}/outlets/${adum.id}/catalog-listings`,
  ...['stock_valuation', 'dead_stock', 'purchase_orders', 'cogs_estimated'].flatMap((id) => [
    `${business}/reports/${id}/data?preset=last90`,
    `${business}/reports/${id}/export?preset=last90`,
  ]),
  `${business}/reports/pivot_builder/data?row_dims=product&measures=net_merchandise,stock_value`,
];

/**
 * Gives back the paths that told a cost, in the order of `CALLS`, which lets the results be
 * compared with that list directly. The status is checked in a pair with its path so that a
 * failure names the path.
 */
async function toldCosts(person: TestTill): Promise<string[]> {
  const told = [];
  for (const path of CALLS) {
    const { status, body } = await person.call('GET', path);
    expect([path, status]).toEqual([path, 200]);
    // Where an answer has `rows`, only those are searched, so a mention outside them does not
    // count.
    if (/cost|cogs|stock_value/.test(JSON.stringify(body.rows ?? body))) told.push(path);
  }
  return told;
}

test('what goods cost is told to those who may set their prices, in every list, report and file', async () => {
  // The cashier signs in before the change of job and needs no new session after it, because
  // rights are read anew with each call.
  const [owner, cashier] = [await cloud.signIn('abena'), await cloud.signIn()];
  const { roles } = await owner.succeed('GET', `${business}/roles`);
  // `toldCosts` expects a 200 from each path, so the test is about costs left out of an answer and
  // not about a refusal.
  const role_ids = roles.filter(({ role_key }: any) => role_key === 'report_reader').map(({ id }: any) => id);
  const role = { role: 'storekeeper', role_ids };
  await owner.succeed('PATCH', `/stores/${adum.id}/staff/${demoMemberId('akosua')}/role`, role);
  const [place] = await cloud.rows('inventory_locations', { store_id: adum.id, location_type: 'floor' });
  const items = [{ product_id: demoProductId('NP-101'), quantity_ordered: 2, cost_per_unit: 300 }];
  await owner.succeed('POST', '/consignments', { store_id: adum.id, destination_location_id: place.id, items });

  // The demo shop has sold nothing yet in the first hours of a day.
  await owner.push(sale('sold', 1));

  // That the manager is told by every path shows that each of them has a cost to tell. Without
  // this, the empty list for the cashier would prove little.
  expect(await toldCosts(await cloud.signIn('kwabena'))).toEqual(CALLS);
  expect(await toldCosts(cashier)).toEqual([]);
});
