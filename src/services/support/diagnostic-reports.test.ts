/*
 * Files reports through submitDiagnosticReport against a test cloud and follows them from the
 * outbox to the cloud's table. The cases cover reports made at once, a lost answer, a long time
 * offline and the ticket kept on the device. Time is set by hand where a wait or an age matters.
 */
import { afterEach, expect, test } from 'vitest';
import { listAppState } from '#db/app-state.ts';
import { DAY_MS, nowMs, setClock } from '#lib/time.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useTestCloud } from '#tests/cloud.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { resetSession, signInAs } from '#tests/session.ts';
import { flushDiagnosticOutbox, getLastTicket, stopDiagnosticFlushListeners } from './diagnostic-outbox.ts';
import { submitDiagnosticReport } from './diagnostic-reports.ts';

useTestDatabase();
const cloud = useTestCloud();
const PATH = '/support/diagnostic-reports';

async function open() {
  const device = resetDevice(cloud.apiUrl);
  resetSession();
  return { device, ...(await signInAs()) };
}

// The network listeners and the clock outlive a single test, so both are put back after each one.
afterEach(() => {
  stopDiagnosticFlushListeners();
  setClock();
});

test('two reports at once are each sent once, with a ticket and a cut note', async () => {
  const { storeId } = await open();
  // Sent together so that the second may meet a flush already running. The blank note has to
  // arrive as null.
  const outcomes = await Promise.all(['x'.repeat(1200), ' '].map((note) => submitDiagnosticReport({ storeId, note })));
  expect(outcomes).toMatchObject(Array(2).fill({ sent: true, ticket: expect.stringMatching(/^DR-\w{8}$/) }));
  expect((await cloud.requests(PATH)).map(({ body }) => body.client_note)).toEqual(['x'.repeat(1000), null]);
});

test('the ticket is shown for some days, to whoever sent the report', async () => {
  const { storeId } = await open();
  const userId = useAuthStore.getState().user!.id;
  const { ticket } = await submitDiagnosticReport({ storeId });
  expect([getLastTicket(userId), getLastTicket('a colleague')]).toEqual([ticket, null]);
  const later = nowMs() + 8 * DAY_MS;
  setClock(() => later);
  expect(getLastTicket(userId)).toBeNull();
});

test('a report whose answer was lost waits its turn, and is not filed twice', async () => {
  const { storeId } = await open();
  const start = nowMs();
  setClock(() => start);
  // The cloud files the report but its answer is dropped, so the till counts a failed attempt.
  // After one failure the wait is 5 seconds: 4999 ms is too early, 5000 is due.
  await cloud.addRule({ when: { path: PATH }, do: { drop: 'after' } });
  expect(await submitDiagnosticReport({ storeId })).toMatchObject({ queued: true, pendingCount: 1 });
  setClock(() => start + 4999);
  expect(await flushDiagnosticOutbox()).toMatchObject({ sent: 0 });
  setClock(() => start + 5000);
  // The cloud knows the report's id by now, so the retry brings no ticket.
  expect(await flushDiagnosticOutbox()).toEqual({ sent: 1, remaining: 0, tickets: {} });
  expect(await cloud.rows('diagnostic_reports')).toHaveLength(1);
});

test('many reports made offline leave the page’s storage to the cart, and all arrive whole', async () => {
  const { storeId, device } = await open();
  keyValueStorage.setItem('support:diagnostic_outbox', '{"no":"list"}');
  device.setOnline(false);
  for (let n = 0; n < 80; n++) await submitDiagnosticReport({ storeId });
  // The budget is 100,000 characters; the rest is room for the entries whose bundles went to the
  // database.
  expect(keyValueStorage.getItem('support:diagnostic_outbox')?.length).toBeLessThan(130_000);
  device.setOnline(true);
  await expect.poll(() => cloud.rows('diagnostic_reports')).toHaveLength(80);
  // The last row can arrive before its flush has finished, so this waits for the clearing up too.
  await flushDiagnosticOutbox();
  expect((await cloud.rows('diagnostic_reports')).every(({ payload }) => payload.triage)).toBe(true);
  expect(await listAppState('support:')).toEqual([]);
});
