// Whatever the cloud answers to a sync request, and however long: no sale is lost, doubled or sent to Review, and the
// person at the till reads what is true.
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { getRow } from '#db/rows.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { HOUR_MS, MINUTE_MS, nowIso, nowMs, setClock } from '#lib/time.ts';
import { isOfflineMutationBlocked } from '#services/auth/session/offline-read-only.ts';
import { setApiFetch } from '#services/cloud/transport.ts';
import { listOpenQueueItems } from '#services/outbox/queries.ts';
import { getSummary } from '#services/outbox/summary.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { recordLocalSale } from '#services/sales/transactions/record-sale.ts';
import { reportCycle } from '#services/support/cycle-reports.ts';
import { useSyncAttentionStore } from '#state/sync-attention-store.ts';
import { demoProductId } from '#tests/cloud.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { describeTrouble } from '../health/trouble.ts';
import { syncCycleEnded } from '../signals.ts';

const { db, cloud, storeId } = useSyncedDevice();
const rice = demoProductId('NP-101');

/**
 * The handed-in function sends the real request, so each answer decides by calling it or not
 * whether the cloud gets to do the work.
 */
type Answer = (real: () => Promise<Response>) => Response | Promise<Response>;

/** The cloud has done what it was asked, and only its answer is bad. */
const insteadOf =
  (body: string | null, status = 200): Answer =>
  async (real) => {
    // Awaited before the bad answer goes out, so the cloud has already handled the request. The
    // till does not learn that and sends again, which is where a sale could be doubled.
    await real();
    return new Response(body, { status });
  };

/**
 * None of these calls the real request, so the cloud is not reached and a push leaves nothing
 * there.
 */
const statuses = [400, 403, 404, 409, 413, 422, 500, 502, 503, 504].map((status): [string, Answer, string] => [
  String(status),
  () => Response.json({ error: 'internal_error' }, { status }),
  'it has a problem of its own',
]);

const UNREADABLE = 'answers that this till cannot read';

/**
 * Each entry holds a name, the answer, and words that the description of the trouble must contain.
 * "Half an answer" loses its last nine characters, so its JSON is no longer closed.
 */
const ANSWERS: [string, Answer, string][] = [
  ...statuses,
  ['nothing', insteadOf(''), UNREADABLE],
  ['204', insteadOf(null, 204), UNREADABLE],
  ['null', insteadOf('null'), UNREADABLE],
  ['an empty record', insteadOf('{}'), UNREADABLE],
  ['an error that is called a success', insteadOf('{"error":"internal_error"}'), UNREADABLE],
  ['lists that are none', insteadOf('{"results":{},"changes":"[]","cursor":"999999","hasMore":false}'), UNREADABLE],
  ['a web page', insteadOf('<h1>Welcome</h1>'), 'this network may need you to log in first'],
  ['half an answer', async (real) => new Response((await (await real()).text()).slice(0, -9)), UNREADABLE],
  [
    'an answer that is lost',
    async (real) => {
      await real();
      // Fetch throws a TypeError when the network fails. Here it comes after the cloud has done
      // the work.
      throw new TypeError('Failed to fetch');
    },
    'does not answer',
  ],
];

/**
 * Returns the id that the sale is later looked up by in the cloud. One unit at 3200 without tax
 * keeps line, subtotal and total equal.
 */
async function sellRice(): Promise<string> {
  const transactionId = newSyncUuid();
  const items = [{ productId: rice, productName: 'Rice', quantity: 1, unitPriceCents: 3200, subtotalCents: 3200 }];
  const money = {
    subtotalCents: 3200,
    taxCents: 0,
    totalCents: 3200,
  };
  await recordLocalSale({
    transactionId,
    storeId,
    ...money,
    items,
    paymentMethod: 'cash',
    paymentStatus: 'completed',
    createdAt: nowIso(),
    updatedAt: nowIso(),
  });
  return transactionId;
}

const stockHere = async () => (await getRow('inventory', { product_id: rice, store_id: storeId }))?.quantity;
const stockThere = async () => (await cloud.rows('inventory', { product_id: rice, store_id: storeId }))[0].quantity;

// The store outlives a single test, so trouble left by one case would show up in the next.
beforeEach(() => useSyncAttentionStore.setState(useSyncAttentionStore.getInitialState()));

test.each(
  ['/sync/push', '/sync/pull', '/sync/schema-handshake'].flatMap((path) =>
    ANSWERS.map(([name, answer, cause]) => ({ path, name, answer, cause })),
  ),
)('$path answered with $name', async ({ path, answer, cause }) => {
  onTestFinished(() => setClock());
  // Past the agreement of the sign-in, so that hands are shaken again.
  setClock(() => Date.now() + 16 * MINUTE_MS);
  // Read before the sales, as both stock figures are measured against it at the end.
  const before = await stockThere();
  const sales = [await sellRice(), await sellRice()];
  setApiFetch((url, init) => (url.endsWith(path) ? Promise.resolve(answer(() => fetch(url, init))) : fetch(url, init)));
  // Failing again and again must not move a sale to Review, so one cycle is not enough. Each is
  // awaited before the next begins.
  for (let cycle = 0; cycle < 7; cycle += 1) await triggerForegroundSync();

  const { trouble } = useSyncAttentionStore.getState();
  // A failed handshake tells the user nothing and holds nothing up: the sales still go out. Only a
  // failing push leaves the 4 entries of the two sales waiting; a failing pull does not stop
  // uploads.
  if (path === '/sync/schema-handshake') expect(trouble).toBeNull();
  else expect(trouble && describeTrouble(trouble)).toContain(cause);
  expect(await getSummary()).toMatchObject({ needsReview: 0, pending: path === '/sync/push' ? 4 : 0 });

  setApiFetch((url, init) => fetch(url, init));
  // Taken once, outside the callback, since a clock that asked for the current time would ask
  // itself. From here on time stands still.
  const healedAt = nowMs() + 11 * MINUTE_MS;
  setClock(() => healedAt);
  for (let cycle = 0; cycle < 3; cycle += 1) await triggerForegroundSync();
  expect(useSyncAttentionStore.getState().trouble).toBeNull();
  expect(await listOpenQueueItems()).toEqual([]);
  for (const id of sales) expect(await cloud.row('transactions', id)).toMatchObject({ payment_status: 'completed' });
  // Two sales of one unit take 2 off on both sides. A lost sale would leave the cloud at 1 less, a
  // doubled one at 3 less.
  expect([await stockHere(), await stockThere()]).toEqual([before - 2, before - 2]);
  expect(await db.all('SELECT * FROM sync_dead_letters')).toEqual([]);
});

test('a till with nothing to send stays in touch by its reports while downloads fail for days', async () => {
  onTestFinished(() => setClock());
  const stop = syncCycleEnded.subscribe(reportCycle);
  onTestFinished(stop);
  setApiFetch((url, init) =>
    url.endsWith('/sync/pull') ? Promise.resolve(new Response('{}', { status: 500 })) : fetch(url, init),
  );
  const start = nowMs();
  // Hours are counted from the start, not from the previous round, so the last cycle runs 40 hours
  // in.
  for (const hours of [10, 20, 30, 40]) {
    setClock(() => start + hours * HOUR_MS);
    expect(await triggerForegroundSync()).toMatchObject({ pullSuccess: false, processed: 0 });
    // Asks about a moment 23 hours after this cycle, up to hour 63 in the last round. Polled
    // because the cycle does not wait for its report.
    await expect.poll(() => isOfflineMutationBlocked(start + (hours + 23) * HOUR_MS)).toBe(false);
  }
  // Selling still works after 40 hours without a download; a refusal would reject and fail the
  // test.
  await sellRice();
});
