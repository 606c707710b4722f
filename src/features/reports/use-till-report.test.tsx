// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { RouteContext } from '#features/shell/navigation.tsx';
import type { Route } from '#features/shell/routing/route-table.ts';
import { businessRangeOf, type TillBusinessRange } from '#lib/calendar/index.ts';
import { MINUTE_MS } from '#lib/time.ts';
import { router } from '#platform/navigation.ts';
import { useToastStore } from '#platform/toast.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { usePermissionDeniedStore } from '#state/permission-denied-store.ts';
import { useTillReport } from './use-till-report.ts';
import { useTillDatePreset } from './use-till-report-gate.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

/**
 * Vitest lifts the mock factories above the imports, so the object that they read has to be lifted
 * with them. It is one object for the whole run, which openReport fills before it renders.
 */
const access = vi.hoisted(() => ({ loading: false, held: [] as string[] }));
vi.mock('#features/auth/use-permission.ts', () => ({
  // Looks at the action alone, so holding 'export' grants it for whatever resource is asked about.
  usePermission: () => ({ loading: access.loading, can: (_: string, action: string) => access.held.includes(action) }),
}));
// Accra keeps UTC all year, so a clock set in UTC below is also the outlet's own time of day.
vi.mock('#features/shared/use-store-timezone.ts', () => ({ useStoreTimezone: () => 'Africa/Accra' }));
vi.mock('#services/reports/pending-sync.ts', () => ({ countPendingSync: async () => 0 }));

const openOutlet = (id: string) =>
  act(async () => useAuthStore.setState({ isAuthenticated: true, user: { id: 'u' }, selectedStore: { id } } as never));

interface Seen {
  /**
   * One entry for each call of `load`, in order, so that a test can settle the reads early, late
   * or out of turn.
   */
  loads: PromiseWithResolvers<string>[];
  report: ReturnType<typeof useTillReport<string>>;
  range: TillBusinessRange;
  /** The last day on a list of sales. */
  listEnd: string;
}

function Screen({ seen }: { seen: Seen }) {
  const { loads } = seen;
  // Without a count of choices this range follows the calendar past midnight, unlike the report's
  // below.
  seen.listEnd = useTillDatePreset('Africa/Accra', 'today').end;
  seen.report = useTillReport({
    preset: 'today',
    loadFailed: 'Could not load.',
    load: ({ range }) => {
      seen.range = range;
      // push returns the new length, so less one it is the index of the entry just added: the
      // first call gets 1 and returns the promise of loads[0].
      return loads[loads.push(Promise.withResolvers()) - 1]!.promise;
    },
  });
  return null;
}

async function openReport(held: string[], loading = false, params: Route['params'] = {}) {
  Object.assign(access, { held, loading });
  await openOutlet('A');
  const loads: PromiseWithResolvers<string>[] = [];
  // The cast covers fields that are filled in later: `report` and `listEnd` by the first render,
  // `range` only once `load` is called.
  const seen = { loads } as Seen;
  const root = createRoot(document.createElement('div'));
  // The path has to be one that the hub knows: the report takes its permission from there, and
  // throws for an unknown path when the settings name none.
  const route = { pathname: '/sales-by-hour', params } as Route;
  await act(async () =>
    root.render(
      <RouteContext value={route}>
        <Screen seen={seen} />
      </RouteContext>,
    ),
  );
  onTestFinished(() => act(async () => root.unmount()));
  return seen;
}

test("one outlet's figures never stand under another, early or late", async () => {
  const seen = await openReport(['view_sales']);
  await act(async () => seen.loads[0]?.resolve('A'));
  await openOutlet('B');
  expect(seen.report.data).toBeUndefined();
  await openOutlet('C');
  // C's read is answered before B's, so the late answer for B has to be ignored although it is the
  // last to arrive.
  await act(async () => seen.loads[2]?.resolve('C'));
  await act(async () => seen.loads[1]?.resolve('B'));
  expect(seen.report.data).toBe('C');
});

test('a period that fails to load says so, and neither shows nor exports the one before', async () => {
  const seen = await openReport(['view_sales', 'export']);
  await act(async () => seen.loads[0]?.resolve('today'));
  await act(async () => seen.report.frame.onDateRangeSelect?.('lastMonth'));
  await act(async () => seen.loads[1]?.reject(new Error('disk')));
  // hasData would be true for a finished load without an answer, were it not for the error. The
  // export item is disabled because there is no answer to write.
  expect(seen.report).toMatchObject({ data: undefined, frame: { hasData: false, error: { message: 'disk' } } });
  expect(JSON.stringify(useToastStore.getState())).toContain('Could not load.');
  const menu = seen.report.exportMenu({ csv: () => ({ fileName: '', content: '' }), done: '', failed: '' });
  expect(menu?.items).toMatchObject([{ label: 'Download CSV', disabled: true }]);
});

// While permissions load, nothing is read and nobody is sent away. 'view_sales' alone reads but
// can't export, and 'export' alone is no use without the right to view.
test.for([
  { held: [], loading: true, reads: false, sentBack: false },
  { held: ['view_sales'], loading: false, reads: true, sentBack: false },
  { held: ['export'], loading: false, reads: false, sentBack: true },
])('holding $held, loading $loading', async ({ held, loading, reads, sentBack }) => {
  // The mocked return keeps the denial from really navigating, while its calls are still counted.
  const replace = vi.spyOn(router, 'replace').mockReturnValue();
  const { loads, report } = await openReport(held, loading);
  expect([loads.length > 0, replace.mock.calls.length > 0, report.gate.canExport]).toEqual([reads, sentBack, false]);
  expect(JSON.stringify(usePermissionDeniedStore.getState()).includes('open this report')).toBe(sentBack);
});

test('a link from another report keeps its days', async () => {
  const link = { preset: 'thisMonth', openedAt: '1' };
  expect((await openReport(['view_sales'], false, link)).report.preset).toBe('thisMonth');
  // With both ends given, the link's days become the picked range, which goes before the range of
  // its preset.
  const day = { ...link, from: '2026-03-09', to: '2026-03-09' };
  expect((await openReport(['view_sales'], false, day)).range.dates).toEqual(['2026-03-09']);
});

test('a day that is over can be read, until a period is chosen again', async () => {
  const seen = await openReport(['view_sales']);
  const today = seen.range;
  await act(async () => seen.report.setPicked(businessRangeOf(['2026-03-09', '2026-03-09'])));
  expect(seen.range.dates).toEqual(['2026-03-09']);
  // The picked day changed the range that the query depends on, so its read is the second one.
  await act(async () => seen.loads[1]?.resolve('yesterday'));
  expect(seen.report).toMatchObject({ data: 'yesterday', range: seen.range, frame: { dateRangeId: 'custom' } });
  await act(async () => seen.report.frame.onDateRangeSelect?.('today'));
  expect(seen.range).toEqual(today);
});

test('whoever counts the drawer at midnight goes on with their day and reads which it is, until they choose anew', async () => {
  // Only the date and the intervals are faked. Timeouts and promises run as usual, so the awaited
  // steps still finish.
  vi.useFakeTimers({ now: Date.parse('2026-03-09T23:59:00Z'), toFake: ['Date', 'setInterval', 'clearInterval'] });
  // These handlers run in reverse order, so the screen unmounts while the fake clearInterval is
  // still in place.
  onTestFinished(() => void vi.useRealTimers());
  const seen = await openReport(['view_sales']);
  await act(async () => seen.loads[0]?.resolve('9 March'));
  expect(seen.report.frame.notice).toBe(false);
  // 23:59 and two minutes make 00:01 on 10 March. The report stays on the 9th since its count of
  // choices hasn't moved, while the list goes on to the 10th.
  await act(async () => void vi.advanceTimersByTime(2 * MINUTE_MS));
  const notice = expect.stringContaining('end on 09 Mar 2026');
  expect(seen.report).toMatchObject({ data: '9 March', frame: { notice, dateRangeId: 'custom' } });
  expect(seen.listEnd).toBe('2026-03-10');
  // The preset is 'today' as before. It is the raised count of choices that has the range worked
  // out again.
  await act(async () => seen.report.frame.onDateRangeSelect?.('today'));
  expect([seen.range.dates, seen.report.frame.notice]).toEqual([['2026-03-10'], false]);
});
