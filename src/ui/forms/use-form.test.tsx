// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import * as v from 'valibot';
import { expect, onTestFinished, test, vi } from 'vitest';
import { UserError } from '#lib/user-error.ts';
import { registerActionSheet } from '#platform/alerts.ts';
import { Button } from '../controls/button.tsx';
import { DatePickerField } from '../fields/date-field.tsx';
import { NumberField } from '../fields/number-field.tsx';
import { TextField } from '../fields/text-field.tsx';
import { type Form, useForm } from './use-form.ts';

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

/**
 * The email stands first here but second on screen, which shows that the focus follows the page
 * and not the order of the issues. An empty name breaks both `nonEmpty` and `minLength`, and the
 * first message for a path is kept: 'Enter a name'.
 */
const schema = v.object({
  email: v.pipe(v.string(), v.email('Enter an email address')),
  name: v.pipe(v.string(), v.trim(), v.nonEmpty('Enter a name'), v.minLength(2, 'Too short')),
});
/**
 * The spaces around the name show whether `onSubmit` gets the trimmed output of the schema or the
 * text as typed.
 */
const FILLED = { name: ' Ama ', email: 'ama@example.com' };

type Values = typeof FILLED;
const shown = {} as { form: Form<Values> };

function Example(handlers: { onSubmit(output: Values): unknown; onError(message: string): void }) {
  const form = useForm({ initial: { name: '', email: '' }, schema, ...handlers });
  shown.form = form;
  return (
    <>
      <TextField label="Name" name="name" disabled={form.busy} {...form.field('name')} />
      <TextField label="Email" name="email" disabled={form.busy} {...form.field('email')} />
    </>
  );
}

async function open(onSubmit: (output: Values) => unknown) {
  const onError = vi.fn();
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () => root.render(<Example onSubmit={onSubmit} onError={onError} />));
  // A test may leave by itself before the cleanup does; unmounting a root a second time does
  // nothing.
  const leave = () => act(async () => root.unmount());
  onTestFinished(leave);
  // `set` and `submit` run with no render between them, so the submit has to find the new values
  // in the `latest` ref and not in state.
  const send = (values: Partial<Values>) =>
    act(async () => {
      shown.form.set(values);
      shown.form.submit();
    });
  return { send, leave, onError };
}

const alerts = () => [...document.querySelectorAll('[role="alert"]')].map((alert) => alert.textContent);
const focused = () => document.activeElement?.getAttribute('name');

test('errors stand at their fields, the first on screen has the focus, and typing clears only its own', async () => {
  const save = vi.fn();
  const { send } = await open(save);
  await send({});
  expect([alerts(), focused()]).toEqual([['Enter a name', 'Enter an email address'], 'name']);
  // 'A' is still too short, yet no new error appears: `set` only clears errors, and the schema is
  // run again at the next submit.
  await act(async () => shown.form.set({ name: 'A' }));
  expect(alerts()).toEqual(['Enter an email address']);
  expect(save).not.toHaveBeenCalled();
});

test('two submits in one frame save once, and what is typed during the save stays unsaved', async () => {
  const saving = Promise.withResolvers<void>();
  const save = vi.fn(() => saving.promise);
  const { send } = await open(save);
  await act(async () => {
    shown.form.set(FILLED);
    shown.form.submit();
    // Still before a render, so `busy` cannot stop this call; the `running` ref in `useAction`
    // does.
    shown.form.submit();
  });
  expect(save.mock.calls).toEqual([[{ ...FILLED, name: 'Ama' }]]);
  await act(async () => shown.form.set({ name: 'Abena' }));
  await act(async () => saving.resolve());
  // What was sent becomes the saved values, not what stands in the fields by then, so 'Abena'
  // still differs from ' Ama ' and the form stays dirty.
  expect(shown.form).toMatchObject({ busy: false, dirty: true });
  await send({});
  expect(shown.form.dirty).toBe(false);
});

// Columns: the errors on the failure, the sentences expected at fields, and the calls expected to
// `onError`. No field on screen is called `store_id`, so that refusal has to go to `onError`, as
// does one that names no field.
test.each([
  [{ email: 'Already in use' }, ['Already in use'], []],
  [{ email: ['Already in use'] }, ['Already in use'], []],
  [{ store_id: 'Unknown outlet' }, [], [['Refused']]],
  [undefined, [], [['Refused']]],
])('a refusal that names %j is never silent', async (errors, atFields, told) => {
  const { send, onError } = await open(() => Promise.reject(Object.assign(new UserError('Refused'), { errors })));
  await send(FILLED);
  expect([alerts(), onError.mock.calls]).toEqual([atFields, told]);
  // The fields are disabled while busy and could not take the focus, so it moves only after the
  // run has ended.
  if (atFields.length) expect(focused()).toBe('email');
  expect(shown.form).toMatchObject({ busy: false, dirty: true });
});

test('a save that fails after the screen was left is told where the user is now', async () => {
  const told = vi.fn();
  onTestFinished(registerActionSheet(told));
  const saving = Promise.withResolvers<void>();
  const { send, leave } = await open(() => saving.promise);
  await send(FILLED);
  // After the unmount `isShown` is false, so the failure goes to a notice and not to the fields or
  // to `onError`.
  await leave();
  await act(async () => saving.reject(new UserError('Refused')));
  expect(told).toHaveBeenCalledWith(
    expect.objectContaining({ title: 'Not saved', message: expect.stringContaining('Refused') }),
  );
});

function Unfinished() {
  // Borrows only the name rule, since an email rule without a field would fail with nowhere to
  // show.
  const form = useForm({ initial: { name: '' }, schema: v.object({ name: schema.entries.name }), onSubmit: vi.fn() });
  return (
    <form onSubmit={form.submit}>
      <TextField label="Name" name="name" {...form.field('name')} />
      <Button type="submit" title="Save" unfinished />
      <Button type="submit" title="Saving" unfinished loading />
    </form>
  );
}

test('the grey button of an unfinished form says at the field what is missing, but not while it saves', async () => {
  const box = document.body.appendChild(document.createElement('div'));
  const root = createRoot(box);
  await act(async () => root.render(<Unfinished />));
  onTestFinished(() => act(async () => root.unmount()));
  const [save, saving] = [...box.querySelectorAll('button')];
  expect(save?.getAttribute('aria-disabled')).toBe('true');
  // The loading button comes first, while there are no errors yet; after the other one had been
  // pressed, an empty list would no longer be possible.
  await act(async () => saving?.click());
  expect(alerts()).toEqual([]);
  await act(async () => save?.click());
  expect([alerts(), focused()]).toEqual([['Enter a name'], 'name']);
});

/**
 * Without a schema the values go to `save` as they are, so only the `data-refused` check keeps a
 * refused text from being saved as `null` or ''.
 */
function Optional({ save }: { save(values: object): unknown }) {
  const form = useForm({ initial: { stock: null as number | null, expiry: '' }, onSubmit: save });
  return (
    <form onSubmit={form.submit}>
      <NumberField label="Stock" name="stock" {...form.field('stock')} />
      <DatePickerField label="Expiry" name="expiry" {...form.field('expiry')} />
    </form>
  );
}

// Columns: the field, a text it refuses, a text it takes, and the values then saved. February has
// no 31st, while '28/02/2026' is saved as '2026-02-28'.
test.each([
  ['stock', '1.5', '15', { stock: 15, expiry: '' }],
  ['expiry', '31/02/2026', '28/02/2026', { stock: null, expiry: '2026-02-28' }],
])('an optional %s that is refused at its field is not saved as empty', async (name, refused, typed, saved) => {
  const save = vi.fn();
  const box = document.body.appendChild(document.createElement('div'));
  const root = createRoot(box);
  await act(async () => root.render(<Optional save={save} />));
  onTestFinished(() => act(async () => root.unmount()));
  const input = box.querySelector<HTMLInputElement>(`[name=${name}]`)!;
  async function typeAndSend(text: string) {
    // React tracks the value through a setter on the element itself, so a plain `input.value =
    // text` would look like no change and `onChange` would not run. The prototype's setter goes
    // round that.
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(input, text);
    await act(async () => input.dispatchEvent(new Event('input', { bubbles: true })));
    await act(async () => input.form!.dispatchEvent(new Event('submit', { bubbles: true })));
  }

  await typeAndSend(refused);
  // Nothing was saved, and the focus went to the field that refused its text.
  expect([save.mock.calls, focused()]).toEqual([[], name]);
  await typeAndSend(typed);
  expect(save.mock.calls).toEqual([[saved]]);
});

test('a record that is changed elsewhere fills only what was not typed over', async () => {
  await open(vi.fn());
  await act(async () => shown.form.set({ name: 'Ama Owusu' }));
  // The name was typed over and is kept; the email still equals its saved '' and takes the
  // record's. The record also becomes the saved state, so the name now counts as a change from
  // 'Ama'.
  await act(async () => shown.form.follow({ name: 'Ama', email: 'ama@example.com' }));
  expect([shown.form.values, shown.form.dirty]).toEqual([{ name: 'Ama Owusu', email: 'ama@example.com' }, true]);
  // Typing the record's own name leaves nothing that differs, so the form is clean without a
  // submit.
  await act(async () => shown.form.set({ name: 'Ama' }));
  expect(shown.form.dirty).toBe(false);
});
