/*
 * Checks the oversight wording and filters on hand-made rows, then the map and shelf photo loaders
 * on a device synced with the demo business. The loader tests each sync first, because they read
 * what that put on the device.
 */
import { expect, test } from 'vitest';
import type { AgentVisit } from '#services/field/agent-visit-service.ts';
import { loadRecentShelfPhotos, loadShelfPhotos } from '#services/field/reports/shelf-photos.ts';
import { loadMapVisits } from '#services/field/visits/map-day.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { DEMO_BUSINESS, DEMO_PEOPLE, demoCustomerId } from '../../../../cloud/demo/business.ts';
import { filterByChip, filterBySearch } from '../list-page/list-model.ts';
import { mapStops } from '../map/map-stops.ts';
import { openVisitStatus, TODAY_ROSTER_MODEL, visitsForTillBanner } from './oversight-models.ts';

const { storeId, sync, setOnline } = useSyncedDevice('abena');

test('a forced day counts as out, and an open day is in whatever ended it before', () => {
  // Ordered like the chips below, so that each chip should return the day at its own position.
  const days = [
    { status: 'open', checkout_kind: 'inferred', agent_name: 'Yaw' },
    { status: 'checked_out', checkout_kind: 'manager_force', agent_name: ' ' },
    { status: 'checked_out', checkout_kind: 'inferred', agent_name: 'Ama' },
  ];
  const chips = ['in', 'out', 'inferred'].map((chip) => filterByChip(TODAY_ROSTER_MODEL, days, chip));
  // The open day lands under 'in' despite its inferred kind, and the forced one under 'out'.
  expect(chips).toEqual(days.map((day) => [day]));
  // Matching ignores case; 'sales rep' finds the middle day because its blank name falls back to
  // those words.
  for (const text of ['forced OUT', 'sales rep'])
    expect(filterBySearch(TODAY_ROSTER_MODEL, days, text)).toEqual([days[1]]);
});

test("without a viewer every visit is somebody's leftover", () => {
  const visit = { agent_user_id: 'yaw', agent_name: 'Yaw', customer_name: null };
  // In turn the owner, a colleague and no viewer at all; an empty id must not count as the owner.
  expect(['yaw', 'ama', ''].map((id) => openVisitStatus(visit, id).title)).toEqual([
    'Your visit',
    "Yaw's leftover",
    "Yaw's leftover",
  ]);
  expect(visitsForTillBanner([visit], '  ')).toEqual([]);
});

test('a stop without a position keeps its number and gets no marker; half a position is none', () => {
  const at = (id: string, more: object) =>
    ({ id, agent_user_id: 'yaw', started_at: '2026-03-02T09:00:00Z', ended_at: null, ...more }) as AgentVisit;
  // The first stop has no latitude, the second has half a start position but a full end position.
  const { stops, markers } = mapStops([
    at('a', { start_latitude: null, ended_at: '2026-03-02T10:30:00Z' }),
    at('b', { start_latitude: 6, start_longitude: '', end_latitude: 0, end_longitude: '0', sale_count: 1 }),
  ]);
  // From 09:00 to 10:30 is the 1h 30m in the meta text.
  expect(stops).toMatchObject([
    { status: 'No sale', meta: expect.stringMatching(/ · 1h 30m · No GPS$/) },
    { status: 'In progress', hasSale: true },
  ]);
  // The start with latitude 6 and longitude '' is passed over for the end at 0 and '0'. Zero is a
  // real coordinate, and the marker keeps sequence 2 although it is the only one.
  expect(markers).toMatchObject([{ id: 'b', sequence: 2, lat: 0, lng: 0 }]);
});

test("the map has the period's visits, the earliest first", async () => {
  await sync();
  expect((await loadMapVisits(storeId, 'today')).visits).toEqual([]);
  const { hq, visits } = await loadMapVisits(storeId, 'yesterday');
  // The list is compared in order, so this also pins the sorting.
  expect(visits.map((visit) => visit.customer_id)).toEqual(['suame', 'adwoa', 'efua'].map(demoCustomerId));
  expect(hq).toMatchObject({ lat: 6.6916 });
});

test("offline a manager gets the device's photos; a rep never gets another's", async () => {
  await sync();
  const all = {
    storeId,
    viewer: { scope: 'store', agentUserId: null },
    fromDate: '2000-01-01',
    toDate: '2999-01-01',
  } as const;
  // From here on the loaders have to answer from the device.
  setOnline(false);
  expect(await loadShelfPhotos(all, DEMO_BUSINESS.id)).toHaveLength(1);
  expect(await loadShelfPhotos({ ...all, customerId: demoCustomerId('efua') }, DEMO_BUSINESS.id)).toEqual([]);
  const own = (agentUserId: string) => loadRecentShelfPhotos({ storeId, viewer: { scope: 'own', agentUserId } }, 30);
  // The same query finds one photo for Yaw and none for an unknown id.
  expect([(await own(DEMO_PEOPLE.yaw.id)).length, (await own('another')).length]).toEqual([1, 0]);
});
