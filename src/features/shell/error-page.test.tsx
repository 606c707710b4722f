// @vitest-environment happy-dom
import { act, lazy, Suspense } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { setNetworkOnline } from '#platform/network.ts';
import { ErrorBoundary, ErrorPage } from './error-page.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

/**
 * The message has to match MISSING_FILE, or the boundary would offer a retry in place and not a
 * reload.
 */
const StreetMap = lazy(() => Promise.reject(new TypeError('Failed to fetch dynamically imported module: /map.js')));

test('for a part of a screen that never arrived, "Try again" loads the page anew', async () => {
  const page = document.createElement('div');
  // Replaced, so that the click is counted and the test's own page stays.
  const reload = vi.spyOn(location, 'reload').mockImplementation(() => {});
  await act(async () =>
    createRoot(page).render(
      <ErrorBoundary>
        <Suspense>
          <StreetMap />
        </Suspense>
      </ErrorBoundary>,
    ),
  );
  // The first button is "Try again"; "Back to start" comes after it. React listens at the root's
  // container, so the click arrives though the container is not in the document.
  await act(async () => page.querySelector('button')?.click());
  expect(reload).toHaveBeenCalledOnce();
});

test.each([
  [false, 'needs a connection the first time'],
  [true, 'may just have been updated'],
])('a screen that is missing blames the line only where there is none (online: %s)', async (online, expected) => {
  setNetworkOnline(online);
  // Registered before the expectation, so the network state is put back even when that fails.
  onTestFinished(() => setNetworkOnline());
  const page = document.createElement('div');
  await act(async () => createRoot(page).render(<ErrorPage isMissing />));
  expect(page.textContent).toContain(expected);
});
