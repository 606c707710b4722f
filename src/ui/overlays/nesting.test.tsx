// @vitest-environment happy-dom
import { act, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { Button } from '../controls/button.tsx';
import { TextField } from '../fields/text-field.tsx';
import { ListRow } from '../lists/list-row.tsx';
import { AnchoredMenu } from './anchored-menu.tsx';
import { Popover } from './popover.tsx';
import { Sheet } from './sheet.tsx';

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

/**
 * Mounts `content` in a container of its own and returns `render`, so that a test can swap the
 * content within the same root.
 */
async function show(content: ReactNode) {
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const render = (content: ReactNode) => act(async () => root.render(content));
  // Unmounting runs the effect cleanups, which take open layers off the pile that the tests of
  // this module share.
  onTestFinished(() => act(async () => root.unmount()));
  await render(content);
  return render;
}

/**
 * The event has to bubble, because React listens at its root and at portal containers rather than
 * on the element itself.
 */
const send = (selector: string, type: string) =>
  act(async () =>
    document.querySelector(selector)!.dispatchEvent(new Event(type, { bubbles: true, cancelable: true })),
  );

// The popover is drawn in a portal, yet React passes its events up the component tree, where the
// sheet's form is an ancestor. The counts [1, 0] hold because the popup stops the submit there.
test('a form in a popover does not send the sheet that it was opened from', async () => {
  const [saveNote, saveSheet] = [vi.fn(), vi.fn()];
  await show(
    <Sheet visible title="Order" onClose={() => {}} onSubmit={saveSheet}>
      <Popover open label="Note" trigger={<Button title="Note" />}>
        <form id="note" onSubmit={saveNote} />
      </Popover>
    </Sheet>,
  );
  await send('#note', 'submit');
  expect([saveNote.mock.calls.length, saveSheet.mock.calls.length]).toEqual([1, 0]);
});

// The dialog is the row's `trailing`, so by the component tree its events would reach the row's
// handlers as well.
test('a right click in a dialog is no long press on the row that opened it', async () => {
  const held = vi.fn();
  const dialog = (
    <Sheet visible title="Note" onClose={() => {}}>
      <input />
    </Sheet>
  );
  await show(<ListRow title="Rice" onLongPress={held} trailing={dialog} />);
  await send('input', 'contextmenu');
  expect(held).not.toHaveBeenCalled();
});

test('a disabled button stays disabled as the trigger of a single item', async () => {
  await show(
    <AnchoredMenu items={[{ key: 'void', label: 'Void', onPress() {} }]}>
      <Button title="Void" disabled />
    </AnchoredMenu>,
  );
  expect(document.querySelector('button')?.disabled).toBe(true);
});

test('the focus returns to what opened a dialog, unless another dialog takes its place', async () => {
  const step = (title: string) => (
    <Sheet key={title} visible title={title} onClose={() => {}}>
      <TextField label={title} name={title} autoFocus value="" onChange={() => {}} />
    </Sheet>
  );
  const opener = document.body.appendChild(document.createElement('button'));
  opener.focus();
  const render = await show(step('passcode'));
  // Closing leaves the focus on the body, and a microtask then gives it back to `opener`.
  await render(null);
  expect(document.activeElement).toBe(opener);
  await render(step('passcode'));
  // The new `key` unmounts one sheet and mounts the other in the same render. By the time the
  // first would hand the focus back, the price field has it, so the button is left alone.
  await render(step('price'));
  expect(document.activeElement?.getAttribute('name')).toBe('price');
});
