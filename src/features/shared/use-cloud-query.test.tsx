// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '#lib/async.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { cloudQuery } from '#services/cloud/query.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { LoadState, ScreenWrapper } from '#ui/index.ts';
import { refreshQueries, useCloudQuery } from './use-cloud-query.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

/**
 * The mocked hook returns this object but does not watch it, so a change shows only at the next
 * render.
 */
const network = vi.hoisted(() => ({ isOnline: true }));
vi.mock('#platform/use-network-status.ts', () => ({ useNetworkStatus: () => network }));

/**
 * Holds one entry per call of `fetch`, in order, so that a test can settle reads in any order and
 * see which were aborted.
 */
let reads: (PromiseWithResolvers<string[]> & { signal: AbortSignal })[];
let root: Root;
let page: HTMLElement;

const names = cloudQuery({
  name: 'test/names',
  // The outlet is not used here. It only makes the query key differ, so that another outlet is
  // another read.
  fetch(_: { outlet: string }, signal) {
    reads.push({ ...Promise.withResolvers<string[]>(), signal });
    return reads.at(-1)!.promise;
  },
});

const Screen = ({ outlet }: { outlet: string }) => (
  <LoadState of={useCloudQuery(names, { outlet })} empty="Nobody">
    {(rows) => rows.join()}
  </LoadState>
);

const saved = cloudQuery({
  name: 'test/saved',
  // A 503 counts as a server that is down, which sends the hook to `offline` for a copy although
  // the network is there.
  fetch: () => Promise.reject(new ApiError('Down', 503)),
  offline: async ({ copy }: { copy: string[] }) => copy,
});

const Saved = ({ copy }: { copy: string[] }) => (
  <LoadState of={useCloudQuery(saved, { copy })}>{(rows) => rows.join()}</LoadState>
);

/**
 * The action is not awaited: `refreshQueries` resolves only once the answers are in, and the tests
 * give those in a later step, so waiting would hang. The 5 ms let the promises and the library's
 * timed notices reach the page.
 */
async function step(action: () => unknown) {
  await act(async () => void action());
  await act(() => sleep(5));
}
const show = (outlet: string) => step(() => root.render(<Screen outlet={outlet} />));
const signIn = (id: string) => useAuthStore.setState({ isAuthenticated: true, user: { id, username: id } });

beforeEach(() => {
  reads = [];
  network.isOnline = true;
  signIn('abena');
  page = document.createElement('div');
  root = createRoot(page);
});
// Signing out changes the scope, which clears the query client that all these tests share. Without
// it, rows of one test could show in the next.
afterEach(async () => {
  await step(() => root.unmount());
  useAuthStore.setState({ isAuthenticated: false, user: null });
});

test('a late answer replaces no newer one, be it for other params or from before a write', async () => {
  await show('adum');
  await show('tafo');
  await step(() => refreshQueries(names));
  // Read 0 is aborted as its outlet leaves the screen, read 1 by the refresh, which cancels before
  // it reads again. Only read 2 still counts.
  expect(reads.map(({ signal }) => signal.aborted)).toEqual([true, true, false]);
  await step(() => reads[2]!.resolve(['Yaw']));
  // Read 2 is already settled, so this resolves just the two aborted ones.
  await step(() => reads.map((read) => read.resolve(['late'])));
  expect(page.textContent).toBe('Yaw');
});

test('what one user read is not shown to the next, nor kept for their return', async () => {
  await show('adum');
  await step(() => reads[0]!.resolve(['Yaw']));
  // Going back to abena must start empty too: the first switch has dropped her rows, not just
  // hidden them under another key.
  for (const user of ['akosua', 'abena']) {
    await step(() => signIn(user));
    expect(page.textContent).toBe('');
  }
});

test('a failed first read offers another try; a failed refresh keeps the rows', async () => {
  await show('adum');
  await step(() => reads[0]!.reject(new ApiError('Down')));
  // Still one read after the failure, because the library's own retries are turned off.
  expect([page.textContent, reads.length]).toEqual(['Could not load thisDownTry again', 1]);
  await step(() => page.querySelector('button')!.click());
  await step(() => reads[1]!.resolve(['Yaw']));
  await step(() => refreshQueries(names));
  await step(() => reads[2]!.reject(new ApiError('Down')));
  // The failure stands above the rows, which stay because a failed refresh leaves the data in
  // place.
  expect(page.textContent).toBe('DownTry againYaw');
});

test('what two parts of a page would both say is said once, and one press tries both again', async () => {
  const both = ['adum', 'tafo'].map((outlet) => <Screen key={outlet} outlet={outlet} />);
  await step(() => root.render(<ScreenWrapper>{both}</ScreenWrapper>));
  await step(() => reads.map((read) => read.reject(new ApiError('Down'))));
  // The second part keeps its title but leaves out the reason and the button that the first has
  // already shown.
  expect(page.textContent).toBe('Could not load thisDownTry againCould not load this.');
  await step(() => page.querySelector('button')!.click());
  // Reads 0 and 1 are the failed ones; the single press has added 2 and 3.
  await step(() => reads.slice(2).map((read) => read.resolve(['Yaw'])));
  expect(page.textContent).toBe('YawYaw');
});

test('offline it says so, and reads by itself once the network is back', async () => {
  network.isOnline = false;
  await show('adum');
  expect(page.textContent).toContain('You are offline');
  network.isOnline = true;
  await show('adum');
  // Index 0 shows that nothing was asked while offline. The empty list then counts as an answer
  // and draws the `empty` text.
  await step(() => reads[0]!.resolve([]));
  expect(page.textContent).toBe('Nobody');
});

test('while the server is down it shows the copy of this device, under the failure', async () => {
  await step(() => root.render(<Saved copy={['Yaw']} />));
  expect(page.textContent).toMatch(/Try again.*Yaw/);
  // Another `copy` is another key, so the rows from before do not carry over. An empty copy is not
  // taken as data, and the failure has the page to itself.
  await step(() => root.render(<Saved copy={[]} />));
  expect(page.textContent).toMatch(/^Could not load this/);
});
