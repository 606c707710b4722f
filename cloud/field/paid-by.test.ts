// On which day the work of a Sales Rep counts, whom the shop pays by it.

import { describe, expect, test } from 'vitest';
import { DAY_MS, toIso } from '#lib/time.ts';
import { ago, cloud, manager, messages, pass, rep, visit } from '#tests/adum.ts';
import { DEMO_BUSINESS, useTestCloud } from '#tests/cloud.ts';
import { AKUA, AT_DOOR, change, LATER, operation, sale, saleOnAccount, voided } from '../testing/operations.ts';

describe('times in other forms', () => {
  // This shadows the imported `cloud`, so sign-ins and rows in this block belong to a test cloud
  // of its own. The test shadows `rep` and `manager` for the same reason.
  const cloud = useTestCloud({ holdsRequests: false });

  // With the first word, `decidedAt` is a date and a time with a space where ISO has its "T". With
  // the second it does not even start with a date. The booking has to come off in both forms.
  test.each(['', 'about '])(
    'a booking of which nothing was found comes off its rep’s figures, said “%s…”',
    async (word) => {
      const [rep, manager] = [await cloud.signIn('yaw'), await cloud.signIn('kwabena')];
      const at = toIso(cloud.cloud.now());
      const visit = { id: 'visit', agent_user_id: rep.userId, started_at: at, ...AKUA };
      await rep.push(operation('agent_visits', visit), sale('order', 900, { ...AT_DOOR, ...AKUA, visit_id: 'visit' }));
      const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 0 }];
      const decidedAt = word + at.replace('T', ' ');
      await rep.push(change('order', { metadata: { shortPick: { lines, decidedAt } } }));

      // The range runs from two days back to two days ahead, so booking and deduction both lie
      // within it. 900 bags at 3200 are 2,880,000 booked and the same taken off, which leaves 0.
      const [from, to] = [-2, 2].map((days) => toIso(cloud.cloud.now() + days * DAY_MS).slice(0, 10));
      const report = `/merchants/${DEMO_BUSINESS.id}/reports/agent_visits/data`;
      const { totals } = await manager.succeed('GET', `${report}?store_id=${manager.storeId}&from=${from}&to=${to}`);
      // A sum of 0 would also come of a booking that was not stored. The cancelled order shows
      // that it was, and that the missing goods were understood.
      expect((await cloud.row('sales', 'order')).lifecycle_status).toBe('cancelled');
      expect(totals.booked_cents).toBe(0);
    },
  );
});

describe('delivered as it came', () => {
  // From and to are the same day, so a sum that lands on a neighbouring day is missing here
  // instead of being hidden in a longer range.
  const figuresOf = async (hours: number): Promise<Record<string, number>> => {
    const day = ago(hours).slice(0, 10);
    const query = `store_id=${manager.storeId}&from=${day}&to=${day}`;
    const path = `/merchants/${DEMO_BUSINESS.id}/reports/agent_visits/data?${query}`;
    return (await manager.succeed('GET', path)).totals;
  };

  test.each([
    ['taken home from a van counts as no booking', {}, 0],
    ['booked and delivered counts as both', LATER.metadata, 16_000],
  ])('what was %s, also where it says when it was delivered', async (_, details, booked_cents) => {
    await pass(50);
    // The status and the time follow the spread, so they win over whatever the details of the row
    // say about them.
    const metadata = { ...details, fulfillmentStatus: 'delivered', deliveredAt: ago(0) };
    await rep.push(visit('visit'), sale('sold', 5, { visit_id: 'visit', metadata }));
    expect(await figuresOf(0)).toMatchObject({ van_sale_cents: 16_000, booked_cents });
  });

  test.each([
    ['nothing new', {}],
    ['that it was an order, and called off', { fulfillmentStatus: 'cancelled' }],
  ])('a van sale comes off on the day of its void, though its rep says %s later', async (_, metadata) => {
    await rep.push(visit('visit'), sale('sold', 5, { ...AKUA, visit_id: 'visit' }));
    await pass(50);
    await manager.push(sale('sold', 5, { outcome: 'voided', ...voided(ago(0), { cash: 16_000 }) }));
    // The rep's own copy of the void comes second and names no time for it. It must neither move
    // the deduction from the manager's day nor turn the sale into a booking.
    await rep.push(sale('sold', 5, { payment_status: 'cancelled', outcome: 'voided', metadata }));
    expect(await figuresOf(0)).toMatchObject({ van_sale_cents: -16_000, booked_cents: 0 });
  });

  // Forty days are longer than any month, so this falls in an earlier month whatever the date.
  const LAST_MONTH = 40 * 24;

  test('an order that comes as delivered was delivered no earlier than it was placed', async () => {
    await pass(50);
    const handedOver = (hours: number) => ({
      visit_id: 'visit',
      metadata: { ...LATER.metadata, fulfillmentStatus: 'delivered', deliveredAt: ago(hours) },
    });
    await rep.push(
      visit('visit'),
      // Booked yesterday and delivered this morning, by a phone that had no network.
      saleOnAccount('honest', 1, { ...handedOver(2), created_at: ago(24) }),
      saleOnAccount('dated back', 5, handedOver(LAST_MONTH)),
    );
    expect(await messages()).toEqual([]);
    // Nothing may land on the day that was named forty days back. Both orders count today: 1 bag
    // and 5 bags at 3200 make 3,200 + 16,000 = 19,200.
    const days = [await figuresOf(LAST_MONTH), await figuresOf(0)];
    expect(days.map(({ van_sale_cents }) => van_sale_cents)).toEqual([0, 19_200]);
  });
});

describe('goods missing', () => {
  const bookedOn = async (hours: number): Promise<number> => {
    const day = ago(hours).slice(0, 10);
    const query = `store_id=${manager.storeId}&from=${day}&to=${day}`;
    const path = `/merchants/${DEMO_BUSINESS.id}/reports/agent_visits/data?${query}`;
    return (await manager.succeed('GET', path)).totals.booked_cents;
  };

  test.each([
    ['nothing', null],
    ['that its packer will look', []],
    ['that a line will be missing', [{ itemId: 'any' }]],
  ])('nobody says that beforehand, whose order says of it %s', async (_, foretold) => {
    await pass(50);
    const decidedAt = toIso(cloud.cloud.now() + 100);
    // Null adds no `shortPick`, but an empty list is truthy and does send one without lines. That
    // keeps the first two rows apart.
    const metadata = { ...LATER.metadata, ...(foretold && { shortPick: { lines: foretold, decidedAt } }) };
    await rep.push(visit('visit'), sale('order', 900, { ...AT_DOOR, ...AKUA, visit_id: 'visit', metadata }));
    await pass(30 * 24);
    const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 0 }];
    await rep.succeed('POST', '/orders/order/short-pick', { lines });
    expect(await messages()).toEqual([]);
    expect([await bookedOn(30 * 24), await bookedOn(0)]).toEqual([2_880_000, -2_880_000]);
  });

  const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 1 }];

  // The rows are functions because `ago` has to be read after the clock has moved thirty days, not
  // while the table is built.
  test.each([
    ['nothing of it', () => [{ assignedTo: null }]],
    ['that nothing was', () => [{ shortPick: null }]],
    ['that it was weeks ago', () => [{ shortPick: { lines: [] } }, { shortPick: { lines, decidedAt: ago(29 * 24) } }]],
  ])('what was missing comes off when somebody found that out, though its rep says %s later', async (_, later) => {
    await rep.push(visit('visit'), sale('order', 900, { ...AT_DOOR, ...AKUA, visit_id: 'visit' }));
    await pass(30 * 24);
    await rep.push(change('order', { metadata: { shortPick: { lines, decidedAt: ago(0) } } }));
    // Each change goes in a push of its own, so the last row first empties the lines and then
    // sends them again with a date 29 days back. One bag of 900 was found, so 899 × 3200 =
    // 2,876,800 still come off today.
    for (const metadata of later()) await rep.push(change('order', { metadata }));
    expect([await bookedOn(30 * 24), await bookedOn(0)]).toEqual([2_880_000, -2_876_800]);
  });
});
