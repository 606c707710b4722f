// @vitest-environment happy-dom
import { act, type ComponentType, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useToastStore } from '#platform/toast.ts';
import { later } from './later.tsx';

interface SheetProps {
  visible: boolean;
  onClose(): void;
}

/**
 * Owns `visible`, as a screen would: the sheet can only ask to close through `onClose`. The
 * button's label makes the state readable from `textContent`.
 */
function Till({ Sheet }: { Sheet: ComponentType<SheetProps> }) {
  const [visible, setVisible] = useState(false);
  return (
    <>
      <button type="button" onClick={() => setVisible(true)}>
        {visible ? 'open' : 'closed'}
      </button>
      <Sheet visible={visible} onClose={() => setVisible(false)} />
    </>
  );
}

test('a sheet that is not on the device says so and closes, and opens once it has come', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.spyOn(console, 'warn').mockReturnValue();
  // Read anew at each load, so one `later` component can fail first and succeed afterwards.
  let isHere = false;
  const Sheet = later<SheetProps>(async () => {
    if (!isHere) throw new TypeError('Failed to fetch dynamically imported module');
    return ({ visible }) => visible && ': paused sales';
  });
  const till = document.createElement('div');
  const root = createRoot(till);
  await act(async () => root.render(<Till Sheet={Sheet} />));
  const open = () => act(async () => till.querySelector('button')?.click());

  // The second press shows that a failure is not remembered: closing takes the part away while
  // `Loaded` is unset, so the next opening mounts it afresh and calls the loader again. Hiding the
  // toast first makes each round account for its own.
  for (const _press of [1, 2]) {
    useToastStore.getState().hide();
    await open();
    expect(till.textContent).toBe('closed');
    expect(useToastStore.getState()).toMatchObject({ visible: true, message: expect.stringContaining('not on the') });
  }
  isHere = true;
  // The button's "open" and the sheet's ": paused sales" run together in `textContent`.
  await open();
  expect(till.textContent).toBe('open: paused sales');
  act(() => root.unmount());
});
