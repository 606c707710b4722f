// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { insertRow } from '#db/rows.ts';
import { sleep } from '#lib/async.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { pretendSignedIn, resetSession } from '#tests/session.ts';
import { PasscodeSetupScreen } from './passcode-setup-screen.tsx';

useTestDatabase();
// Tells React that updates here are wrapped in `act`; without it, React warns about them.
vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

/**
 * Used both as the server's reply and as the local row, so the two agree on the membership.
 */
const MEMBER = { id: 'm', store_id: 'store-1', user_id: 'user-1', role: 'cashier' };

/** Slower than a scanner types. */
const settle = (change: () => unknown) => act(() => Promise.resolve(change()).then(() => sleep(100)));

/**
 * Sends the keys to the window one at a time, as a keyboard would, and lets the screen settle for
 * 100 ms after each before the next.
 */
async function type(keys: string[]): Promise<void> {
  for (const key of keys) await settle(() => window.dispatchEvent(new KeyboardEvent('keydown', { key })));
}

test('the first passcode of an account is typed twice and sent once', async () => {
  // Every path but the store list is answered with the member, the passcode update included.
  const { requests } = resetDevice(({ path }) =>
    path === '/settings/stores' ? [{ id: 'store-1', role: 'cashier', membership_id: 'm' }] : { member: MEMBER },
  );
  const seen = resetSession();
  await pretendSignedIn();
  await insertRow('users', { id: 'user-1', username: 'user-1', role: 'cashier' });
  await insertRow('store_members', MEMBER);
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  // Registered before the first render, so the screen is taken down even if an expectation fails.
  onTestFinished(() => act(() => root.unmount()));
  await settle(() => root.render(<PasscodeSetupScreen />));

  await type([...'913571', 'Enter']);
  expect(document.body.textContent).toContain('Confirm Your Passcode');
  await type([...'913571', 'Enter']);
  // Polled, because the alert may come after the last key has settled.
  await expect.poll(() => seen.alerts).toEqual(['Success!']);
  // Two entries were typed, yet the list must hold exactly one passcode: a request sent after the
  // first entry would make it two.
  expect(requests.filter(({ method }) => method === 'PATCH').map(({ body }) => body.passcode)).toEqual(['913571']);
});
