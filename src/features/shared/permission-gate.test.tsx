// @vitest-environment happy-dom
import { act, useEffect } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { PermissionGate } from './permission-gate.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

/**
 * Hoisted, because `vi.mock` is lifted above the imports and its factory returns this object. A
 * case changes the fields in place, so the gate finds them at its next draw.
 */
const access = vi.hoisted(() => ({ loading: false, unresolved: false, can: (): boolean => true }));
vi.mock('#features/auth/use-permission.ts', () => ({ usePermission: () => access }));

let ran = false;

function Screen() {
  useEffect(() => {
    ran = true;
  }, []);
  return <button type="button">Block</button>;
}

// The first case holds the right while still loading, yet nothing may run: an early yes does not
// count. The second is not held but unresolved, so it must not be refused either.
test.each([
  { loading: true, unresolved: false, held: true, runs: false, refuses: false },
  { loading: false, unresolved: true, held: false, runs: false, refuses: false },
  { loading: false, unresolved: false, held: false, runs: false, refuses: true },
  { loading: false, unresolved: false, held: true, runs: true, refuses: false },
])('loading $loading, unresolved $unresolved, held $held', async ({ held, runs, refuses, ...progress }) => {
  Object.assign(access, progress, { can: () => held });
  ran = false;
  const page = document.createElement('div');
  await act(async () =>
    createRoot(page).render(
      <PermissionGate right={{ allows: (can) => can('devices', 'manage'), to: 'block' }}>
        <Screen />
      </PermissionGate>,
    ),
  );
  const button = page.querySelector('button');
  // A hidden `Activity` keeps its children in the page with `display: none` and runs no effects,
  // so a button that merely exists proves nothing.
  expect([ran, button !== null && button.style.display !== 'none']).toEqual([runs, runs]);
  expect(page.textContent.includes('You do not have permission to block.')).toBe(refuses);
});
