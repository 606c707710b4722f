// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { type ActionSheetRequest, answerActionSheet, confirm, registerActionSheet } from '#platform/alerts.ts';
import { useAction } from './use-action.ts';

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

let shown: ReturnType<typeof useAction>;

function Probe({ save }: { save: Promise<void> }) {
  // Two phases in one action: the question first, then, after a yes, a wait for `save`, which the
  // test settles by hand.
  shown = useAction(async () => (await confirm('Mark bounced?')) && save);
  return null;
}

test('an action is not at work while it asks, and is again from the moment of the answer', async () => {
  let asked: ActionSheetRequest | null = null;
  onTestFinished(
    registerActionSheet((request) => {
      asked = request;
    }),
  );
  const save = Promise.withResolvers<void>();
  let answered = false;
  const root = createRoot(document.createElement('div'));
  onTestFinished(() => root.unmount());
  await act(async () => root.render(<Probe save={save.promise} />));
  // `void` keeps `act` from waiting for the run, which cannot end before the question is answered.
  await act(async () => void shown.run().then(() => (answered = true)));
  expect([asked, shown.busy]).toEqual([expect.objectContaining({ title: 'Mark bounced?' }), false]);
  // Button 1 confirms. `busy` must turn true although `save` has not settled and `run` was not
  // called again.
  await act(async () => answerActionSheet((asked as ActionSheetRequest | null)?.buttons[1]));
  expect(shown.busy).toBe(true);
  save.resolve();
  // The run ends a few microtasks after `resolve`, so the test polls for it inside `act`, which
  // also renders the last change of `busy`.
  await act(async () => await expect.poll(() => answered).toBe(true));
  expect(shown.busy).toBe(false);
});
