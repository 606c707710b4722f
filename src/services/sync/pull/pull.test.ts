/*
 * Runs the pull step against a scripted cloud and a test database, then checks three things: what
 * the step reports, which rows and cursors it leaves, and which requests it made in what order. A
 * test hands `cloudWith` the answers it cares about. Every request is sorted by kind and logged,
 * and the function that comes back lists the kinds so far, so a list of expected kinds shows the
 * route taken through feed, time, status and download. The database, the clock and the feed
 * capability are shared state that the hooks put back between tests.
 */
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { getAppState } from '#db/app-state.ts';
import { getRow, insertRow, updateRow } from '#db/rows.ts';
import { DAY_MS, MINUTE_MS, nowIso, nowMs, setClock, toIso } from '#lib/time.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { useTestDatabase } from '#tests/database.ts';
import { type FakeCloud, resetDevice, type SentRequest } from '#tests/device.ts';
import { column, productRow, queueUnsent, STORE } from '#tests/pulled-rows.ts';
import { pretendSignedIn, resetSession } from '#tests/session.ts';
import { resetSyncCursor } from '../offered.ts';
import {
  createBootstrapRequiredState,
  createDeferredRecoveryState,
  createUpgradeRefreshPendingState,
  getSyncRecoveryState,
  setSyncRecoveryState,
} from '../recovery/recovery-state.ts';
import { getOplogCursor, setOplogChangefeedCapability, setOplogCursor } from './oplog-cursor.ts';
import { runCustomerProfileHydrate } from './profile-hydrate.ts';
import { pullDuringCycle } from './pull.ts';
import { readPullCursor, writeLastSuccessfulSyncAt, writePullCursor } from './pull-cursor.ts';

const db = useTestDatabase();

beforeEach(async () => {
  // Some tests turn the feed off, which sends `pullOperations` straight to the pull by time.
  setOplogChangefeedCapability(true);
  await insertRow('stores', { id: STORE });
  // Without a stored time the outlet could pass for one that was not downloaded yet, and
  // `pullDuringCycle` would return before asking the cloud for anything.
  await writePullCursor(nowIso(), STORE);
});
// A shifted clock left in place would move the times that the next test gets from `nowIso` and
// `nowMs`.
afterEach(() => setClock());

const product = (id: string) => ({ table: 'products', operation: 'insert', data: productRow(id) });
const refusal = (status: number, body: object) => Response.json(body, { status });
/**
 * With status 409, `bootstrap_required` makes `requestPull` return this body as a reply. Under
 * another status the same body would be thrown as an error.
 */
const TOO_OLD = { bootstrap_required: true, code: 'CURSOR_PAST_RETENTION', message: 'Too old' };

/**
 * The feed and the pull by time share one path, so only `protocol` in the body tells them apart.
 * Whatever matches no other case counts as a snapshot, so an unexpected request shows up in the
 * lists under that name.
 */
function kindOf({ path, body }: SentRequest) {
  if (path === '/sync/pull') return body.protocol ? 'feed' : 'time';
  if (path === '/sync/push') return 'push';
  if (path === '/sync/schema-handshake') return 'clock';
  return path.includes('/status') ? 'status' : 'snapshot';
}

/** Returns the kinds of request made so far. */
async function cloudWith(answers: Partial<Record<ReturnType<typeof kindOf>, FakeCloud>>) {
  // By default the cloud has nothing new. The feed repeats the cursor it was given, uploads are
  // refused so that queued rows stay unsent, and a status request asks for a download. That
  // download brings the product `fresh` and leaves the feed cursor at 900.
  const cloud: Record<string, FakeCloud> = {
    feed: ({ body }) => ({ cursor: body.cursor, changes: [] }),
    time: () => ({ changes: [], server_timestamp: nowIso() }),
    push: () => refusal(503, {}),
    clock: () => ({ server_time: nowIso() }),
    status: () => ({ snapshot_required: true }),
    snapshot: () => ({ store: { id: STORE }, products: [productRow('fresh')], oplog_watermark: '900' }),
    ...answers,
  };
  const { requests } = resetDevice((request, signal) => cloud[kindOf(request)]!(request, signal));
  resetSession();
  await pretendSignedIn();
  // The list is built anew at each call, so a test can look at it between two pulls.
  return () => requests.map(kindOf);
}

test('nothing is fetched between the sign-in and the first download, which brings all of it', async () => {
  // Removes the time cursor written before the test, one of the things `isBeforeFirstDownload`
  // looks for. The skip still counts as a success: its reason goes to `skipReason` and `pullError`
  // stays null.
  await db.exec('DELETE FROM app_state');
  const kinds = await cloudWith({ feed: () => ({ cursor: '1', changes: [product('p1')] }) });
  expect(await pullDuringCycle()).toMatchObject({ pullSuccess: true, pullRan: false, pullError: null });
  expect(kinds()).toEqual([]);
});

describe('the feed', () => {
  test('is read 40 pages a cycle, and the rest in the next', async () => {
    await cloudWith({
      // The page asked for at cursor n holds product n and leads to n + 1. The first cycle reads
      // cursors 0 to 39 and stops at the page limit; the second reads 40 to 49, where `hasMore`
      // turns false, and ends at 50.
      feed: ({ body }) => ({
        cursor: `${+body.cursor + 1}`,
        hasMore: +body.cursor < 49,
        changes: [product(body.cursor)],
      }),
    });
    expect(await pullDuringCycle()).toMatchObject({ pullSuccess: true, pullRan: true, pullError: null, processed: 40 });
    expect((await pullDuringCycle()).processed).toBe(10);
    expect(await getOplogCursor(STORE)).toBe('50');
  });

  test('costs one request and no write when there is nothing new, and never moves back', async () => {
    await setOplogCursor('10', STORE);
    const asked = await cloudWith({ feed: () => ({ cursor: '9', changes: [], store_catalog: { store_id: STORE } }) });
    // SQLite's `total_changes()` counts the rows changed since the connection was opened, so an
    // equal count proves that not even a cursor was written. It is read after the setup, which may
    // write rows of its own.
    const before = await column('SELECT total_changes()');
    await pullDuringCycle();
    expect(await column('SELECT total_changes()')).toEqual(before);
    expect(asked()).toEqual(['feed']);
  });

  test('reports a page that could not be saved, and fetches it again', async () => {
    const changes = [product('good'), { table: 'products', data: { id: 'nameless' } }];
    const asked = await cloudWith({ feed: () => ({ cursor: '5', changes }) });
    // The trigger makes the write fail in the middle of the page. Changes and cursor share one
    // transaction, so `good` is rolled back as well and the cursor stays at 0.
    await db.exec(`CREATE TRIGGER full BEFORE INSERT ON sync_dead_letters BEGIN SELECT RAISE(ABORT, 'disk full'); END`);
    expect(await pullDuringCycle()).toMatchObject({
      pullSuccess: false,
      pullError: expect.stringContaining('disk full'),
    });
    // The single request shows that a page which could not be saved does not lead to the pull by
    // time: `applyPulledPage` reports it with `ok: true` and `pageFailed`.
    expect([await getOplogCursor(STORE), await column('SELECT id FROM products'), asked()]).toEqual([
      '0',
      [],
      ['feed'],
    ]);
  });

  test.each([
    ['a download has moved the cursor', () => setOplogCursor('900', STORE)],
    ['the outlet was left', () => secureStorage.setCurrentStoreId('other')],
  ])('drops a page when, while it was on its way, %s', async (_, meanwhile) => {
    // `meanwhile` runs inside the answer, so the request has already left with the old cursor and
    // outlet when things change.
    await cloudWith({ feed: () => meanwhile().then(() => ({ cursor: '5', changes: [product('stale')] })) });
    expect((await pullDuringCycle()).pullRan).toBe(false);
    expect(await column('SELECT id FROM products')).toEqual([]);
  });

  test.each<[string, FakeCloud]>([
    ['is down', () => refusal(503, { error: 'oplog_unavailable' })],
    ['answers in another protocol', () => ({ cursor: '2026-01-01', changes: [product('wrong')] })],
  ])('gives way to the pull by time when it %s', async (_, feed) => {
    await setOplogCursor('7', STORE);
    // Half an hour is far beyond the two minutes that `evaluatePullCursor` tolerates. Stored as it
    // came, this time would count as lying in the future, so the second pull checks that the first
    // left a usable cursor.
    const serverAhead = toIso(nowMs() + 30 * MINUTE_MS);
    await cloudWith({ feed, time: () => ({ changes: [product('by-time')], server_timestamp: serverAhead }) });
    await pullDuringCycle();
    expect((await pullDuringCycle()).pullSuccess).toBe(true);
    expect(await column('SELECT id FROM products')).toEqual(['by-time']);
    expect(await getOplogCursor(STORE)).toBe('7');
  });

  test('is not asked around when the device is refused', async () => {
    // The denial ends the pull before `pullOperations` falls back, and its code takes the place of
    // the error text.
    const asked = await cloudWith({ feed: () => refusal(403, { error: 'No', reason: 'device_pending' }) });
    expect(await pullDuringCycle()).toMatchObject({ pullSuccess: false, pullError: 'device_pending' });
    expect(asked()).toEqual(['feed']);
  });

  test('waits while a reset fetches the last hours again', async () => {
    const asked = await cloudWith({});
    await resetSyncCursor(24, { autoSync: false });
    await pullDuringCycle();
    await pullDuringCycle();
    // The first cycle catches up by time, which ends the rewind, so the second may ask the feed
    // again.
    expect(asked()).toEqual(['time', 'feed']);
  });
});

describe('recovery', () => {
  test('downloads the outlet when the feed refuses the cursor', async () => {
    await cloudWith({ feed: () => refusal(409, TOO_OLD) });
    expect(await pullDuringCycle()).toMatchObject({ pullSuccess: true, recoveryPending: false });
    // 900 is the snapshot's `oplog_watermark`: the feed goes on from where the download stood.
    expect([await getOplogCursor(STORE), await getSyncRecoveryState(STORE)]).toEqual(['900', null]);
  });

  test('waits for an unsent sale, and backs off', async () => {
    const asked = await cloudWith({ feed: () => refusal(409, TOO_OLD), time: () => refusal(409, TOO_OLD) });
    await queueUnsent('transactions', `${STORE}:s`, { transaction: { store_id: STORE } });
    expect(await pullDuringCycle()).toMatchObject({ recoveryPending: true, pullSuccess: false });
    expect((await pullDuringCycle()).pullError).toBe('Critical outbound changes are still waiting to upload');
    expect(await getSyncRecoveryState(STORE)).toMatchObject({ mode: 'bootstrap_deferred', criticalPending: 1 });
    // The list covers both cycles. It holds one push and no snapshot: the sale is offered once,
    // and the outlet is not downloaded while the sale is unsent.
    expect(asked()).toEqual(['feed', 'clock', 'push', 'time', 'status', 'time']);

    await db.run('DELETE FROM sync_queue');
    // Both conditions have to go: the queue is empty now, and five more minutes end the back-off.
    setClock(() => Date.now() + 5 * MINUTE_MS);
    await pullDuringCycle();
    expect(await getRow('products', 'fresh')).not.toBeNull();
  });

  test('does not wait for a time that only a wrong clock could have set', async () => {
    const asked = await cloudWith({});
    const nextYear = nowMs() + 365 * DAY_MS;
    // Counted from next year, the back-off would hold the download up for a year if the stored
    // time were believed.
    await setSyncRecoveryState(STORE, createDeferredRecoveryState({ now: nextYear }));
    expect((await pullDuringCycle()).recoveryPending).toBe(false);
    expect(asked()).toContain('snapshot');
  });

  test.each([
    ['goes back to the feed', () => createBootstrapRequiredState({}), ['status', 'feed']],
    ['still downloads after an upgrade', () => createUpgradeRefreshPendingState(), ['snapshot']],
  ])('%s when the cloud says that the feed will do', async (_, state, expected) => {
    const asked = await cloudWith({ status: () => ({ incremental_ok: true }) });
    await setSyncRecoveryState(STORE, state());
    expect((await pullDuringCycle()).pullError).toBeNull();
    expect([asked(), await getSyncRecoveryState(STORE)]).toEqual([expected, null]);
  });

  test('downloads when the cloud calls the cursor fine and goes on refusing it', async () => {
    const asked = await cloudWith({ feed: () => refusal(409, TOO_OLD), status: () => ({ incremental_ok: true }) });
    expect((await pullDuringCycle()).pullError).toBeNull();
    // All of this is one cycle. After the status the same page is asked for once more, and only
    // the second refusal leads to the download.
    expect(asked()).toEqual(['feed', 'status', 'feed', 'snapshot']);
  });

  test('gives a cloud that always asks for a download one now and then, and calls none of the waits a success', async () => {
    const asked = await cloudWith({ feed: () => refusal(409, TOO_OLD), time: () => refusal(409, TOO_OLD) });
    const start = Date.now();
    const waits = [];
    for (let minute = 0; minute < 120; minute += 5) {
      // The clock stands still within a cycle and moves five minutes between cycles, which makes
      // 24 cycles in two hours.
      setClock(() => start + minute * MINUTE_MS);
      waits.push((await pullDuringCycle()).pullError !== null);
    }
    expect(asked().filter((kind) => kind === 'snapshot')).toHaveLength(4);
    // 24 cycles less the 4 that download leave 20, and these have to report an error although
    // nothing broke on this device.
    expect(waits.filter(Boolean)).toHaveLength(20);
  });

  test('follows the feed as soon as the cloud takes the cursor again, with the next download not yet due', async () => {
    let isWell = false;
    const feed: FakeCloud = ({ body }) => (isWell ? { cursor: body.cursor, changes: [] } : refusal(409, TOO_OLD));
    const status = () => ({ incremental_ok: isWell });
    const asked = await cloudWith({ feed, time: () => refusal(409, TOO_OLD), status });
    await pullDuringCycle();
    expect(await pullDuringCycle()).toMatchObject({ recoveryPending: true, pullSuccess: false });
    // Status and feed recover together. The count below stays at the one download of the first
    // cycle.
    isWell = true;
    expect(await pullDuringCycle()).toMatchObject({ recoveryPending: false, pullSuccess: true, pullCause: null });
    expect(asked().filter((kind) => kind === 'snapshot')).toHaveLength(1);
  });

  test('a failed download is tried again at once, and once, for whoever presses Sync', async () => {
    let isWell = false;
    const snapshot: FakeCloud = () => (isWell ? { store: { id: STORE }, oplog_watermark: '900' } : refusal(400, {}));
    const asked = await cloudWith({
      feed: () => refusal(409, TOO_OLD),
      time: () => refusal(409, TOO_OLD),
      status: () => ({ incremental_ok: false }),
      snapshot,
    });
    const downloads = () => asked().filter((kind) => kind === 'snapshot').length;
    await pullDuringCycle();
    // Measured and not assumed, since one failed download may take several requests.
    const tried = downloads();
    await pullDuringCycle();
    expect(downloads()).toBe(tried);
    await pullDuringCycle(true);
    // Exactly one more try, although feed and time both refuse: `pullOperations` passes
    // `userRequested: false` to the fallback, which could otherwise start a second download for
    // the same press.
    expect(downloads()).toBe(2 * tried);
    isWell = true;
    expect(await pullDuringCycle(true)).toMatchObject({ recoveryPending: false, pullSuccess: true });
  });

  test('downloads when a reset reaches further back than the cloud remembers, and returns to the feed', async () => {
    const asked = await cloudWith({
      time: ({ body }) =>
        Date.parse(body.last_sync) < nowMs() - 30 * DAY_MS ? refusal(409, TOO_OLD) : { server_timestamp: nowIso() },
      status: () => ({ incremental_ok: true }),
    });
    // Ninety days, well past the thirty that this cloud remembers.
    await resetSyncCursor(90 * 24, { autoSync: false });
    for (let cycles = 0; cycles < 3; cycles++) expect((await pullDuringCycle()).pullError).toBeNull();
    expect(asked()).toEqual(['time', 'snapshot', 'feed', 'feed']);
  });

  test('without the feed, downloads after a day away in place of the pull', async () => {
    const asked = await cloudWith({});
    setOplogChangefeedCapability(false);
    // A day is exactly the 24 hours of `LONG_OFFLINE_BOOTSTRAP_THRESHOLD_HOURS`, and the
    // comparison includes the limit.
    await writeLastSuccessfulSyncAt(STORE, toIso(nowMs() - DAY_MS));
    expect(await pullDuringCycle()).toMatchObject({
      pullRan: false,
      skipReason: expect.stringContaining('just refreshed'),
    });
    expect(asked()).toEqual(['status', 'snapshot']);
  });

  test('is finished before the feed goes on, from where it stopped, also on a slow clock', async () => {
    // The cloud's times run five minutes ahead of this device, more than the tolerance for a
    // cursor in the future.
    const start = nowMs() + 5 * MINUTE_MS;
    const askedFrom: number[] = [];
    let isFeedDown = true;
    const asked = await cloudWith({
      feed: () => (isFeedDown ? refusal(503, { error: 'oplog_unavailable' }) : { changes: [] }),
      time({ body }) {
        // `push` returns the new length, so `page` numbers the requests from 1, and `askedFrom`
        // keeps how many milliseconds past `start` each one began.
        const page = askedFrom.push(Date.parse(body.last_sync) - start);
        return { changes: [product(`p${page}`)], server_timestamp: toIso(start + page), hasMore: page <= 40 };
      },
    });
    await pullDuringCycle();
    isFeedDown = false;
    await pullDuringCycle();
    await pullDuringCycle();
    // The first cycle made 41 requests: the failed feed and 40 pages by time. The second fetches
    // page 41 by time although the feed is back, starting at `start` + 40, and only the third
    // returns to the feed.
    expect(asked().slice(41)).toEqual(['time', 'feed']);
    expect(askedFrom.at(-1)).toBe(40);
  });

  test('replaces a time cursor that lies in the future by the last two weeks', async () => {
    await cloudWith({});
    setOplogChangefeedCapability(false);
    await setOplogCursor('7', STORE);
    await writePullCursor(toIso(nowMs() + DAY_MS), STORE);
    await pullDuringCycle();
    // The safety window of 336 hours is 14 days; rounding absorbs the moments the test takes. A
    // missing cursor would give NaN and fail.
    const daysBack = (nowMs() - Date.parse((await readPullCursor(STORE)) ?? '')) / DAY_MS;
    expect([Math.round(daysBack), await getOplogCursor(STORE)]).toEqual([14, '0']);
  });
});

test('by time, a till with a slow clock fetches what the feed has not brought, and the feed goes on behind that', async () => {
  // Taken before the clock is set back, so it lies 45 minutes ahead of what the till believes.
  const cloudNow = nowIso();
  const askedFrom: string[] = [];
  let isFeedDown = false;
  const page = { changes: [{ ...product('p'), server_timestamp: cloudNow }], server_time: cloudNow };
  await cloudWith({
    feed({ body }) {
      askedFrom.push(body.cursor);
      return isFeedDown ? refusal(503, { error: 'oplog_unavailable' }) : { ...page, cursor: '8' };
    },
    time({ body }) {
      askedFrom.push(body.last_sync);
      return { ...page, server_timestamp: cloudNow, feed: { cursor: '12', mark: 'm' } };
    },
  });
  await setOplogCursor('7', STORE);
  setClock(() => Date.now() - 45 * MINUTE_MS);
  await pullDuringCycle();
  isFeedDown = true;
  await pullDuringCycle();
  await pullDuringCycle();
  // The first pull moves the feed from 7 to 8 and the time to `cloudNow`. The second fails at 8
  // and goes by time from `cloudNow`, not from the slow clock. That answer names feed cursor 12,
  // where the third begins before it falls back again.
  expect(askedFrom).toEqual(['7', '8', cloudNow, '12', cloudNow]);
});

test('by time, goes on behind pages that held nothing for this device', async () => {
  const start = nowMs() - MINUTE_MS;
  const asked = await cloudWith({
    time({ body }) {
      // Each empty page moves the time on by one millisecond, enough for `assertIsPage` to accept
      // `hasMore`. Request 50 reaches `start` + 50 and is the last: 40 in the first cycle, 10 in
      // the second.
      const upTo = Date.parse(body.last_sync) + 1;
      return { changes: [], server_timestamp: toIso(upTo), hasMore: upTo < start + 50 };
    },
  });
  setOplogChangefeedCapability(false);
  await writePullCursor(toIso(start), STORE);
  expect((await pullDuringCycle()).pullHasMore).toBe(true);
  expect((await pullDuringCycle()).pullHasMore).toBe(false);
  expect(asked()).toHaveLength(50);
});

test('copies customer profiles page by page, and goes on six hours after a failure', async () => {
  const pages = [
    { rows: [{ id: 'p1', version: 1 }], hasMore: true, next: { updated_at: 't', id: 'p1' } },
    { unavailable: true },
    {
      rows: [
        { id: 'c1', business_profile_id: 'p1' },
        { display_name: 'no id' },
        { id: 'p1', version: 1, credit_limit_cents: 100 },
      ],
      hasMore: false,
    },
  ];
  const startedAfter: unknown[] = [];
  await cloudWith({
    // The length returned by `push` picks the page, so the third request gets the third page
    // whichever run makes it.
    time: ({ body }) => ({ customer_profile_snapshot: pages[startedAfter.push(body.profile_snapshot_after?.id) - 1] }),
  });
  for (const hours of [0, 5, 7, 20]) {
    setClock(() => Date.now() + hours * 60 * MINUTE_MS);
    await runCustomerProfileHydrate();
    // The feed brings a newer state between two pages.
    if (hours === 0) await updateRow('customer_profiles', 'p1', { version: 2, credit_limit_cents: 900 });
  }
  // The last page still carries version 1 of `p1` with a limit of 100. The row already has version
  // 2, so 900 must survive.
  expect((await getRow('customer_profiles', 'p1'))?.credit_limit_cents).toBe(900);
  // Four runs make three requests. The page that was unavailable is asked for again from the same
  // place, after `p1`.
  expect(startedAfter).toEqual([undefined, 'p1', 'p1']);
  expect(await column('SELECT id FROM customer_profiles UNION ALL SELECT id FROM customer_profile_contacts')).toEqual([
    'p1',
    'c1',
  ]);
  expect(await getAppState(`sync:customer_profiles_hydrated:${STORE}`)).toBe('1');
});
