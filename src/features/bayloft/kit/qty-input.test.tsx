// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { LineKeysContext, QtyInput } from './qty-input.tsx';

// Tells React that updates are wrapped in `act` here; without the flag it warns that the
// environment does not support it.
vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

test('a count that is typed as the field shows it already is a typed count', async () => {
  const typed: number[] = [];
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  // Runs after a failed test too. The empty div stays in the body but its field goes; otherwise
  // the next test's `querySelector('input')` would find this one first.
  onTestFinished(() => act(async () => root.unmount()));
  const field = <QtyInput value={4} accessibilityLabel="Cartons" onChange={(count) => typed.push(count)} />;
  await act(async () => root.render(field));
  // "4" over the selected "4".
  await act(async () => document.querySelector('input')?.dispatchEvent(new Event('input', { bubbles: true })));
  // The text in the DOM was "4" before and after the event, so a handler on React's `onChange`
  // would have stayed silent and left this list empty.
  expect(typed).toEqual([4]);
});

test('Enter leads through all packs of the goods before it leaves their line', async () => {
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  onTestFinished(() => act(async () => root.unmount()));
  const onEnter = vi.fn();
  const line = (
    <LineKeysContext value={{ onEnter, onScan: vi.fn() }}>
      <li data-line="cola">
        <QtyInput value={9} accessibilityLabel="Crates" onChange={vi.fn()} />
        <QtyInput value={0} accessibilityLabel="Bottles" onChange={vi.fn()} />
      </li>
    </LineKeysContext>
  );
  await act(async () => root.render(line));
  // The event has to bubble, because React listens at the root container and not on the field
  // itself.
  const press = (field: Element | null) =>
    act(async () => field?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true })));
  await press(document.querySelector('input'));
  expect(document.activeElement?.getAttribute('aria-label')).toBe('Bottles');
  expect(onEnter).not.toHaveBeenCalled();
  // Bottles is the last pack in the line, so no next field is found and the handler from the
  // context is called.
  await press(document.activeElement);
  expect(onEnter).toHaveBeenCalledOnce();
});
