/*
 * Checks which reports the hub offers and in what state, first through the catalog service with
 * the connection switched off and on, then with a hand-made catalog and a refused right.
 */
import { expect, test } from 'vitest';
import { OFFLINE_CORE_IDS } from '#lib/trade/till-reports.ts';
import { buildOfflineCoreCatalog, getReportCatalog } from '#services/reports/catalog.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { composeTillHubEntries } from './hub-entries.ts';

const { storeId, setOnline } = useSyncedDevice();

test('offline the hub has the core reports, and all of them once it has been online', async () => {
  const offered = async () => composeTillHubEntries(await getReportCatalog(storeId)).map(({ id }) => id);
  // This read has to come before the online one, which leaves a catalog behind that the last
  // offline read is expected to return.
  setOnline(false);
  expect((await offered()).sort()).toEqual(OFFLINE_CORE_IDS.toSorted());
  setOnline(true);
  const online = await offered();
  expect(online).toContain('payment_mix');
  setOnline(false);
  expect(await offered()).toEqual(online);
});

test('without its right a core report is left out and any other is locked', () => {
  const catalog = buildOfflineCoreCatalog(storeId);
  const report = { title: null, domain: null, permission: null, enabled: true, reasons: [] };
  // Named by the catalog but with a null permission, so the report's own right applies.
  catalog.artifacts.push({ ...report, id: 'slow_stock' });
  // Left out and not locked, because its reason is an auto_rule without a lock.
  catalog.exclusions.push({
    ...report,
    id: 'sales_by_hour',
    reasons: [{ code: 'auto_rule', message: 'No', lock: false }],
  });
  // Refuses one action only. It locks slow_stock, yet drops low_stock, which is a core report.
  const entries = composeTillHubEntries(catalog, (_, action) => action !== 'view_inventory');
  const states = Object.fromEntries(entries.map(({ id, state }) => [id, state]));
  expect([states.debtors, states.slow_stock, states.low_stock, states.sales_by_hour]).toEqual([
    'open',
    'locked',
    undefined,
    undefined,
  ]);
});
