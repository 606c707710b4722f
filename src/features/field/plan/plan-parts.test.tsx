// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { useSteadyAnswer } from './plan-parts.tsx';

// React expects this flag where act is used, and warns without it.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

/**
 * Hooks run only inside a component, so this one prints the hook's answer as text the test can
 * read.
 */
function Shown(props: { data: string; month: string; dirty: boolean }) {
  return useSteadyAnswer({ data: props.data }, props.month, props.dirty).data;
}

test("what another manager saves waits until one's own changes are saved or left", () => {
  const host = document.createElement('div');
  const root = createRoot(host);
  // Renders into the same root each time, so what the hook remembers carries over and the order of
  // the steps matters.
  const shown = (data: string, month: string, dirty: boolean) => {
    act(() => root.render(<Shown data={data} month={month} dirty={dirty} />));
    return host.textContent;
  };
  expect(shown('loaded', 'May', false)).toBe('loaded');
  expect(shown('theirs', 'May', true)).toBe('loaded');
  expect(shown('mine', 'May', false)).toBe('mine');
  expect(shown('mine', 'May', true)).toBe('mine');
  // Another month wins even over unsaved changes, since the held answer belongs to May.
  expect(shown('of June', 'June', true)).toBe('of June');
});
