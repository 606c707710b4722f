// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { type ActionSheetRequest, registerActionSheet } from '#platform/alerts.ts';
import { TextField } from '../fields/text-field.tsx';
import { Sheet } from '../overlays/sheet.tsx';
import { confirmLeave } from './confirm-leave.ts';
import { type Form, useForm } from './use-form.ts';

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

/**
 * Holds the form of the latest render. `useForm` returns a new object each time, so read
 * `shown.form` afresh after every `act`; a copy kept from before would show old values.
 */
const shown = {} as { form: Form<{ name: string; reason: string }> };

/**
 * With `isStrict`, `onClose` itself asks about any change. A long text also marks the form through
 * `noteFilledForm`, so two questions could come up for one close; the cases below allow one.
 */
function Example({ isStrict, onClose }: { isStrict: boolean; onClose(): void }) {
  const form = useForm({ initial: { name: 'Ama', reason: '' }, onSubmit() {} });
  shown.form = form;
  return (
    <Sheet visible title="Note" onClose={isStrict ? () => confirmLeave(form.dirty, onClose) : onClose}>
      <TextField label="Name" {...form.field('name')} />
      <TextField label="Reason" {...form.field('reason')} />
    </Sheet>
  );
}

const pressEscape = () => act(async () => window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' })));
const pressClose = () => act(async () => document.querySelector<HTMLElement>('[aria-label="Close dialog"]')!.click());

// The last column counts the questions for one attempt to close. 'Moved away ' ends in a space,
// but `isMuch` wants the start of a third word, so it closes unasked; 'Moved to Tema' has that
// word. Two changed values count however short they are.
test.each([
  ['nothing', {}, false, 0],
  ['a word or two', { reason: 'Moved away ' }, false, 0],
  ['a sentence', { reason: 'Moved to Tema' }, false, 1],
  ['two values', { name: 'Abena', reason: 'Moved' }, false, 1],
  ['a word in a dialog that asks about any change', { name: 'Abena' }, true, 1],
  ['a sentence in such a dialog', { reason: 'Moved to Tema' }, true, 1],
])('a dialog in which %s was typed closes with the questions it needs', async (_, typed, isStrict, questions) => {
  const asked: ActionSheetRequest[] = [];
  onTestFinished(registerActionSheet((request) => request && asked.push(request)));
  // Answers the newest question: button 0 stays and button 1 leaves.
  const answer = (index: number) => act(async () => asked.at(-1)?.buttons[index]?.onPress?.());
  const closed = vi.fn();
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  onTestFinished(() => act(async () => root.unmount()));
  await act(async () => root.render(<Example isStrict={isStrict} onClose={closed} />));
  await act(async () => shown.form.set(typed));

  // `closed` is a mock that hides nothing, so the sheet is still open for the second way out, and
  // both counts must start again from zero.
  for (const close of [pressEscape, pressClose]) {
    closed.mockClear();
    asked.length = 0;
    await close();
    expect(closed).toHaveBeenCalledTimes(questions ? 0 : 1);
    if (!questions) continue;
    await answer(0);
    expect(closed).not.toHaveBeenCalled();
    await close();
    await answer(1);
    // The first attempt was answered with stay and the second with leave, so one question per
    // attempt makes two questions and a single close.
    expect([asked.length, closed.mock.calls.length]).toEqual([2 * questions, 1]);
  }
  // A submit that succeeds makes the sent values the saved ones, so even the strict dialog has
  // nothing left to ask about.
  await act(async () => shown.form.submit());
  closed.mockClear();
  await pressEscape();
  expect(closed).toHaveBeenCalledOnce();
});

/**
 * The same kind of form outside a dialog, where `isMissed` counts any change and not only a long
 * one.
 */
function Paper() {
  const form = useForm({ initial: { name: '', reason: '' }, onSubmit() {} });
  shown.form = form;
  return <TextField label="Name" {...form.field('name')} />;
}

test('the browser asks before a reload for as long as something on the page is unsaved', async () => {
  // `dispatchEvent` returns false once a listener has called `preventDefault`, which is how a page
  // has the browser ask.
  const isAsked = () => !window.dispatchEvent(new Event('beforeunload', { cancelable: true }));
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () => root.render(<Paper />));
  expect(isAsked()).toBe(false);
  await act(async () => shown.form.set({ name: 'Ama' }));
  expect(isAsked()).toBe(true);
  await act(async () => shown.form.submit());
  expect(isAsked()).toBe(false);
  await act(async () => shown.form.set({ name: 'Esi' }));
  // Unmounted while 'Esi' is unsaved: the effect's cleanup must take the entry out of the module's
  // set, or a page that is gone would go on asking.
  await act(async () => root.unmount());
  expect(isAsked()).toBe(false);
});
