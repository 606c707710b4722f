// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { QtyInput } from './qty-input.tsx';

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

test('a count that is typed as the field shows it already is a typed count', async () => {
  const typed: number[] = [];
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  onTestFinished(() => act(async () => root.unmount()));
  const field = <QtyInput value={4} accessibilityLabel="Cartons" onChange={(count) => typed.push(count)} />;
  await act(async () => root.render(field));
  // "4" over the selected "4".
  await act(async () => document.querySelector('input')?.dispatchEvent(new Event('input', { bubbles: true })));
  expect(typed).toEqual([4]);
});
