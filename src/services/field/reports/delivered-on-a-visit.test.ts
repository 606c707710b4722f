/*
 * Checks that the cloud and a synced device agree on whether a visit is productive when a
 * delivered order names it before it exists. The order is pushed and synced first and the visit
 * follows, so the link must hold in that order of arrival. It counts for the order's own customer
 * and not for another.
 */
import { expect, test } from 'vitest';
import { PRODUCTIVE_VISIT_PRED } from '#lib/trade/field/work-sql.ts';
import { demoCustomerId } from '#tests/cloud.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { AKUA, delivered, LATER, operation, sale } from '../../../../cloud/testing/operations.ts';

const { db, cloud, sync } = useSyncedDevice('kwabena');

const PRODUCTIVE = `SELECT count(*) AS productive FROM agent_visits v WHERE v.id = 'visit' AND ${PRODUCTIVE_VISIT_PRED}`;

test.each([
  ['its own customer', 'akua', 1],
  ['somebody else', 'kofi', 0],
])('an order that is said to be delivered on a visit to %s, which comes later', async (_, customer, productive) => {
  const [cashier, rep] = [await cloud.signIn('akosua'), await cloud.signIn('yaw')];
  // Taken before the order is pushed, so the delivery does not come before the visit's start.
  const started_at = cloud.cloud.nowIso();
  await cashier.push(sale('order', 1, { ...AKUA, ...LATER }));
  const { payload, ...change } = delivered('order');
  // Adds the visit's id to the delivery while no such visit has been pushed.
  await rep.push({ ...change, payload: { ...payload, fulfillment_visit_id: 'visit' } });
  await sync();
  const visit = { id: 'visit', agent_user_id: rep.userId, customer_id: demoCustomerId(customer), started_at };
  await rep.push(operation('agent_visits', { ...visit, status: 'ended', ended_at: cloud.cloud.nowIso() }));
  await sync();
  const inCloud = cloud.cloud.db.number(PRODUCTIVE);
  const [here] = await db.all<{ productive: number }>(PRODUCTIVE);
  // Comparing both counts at once shows which side is wrong.
  expect([inCloud, here?.productive]).toEqual([productive, productive]);
});
