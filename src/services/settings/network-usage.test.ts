/*
 * Moves the clock to check the day limits of each range and what is kept in storage.
 */
import { afterEach, expect, test } from 'vitest';
import { DAY_MS, setClock } from '#lib/time.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { readNetworkUsage, recordHttpExchange } from './network-usage.ts';

afterEach(() => setClock());

test('a range ends today and holds its own days only; old days and search texts are not kept', () => {
  for (const daysAgo of [90, 89, 30, 29, 7, 6, 0, 0]) {
    // Noon keeps a one-hour clock change from moving an exchange to another day.
    setClock(() => new Date(2026, 5, 15, 12).getTime() - daysAgo * DAY_MS);
    recordHttpExchange({ path: '/customers?q=Adwoa', sent: 1, received: 10 });
  }
  // At 10 each, 7d holds days 6, 0 and 0, which makes 30.
  expect(['today', '7d', '30d', 'all'].map((range) => readNetworkUsage(range).received)).toEqual([20, 30, 50, 70]);
  expect(keyValueStorage.keys()).toHaveLength(6);
  expect(keyValueStorage.keys().map(keyValueStorage.getItem).join()).not.toContain('Adwoa');
});
