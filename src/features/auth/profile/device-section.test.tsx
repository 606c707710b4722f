// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '#lib/async.ts';
import { setSelectedStore } from '#state/auth-store.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { pretendSignedIn, resetSession } from '#tests/session.ts';
import { DeviceSection } from './device-section.tsx';

useTestDatabase();
// React looks at this global to see whether `act` is supported, and warns about updates without
// it.
vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

/**
 * Waits 50 ms inside `act`, so that requests and state updates started by the change can finish
 * before the next step.
 */
const settle = (change: () => unknown) => act(() => Promise.resolve(change()).then(() => sleep(50)));

/**
 * Takes the last match in document order when two buttons share a title; with no match the click
 * throws and the test fails.
 */
const press = (title: string) =>
  settle(() => [...document.querySelectorAll('button')].findLast((button) => button.textContent === title)!.click());

test('a name that the cloud refuses leaves the reason in the dialog', async () => {
  resetDevice(() => Response.json({ message: 'This outlet has too many devices' }, { status: 422 }));
  resetSession();
  await pretendSignedIn({ userId: 'ama', storeId: 'a' });
  setSelectedStore({ id: 'a', name: 'A' });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  // Unmounts even when an expectation fails.
  onTestFinished(() => act(() => root.unmount()));
  await settle(() => root.render(<DeviceSection />));

  await press('Name this device');
  const input = document.querySelector('input')!;
  await settle(() => {
    // React tracks the value through a setter on the element itself. Calling the prototype's
    // setter goes past it, so the input event counts as a change and `onChange` runs.
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(input, 'front-1');
    input.dispatchEvent(new Event('input', { bubbles: true }));
  });
  await press('Save');
  await expect.poll(() => document.body.textContent).toContain('This outlet has too many devices');
});
