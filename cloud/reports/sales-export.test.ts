/*
 * Checks the sales export against the stored rows of a test cloud: which sales and returns it
 * lists, how start and end dates narrow it, who is refused, and how text that looks like a formula
 * is written.
 */
import { expect, test } from 'vitest';
import { useTestCloud } from '#tests/cloud.ts';
import { sale } from '../testing/operations.ts';

const cloud = useTestCloud();

test('the sales export holds the days asked for, and needs the right to export', async () => {
  const owner = await cloud.signIn('abena');
  const path = `/analytics/export/sales?store_id=${owner.storeId}`;
  const linesOf = async (query: string): Promise<string[]> =>
    (await owner.succeed('GET', path + query)).split('\n').slice(1);
  const all = await linesOf('');
  const [sales, returns] = [await cloud.rows('sales'), await cloud.rows('sale_returns')];
  expect(all).toHaveLength([...sales, ...returns].filter(({ store_id }) => store_id === owner.storeId).length);

  // The day of the middle line, past its opening quote. The data has to span more than one day, or
  // a filter that did nothing would pass unseen.
  const day = all[all.length >> 1]?.slice(1, 11);
  const ofDay = await linesOf(`&start_date=${day}&end_date=${day}`);
  expect(ofDay).toEqual(all.filter((line) => line.startsWith(`"${day}"`)));
  expect(ofDay.length).toBeLessThan(all.length);

  expect((await (await cloud.signIn('akosua')).call('GET', path)).status).toBe(403);
});

test('what a till sends is no formula in the export', async () => {
  await (await cloud.signIn()).push(sale('=1+1'));
  expect(await (await cloud.signIn('abena')).succeed('GET', '/analytics/export/sales')).toContain(`"'=1+1"`);
});
