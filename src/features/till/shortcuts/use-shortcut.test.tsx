// @vitest-environment happy-dom
import { act, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { useKeyboardShortcutsStore } from './bindings.ts';
import { usePaymentDigitShortcuts, useShortcut } from './use-shortcut.ts';

// React's `act` looks for this global flag and warns that the environment is not set up for it
// when the flag is missing.
vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

/**
 * The async `act` runs the effects before it resolves, so the key listeners are in place by the
 * first press. Unmounting at the end takes them off `window`, or one test's handlers would hear
 * the next test's keys.
 */
async function show(screen: ReactNode): Promise<void> {
  const root = createRoot(document.body);
  await act(async () => root.render(screen));
  onTestFinished(() => act(async () => root.unmount()));
}

/**
 * A `timeStamp` of 0 leaves the event with its own time; another value overrides it. The event has
 * to bubble, as the shortcut listener sits on `window`.
 */
function press(key: string, code = '', on: Element = document.body, timeStamp = 0): void {
  const event = new KeyboardEvent('keydown', { key, code, bubbles: true, cancelable: true });
  // Characters that follow each other at once are a scan.
  if (timeStamp) Object.defineProperty(event, 'timeStamp', { value: timeStamp });
  on.dispatchEvent(event);
}

function Till({ onContinue }: { onContinue(): void }) {
  useShortcut('primaryContinue', onContinue);
  return null;
}

// What counts is how many different letters came before Enter. "pp" leaves one in the set, which
// is no word, so Enter continues; "rice" leaves four and "bell" three (b, e, l), so Enter is
// swallowed. That Enter also empties the set for the next case.
test.each([
  ['pp', 1],
  ['rice', 0],
  ['bell', 0],
])('Enter behind “%s” continues %i times', async (letters, times) => {
  const onContinue = vi.fn();
  await show(<Till onContinue={onContinue} />);
  for (const key of [...letters, 'Enter']) press(key);
  expect(onContinue).toHaveBeenCalledTimes(times);
});

function Cash({ onChoose }: { onChoose(index: number): void }) {
  usePaymentDigitShortcuts(onChoose, { allowInEditable: true, digitsAreTyped: true, waitForScan: false });
  return (
    <>
      <input inputMode="none" />
      <button type="button">50.00</button>
    </>
  );
}

test('while cash is typed, a digit is an amount, and other keys choose how it is paid', async () => {
  const onChoose = vi.fn();
  // The bindings store outlives a test, so the reset is registered before the first change and
  // runs even if an expectation fails.
  onTestFinished(useKeyboardShortcutsStore.getState().resetAll);
  expect(useKeyboardShortcutsStore.getState().setBinding('selectPayment2', 'F2')).toEqual({ ok: true });
  expect(useKeyboardShortcutsStore.getState().setBinding('selectPayment3', 'KeyM')).toEqual({ ok: true });
  await show(<Cash onChoose={onChoose} />);
  const keys = [
    ['1', 'Digit1'],
    ['4', 'Numpad4'],
    ['F2', 'F2'],
    ['m', 'KeyM'],
  ] as const;
  const controls = [...document.querySelectorAll('input, button')];
  const presses = controls.flatMap((control) => keys.map(([key, code]) => [key, code, control] as const));
  // Two seconds lie between presses, so that no key seems to follow another as in a scan or a
  // word.
  for (const [at, [key, code, control]] of presses.entries())
    press(key, code, control, performance.now() + 2000 * (at + 1));
  // The four keys go to the input first and then to the button. Both times the digits choose
  // nothing, while F2 gives position 1 and M position 2.
  expect(onChoose.mock.calls.flat()).toEqual([1, 2, 1, 2]);
});
