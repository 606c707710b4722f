/*
 * Saves goals through the manager's calls and then checks which messages are read, by whom and
 * about what. The cases set a plan, change it with a second save, and expect a message when a goal
 * of the current month went down, but none when it went up. The last test moves the clock into the
 * next month to see when missing goals are reminded of.
 */
import { expect, test } from 'vitest';
import { businessDateInTimezone } from '#lib/calendar/index.ts';
import { DAY_MS, HOUR_MS } from '#lib/time.ts';
import { shiftMonthKey } from '#lib/trade/field/calendar.ts';
import { cloud, manager, pass, readBy, rep } from '#tests/adum.ts';
import { demoMemberId } from '#tests/cloud.ts';
import { RICE } from '../testing/operations.ts';

/**
 * The month, as YYYY-MM, that many days from the cloud's own clock. As no month has more than 31
 * days, 40 days ahead is always a later month.
 */
const monthIn = (days: number) => businessDateInTimezone(cloud.cloud.now() + days * DAY_MS, null).slice(0, 7);

test.each([
  ['lowered in the month that people are paid for', 0, 100_000, true],
  ['raised in it', 0, 9_000_000, false],
  ['set for a month to come', 40, 100_000, false],
])('what a Sales Rep has to reach is read about where it is %s', async (_, days, sales_cents, isTold) => {
  const path = `/stores/${manager.storeId}/field-plan/targets`;
  const month = monthIn(days);
  const first = { agent_user_id: rep.userId, sales_cents: 2_500_000, visits: 80 };
  const team = { default: null, month };
  await manager.succeed('PUT', path, { ...team, agents: [first] });
  await manager.succeed('PUT', path, { ...team, agents: [{ ...first, sales_cents }] });
  const owner = await cloud.signIn('abena');
  // The manager made the change, and still has to read of it like the owner does.
  for (const reader of [owner, manager]) expect((await readBy(reader)).some((text) => /Yaw/.test(text))).toBe(isTold);
});

test.each([
  ['lowered', [20], 'rice 1 kg 20 units, was 50 units'],
  ['dropped', [], 'rice 1 kg none, was 50 units'],
  ['raised', [80], null],
])('so are goals of focus products that are %s', async (_, targets, told) => {
  const planned = (target_value: number) => ({ product_id: RICE, metric_type: 'units', target_value });
  // The first save sets 50 units, the second is the change under test. An empty list drops the
  // product altogether.
  for (const products of [[planned(50)], targets.map(planned)])
    await manager.succeed('PUT', `/stores/${manager.storeId}/field-plan/product-targets`, {
      month: monthIn(0),
      products,
    });
  // `match` gives null when no message names the product, which is also what `told && …` gives for
  // the raised goal.
  const lines = (await readBy(manager)).join().match(/[^:;]*rice 1 kg[^;]*$/gm);
  expect(lines).toEqual(told && [expect.stringContaining(told)]);
});

test.each([
  ['get lower ones of their own', undefined, 100_000, true],
  ['get higher ones of their own', undefined, 9_000_000, false],
  ['lose higher ones of their own', 9_000_000, undefined, true],
])(
  'so are the goals of a Sales Rep who shares those of the team, or will: they %s',
  async (_, before, after, isTold) => {
    const path = `/stores/${manager.storeId}/field-plan/targets`;
    // `undefined` leaves the Sales Rep without goals of their own, so the team's 2,500,000 apply.
    // Losing 9,000,000 is therefore a lowering, and so is going from the team's goal to 100,000.
    for (const sales_cents of [before, after]) {
      const agents = sales_cents === undefined ? [] : [{ agent_user_id: rep.userId, sales_cents }];
      await manager.succeed('PUT', path, { month: monthIn(0), default: { sales_cents: 2_500_000 }, agents });
    }
    expect((await readBy(manager)).some((text) => /Yaw/.test(text))).toBe(isTold);
  },
);

test.each([
  ['of the next if nobody has set any', false, true, true],
  ['of none if they are set', true, true, false],
  ['of none if the last Sales Rep has left', false, false, false],
])('where a month with goals ends, whoever runs the outlet is reminded %s', async (_, isSet, hasRep, isTold) => {
  const thisMonth = monthIn(0);
  const plan = { default: { visits: 80 }, agents: [] };
  const path = `/stores/${manager.storeId}/field-plan/targets`;
  await manager.succeed('PUT', path, { ...plan, month: thisMonth });
  const nextMonth = shiftMonthKey(thisMonth, 1);
  if (isSet) await manager.succeed('PUT', path, { ...plan, month: nextMonth });
  await manager.push();
  // Moves the clock to 13:00 UTC on the second day of the next month. `pass` takes hours, hence
  // the division.
  await pass((Date.parse(`${nextMonth}-02T13:00:00Z`) - cloud.cloud.now()) / HOUR_MS);
  if (!hasRep) await manager.succeed('DELETE', `/stores/${manager.storeId}/staff/${demoMemberId('yaw')}`);
  await manager.push();
  expect(await readBy(manager)).toEqual(isTold ? [expect.stringContaining('Sales Reps see no targets')] : []);
});
