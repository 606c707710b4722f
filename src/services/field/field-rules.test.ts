/*
 * Checks the rules of field work at their edges: clock texts, the undo window, blank visits,
 * distances, location capture, activity payloads, count units and names. Most tests feed literal
 * values to one function, with times given as offsets from a single START so that an edge can be
 * hit to the millisecond. The capture tests swap in a faulty source or a stubbed navigator, and
 * the hook after each test takes the stubs and the clock away again.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { MINUTE_MS, setClock } from '#lib/time.ts';
import { countUomsFromStack, cycleCountUom, defaultCountUom } from './activities/count-units.ts';
import { buildFeedbackPayload, buildMerchandisingPayload, buildStockCountPayload } from './activities/payloads.ts';
import { formatDutyCountdown } from './duty/duty-clock.ts';
import { canUndoSelfCheckout, nextStoreLocalMidnightIso } from './duty/duty-rules.ts';
import { captureCoords } from './location/capture.ts';
import { geofenceBadge } from './location/geofence.ts';
import { fieldDistanceLabel, formatDutyElapsed, formatDutyElapsedSpoken } from './offered.ts';
import { fieldHomeProfileMenuCopy, fieldRepDisplayName } from './rep-profile.ts';
import { fieldStockTransferHref } from './van/field-stock-api.ts';
import { displayVanInventoryName, displayVanInventorySlug } from './van/van-names.ts';
import { endVisitNeedsReason, isBlankVisitBreakdown } from './visits/productivity.ts';
import { formatVisitDuration } from './visits/visit.ts';

// The navigator and the clock are shared by the whole file, so one left in place would change the
// results of later tests.
afterEach(() => {
  vi.unstubAllGlobals();
  setClock();
});

const START = '2026-03-01T10:00:00.000Z';
const after = (ms: number) => Date.parse(START) + ms;
const coords = { latitude: 6.7, longitude: -1.62 };

test('times are written as a rep reads them', () => {
  // 59 min 59.6 s must be rounded before it is split into hours and minutes, or it would not read
  // as a full hour.
  expect(formatVisitDuration(START, '2026-03-01T10:59:59.600Z')).toBe('1h 0m');
  expect(formatVisitDuration(START, '2026-03-01T09:00:00Z')).toBe('—');
  // 3,725,900 ms is 1 h, 2 min and 5.9 s; the part second is dropped, not rounded up. A clock
  // behind the start gives no text.
  expect([-1, 3_725_900].map((ms) => formatDutyElapsed(START, after(ms)))).toEqual(['', '1:02:05']);
  // Here START is the deadline: 90 s before it reads 0:01:30, and with only half a second left the
  // text is already gone.
  expect([-500, -90_000].map((ms) => formatDutyCountdown(START, after(ms)))).toEqual(['', '0:01:30']);
  expect([59_000, 3_660_000].map((ms) => formatDutyElapsedSpoken(START, after(ms)))).toEqual(['', '1 hour 1 minute']);
  // Lagos is an hour ahead of UTC, so its midnight falls at 23:00 UTC on the same date.
  expect(nextStoreLocalMidnightIso(START, 'Africa/Lagos')).toBe('2026-03-01T23:00:00.000Z');
});

test('End day can be undone for five minutes exactly', () => {
  const end = { status: 'checked_out', checkoutKind: 'self', checkoutAt: START, undoUsed: false };
  // The limit is inclusive: 300,000 ms still passes and one more does not. A clock before the
  // checkout is refused too.
  expect([-1, 300_000, 300_001].map((ms) => canUndoSelfCheckout({ ...end, now: after(ms) }))).toEqual([
    false,
    true,
    false,
  ]);
});

test('a visit whose breakdown is unknown is not blank', () => {
  // An empty breakdown is known to hold nothing and so is blank; undefined is not known, and must
  // not pass for blank.
  expect([undefined, {}, { chequeRecorded: true }].map(isBlankVisitBreakdown)).toEqual([false, true, false]);
  expect([endVisitNeedsReason({}), endVisitNeedsReason({}, { blank: true })]).toEqual([true, false]);
});

test('the geofence has its edges', () => {
  // Both limits belong to the nearer side: 80 m is on site and 5000 m is away. The distance is
  // compared unrounded, or 80.4 would count as 80.
  expect([null, 80, 80.4, 5000, 5000.1].map(geofenceBadge)).toEqual([null, 'on_site', 'away', 'away', 'inaccurate']);
  expect([0, 1234, 5001].map(fieldDistanceLabel)).toEqual(['0.0 km away', '1.2 km away', 'Location inaccurate']);
});

test.each([
  ['a refusal', { requestPermission: async () => false }, null],
  ['a rough last position', { lastKnownPosition: async () => ({ latitude: 1, longitude: 1, accuracy: 900 }) }, coords],
  ['a receiver that never answers', { currentPosition: () => new Promise<null>(() => {}), timeoutMs: 1 }, null],
])('capture bears %s', async (_, trouble, fix) => {
  // A source that works except for its last known position; each row replaces one part. That
  // rejection must not escape, so the rough position of 900 m gives way to the current one, and
  // the silent receiver ends in null after 1 ms.
  const source = {
    requestPermission: async () => true,
    lastKnownPosition: () => Promise.reject(new Error('none')),
    currentPosition: async () => coords,
  };
  expect(await captureCoords({ ...source, ...trouble })).toEqual(fix);
});

test('callers share one fresh fix, and the next takes it from memory', async () => {
  // By this clock, a fix that an earlier test left behind at the real time is at least two minutes
  // old.
  setClock(() => Date.now() + 2 * MINUTE_MS);
  let fresh = 0;
  function getCurrentPosition(found: (position: object) => void, failed: (error: object) => void, { timeout = 0 }) {
    // Code 3 is the timeout error of the Geolocation API. A request that allows no time fails here
    // and is not counted as fresh.
    if (timeout === 0) return failed({ code: 3 });
    fresh += 1;
    // Answers later, not at once, so the second caller arrives while the first is still waiting.
    setTimeout(() => found({ coords }));
  }
  vi.stubGlobal('navigator', { geolocation: { getCurrentPosition } });
  expect([...(await Promise.all([captureCoords(), captureCoords()])), await captureCoords()]).toEqual([
    coords,
    coords,
    coords,
  ]);
  expect(fresh).toBe(1);
});

const counted = (qty: string, uom_id = 'tin') => buildStockCountPayload({ lines: [{ product_id: 'p', qty, uom_id }] });

// A blank photo URL counts as no photo, while a repeated one still counts towards the limit.
// Coordinates as text are no GPS fix, and a decimal comma is refused, not guessed at. An empty
// line gets a different message from a bad quantity.
test.each([
  [buildMerchandisingPayload({ photoUrls: [' '] }), 'Add 1 or 2'],
  [buildMerchandisingPayload({ photoUrls: ['a', 'a', 'b'] }), 'Keep merchandising'],
  [buildFeedbackPayload({ outcome: 'no_order', coords: { latitude: '6', longitude: '1' } }), 'A GPS fix'],
  [buildFeedbackPayload({ outcome: 'customer_closed', notes: 'Shut', coords }), 'needs a photo'],
  [buildFeedbackPayload({ outcome: 'other', notes: ' x ', coords }), 'short note'],
  [counted('1,5'), 'Enter a quantity'],
  [counted('0'), 'Enter a quantity'],
  [counted('', ''), 'Tick at least one'],
])('an incomplete activity is refused (%#)', (result, message) => {
  expect(result).toEqual({ ok: false, message: expect.stringContaining(message) });
});

test('an activity stores only what was entered', () => {
  // toStrictEqual is needed: toEqual would let a key such as notes: undefined pass as absent.
  expect(buildFeedbackPayload({ outcome: 'no_order', notes: ' ', coords })).toStrictEqual({
    ok: true,
    payload: { outcome: 'no_order', ...coords },
  });
  // Without names, the line falls back on the product id and on 'Unit'.
  expect(counted(' 2.5 ')).toMatchObject({ payload: { lines: [{ name: 'p', qty: 2.5, uom_name: 'Unit' }] } });
});

test('goods are counted in the unit that they sell in', () => {
  const units = countUomsFromStack([
    { uom_id: 'case', display_name: ' ', uom_name: 'Case', allow_buying: true },
    { uom_id: 'pallet' },
    { uom_id: 'tin', uom_name: 'Tin', allow_selling: true },
    { uom_id: 'box', uom_name: 'Box', allow_selling: true, is_default_sell: true },
  ]);
  // The case is only bought, so it drops out and leaves pallet, Tin and Box. Box is the marked
  // default; without it, the sellable Tin beats the pallet. Cycling on from Box wraps to the
  // pallet, which has no name and reads 'Unit'.
  const counted = [defaultCountUom(units), defaultCountUom(units.slice(0, 2)), cycleCountUom('box', units)];
  expect(counted.map((unit) => unit?.label)).toEqual(['Box', 'Tin', 'Unit']);
});

test('vans and reps are named shortly', () => {
  // Only the whole word is replaced, so 'Baggage' stays as it is.
  expect(['Bag — North', 'bag', 'Baggage', ''].map(displayVanInventoryName)).toEqual([
    'Inventory · North',
    'Inventory',
    'Baggage',
    'Inventory',
  ]);
  expect(['VAN-AB12CD', 'agent-bag-1A2B3C4D', 'main'].map(displayVanInventorySlug)).toEqual([
    'van-ab12cd',
    'van-a2b3c4d',
    'main',
  ]);
  expect(fieldStockTransferHref({ kind: 'stock-up', fieldStockLocationId: 'van' })).toMatch(/transfer\?toPlaceId=van$/);
  expect(fieldRepDisplayName({ last_name: ' Darko ', username: 'yaw' })).toBe('Darko');
  // The name is cut after ten characters, the space included.
  expect(fieldHomeProfileMenuCopy({ first_name: 'Nana Akosua' }).label).toBe('Profile: Nana Akosu…');
});
